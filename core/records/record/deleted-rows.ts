import { Failure } from '../../session/failures';
import { translated } from '../../session/translated';
import { read_stored } from '../group/apart';
import type { RecordGroup } from '../record-group';
import { known_to_server } from '../record-ids';

/**
 * Somebody else may have deleted a row of a list: nothing would ever be accepted with it. It leaves the list, with a word
 * about it. The other rows keep their edits, and stay selected.
 */
export async function drop_deleted_rows(list: RecordGroup, among = list.records): Promise<void> {
  const { screen, connection } = list;
  const known = among.filter(({ id, grouped_by }) => known_to_server(id) && !grouped_by);
  if (!known.length || list.single_record || (screen.data_origin ?? 'standard') !== 'standard') return;
  const ids = known.map(({ id }) => id);
  const stored = await read_stored(list, ids);
  if (stored instanceof Failure) return;
  const found = new Set(stored.map(({ id }) => id));
  const shown = new Set(list.records);
  const gone = known.filter(row => !found.has(row.id) && shown.has(row));
  if (!gone.length) return;
  const left = screen.selected_records?.filter(row => !gone.includes(row));
  list.removeStored(gone);
  if (left) screen.set_selected_record?.(left);
  const names = gone.map(row => row.get_value('rec_name') || row.id).join(', ');
  // The server speaks of "this record", which people would take for the one that has the list.
  const text = screen.field_instance
    ? 'Deleted meanwhile from "{list}": {names}. The record itself is still there, and can be saved.'
    : 'Deleted meanwhile, and taken off the list: {names}';
  const list_name = screen.field_instance ? screen.field_instance.description : '';
  const message = translated(connection.locale, text, { names, list: list_name });
  connection.notifications.addSnack({ message, level: 'warning' });
}
