import { runInAction } from 'mobx';
import { own } from '../records/by-name';
import { type OwnDefaults, put_defaults } from '../records/record/defaults';
import type { Record } from '../records/record/record';
import { names_to_save } from '../records/record/values';
import type { RecordValues } from '../records/types';
import { in_background } from '../session/requests/background';

/*
 * Calendars and boards change values without a form: by a new place, or for a record that is created in a place. As
 * after an edit in a form, the server is asked what follows from these values, and a save waits for its answer.
 */

/** Sets the values of a new place. If no answer comes, the save that waits for it fails, and the move is undone. */
export function set_place(record: Record, values: RecordValues): void {
  // The last argument marks the values as changed even if the view lacks these fields.
  record.set_values(values, false, true);
  const asked = Object.keys(values).filter(name => record.screen.needs_server_on_change(name));
  if (!asked.length) return;
  // The server calculates with all values of the record. Read them again, as this view may have been open for hours.
  const reading = record.reload_values({ keep_changes: true }).catch(() => false);
  record.note_coming('late', reading);
  in_background(record.server_on_change(asked));
}

/** Undoes a move, and what the server has filled in because of it. `former` are all values before the move. */
export function take_back_place(record: Record, former: RecordValues): void {
  const names = names_to_save(record).flatMap(name => [name, `${name}.`]);
  runInAction(() => {
    for (const name of names) record.discard_field_edit(name, own(former, name));
  });
}

/** Fills in the place where the user creates a record. */
export function begin_in_place(record: Record, names: string[], values: OwnDefaults): void {
  put_defaults(record, values);
  in_background(record.run_default_on_change(names));
}
