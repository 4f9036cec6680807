import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import { known_to_server } from './record-ids';
import type { RecordId } from './types';

/** Arguments that tell the server which record the screen's own records belong to. */

export function saved_parent({ parent }: Screen): { _parent?: { model: string; id: RecordId } } {
  const record = parent && parent.active_record;
  return parent && record && known_to_server(record.id)
    ? { _parent: { model: parent.model, id: record.id } }
    : {};
}

/** A dialog also names the view that it was opened from. */
export function dialog_parent({ modal, parent }: Screen): {
  _parent?: { view_id: ViewId; active_record: RecordId | false };
} {
  if (!modal || !parent) return {};
  const { id: view_id, active_record } = parent;
  return { _parent: { view_id, active_record: active_record ? active_record.id : false } };
}
