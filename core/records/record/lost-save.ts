import type { Clause } from '../../expr/types';
import { ask_about_twin } from '../../session/notices/questions';
import { in_background } from '../../session/requests/background';
import { Failure, tell_failure } from '../../session/requests/failures';
import { session_services } from '../../session/services';
import { is_session_over } from '../../session/session-owner';
import { drop_errors } from '../action/errors-told';
import { saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';
import { work_pressed_on } from './before-save';
import { find_sent, newest_known, search_for_sent, search_for_typed } from './lost-creation';
import { tell_no_answer } from './not-done';
import type { Record } from './record';
import { latest_record } from './replacing';
import { saves_ended } from './runs';
import { find_sent_rows, type RowsSaved } from './sent-lists';

/** A save whose answer got lost. The server may have done it, so the app finds out before it saves the record again. */
export type LostSave =
  | { kind: 'update' }
  | {
      /** The record itself may have been created. */
      kind: 'creation';
      /** Finds the record if it was created. Empty if no search can tell it from others. */
      search: Clause[];
      /** The highest id of this model that the app knew before the first try. The lost record has a higher one. */
      newest: number;
      /** Call this once it is known whether the record was created. */
      rows_saved: RowsSaved;
      /** The server has refused this search before. */
      refused?: boolean;
    }
  | { /** The user has recognised `row` as the record that was created. */ kind: 'found'; row: RecordValues };

/**
 * Returns what to remember of a save if its answer gets lost. Call this right before the request: later, a list of the app
 * may already show the created record, or the app may have ended. Remove `sending` when the answer is there.
 */
export function note_sending(record: Record, sent: RecordValues | false, rows_saved: RowsSaved): LostSave {
  const { screen, work } = record;
  work.sending = left_if_lost(record, sent, rows_saved);
  session_services.kept_forms?.(screen.connection).store();
  return work.sending;
}

function left_if_lost(record: Record, sent: RecordValues | false, rows_saved: RowsSaved): LostSave {
  if (saved_somewhere(record.id)) return { kind: 'update' };
  const { lost } = record.work;
  const newest = lost?.kind === 'creation' ? lost.newest : newest_known(record.screen);
  const search = sent ? [...search_for_sent(record, sent), ['id', '>', newest] satisfies Clause] : [];
  return { kind: 'creation', newest, search, rows_saved };
}

/** Looks for the record that the lost save may have created. If there is a similar one, the user decides. */
export async function is_free_to_create(
  record: Record,
  lost: LostSave & { kind: 'creation' },
): Promise<boolean> {
  const { screen, work } = record;
  const typed = search_for_typed(record, lost.search);
  const twin =
    (await find_sent(record, lost.search)) ?? (typed.length ? await find_sent(record, typed) : undefined);
  if (is_session_over(screen)) return false;
  if (twin === undefined) {
    lost.rows_saved(false);
    return true;
  }
  // Both answers save again, and go on with what was pressed. If the user closes the question, the next save asks again.
  const press_again = work_pressed_on(record);
  const go_on = (found?: RecordValues) => () => {
    lost.rows_saved(!!found);
    work.lost = found && { kind: 'found', row: found };
    in_background(press_again?.());
  };
  const ask = (found?: RecordValues) => {
    // The server can be reached again, and this question is all that is left to say about the record.
    drop_errors(screen.connection, [record]);
    ask_about_twin(screen.connection, found, go_on(), go_on(found));
  };
  if (!(twin instanceof Failure)) ask(twin);
  else if (twin.kind === 'refused' && (lost.refused || !lost.search.length)) ask();
  else {
    // After a passing fault, the next try may succeed. A server that refuses the search will refuse it again, so from
    // then on the user decides.
    work.lost = { ...lost, refused: lost.refused || twin.kind === 'refused' };
    tell_no_answer(record);
  }
  return false;
}

/**
 * Gives new rows the ids that the server created them under, after a running save has ended or an answer got lost.
 * False if the server can't tell now, which the user has been told.
 */
export async function find_lost_rows(holder: Record, given?: readonly Record[]): Promise<boolean> {
  await saves_ended(holder);
  const rows = given ?? Object.values(latest_record(holder).get_childs_records()).flat();
  if (await find_sent_rows(rows)) return true;
  tell_failure(holder.screen, 'repeat');
  return false;
}
