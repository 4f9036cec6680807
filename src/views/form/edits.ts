import type { One2ManyField } from '../../../core/fields/one2many/one2many';
import { fill_new_record } from '../../../core/records/record/defaults';
import { saved_somewhere } from '../../../core/records/record-ids';
import type { Screen } from '../../../core/screens/screen/screen';

/** A new record that was begun without a connection gets its defaults; what has been typed stays. */
export function ask_defaults_again({ active_record: record }: Screen) {
  if (record && !saved_somewhere(record.id) && record.work.lacks_defaults) void fill_new_record(record);
}

/** Empties a form that is being left, so that nothing of its edits is there when it is opened again. */
export function give_up_edits(screen: Screen) {
  const { data } = screen;
  for (const field of data.o2m_fields) (field as One2ManyField).release();
  data.clearRecords();
  data.setChanged(false);
  screen.set_active_record(false);
}
