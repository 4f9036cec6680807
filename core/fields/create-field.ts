import type { Screen } from '../screens/screen/screen';
import type { Field } from './field/field';
import { field_classes } from './field-classes';
import type { FieldDefinition } from './types';

/** The one place where a field's type becomes a class. */
export function createField(definition: FieldDefinition, screen?: Screen): Field {
  const FieldType = field_classes.get(definition.type);
  if (!FieldType) throw new Error(`Unsupported Field Type: ${definition.type}`);
  const field = new FieldType(definition, screen);
  field.start();
  return field;
}
