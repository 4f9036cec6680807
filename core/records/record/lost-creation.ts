import type { Clause } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/failures';
import { read_apart } from '../group/apart';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';

/** Values of these types come back from the server as they were sent. */
const comparable = new Set([
  'char',
  'text',
  'integer',
  'boolean',
  'selection',
  'date',
  'datetime',
  'many2one',
]);

/** Letters of a text that a search can hold: it travels in an address. */
const longest_text = 200;

/** Some servers take the blanks around a text away. */
const keeps_its_form = (value: unknown) =>
  typeof value !== 'string' || (value !== '' && value.length <= longest_text && value === value.trim());

const session_of = ({ connection }: Screen) => connection.main_screen_group || connection;

/** The newest records that a session has saved, by their models. No list may show them yet. */
const newest_saved = new WeakMap<object, Map<string, RecordId>>();

export function note_newest({ screen, id }: Record) {
  const newest = newest_saved.get(session_of(screen)) ?? new Map<string, RecordId>();
  newest_saved.set(session_of(screen), newest.set(screen.model, Math.max(id, newest.get(screen.model) ?? 0)));
}

/** The newest record of the kind that the app has shown: what a later creation leaves is newer. */
export function newest_known(screen: Screen): number {
  const { model, connection, data } = screen;
  const group = connection.main_screen_group;
  const lists = group ? [...group.screens.values()].filter(each => each.model === model) : [];
  const rows = [data, ...lists.map(each => each.data)].flatMap(list => list.records);
  const saved = newest_saved.get(session_of(screen))?.get(model) ?? 0;
  // Rows of groups have ids of another kind.
  return rows.reduce((newest, { id, grouped_by }) => (grouped_by ? newest : Math.max(newest, id)), saved);
}

/** A search for what a creation whose answer got lost may have left on the server. */
export function search_for_sent(record: Record, sent: RecordValues): Clause[] {
  return Object.entries(sent).flatMap(([name, value]): Clause[] => {
    const type = record.get_field(name)?.type;
    // A link to another new row was sent with an id that only this client knows.
    const is_own_id = type === 'many2one' && typeof value === 'number' && value < 0;
    const is_plain = ['string', 'number', 'boolean'].includes(typeof value) && keeps_its_form(value);
    return name !== 'id' && type && comparable.has(type) && is_plain && !is_own_id
      ? [[name, '=', value]]
      : [];
  });
}

/** The same by the texts alone that a person has typed: a colleague may have changed the rest. Empty without any. */
export function search_for_typed(record: Record, search: Clause[]): Clause[] {
  const is_typed = ([name]: Clause) =>
    ['char', 'text'].includes(record.get_field(name)?.type ?? '') && record.work.edits.is_typed(name);
  return search.some(is_typed) ? search.filter(clause => clause[0] === 'id' || is_typed(clause)) : [];
}

/** Whether a row of the server may have come from these values. */
export function is_like(record: Record, sent: RecordValues, stored: RecordValues): boolean {
  const is_close = ({ name, type }: Field) => {
    const [one, other] = [sent[name], stored[name]];
    return type !== 'float' || typeof one !== 'number' || Math.abs(one - Number(other)) < 0.01;
  };
  const is_equal = ([name, , value]: Clause) => String(stored[name]) === String(value);
  return search_for_sent(record, sent).every(is_equal) && record.screen.fields.every(is_close);
}

/** The newest record that the search finds. A failure also where nothing tells it from others. */
export async function find_sent(
  record: Record,
  search: Clause[],
): Promise<RecordValues | undefined | Failure> {
  if (!record.group || !search.length) return new Failure('refused');
  const newest = { order: [['id', 'DESC']], limit: 1, group_by: [], server_only: true };
  return read_apart(record.group, search, newest);
}
