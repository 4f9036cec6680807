import { type_of } from '../expr/field-types';
import type { Screen } from '../screens/screen/screen';
import type { Field } from './field/field';
import type { FieldDefinition } from './types';

export type FieldClass = new (definition: FieldDefinition, screen?: Screen) => Field;

/** Creates the field object for a definition. Only this function maps field types to classes. */
export function createField(definition: FieldDefinition, screen?: Screen): Field {
  const FieldType = type_of(definition.type).class;
  if (!FieldType) throw new Error(`Unsupported Field Type: ${definition.type}`);
  const field = new FieldType(definition, screen);
  field.start();
  return field;
}
