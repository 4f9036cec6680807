import { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';

/**
 * A record for entering single values in an editor. It is in no list, follows none of the view's conditions, and sends
 * nothing to the server. `store` sets a value silently; `on_edit` is called for edits of the user.
 */
export function scratch_record(screen: Screen, on_edit?: (record: Record, names: string[]) => void): Record {
  const record = new Record({ id: -1 }, screen);
  record.is_scratch = true;
  record._set_state_attrs({});
  record.server_on_change = async () => {};
  if (on_edit) record.set_on_change_callback(on_edit);
  return record;
}
