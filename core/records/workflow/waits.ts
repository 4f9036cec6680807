import { read_json } from '../../expr/common/json';
import { made_once } from '../../expr/common/made-once';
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
import { asked_step } from './asked-step';
import { note_failed_step } from './failed-steps';
import { note_seen } from './seen';

const poll_every = 5000;
/** Milliseconds until a poll counts as lost. Short, because the steps that have begun since wait for its answer. */
const poll_timeout = 20_000;
/** The model that the server names for a run over a set of records. */
const set_run_model = 'brimora.workflow.automatic.execution';
const is_set_run = ({ record }: WorkflowWait) => record?.model === set_run_model;

/** The state of steps: `waits` for given step ids, `busy` for given records. */
interface Status {
  waits?: WorkflowWait[];
  busy?: { [record_id: string]: WorkflowWait[] };
}
const is_status = object_with<Status>({});

const load_status = (owner: Owner, args: RequestArgs, timeout?: number) =>
  write(owner, 'POST', '/workflow/waits/status', args, is_status, { silent: true, timeout });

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

/** A step that a screen follows. */
interface Followed {
  readonly id: WorkflowWait['id'];
  readonly screen: Screen;
  /** The step isn't followed after another user has signed in. */
  readonly session: Owner;
  /** The step waits while the user works for another company, because answers would be given in its name. */
  readonly company: string;
  /** The token of the question with which the step has ended. It is followed until somebody has answered. */
  asked?: string;
}
const is_over = ({ screen, session }: Followed) =>
  screen.destroyed || !screen.connection.status || is_session_over(session);

/** Asks the server about the steps of all screens together, again and again until each step has ended. */
class FollowedSteps {
  private all: readonly Followed[] = [];
  private is_asking = false;

  constructor(private readonly connection: Connection) {}

  add(steps: readonly Followed[]) {
    for (const { id, screen } of steps) screen._workflow_watched.add(id);
    this.all = [...this.all, ...steps];
    if (!this.is_asking) in_background(this.ask_until_all_have_ended());
  }
  remove(steps: readonly Followed[]) {
    for (const { id, screen } of steps) screen._workflow_watched.delete(id);
    this.all = this.all.filter(step => !steps.includes(step));
  }
  private async ask_until_all_have_ended() {
    this.is_asking = true;
    while (this.all.length) {
      await new Promise(resolve => setTimeout(resolve, poll_every));
      await this.ask();
    }
    this.is_asking = false;
  }
  private async ask() {
    this.remove(this.all.filter(is_over));
    const company = company_in(this.connection);
    const here = this.all.filter(step => !company || !step.company || step.company === company);
    if (!here.length) return;
    const ids = [...new Set(here.map(({ id }) => id))];
    const answer = await load_status(this_session(this.connection), { ids }, poll_timeout);
    this.remove(this.all.filter(is_over));
    if (answer instanceof Failure || !answer.waits) return;
    const followed = here.filter(step => this.all.includes(step));
    for (const screen of new Set(followed.map(step => step.screen))) {
      const steps = followed.filter(step => step.screen === screen);
      // A screen that is slow to read must not hold up the others.
      in_background(this.take_answer(screen, steps, answer.waits));
    }
  }
  private async take_answer(screen: Screen, steps: readonly Followed[], waits: readonly WorkflowWait[]) {
    const { tokens } = answered_by(this.connection);
    const ended: WorkflowWait[] = [];
    const answered: Pick<WorkflowWait, 'id' | 'record'>[] = [];
    for (const step of steps) {
      const { asked, id } = step;
      const wait = waits.find(each => each.id === id);
      const token = wait?.next_action?.pending_token;
      // After the answer, some servers forget the step, some go on naming its question, and some let it run on.
      if (wait ? wait.state !== 'settled' : !asked) continue;
      if (wait && token && token !== asked) {
        step.asked = token;
        ended.push(wait);
        // A list that was loaded since the question shows the step as running.
      } else if (wait && token && !tokens.has(token)) end_wait(screen, wait);
      else {
        this.remove([step]);
        if (wait && !asked) ended.push(wait);
        else answered.push(wait ?? { id });
      }
    }
    if (answered.length) await show_results(screen, answered);
    if (ended.length) await on_settled(screen, ...ended);
  }
}
const all_followed = new WeakMap<Connection, FollowedSteps>();

/** Follows the steps until they have ended. Null if the screen follows all of them already. */
export function watch_waits(screen: Screen, wait_ids: WorkflowWait['id'][]): WaitWatch | null {
  const { connection } = screen;
  const ids = [...new Set(wait_ids)].filter(id => id && !screen._workflow_watched.has(id));
  if (!ids.length) return null;
  const session = this_session(connection);
  const steps = ids.map(id => ({ id, screen, session, company: company_in(connection) }));
  const followed = made_once(all_followed, connection, () => new FollowedSteps(connection));
  followed.add(steps);
  return { stop: () => followed.remove(steps) };
}

/** The record is no longer locked by this step. */
function end_wait(screen: Screen, { id, record }: WorkflowWait) {
  screen.remove_workflow_wait(id);
  if (record) screen._apply_workflow_lock(record.id);
}

/** Reads the screen once for all of these steps. */
async function show_results(screen: Screen, waits: readonly Pick<WorkflowWait, 'id' | 'record'>[]) {
  for (const { id } of waits) screen.remove_workflow_wait(id);
  await screen.reload_workflow_result();
  for (const { record } of waits) if (record) screen._apply_workflow_lock(record.id);
}

/** Shows what steps that have ended together have done, and asks or tells the user what follows from each. */
export async function on_settled(screen: Screen, ...waits: WorkflowWait[]): Promise<void> {
  const steps = started(screen.connection);
  const are_own = await Promise.all(waits.map(({ id }) => steps.has(id)));
  if (is_session_over(screen)) return;
  const records = waits.map(
    wait => wait.record && !is_set_run(wait) && screen.get_record_by_id(wait.record.id),
  );
  screen.show_work(records.flatMap(record => record || []));
  // Whoever has started a step has looked at its record then.
  for (const [index, record] of records.entries()) if (record && !are_own[index]) note_seen(record);
  await show_results(screen, waits);
  await Promise.all(waits.map((wait, index) => go_on_after(screen, wait, !!are_own[index])));
}

async function go_on_after(screen: Screen, wait: WorkflowWait, is_own: boolean) {
  screen.note_workflow_settled(wait);
  if (wait.record) send_refused(screen, [wait.record], wait);
  const asked_for = asked_step(wait);
  if (asked_for) {
    const pressed = started(screen.connection).screens.get(wait.id);
    const asks = pressed && !is_session_over(pressed) ? pressed : screen;
    // The form may wait until the user has stopped typing. Meanwhile, other steps may end.
    in_background(asks.open_human_input(asked_for, is_set_run(wait) ? [] : wait.record, true, is_own));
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
  screen.show_work(records);
  // A dialog or a tile may have changed what its parent shows, whatever its model.
  if (!screen.field_instance) in_background(screen.reload_parent());
  const note_started = () => {
    for (const id of steps()) if (!known.includes(id)) started(screen.connection).note(id, screen);
  };
  await read_after_steps(screen, note_started);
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
