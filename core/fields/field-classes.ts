import type { Screen } from '../screens/screen/screen';
import type { Field } from './field/field';
import type { FieldDefinition } from './types';

export type FieldClass = new (definition: FieldDefinition, screen?: Screen) => Field;

/** Type string to class. Filled by `register_field_classes`, so that the classes can use the factory. */
export const field_classes = new Map<string, FieldClass>();
