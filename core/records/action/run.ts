import { runInAction } from 'mobx';
import { script_run } from '../../expr/scripts/caller';
import type { Screen } from '../../screens/screen/screen';
import { work_timeout } from '../../session/connection/timeout';
import { refusal_of } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import {
  Failure,
  is_lost,
  message_of_lost,
  type Refusal,
  tell_failure,
  tell_refusal,
  Unsent,
} from '../../session/requests/failures';
import { ask, type Shape } from '../../session/requests/reading';
import { type WriteMethod, write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { own } from '../by-name';
import { type SavedParent, saved_parent } from '../parent';
import { without_deleted } from '../record/deleted-rows';
import { has_changes, is_closed } from '../record/edits';
import { names_in_message } from '../record/name';
import { before_work } from '../record/not-done';
import { work_sent } from '../record/outcomes';
import type { Record } from '../record/record';
import { reload_stored } from '../record/reload';
import { latest_records, note_unsaved, server_id } from '../record/replacing';
import { at_work_on } from '../record/runs';
import { take_errors } from '../record/save';
import { handle_workflow_waiting, look_for_outcome, send_refused, unwrap_waiting } from '../workflow/waits';
import { note_saved_before, was_saved_before } from './change-data';
import { list_around, save_with_parent } from './embedded-rows';
import { watch_errors } from './errors-told';
import { validate_records } from './steps';

/**
 * What to do if the answer of an action got lost, by type. All of these would be done twice by another press. If the
 * records show whether the work was done, they are read again at once. Links, saves and deletions are not in this
 * table: `save_record` and `delete_records` look at the server before they send again.
 */
const if_lost = {
  batch_update: 'look at records',
  classmethod: 'look at records',
  custom_method: 'look at records',
  method: 'look at records',
  workflow: 'look at records',
  report: 'uncertain',
  send_email: 'uncertain',
} as const;

/** Any answer of a server method that is no refusal. */
const is_outcome: Shape<unknown> = (answer): answer is unknown => answer !== undefined && !refusal_of(answer);

/** True for the answer of a method that returns nothing. A read without content gives an empty text. */
const is_nothing = (answer: unknown) => answer === null || answer === '';

/** Runs `work`, and lets the other buttons of a form wait for it. */
export async function others_wait<T>(
  screen: Screen,
  records: readonly Record[],
  work: () => Promise<T>,
): Promise<T> {
  const running = work();
  if (!screen.single_record) return running;
  // `one_run` notes a run right after it has begun.
  await null;
  return running.finally(work_sent(screen, records, at_work_on(screen, records)));
}

/** Runs an action on the server. If it fails, the user has been told. */
export async function run_on_server(
  screen: Screen,
  type: keyof typeof if_lost,
  method: WriteMethod | 'GET',
  path: string,
  body: RequestArgs,
  records: readonly Record[] = [],
): Promise<unknown> {
  const { connection } = screen;
  const name = names_in_message(screen, records);
  const answer =
    method === 'GET'
      ? await ask(connection, path, body, is_outcome, { timeout: work_timeout })
      : await write(screen, method, path, body, is_outcome, {
          if_lost: 'caller',
          timeout: work_timeout,
          about: { model: screen.model, ids: records.map(({ id }) => id), name, is_whole: true },
        });
  if (is_session_over(screen)) return answer;
  const is_refused = answer instanceof Failure && !is_lost(answer);
  if (!is_refused) send_refused(screen, records, answer);
  if (is_nothing(answer) && if_lost[type] === 'uncertain') tell_failure(screen, 'uncertain', name);
  if (is_lost(answer)) tell_failure(screen, message_of_lost(answer, 'uncertain'), name);
  if (is_refused && method === 'GET') tell_refusal(connection, answer);
  // A report changes nothing.
  if (type === 'report' || answer instanceof Unsent) return answer;
  // A colleague may have done the work already. Then the records must show that, and offer what comes next.
  if (is_refused) reload_stored(screen, records);
  if ((is_lost(answer) || is_nothing(answer)) && if_lost[type] === 'look at records')
    in_background(look_for_outcome(screen, records));
  else screen.show_work(records, { in_place: is_refused });
  return answer;
}

/** Shows on the records what a refusal says about them. */
export function apply_refusal(records: readonly Record[], answer: Refusal) {
  runInAction(() => {
    for (const record of records) {
      const errors = own(answer.invalid_fields, String(server_id(record.screen, record)));
      if (errors) take_errors(record, errors);
      if (answer.record_status === undefined) continue;
      record.store({ record_status: answer.record_status });
      record.set_record_status();
    }
  });
}

/** Saves the records before other work. Returns them as the server knows them, or false if one was refused. */
export async function save_first(
  screen: Screen,
  given: readonly Record[],
): Promise<readonly Record[] | false> {
  if (list_around(screen)) return save_with_parent(screen, given);
  const save = screen.default_save_action;
  if (!save) return validate_records(given) && given;
  const others = new Set(given.filter(record => was_saved_before(record) || is_closed(record)));
  const saved = await save.executeCreateUpdate(given.filter(record => !others.has(record)));
  return saved && [...others, ...saved];
}

interface RecordRun {
  type: keyof typeof if_lost;
  path: string;
  body(records: readonly Record[], parent: SavedParent): RequestArgs;
  /** Used instead of `save_first`. */
  save?: typeof save_first;
  /** Whether the request has all edits of a record that was not saved first. Otherwise, they stay unsaved. */
  sends_edits?(record: Record): boolean;
}

/**
 * Every method that works on records goes through here. Saves the records, calls the method and follows its
 * background steps. Returns the method's answer and its records, or false if something was refused or failed.
 */
export function run_on_records(screen: Screen, given: readonly Record[], run: RecordRun): Promise<RunResult> {
  // A script may go on after a refusal, which the user must still see.
  const note_end = script_run() ? () => {} : watch_errors(screen.connection, given);
  const running = others_wait(screen, given, () => save_and_run(screen, given, run));
  running.then(note_end, () => {});
  return running;
}

type RunResult = { records: readonly Record[]; result: unknown } | false;

async function save_and_run(screen: Screen, given: readonly Record[], run: RecordRun): Promise<RunResult> {
  const { type, path, body, save = save_first, sends_edits } = run;
  const around = screen.parent_record;
  const records = await before_work(screen, given, () => save(screen, given));
  if (!records) return false;
  // Records that an earlier try has saved are not saved again, so clear the errors that it left on them.
  runInAction(() => {
    for (const record of records)
      if (Object.keys(record._errors).length && !has_changes(record)) record.set_errors({});
  });
  const sent = body(records, saved_parent(screen, around));
  // After a save, what still counts as changed was typed later.
  const with_edits: Record[] = [];
  for (const record of records) {
    // A save that is running keeps its own `sent_at`, or its edits would be saved again.
    if (record.work.is_saving) continue;
    const has_edits = records === given && !!sends_edits?.(record);
    record.note_sent(has_edits);
    if (has_edits) with_edits.push(record);
  }
  const answer = await run_on_server(screen, type, 'POST', path, sent, records);
  if (answer instanceof Failure) {
    with_edits.forEach(note_unsaved);
    apply_refusal(latest_records(records), answer);
    note_saved_before(records);
    const left = !is_lost(answer) && (await without_deleted(screen, records));
    if (left && !is_session_over(screen)) return save_and_run(screen, left, run);
  }
  // A method that returns nothing gives no records, so nothing follows from it.
  if (!answer || answer instanceof Failure) return false;
  const { body: result, waiting } = unwrap_waiting(answer);
  handle_workflow_waiting(screen, waiting);
  return { records, result };
}
