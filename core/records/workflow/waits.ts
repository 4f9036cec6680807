import { read_json } from '../../expr/common/json';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../../session/connection/connection';
import { missing_in } from '../../session/connection/recovery';
import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost } from '../../session/requests/failures';
import { object_with } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import {
  begin_in_session,
  company_in,
  is_session_over,
  type Owner,
  one_for_each_person,
  this_session,
} from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { find_name, names_in_message } from '../record/name';
import type { Record } from '../record/record';
import { known_to_server } from '../record-ids';
import type { RecordId, WorkflowWait } from '../types';
import { note_failed_step } from './failed-steps';
import { note_seen } from './seen';

const poll_every = 5000;
/** The model that the server names for a run over a set of records. */
const set_run_model = 'brimora.workflow.automatic.execution';
const is_set_run = ({ record }: WorkflowWait) => record?.model === set_run_model;

/** The state of steps: `waits` for given step ids, `busy` for given records. */
interface Status {
  waits?: WorkflowWait[];
  busy?: { [record_id: string]: WorkflowWait[] };
}
const is_status = object_with<Status>({});

const load_status = (owner: Owner, args: RequestArgs) =>
  write(owner, 'POST', '/workflow/waits/status', args, is_status, { silent: true });

interface WaitWatch {
  stop(): void;
}

/** Separates the background steps that an answer reports from the rest of it. */
export function unwrap_waiting(answer: unknown): { body: unknown; waiting: WorkflowWait[] } {
  if (!is_object(answer) || !Array.isArray(answer.waiting)) return { body: answer, waiting: [] };
  const { waiting, ...others } = answer;
  return { body: others.next_action ? others : others.records, waiting };
}

/** Call this when the server has worked on records. It may now take offline changes that it has refused before. */
export function send_refused(
  screen: Screen,
  records: readonly { id: RecordId; model?: string }[],
  answer: unknown,
) {
  const { db_handler } = screen.connection;
  // The work may go on in a form or in the background.
  const goes_on = is_object(answer) && (answer.next_action || unwrap_waiting(answer).waiting.length);
  if (!db_handler || goes_on) return;
  for (const { id, model = screen.model } of records)
    in_background(db_handler.refusals.send_again({ model, ids: [id] }));
}

const running_messages = {
  record: '{node} is running in the background. The record will update when it finishes.',
  set: '{node} is running in the background. The list will update when it finishes.',
  several: '{count} workflow steps are running in the background. The records will update when they finish.',
};

/** How many of the latest steps the device remembers. */
const longest_memory = 100;

/**
 * The background steps that a user has started. The device keeps their ids, because a step can take longer than the system
 * lets the app run.
 */
class StartedSteps {
  /** Where the user has started them. */
  readonly screens = new Map<WorkflowWait['id'], Screen>();
  private former?: Promise<readonly unknown[]>;
  private readonly entry: string;

  constructor(
    readonly connection: Connection,
    person: string,
  ) {
    begin_in_session(this);
    this.entry = connection.storageKey(`brimora_started_steps_${person}`);
  }
  /** The steps of earlier runs of the app. */
  private load(): Promise<readonly unknown[]> {
    this.former ??= this.read().catch(() => []);
    return this.former;
  }
  private async read(): Promise<readonly unknown[]> {
    const ids = read_json(await this.connection.storage.getItem(this.entry));
    return Array.isArray(ids) ? ids : [];
  }
  note(id: WorkflowWait['id'], screen: Screen) {
    this.screens.set(id, screen);
    in_background(this.store());
  }
  private async store() {
    const ids = [...new Set([...(await this.load()), ...this.screens.keys()])];
    await this.connection.storage.setItem(this.entry, JSON.stringify(ids.slice(-longest_memory)));
  }
  async has(id: WorkflowWait['id']): Promise<boolean> {
    return this.screens.has(id) || (await this.load()).includes(id);
  }
}
const started = one_for_each_person((connection, person) => new StartedSteps(connection, person));

/** The tokens of the questions that a user has answered. */
export const answered_by = one_for_each_person(connection =>
  begin_in_session({ connection, tokens: new Set<string>() }),
);

