import { runInAction } from 'mobx';
import { has_changes, is_record_dirty } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { latest_records } from '../../records/record/replacing';
import { saved_somewhere } from '../../records/record-ids';
import type { Screen } from './screen';

/**
 * Returns the records with unsaved edits before the screen is set up again. The embedded lists are discarded then, so
 * their edited rows are stored in the values of their record.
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

/** Runs a search without losing unsaved edits, even if it doesn't find the edited records. */
export async function keeping_edits(screen: Screen, search: () => unknown): Promise<void> {
  const { records, loads } = screen.data;
  const searched = search();
  if (loads.latest) loads.latest.keeps_edits = true;
  await searched;
  await screen.running_search;
  // A list has kept its edited rows. A form shows only one record, so its edits must be put back.
  if (!screen.single_record) return;
  // A save may have replaced the records during the search. Put back the latest ones if they still have changes.
  for (const record of latest_records(records).filter(has_changes)) put_back(screen, record);
}

/** Puts the unsaved edits back after the screen was set up again, even if its records couldn't be loaded. */
export async function return_edits(screen: Screen): Promise<void> {
  if (!screen.carried_edits.length) return;
  const { data } = screen;
  await Promise.resolve(screen.running_search).catch(() => {});
  // The screen is being set up once more, and will put the edits back afterwards.
  if (screen.data !== data) return;
  const edited = latest_records(screen.carried_edits).filter(is_record_dirty);
  screen.carried_edits = [];
  for (const record of edited) put_back(screen, record);
}

/** Puts an edited record back into the screen. If the record was loaded again, only its edits are copied. */
function put_back(screen: Screen, edited: Record): void {
  const { data, single_record } = screen;
  if (data.records.includes(edited)) return;
  const stored = saved_somewhere(edited.id) && data.get_record_by_id(edited.id);
  if (stored) {
    stored.adopt_edits(edited);
  } else if (single_record) {
    // This is a new record, or one that could not be loaded again.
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
