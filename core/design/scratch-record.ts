import { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';

/**
 * A record on which an editor draws single values. It belongs to no list, follows none of its view's conditions,
 * and asks the server nothing. `store` puts a value in without a word; `on_edit` hears what a person changes.
 */
export function scratch_record(screen: Screen, on_edit?: (record: Record, names: string[]) => void): Record {
  const record = new Record({ id: -1 }, screen);
  record.is_scratch = true;
  record._set_state_attrs({});
  record.server_on_change = async () => {};
  if (on_edit) record.set_on_change_callback(on_edit);
  return record;
}
