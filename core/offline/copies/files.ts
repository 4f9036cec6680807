import type { RecordValues, StoredRow } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { is_object } from '../../session/requests/answers';
import type { Database } from '../database';
import type { LightTransaction } from '../saves/outbox';
import { rows_of } from '../saves/values';

/*
 * A photo that was taken offline is stored once: in the transaction that sends it. The copy of its record only has its
 * name, so the records of a day's work can be searched, listed and updated without reading their photos.
 */

/** A new file as a form sends it. */
const is_new_file = (value: unknown): value is { [name: string]: unknown } =>
  is_object(value) && !!value.data_changed && !!value.data;

/** The value that a copy keeps. Forms show it like a file that is on the server. */
export const without_content = (value: unknown): unknown =>
  is_new_file(value) ? { ...value, id: true, data: null, data_changed: false } : value;
const lacks_content = (value: unknown) => is_object(value) && value.id === true && !value.data;

/** The file that a save sends in this field of a record, which can be a row in the list of another one. */
const file_in = (records: readonly RecordValues[], id: number, name: string): unknown =>
  records
    .map(record => {
      if (record.id === id && is_object(record[name])) return record[name];
      const rows = rows_of(record).flatMap(([, each]) => each);
      return file_in(rows, id, name);
    })
    .find(Boolean);

/** Adds the waiting files that a view shows to rows from the device's copies. */
export async function with_files<Row extends StoredRow>(
  store: Database,
  model: string,
  rows: readonly Row[],
  view_id?: ViewId,
): Promise<Row[]> {
  const shown = await store.fields_handler.names_of(view_id);
  const complete = async (row: Row) => {
    const names = Object.keys(row).filter(
      name => lacks_content(row[name]) && (!shown.size || shown.has(name)),
    );
    const files: RecordValues = {};
    for (const name of names) files[name] = (await find_file(store, model, row.id, name)) ?? row[name];
    return names.length ? { ...row, ...files } : row;
  };
  return Promise.all(rows.map(complete));
}

/** The file that was saved last. Undefined if the server has it already. */
async function find_file(store: Database, model: string, id: number, name: string): Promise<unknown> {
  const transactions = store.pending.transactions_of(store.get_record_id(model, id));
  const file_of = ({ args }: LightTransaction) => file_in(Object.values(args.values ?? {}), id, name);
  const [last] = (await store.outbox.all())
    .filter(each => transactions.includes(each._id) && file_of(each))
    .sort((one, other) => Date.parse(other.created_at) - Date.parse(one.created_at));
  const whole = last && (await store.outbox.read(last._id));
  const file = whole && file_of(whole);
  return is_new_file(file) ? file : undefined;
}
