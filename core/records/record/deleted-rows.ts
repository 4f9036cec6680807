import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { Failure } from '../../session/requests/failures';
import { few_at_once } from '../../session/requests/few-at-once';
import { read_stored } from '../group/apart';
import type { RecordGroup } from '../record-group';
import { known_to_server } from '../record-ids';
import { is_one2many } from './field-index';
import type { Record } from './record';
import { read_row } from './reload';

async function missing_on_server(list: RecordGroup, rows: readonly Record[]): Promise<readonly Record[]> {
  const { data_origin = 'standard' } = list.screen;
  if (data_origin === 'model_mixin') {
    // Rows of two models may share an id, so read each one by itself.
    const read = await few_at_once(rows, row => read_row(row, { server_only: true }));
    return rows.filter((_, place) => read[place] === undefined);
  }
  const ids = rows.map(({ id }) => id);
  const stored = data_origin === 'standard' && (await read_stored(list, ids));
  if (!stored || stored instanceof Failure) return [];
  const found = new Set(stored.map(({ id }) => id));
  return rows.filter(({ id }) => !found.has(id));
}

/** Finds the rows that a colleague has deleted on the server. The server would refuse every save that includes them. */
async function find_deleted(list: RecordGroup, among: readonly Record[]): Promise<readonly Record[]> {
  const { screen } = list;
  const known = among.filter(({ id, grouped_by }) => known_to_server(id) && !grouped_by);
  if (!known.length || list.single_record) return [];
  const missing = await missing_on_server(list, known);
  if (!missing.length) return [];
  // If the record around the list was deleted as well, none of this can be saved, and the refusal has said why.
  const form = screen.field_instance && screen.field_instance.layout_screen;
  const around = form && form.active_record;
  if (around && known_to_server(around.id) && (await missing_on_server(form.data, [around])).length)
    return [];
  // Selected rows may be on another page.
  const present = new Set([...list.records, ...(screen.selected_records ?? [])]);
  return missing.filter(row => present.has(row));
}

/** Removes deleted rows, and tells the user. The other rows keep their edits and stay selected. */
function take_off(list: RecordGroup, gone: readonly Record[], goes_on = false) {
  if (!gone.length) return;
  const { screen, connection } = list;
  const left = screen.selected_records?.filter(row => !gone.includes(row));
  list.removeStored(gone);
  if (screen.field_instance && is_one2many(screen.field_instance)) screen.field_instance.update_totals();
  if (left) screen.set_selected_record?.(left);
  const names = gone.map(row => row.get_value('rec_name') || row.id).join(', ');
  // The server's refusal speaks of "this record". Users would take that for the record around the list.
  const text = screen.field_instance
    ? 'Deleted meanwhile from "{list}": {names}. The record itself is still there, and can be saved.'
    : goes_on
      ? 'Left out, because it was deleted meanwhile: {names}'
      : 'Deleted meanwhile, and taken off the list: {names}';
  const list_name = screen.field_instance ? screen.field_instance.description : '';
  const message = translated(connection.locale, text, { names, list: list_name });
  connection.notifications.addSnack({ message, level: 'warning' });
}

/** Removes the rows of a list that a colleague has deleted, and tells the user. */
export async function drop_deleted_rows(list: RecordGroup, among = list.records): Promise<void> {
  take_off(list, await find_deleted(list, among));
}

/**
 * Call this when the server has refused these records, or those in `refused`. If a colleague has deleted some, returns
 * the others, so that the action can go on with them.
 */
export async function without_deleted(
  { data }: Screen,
  records: readonly Record[],
  refused = records,
): Promise<readonly Record[] | undefined> {
  const gone = new Set(await find_deleted(data, refused));
  const left = records.filter(record => !gone.has(record));
  const goes_on = gone.size > 0 && left.length > 0 && (refused === records || gone.size === refused.length);
  take_off(data, [...gone], goes_on);
  return goes_on ? left : undefined;
}