/** Locks the records, tells the user, and follows the steps until they have ended. */
export function handle_workflow_waiting(
  screen: Screen | undefined | false,
  waits: WorkflowWait[] | undefined,
): WaitWatch | null {
  if (!screen || !waits?.length) return null;
  screen.add_workflow_waits(waits);
  for (const wait of waits) {
    started(screen.connection).note(wait.id, screen);
    note_failed_step(screen, wait);
  }
  const [first] = waits;
  const is_set = is_set_run(first);
  const text = waits.length > 1 ? running_messages.several : running_messages[is_set ? 'set' : 'record'];
  const node = first.node || first.workflow || 'A step';
  const message = translated(screen.locale, text, { node, count: waits.length });
  const watched = is_set && waits.find(wait => wait.session_uuid);
  const action = watched
    ? {
        label: translated(screen.locale, 'Watch'),
        callback: () => screen.open_workflow_session(watched.session_uuid, watched),
      }
    : undefined;
  const record = waits.length === 1 && first.record && screen.get_record_by_id(first.record.id);
  const about = names_in_message(screen, record ? [record] : []);
  screen.notifications.addSnack({ message, about, level: 'info', action });
  return watch_waits(
    screen,
    waits.map(({ id }) => id),
  );
}

/** Asks the server again and again until each step has ended. A screen follows each step only once. */
export function watch_waits(screen: Screen, wait_ids: WorkflowWait['id'][]): WaitWatch | null {
  const followed = screen._workflow_watched;
  const own = new Set(wait_ids.filter(id => id && !followed.has(id)));
  if (!own.size) return null;
  for (const id of own) followed.add(id);
  /** Steps that have ended with a question, and its token. They are followed until somebody has answered. */
  const asked = new Map<WorkflowWait['id'], string>();

  // After another user has signed in, this must not go on.
  const session = this_session(screen.connection);
  const stop = () => {
    for (const id of own) followed.delete(id);
    own.clear();
  };
  const is_over = () =>
    !own.size || screen.destroyed || !screen.connection.status || is_session_over(session);

  const company = company_in(screen.connection);
  /** The user works for another company. Their answers would be given in its name. */
  const is_elsewhere = () => {
    const now = company_in(screen.connection);
    return company && now && now !== company;
  };

  const tick = async () => {
    if (is_over()) return stop();
    if (is_elsewhere()) return schedule();
    const answer = await load_status(session, { ids: [...own] });
    if (is_over()) return stop();
    const waits = (!(answer instanceof Failure) && answer.waits) || undefined;
    const { tokens } = answered_by(screen.connection);
    for (const [id, token] of asked) {
      // After the answer, some servers forget the step, some go on naming its question, and some let it run on.
      const wait = waits?.find(wait => wait.id === id);
      const is_open = wait && (wait.state !== 'settled' || !tokens.has(token));
      if (!waits || is_open || !own.delete(id)) continue;
      followed.delete(id);
      await show_result(screen, { id });
    }
    for (const wait of waits ?? []) {
      const { id, next_action } = wait;
      if (wait.state !== 'settled' || !own.has(id)) continue;
      const token = next_action?.pending_token;
      const is_known = asked.has(id) && asked.get(id) === token;
      const is_answered = asked.has(id) && !token;
      if (token) asked.set(id, token);
      else {
        own.delete(id);
        followed.delete(id);
      }
      // A list that was loaded since shows the step as running.
      if (is_known) end_wait(screen, wait);
      else if (is_answered) await show_result(screen, wait);
      else await on_settled(screen, wait).catch(error => console.warn('A settled step:', error?.message));
    }
    if (own.size) schedule();
  };
  const schedule = () => void setTimeout(tick, poll_every);
  schedule();
  return { stop };
}

/** The record is no longer locked by this step. */
function end_wait(screen: Screen, { id, record }: WorkflowWait) {
  screen.remove_workflow_wait(id);
  if (record) screen._apply_workflow_lock(record.id);
}

async function show_result(screen: Screen, wait: WorkflowWait) {
  screen.remove_workflow_wait(wait.id);
  await screen.reload_workflow_result();
  if (wait.record) screen._apply_workflow_lock(wait.record.id);
}

