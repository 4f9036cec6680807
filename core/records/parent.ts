import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import type { Record } from './record/record';
import { latest_record } from './record/replacing';
import { known_to_server } from './record-ids';
import type { RecordId } from './types';

/** Arguments that tell the server which record the screen's own records belong to. */

export interface SavedParent {
  _parent?: { model: string; id: RecordId };
}
/** `held` is the parent's record when the user pressed. The parent may show another one after a save. */
export function saved_parent({ parent }: Screen, held: Record | false): SavedParent {
  const record = held && latest_record(held);
  return parent && record && known_to_server(record.id)
    ? { _parent: { model: parent.model, id: record.id } }
    : {};
}

/** A dialog also names the view that it was opened from. */
export function dialog_parent({ modal, parent, parent_record }: Screen): {
  _parent?: { view_id: ViewId; active_record: RecordId | false };
} {
  if (!modal || !parent) return {};
  return { _parent: { view_id: parent.id, active_record: parent_record ? parent_record.id : false } };
}
