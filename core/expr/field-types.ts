import type { FieldClass } from '../fields/create-field';

/** A group of field types that take the same operators. Each editor lists the operators of a family. */
export type OperatorFamily =
  'char' | 'number' | 'selection' | 'date' | 'boolean' | 'list' | 'input' | 'relation' | 'multi_relation';

/** Everything that the core knows about a field type, apart from the behaviour of its class. */
export interface FieldType {
  /** Undefined for types that only models and editors know. */
  class?: FieldClass;
  /**
   * Missing for types whose value users enter and the server stores with the record. Otherwise the field shows a computed
   * value, rows of its own, fixed content of the view, or nothing (sections and buttons).
   */
  shows?: 'computed' | 'rows' | 'content' | 'nothing';
  /** The operators in filters and conditions. */
  operators?: OperatorFamily;
  /** The operators in search domains. */
  domain_operators?: OperatorFamily;
  /** The type of the input in which users enter a search value, or several values to compare with. */
  searched_as?: string;
  /** The operator of a new filter. "ilike" by default. */
  first_operator?: '=' | 'in';
  /** Makes the value of a new domain clause. An empty text by default. */
  domain_value?: () => unknown;
  /** Makes the value of a new condition, which editors change. An empty text by default. */
  condition_value?: () => unknown;
  /** True when the server always answers with exactly the value that was sent. */
  comes_back_as_sent?: true;
  /** True when users can enter a default for such fields in the designer. */
  has_default?: true;
}

/** Field types by the server's name. Filled in `core/fields`, the only folder that may import the field classes. */
export const field_types = new Map<string, FieldType>();

export const type_of = (name: string): FieldType => field_types.get(name) ?? {};

/** False for sections, buttons and fixed content, which are the same on all records. */
export function shows_value(type: string): boolean {
  const { shows } = type_of(type);
  return shows !== 'nothing' && shows !== 'content';
}
