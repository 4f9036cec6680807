import { made_once } from '../../expr/common/made-once';
import { dated_as, holds_number, type_of } from '../../expr/field-types';
import type { Clause } from '../../expr/types';
import type { Screen } from '../../screens/screen/screen';
import { is_same_value } from '../../session/requests/alike';
import { Failure } from '../../session/requests/failures';
import { session_of } from '../../session/session-owner';
import { read_rows_apart } from '../group/apart';
import type { RecordId, RecordValues } from '../types';
import { field_index } from './field-index';
import type { Record } from './record';

/** The longest text to search for, because the search is part of the address of the request. */
const longest_text = 200;

/**
 * False for values that identify nothing, such as 0 and false, and for texts that the search may miss: some servers trim
 * them.
 */
const identifies = (value: unknown) =>
  !!value && (typeof value !== 'string' || (value.length <= longest_text && value === value.trim()));

/** The highest id of this model that the app knows. A record that is created from now on gets a higher one. */
export function newest_known({ model, connection, data }: Screen): number {
  const group = connection.main_screen_group;
  const lists = group ? [...group.screens.values()].filter(screen => screen.model === model) : [];
  const rows = [data, ...lists.map(screen => screen.data)].flatMap(list => list.records);
  // The id of a group's row is not that of a record.
  const on_device = connection.db_handler?.pool.models[model]?.known_to ?? 0;
  return rows.reduce((newest, { id, grouped_by }) => (grouped_by ? newest : Math.max(newest, id)), on_device);
}

/** Records whose creation was answered, by session. None of them comes from a lost save. */
const created = new WeakMap<object, Set<string>>();
const key_of = ({ screen: { model } }: Record, id: RecordId) => `${model},${id}`;

const created_beside = ({ screen }: Record) => made_once(created, session_of(screen), () => new Set());
export const note_created = (record: Record) => created_beside(record).add(key_of(record, record.id));

type OnScreen = Pick<Record, 'screen'>;

/** Searches by the sent values for the record that a lost save may have created. */
export function search_for_sent({ screen }: OnScreen, sent: RecordValues): Clause[] {
  const { by_name, row_fields } = field_index(screen);
  return Object.entries(sent).flatMap(([name, value]): Clause[] => {
    const field = by_name.get(name);
    // Answers for a list lack the fields that only the form of its rows has, so these can't be compared.
    const type = field && !row_fields.includes(field) && field.type;
    // A link to another unsaved row was sent with a provisional id, which the server doesn't store.
    const is_own_id = type === 'many2one' && typeof value === 'number' && value < 0;
    const is_plain = ['string', 'number', 'boolean'].includes(typeof value) && identifies(value);
    const is_secret = !!field && field.hide_value;
    return name !== 'id' && type && type_of(type).comes_back_as_sent && is_plain && !is_own_id && !is_secret
      ? [[name, '=', value]]
      : [];
  });
}

/**
 * A wider search, in case a colleague has changed the record since: only by typed texts and by dates, as many records
 * share a remark. Empty if the user typed no text.
 */
export function search_for_typed(record: Record, search: Clause[]): Clause[] {
  const type = (name: string) => record.get_field(name)?.type ?? '';
  const is_text = (name: string) => type_of(type(name)).holds === 'text' && record.work.edits.is_typed(name);
  const texts = search.filter(([name]) => is_text(name));
  const others = search.filter(([name]) => name === 'id' || dated_as(type(name)));
  return texts.length ? [...texts, ...others] : [];
}

/**
 * Tells whether the server may have created a stored row from the sent one, and has changed at most `most` of its values.
 * Servers round numbers and work them out, so these may differ. Texts, links and others may only differ if the row was
 * stored for certain, and if at least half of it is as it was sent.
 */
export function comparison(
  screen: Screen,
  { values, is_stored }: { values: RecordValues; is_stored: boolean },
): (stored: RecordValues, most: number) => boolean {
  const numbers = screen.fields
    .filter(({ name, type }) => holds_number(type) && typeof values[name] === 'number')
    .map(({ name }) => name);
  const others = search_for_sent({ screen }, values).flatMap(([name]) =>
    numbers.includes(name) ? [] : name,
  );
  const compared = [...others, ...numbers];
  return (stored, most) => {
    let changed = 0;
    // A row without any text or link, such as a measurement, can't be told from others with other numbers.
    let is_alike = others.length > 0;
    for (let at = 0; at < compared.length; at++) {
      if (is_same_value(values[compared[at]], stored[compared[at]])) continue;
      if (++changed > most) return false;
      if (at < others.length) is_alike = false;
    }
    return !changed || is_alike || (is_stored && changed * 2 <= compared.length);
  };
}

/**
 * The newest record that the search finds, without those that the app knows to have created. A failure also if the
 * search is empty, because then nothing identifies the record.
 */
export async function find_sent(
  record: Record,
  search: Clause[],
): Promise<RecordValues | undefined | Failure> {
  if (!record.group || !search.length) return new Failure('refused');
  const others = created_beside(record);
  const newest = { order: [['id', 'DESC']], limit: others.size + 1, server_only: true };
  const rows = await read_rows_apart(record.group, search, newest);
  return rows instanceof Failure ? rows : rows.find(({ id }) => !others.has(key_of(record, id)));
}
