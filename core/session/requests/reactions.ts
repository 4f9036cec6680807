import { is_set } from '../../expr/common/is-set';
import type { RecordValues } from '../../records/types';
import { is_same_value } from './alike';

/** The fields that have another value in an answer than in its question. Many servers repeat all that they were sent. */
export const changed_in = (answer: RecordValues, sent: RecordValues): string[] =>
  Object.keys(answer).filter(name => !name.endsWith('.') && !is_same_value(sent[name], answer[name], 0));

/** What the server fills in when a field is changed, by the keys of `key_of`. */
export type KnownReactions = readonly (readonly [key: string, filled: readonly string[]])[];

/**
 * The server may fill in a quantity where there is none, but leave another one as it is. So the device remembers apart from
 * this which values the server replaces.
 */
const key_of = (model: string, field: string, replaces: boolean) =>
  `${model} ${field}${replaces ? ' replaces' : ''}`;

/**
 * Only the server knows which values follow from others, such as the price from the product. This remembers what it has
 * filled in after each single change, because without a network, these values are wrong once the other one has changed.
 */
export class Reactions {
  private known = new Map<string, readonly string[]>();
  private keep?: (known: KnownReactions) => void;
  /** The values that the server has given last after each single change. */
  private readonly given = new Map<string, unknown>();

  /** Takes over what the device has kept, and tells it what is new from now on. */
  begin(known: KnownReactions, keep: (known: KnownReactions) => void) {
    this.known = new Map(known);
    this.keep = keep;
  }

  /** Notes an answer. `sent` are the values of the question. */
  note(model: string, asked: readonly string[], answer: RecordValues, sent: RecordValues) {
    const [field] = asked;
    // After several changes at once, nothing tells to which of them the server has reacted.
    if (!field || asked.length > 1) return;
    const is_filled = (name: string) =>
      name !== field && !Array.isArray(answer[name]) && !Array.isArray(sent[name]);
    const filled = changed_in(answer, sent).filter(is_filled);
    // People who only enter new lines never replace a price. Other products have other prices, but the same default quantity, so
    // a value that differs between two answers follows from the choice.
    const differing = filled.filter(name => {
      const key = `${model} ${field} ${name}`;
      const is_other = this.given.has(key) && !is_same_value(this.given.get(key), answer[name], 0);
      this.given.set(key, answer[name]);
      return is_other;
    });
    const size = this.size;
    for (const replaces of [true, false]) {
      const key = key_of(model, field, replaces);
      const names = filled.filter(name => (is_set(sent[name]) || differing.includes(name)) === replaces);
      if (names.length) this.known.set(key, [...new Set([...(this.known.get(key) ?? []), ...names])]);
    }
    if (this.size > size) this.keep?.([...this.known]);
  }
  private get size(): number {
    return [...this.known.values()].flat().length;
  }

  /** What the server fills in after a change of these fields. `values` are those of the record, if they are known. */
  to(model: string, fields: readonly string[], values?: RecordValues): string[] {
    const known = (replaces: boolean) =>
      fields.flatMap(field => this.known.get(key_of(model, field, replaces)) ?? []);
    const is_empty = (name: string) => !!values && !is_set(values[name]);
    return [...new Set([...known(true), ...known(false).filter(is_empty)])];
  }
}
