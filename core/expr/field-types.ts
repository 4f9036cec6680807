import type { FieldClass } from '../fields/create-field';

/** Which operators a type of fields takes. Each editor says what the family means there. */
export type OperatorFamily =
  'char' | 'number' | 'selection' | 'date' | 'boolean' | 'list' | 'input' | 'relation' | 'multi_relation';

/** All that the core knows of a type of fields, apart from what its class does. */
export interface FieldType {
  /** Missing where only models and editors know the type. */
  class?: FieldClass;
  /**
   * Missing for types whose value users enter and the server stores with the record. Otherwise the field shows a computed
   * value, rows of its own, fixed content of the view, or nothing (sections and buttons).
   */
  shows?: 'computed' | 'rows' | 'content' | 'nothing';
  /** In filters and conditions. */
  operators?: OperatorFamily;
  /** In search domains. */
  domain_operators?: OperatorFamily;
  /** The type of the field in which people enter what to search for, or several values to compare with. */
  searched_as?: string;
  /** The operator with which a new filter begins. "ilike" without it. */
  first_operator?: '=' | 'in';
  /** What a new clause of a domain compares with. An empty text without it. */
  domain_value?: () => unknown;
  /** What a new condition compares with. An empty text without it. Made each time anew, as editors change it. */
  condition_value?: () => unknown;
  /** Whether the server answers with the value exactly as it was sent. */
  comes_back_as_sent?: true;
  /** Whether people can enter a default for it in the designer. */
  has_default?: true;
}

/** By the server's name of the type. `core/fields/field-types.ts` fills it, as only that folder may import the classes. */
export const field_types = new Map<string, FieldType>();

export const type_of = (name: string): FieldType => field_types.get(name) ?? {};

/** False for sections, buttons and fixed content, which are the same on all records. */
export function shows_value(type: string): boolean {
  const { shows } = type_of(type);
  return shows !== 'nothing' && shows !== 'content';
}
