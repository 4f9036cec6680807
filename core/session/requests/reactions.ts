import type { RecordValues } from '../../records/types';
import { is_same_value } from './alike';

/** The fields that have another value in an answer than in its question. Many servers repeat all that they were sent. */
export const changed_in = (answer: RecordValues, sent: RecordValues): string[] =>
  Object.keys(answer).filter(name => !name.endsWith('.') && !is_same_value(sent[name], answer[name], 0));

/** For each model and field: what the server fills in when this field is changed. */
export type KnownReactions = readonly (readonly [change: string, filled: readonly string[]])[];

/**
 * Only the server knows which values follow from others, such as the price from the product. This remembers what it has
 * filled in after each single change, because without a network, these values are wrong once the other one has changed.
 */
export class Reactions {
  private known = new Map<string, readonly string[]>();
  private keep?: (known: KnownReactions) => void;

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
    const change = `${model} ${field}`;
    const former = this.known.get(change) ?? [];
    // After a change of a list, the server may also give defaults to what is empty. They don't follow from the list.
    const is_default = (name: string) => Array.isArray(sent[field]) && !sent[name];
    const is_filled = (name: string) =>
      name !== field && !Array.isArray(answer[name]) && !Array.isArray(sent[name]) && !is_default(name);
    const filled = new Set([...former, ...changed_in(answer, sent).filter(is_filled)]);
    if (filled.size === former.length) return;
    this.known.set(change, [...filled]);
    this.keep?.([...this.known]);
  }

  /** What the server fills in after a change of these fields. */
  to(model: string, fields: Iterable<string>): string[] {
    return [...new Set([...fields].flatMap(field => this.known.get(`${model} ${field}`) ?? []))];
  }
}