export async function on_settled(screen: Screen, wait: WorkflowWait): Promise<void> {
  const steps = started(screen.connection);
  const is_own = await steps.has(wait.id);
  if (is_session_over(screen)) return;
  const record = wait.record && !is_set_run(wait) && screen.get_record_by_id(wait.record.id);
  if (record) {
    screen.note_work([record]);
    // Whoever has started the step has looked at the record then.
    if (!is_own) note_seen(record);
  }
  await show_result(screen, wait);
  screen.note_workflow_settled(wait);
  if (wait.record) send_refused(screen, [wait.record], wait);
  if (wait.next_action?.type === 'open_form_modal') {
    const pressed = steps.screens.get(wait.id);
    const asks = pressed && !is_session_over(pressed) ? pressed : screen;
    // The form may wait until the user has stopped typing. Meanwhile, other steps may end.
    in_background(asks.open_human_input(wait.next_action, is_set_run(wait) ? [] : wait.record, true, is_own));
    return;
  }
  const step = wait.node || wait.workflow;
  const tell = async (message: string, level: 'error' | 'success', timeout?: number) => {
    // The user may see another record by now.
    const about =
      wait.record && !is_set_run(wait) ? await find_name(screen, wait.record.model, wait.record.id) : '';
    if (!is_session_over(screen)) screen.notifications.addSnack({ message, about, level, timeout });
  };
  if (wait.failed) {
    const text = translated(screen.locale, '{node} failed', {
      node: step || translated(screen.locale, 'A workflow step'),
    });
    const message = wait.message ? `${text}: ${wait.message}` : text;
    note_failed_step(screen, wait, message);
    await tell(message, 'error');
  } else {
    const message = translated(screen.locale, '{node} finished', {
      node: step || translated(screen.locale, 'The workflow step'),
    });
    await tell(message, 'success', 5000);
  }
}

/**
 * Call this if the answer to work got lost. Reads what may have changed, and looks for steps that it may have begun on
 * the `records`.
 */
export async function look_for_outcome(screen: Screen, records: readonly Record[] = []) {
  const steps = () => records.flatMap(({ id }) => screen.workflow_waits_for(id).map(wait => wait.id));
  const known = steps();
  // A dialog or a tile may have changed what its parent shows. An embedded list reads its parent below.
  if (!screen.field_instance) in_background(screen.reload_parent());
  await screen.reload_workflow_result();
  const note_started = () => {
    for (const id of steps()) if (!known.includes(id)) started(screen.connection).note(id, screen);
  };
  in_background(read_after_steps(screen, note_started));
}
/** A step that ended after the form had read its record is no longer running, so only another read shows its result. */
async function read_after_steps(screen: Screen, note_found?: () => void) {
  const is_known = await screen.find_background_steps();
  note_found?.();
  if (is_known && screen.single_record) await screen.reload_workflow_result();
}

/** Finds out which of the records have running steps. False if the server can't tell. */
export async function load_busy(screen: Screen, record_ids: number[]): Promise<boolean> {
  const ids = record_ids.filter(known_to_server);
  const { model } = screen;
  if (!ids.length || !model) return false;
  const known = screen.workflow_waits;
  const again = missing_in(screen, 'steps', () => !is_session_over(screen) && read_after_steps(screen));
  const answer = await load_status(screen, { model, record_ids: ids });
  // Without an answer, all locks stay as they are until the server can be asked again.
  if (is_lost(answer)) screen.connection.recovery.read_later(again);
  if (answer instanceof Failure) return false;
  const { busy } = answer;
  if (!busy) return false;
  for (const id of ids) {
    // A step has begun or ended since the question, so the answer is outdated.
    if (screen.workflow_waits[id] !== known[id]) continue;
    const waits: WorkflowWait[] = (busy[id] ?? []).map(wait => ({
      ...wait,
      record: { model, id },
    }));
    screen.set_record_workflow_waits(id, waits);
    if (waits.length) {
      watch_waits(
        screen,
        waits.map(wait => wait.id),
      );
    }
  }
  return true;
}
