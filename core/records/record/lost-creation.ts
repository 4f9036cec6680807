import { made_once } from '../../expr/common/made-once';
import { type_of } from '../../expr/field-types';
import type { Clause } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/failures';
import { session_of } from '../../session/session-owner';
import { read_rows_apart } from '../group/apart';
import type { RecordId, RecordValues } from '../types';
import { field_index } from './field-index';
import type { Record } from './record';

/** Letters of a text that a search can hold: it travels in an address. */
const longest_text = 200;

/** Some servers take the blanks around a text away. */
const keeps_its_form = (value: unknown) =>
  typeof value !== 'string' || (value !== '' && value.length <= longest_text && value === value.trim());

/** The newest record of the kind that the app has shown: what a later creation leaves is newer. */
export function newest_known({ model, connection, data }: Screen): number {
  const group = connection.main_screen_group;
  const lists = group ? [...group.screens.values()].filter(screen => screen.model === model) : [];
  const rows = [data, ...lists.map(screen => screen.data)].flatMap(list => list.records);
  // Rows of groups have ids of another kind.
  return rows.reduce((newest, { id, grouped_by }) => (grouped_by ? newest : Math.max(newest, id)), 0);
}

/** What each session has created: none of it is what another creation has left. */
const created = new WeakMap<object, Set<string>>();
const key_of = ({ screen: { model } }: Record, id: RecordId) => `${model},${id}`;

const created_beside = ({ screen }: Record) => made_once(created, session_of(screen), () => new Set());
export const note_created = (record: Record) => created_beside(record).add(key_of(record, record.id));

/** A search for what a creation whose answer got lost may have left on the server. */
export function search_for_sent(record: Record, sent: RecordValues): Clause[] {
  const { by_name, row_fields } = field_index(record.screen);
  return Object.entries(sent).flatMap(([name, value]): Clause[] => {
    const field = by_name.get(name);
    // The server leaves out of a list what only the form of its rows asks for, so nothing can be compared with it.
    const type = field && !row_fields.includes(field) && field.type;
    // A link to another new row was sent with an id that only this client knows.
    const is_own_id = type === 'many2one' && typeof value === 'number' && value < 0;
    const is_plain = ['string', 'number', 'boolean'].includes(typeof value) && keeps_its_form(value);
    return name !== 'id' && type && type_of(type).comes_back_as_sent && is_plain && !is_own_id
      ? [[name, '=', value]]
      : [];
  });
}

/**
 * The same by the texts that a person has typed, and by the dates, as many records have the same remark: a colleague may
 * have changed the rest. Empty without such a text.
 */
export function search_for_typed(record: Record, search: Clause[]): Clause[] {
  const is_a = (name: string, ...types: string[]) => types.includes(record.get_field(name)?.type ?? '');
  const texts = search.filter(([name]) => is_a(name, 'char', 'text') && record.work.edits.is_typed(name));
  const others = search.filter(([name]) => name === 'id' || is_a(name, 'date', 'datetime'));
  return texts.length ? [...texts, ...others] : [];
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
  const others = created_beside(record);
  const newest = { order: [['id', 'DESC']], limit: others.size + 1, group_by: [], server_only: true };
  const rows = await read_rows_apart(record.group, search, newest);
  return rows instanceof Failure ? rows : rows.find(({ id }) => !others.has(key_of(record, id)));
}
