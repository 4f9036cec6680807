import type { Json } from '../expr/types';
import type { Screen } from '../screens/screen/screen';

/** What requests say of the record that a screen's own records belong to. */

export function saved_parent({ parent }: Screen): { _parent?: Json } {
  const record = parent && parent.active_record;
  return parent && record && record.id > 0 ? { _parent: { model: parent.model, id: record.id } } : {};
}

/** A dialog names the view that it was opened from, too. */
export function dialog_parent({ modal, parent }: Screen): { _parent?: Json } {
  if (!modal || !parent) return {};
  const { id: view_id, active_record } = parent;
  return { _parent: { view_id, active_record: active_record ? active_record.id : false } };
}
