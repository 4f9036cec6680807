import type { FieldClass } from '../fields/create-field';

/** A group of field types that take the same operators. Each editor lists the operators of a family. */
export type OperatorFamily =
  'char' | 'number' | 'selection' | 'date' | 'boolean' | 'list' | 'input' | 'relation' | 'multi_relation';

/** What the value of a field is. Only kinds that several types share, or that modules treat in a way of their own. */
export type ValueKind =
  | 'text'
  | 'number'
  | 'whole number'
  | 'date'
  | 'datetime'
  | 'time'
  | 'file'
  /** Several options, or several records by their ids. */
  | 'choices'
  | 'links';

/**
 * What other modules must know about a field type. They ask here, by `type_of`, and don't compare the type's name with a
 * list: such a list forgets new types. How a field reads, checks and shows its value is the matter of its class.
 */
export interface FieldType {
  /** Undefined for types that only models and editors know. */
  class?: FieldClass;
  holds?: ValueKind;
  /**
   * Missing for types whose value users enter and the server stores with the record. Otherwise the field shows a computed
   * value, rows of its own, fixed content of the view, or nothing (sections and buttons).
   */
  shows?: 'computed' | 'rows' | 'content' | 'nothing';
  /** The types of the server's models whose fields views show as this type. */
  model_types?: readonly string[];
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

/** True for links, selections and ticks. Other values often follow from these, such as the price from the product. */
export function is_choice(type = ''): boolean {
  const { holds, shows } = type_of(type);
  return !holds && !shows;
}

export function holds_number(type: string): boolean {
  const { holds } = type_of(type);
  return holds === 'number' || holds === 'whole number';
}

/** For types whose value has a day. */
export function dated_as(type: string | false | undefined): 'date' | 'datetime' | undefined {
  const { holds } = type_of(type || '');
  return holds === 'date' || holds === 'datetime' ? holds : undefined;
}

/** False for sections, buttons and fixed content, which are the same on all records. */
export function shows_value(type: string): boolean {
  const { shows } = type_of(type);
  return shows !== 'nothing' && shows !== 'content';
}
