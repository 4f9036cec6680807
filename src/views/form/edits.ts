import type { One2ManyField } from '../../../core/fields/one2many/one2many';
import type { Screen } from '../../../core/screens/screen/screen';

/** Discards the edits of a form that the user leaves, so that they don't reappear when it opens again. */
export function give_up_edits(screen: Screen) {
  const { data } = screen;
  for (const field of data.o2m_fields) (field as One2ManyField).release();
  data.clearRecords();
  data.setChanged(false);
  screen.set_active_record(false);
}
