import { runInAction } from 'mobx';
import { has_changes, is_record_dirty } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { latest_records } from '../../records/record/replacing';
import { saved_somewhere } from '../../records/record-ids';
import type { Screen } from './screen';

/**
 * The records with unsaved edits of a screen that is about to be built anew. Its fields go, and their lists with them:
 * edited rows wait in the values of their record.
 */
export function edited_records(screen: Screen): Record[] {
  const { active_record, data } = screen;
  for (const field of data.o2m_fields) field.flush_open_form();
  const records = new Set([...data.records, ...(active_record ? [active_record] : [])]);
  const edited = [...records].filter(is_record_dirty);
  runInAction(() => {
    for (const record of edited) {
      for (const [name, rows] of Object.entries(record.get_changed_childs_records())) {
        record.set_value(
          name,
          rows.map(row => row.get_all_values()),
        );
      }
    }
  });
  return edited;
}

/** A search that takes no edit away, also where it leaves edited rows out. */
export async function keeping_edits(screen: Screen, search: () => unknown): Promise<void> {
  const { records, loads } = screen.data;
  const searched = search();
  if (loads.latest) loads.latest.keeps_edits = true;
  await searched;
  await screen.running_search;
  // Rows of a list have stayed. A form shows one record at a time.
  if (!screen.single_record) return;
  // Saved meanwhile, they are others, with what is still to be saved.
  for (const record of latest_records(records).filter(has_changes)) put_back(screen, record);
}

/** What was carried over a new set-up comes back once the rows are there, or can't be read. */
export async function return_edits(screen: Screen): Promise<void> {
  if (!screen.carried_edits.length) return;
  const { data } = screen;
  await Promise.resolve(screen.running_search).catch(() => {});
  // Another set-up has begun, which brings them back.
  if (screen.data !== data) return;
  const edited = latest_records(screen.carried_edits).filter(is_record_dirty);
  screen.carried_edits = [];
  for (const record of edited) put_back(screen, record);
}

/** Gives an edited record its place back, or its edits to the record that has been read in its stead. */
function put_back(screen: Screen, edited: Record): void {
  const { data, single_record } = screen;
  if (data.records.includes(edited)) return;
  const stored = saved_somewhere(edited.id) && data.get_record_by_id(edited.id);
  if (stored) {
    stored.adopt_edits(edited);
  } else if (single_record) {
    // The record that is being filled in, or one that can't be read just now.
    runInAction(() => {
      data.clearRecords();
      data.addRecord({ existing_record: edited });
      void edited.set_state_attrs();
      screen.set_active_record(edited);
    });
  } else {
    data.addRecord({ existing_record: edited });
  }
}
