import { escape_text } from '../../expr/common/html-scanner';
import { shows_value } from '../../expr/field-types';
import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { Failure } from '../../session/requests/failures';
import { ask, list_of, object_with } from '../../session/requests/reading';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordId, RecordValues } from '../types';
import type { Record } from './record';

/** The value of the first field that has one. */
function first_value(record: Record): string {
  const fields = record.screen.fields.filter(({ type, visible }) => visible && shows_value(type));
  return fields.map(field => field.get_string_value(record)).find(Boolean) ?? '';
}

/** The name by which users know the record. Empty if it has none. */
export function name_of(record: Record): string {
  const given = String(record.get_value('rec_name') || '');
  // Servers name a record such as a line by its id, like "Sale line: #453", which no user knows. But "Table 5" is a name.
  const is_known = given && !new RegExp(`(^|[#,])${record.id}$`).test(given);
  const name = is_known ? given : record.mobile_record_title || (given && first_value(record)) || given;
  // In a new record, the title "{number} - {party}" is just " - ".
  if (/[\p{L}\p{N}]/u.test(name)) return name;
  // The server gives records their names. A record that was created offline has none yet, so the device builds one.
  const { connection, model } = record.screen;
  const is_made_here = saved_somewhere(record.id) && !known_to_server(record.id);
  return (is_made_here && model && connection.db_handler?.title_of(model, record._values)) || '';
}

/** What a message says that concerns these records, as the screen may show others by now. */
export function names_in_message({ connection }: Screen, records: readonly Record[]): string {
  const [first, second] = records;
  if (second) return translated(connection.locale, '{count} records', { count: records.length });
  return first ? name_of(first) : '';
}

/** The same as the first line of a dialog. */
export function names_in_dialog(screen: Screen, records: readonly Record[]): string {
  const names = names_in_message(screen, records);
  return names && `<p><b>${escape_text(names)}</b></p>`;
}

/** Like `name_of`. A new record has no name yet, so users know it by what they have typed first. */
export function name_or_start(record: Record): string {
  if (saved_somewhere(record.id)) return name_of(record) || `#${record.id}`;
  const { screen, work } = record;
  const typed = screen.fields.filter(({ name, visible }) => visible && work.edits.is_typed(name));
  const texts = typed.flatMap(field => field.get_string_value(record) || []);
  return texts.slice(0, 2).join(', ').slice(0, 80);
}

const are_named = list_of(object_with<RecordValues>({}));

/** The name of any record, even if the screen doesn't show it. */
export async function find_name(screen: Screen, model: string, id: RecordId): Promise<string> {
  const record = model === screen.model && screen.get_record_by_id(id);
  const known = record && name_of(record);
  if (known) return known;
  const path = `/data/${encodeURIComponent(model)}/search_read`;
  const args = { domain: JSON.stringify([['id', '=', id]]), limit: 1 };
  const rows = await ask(screen.connection, path, args, are_named);
  const name = rows instanceof Failure ? '' : rows[0]?.rec_name;
  return String(name || `#${id}`);
}
