/*
 * Builds the field descriptions that models are made of, and the means to fill those models with
 * repeatable demo rows. The helpers return plain ModelField objects and spread the caller's extra
 * settings last, so a model can override a preset, even the type. A seed function usually makes
 * one Dice and passes a row builder to times. The rows then depend on the seed and on the order in
 * which the builder draws from the dice.
 */
import type { ModelField } from '../db/model.ts';
import type { Values } from '../http.ts';

type More = Partial<ModelField>;
/**
 * Works in two steps: the first call fixes the type and its presets, the second describes one
 * field. Later spreads win, so integer('Order', { searchable: false }) ends up not searchable
 * although the preset says true.
 */
const kind =
  (type: string, always: More = {}) =>
  (description: string, more: More = {}): ModelField => ({ type, description, ...always, ...more });

/** Short functions that describe a model's fields. */
export const char = kind('char', { searchable: true });
/**
 * Has no searchable preset, so a long text is searchable only if the field asks for it.
 */
export const text = kind('text');
export const integer = kind('integer', { searchable: true });
export const float = kind('float', { searchable: true, decimals: 2 });
export const flag = kind('boolean', { searchable: true });
export const date = kind('date', { searchable: true });
export const datetime = kind('datetime', { searchable: true });
export const link = (description: string, target: string, more: More = {}): ModelField => ({
  type: 'many2one',
  description,
  target,
  target_model: target,
  searchable: true,
  ...more,
});
/**
 * Reuses link and replaces its type through the extra settings, while target, target_model and
 * searchable stay as link sets them.
 */
export const links = (description: string, target: string, more: More = {}) =>
  link(description, target, { type: 'multi_link', ...more });
/**
 * Of the two placeholders in the domain, back is filled in here, while {id} has no dollar sign and
 * stays as text. With back 'sale' the domain reads [['sale', '=', {id}]].
 */
export const children = (description: string, target: string, back: string, more: More = {}): ModelField => ({
  type: 'one2many',
  description,
  target,
  back,
  // Only rows that belong to this record.
  domain: `[['${back}', '=', {id}]]`,
  ...more,
});
/**
 * Options keep their given order. An option without a color gets no color key at all, rather than
 * one that holds undefined.
 */
export const choice = (
  description: string,
  options: [value: string, label: string, color?: string][],
  more: More = {},
): ModelField => ({
  type: 'selection',
  description,
  searchable: true,
  selection_options: options.map(([value, label, color]) => ({ value, label, ...(color ? { color } : {}) })),
  ...more,
});
/**
 * Read-only unless the extra settings say otherwise, as the value comes from compute.
 */
export const formula = (
  description: string,
  underlying_field_type: string,
  formula_dependencies: string,
  compute: ModelField['compute'],
  more: More = {},
): ModelField => ({
  type: 'formula',
  description,
  underlying_field_type,
  formula_dependencies,
  compute,
  readonly: true,
  ...more,
});

/** Random numbers that repeat at each start. Models have their own seeds, so they don't affect each other. */
export class Dice {
  /**
   * The seed is the whole state and changes with each draw. An added, removed or reordered draw
   * therefore changes all values that come after it.
   */
  constructor(private seed: number) {}
  /** From 0 up to 1, without 1 itself. */
  next(): number {
    // The | 0 wraps the sum to 32 bits, so the state can't grow beyond what the bit operations
    // below handle exactly.
    this.seed = (this.seed + 0x6d2b79f5) | 0;
    // Math.imul keeps the low 32 bits, which a plain product of large numbers would round away. 1
    // | makes the factor odd, so the multiplication loses no bits.
    let mixed = Math.imul(this.seed ^ (this.seed >>> 15), 1 | this.seed);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // Bit operations give signed numbers. >>> 0 makes them unsigned, so -1 becomes 4294967295 and
    // the result stays just below 1 instead of turning negative.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  }
  /** A whole number from `from` to `to`, both included. */
  number(from: number, to: number): number {
    // The + 1 makes the upper end reachable: for 7 to 16 there are ten values, and a draw of 0.95
    // gives 7 + floor(9.5) = 16.
    return from + Math.floor(this.next() * (to - from + 1));
  }
  /**
   * Needs a list with at least one item: an empty one yields undefined, which the ! hides from the
   * type checker. An item listed twice is twice as likely.
   */
  pick<T>(list: readonly T[]): T {
    return list[Math.floor(this.next() * list.length)]!;
  }
  /**
   * As a draw is never 1, a part of 1 is true each time and a part of 0 never is.
   */
  chance(part: number): boolean {
    return this.next() < part;
  }
}

/**
 * Calls make in the order 0, 1, 2 and so on, which keeps draws from shared dice repeatable. A
 * count of 0 gives an empty list.
 */
export const times = (count: number, make: (index: number) => Values): Values[] =>
  Array.from({ length: count }, (_, index) => make(index));

/**
 * Split at single spaces, so a name can't contain one. Adding or removing a name changes which
 * names the same seed picks.
 */
export const first_names =
  'Ada Bruno Carla Diego Elena Farid Greta Hugo Ines Jonas Karin Leon Marta Nils Olga Pablo Quirin Rosa Stefan Teresa Umar Vera Wim Xenia Yusuf Zoe'.split(
    ' ',
  );
/**
 * The apostrophe in O'Brien is the reason for the double quotes, and it puts a name with a quote
 * character into the list.
 */
export const last_names =
  "Almeida Bianchi Castro Dubois Eriksen Fischer García Haas Ivanova Jansen Kowalski Lindqvist Moreau Novak O'Brien Petrov Quispe Rossi Schmidt Tanaka Urbina Vogel Weber Yilmaz Zimmer".split(
    ' ',
  );
