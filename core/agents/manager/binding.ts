import { runInAction, when } from 'mobx';
import { in_background } from '../../session/requests/background';
import { Failure, plain_answer, tell_failure } from '../../session/requests/failures';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { pause } from '../clock';
import { is_pending, is_stop } from '../entries';
import { AgentEventBus } from '../event-bus';
import { is_detail, is_session, no_session } from '../reading';
import { fate_of, patience, progress_of } from '../run-progress';
import { as_followed, path_of } from '../sessions';
import type { AgentSessionDetail, AgentSessionRecord, SessionEvent } from '../types';
import { session_key } from '../unsent/keys';
import { AgentRun } from './agent-run';
import type { AgentManager, SessionQuery } from './manager';
import { chosen_settings, restore_choices, send_later_choices } from './settings';

/** Reads the chosen session, or else the newest active one of this agent and record. */
export async function find_session(manager: AgentManager): Promise<AgentSessionDetail | false> {
  const { wanted_session: chosen } = manager;
  if (chosen) return manager._get_session_detail(chosen);
  const answer = await manager._list_sessions(manager.get_session_query());
  if (!answer) return false;
  const [first] = answer.sessions;
  return first ? manager._get_session_detail(first.uuid) : no_session;
}

/**
 * Reads a session and binds the manager to it. If the read fails, `load_failed` is set. Prompts then wait for another
 * read, so that they don't start a second session.
 */
async function load(manager: AgentManager): Promise<void> {
  const is_current = manager._session_reads();
  manager._closed = false;
  runInAction(() => {
    manager.loading_session = true;
    manager.load_failed = false;
  });
  const answer = await manager.get_session();
  if (!is_current()) return;
  const detail = answer && answer.session === null ? no_session : is_detail(answer) && answer;
  runInAction(() => {
    manager.loading_session = false;
    manager.load_failed = !detail;
    if (!detail) return;
    take_over(manager, detail);
  });
}

/** A second call while the first is under way waits for it. */
export function start_session(manager: AgentManager): Promise<void> {
  if (manager.loading_session && manager._session_read) return manager._session_read;
  manager._session_read = load(manager);
  return manager._session_read;
}

export function switch_session(manager: AgentManager, uuid?: string | null): Promise<void> {
  if (!uuid || uuid === manager.session_uuid) return Promise.resolve();
  runInAction(() => {
    leave(manager);
    manager._preset_session_uuid = uuid;
  });
  manager._session_read = load(manager);
  return manager._session_read;
}

/** Unbinds the manager from its session. Answers that arrive later for that session have no effect. */
export function leave(manager: AgentManager) {
  manager._session_reads();
  manager._stop_background_watcher();
  manager._disconnect();
  manager._read_until = null;
  manager.run = new AgentRun();
  manager._preset_session_uuid = null;
  manager._first_prompt = '';
  manager._new_session = undefined;
  manager._last_setting = undefined;
  manager.loading_session = false;
  manager.load_failed = false;
  manager.transcript = [];
  manager.session_uuid = null;
  manager.session_metadata = null;
}

export function detach_session(manager: AgentManager) {
  leave(manager);
  manager._reset_team_selection();
  manager.set_welcome_message();
}

export async function clear_session(manager: AgentManager): Promise<unknown> {
  const uuid = manager.session_uuid;
  if (!uuid) {
    runInAction(() => {
      manager.transcript = [];
      manager.set_welcome_message();
    });
    return null;
  }
  const answer = await write(manager, 'DELETE', path_of(uuid), {}, is_done);
  if (!(answer instanceof Failure)) {
    manager.unsent_store.in_conversation(session_key(uuid)).discard();
    if (manager.session_uuid === uuid) manager.detach_session();
  }
  return plain_answer(answer);
}

export function create_session(
  manager: AgentManager,
  query: SessionQuery,
): Promise<AgentSessionRecord | Failure> {
  const body = { agent_id: manager.agent?.id, ...query, ...chosen_settings(manager) };
  return write(manager, 'POST', '/ai/sessions', body, is_session);
}

/** The uuid of the session for a prompt. Creates a session if there is none; undefined if that fails. */
export async function session_for_run(manager: AgentManager, prompt: string): Promise<string | undefined> {
  if (manager.session_uuid) return manager.session_uuid;
  // Prompts that are sent during the creation share the new session. `leave` clears `_new_session`, so that the next
  // conversation creates its own.
  manager._new_session ??= make_session(manager, prompt);
  const creation = manager._new_session;
  const uuid = await creation;
  if (manager._new_session === creation) manager._new_session = undefined;
  return uuid;
}

async function make_session(manager: AgentManager, prompt: string): Promise<string | undefined> {
  const { run, unsent_store } = manager;
  const before = manager.unsent;
  const written = runInAction(() => {
    manager._first_prompt = prompt;
    manager.unsent.take_over(before);
    return manager.unsent;
  });
  const sent = chosen_settings(manager);
  const session = await manager._create_session(manager.get_session_query());
  const is_current = run === manager.run;
  if (session instanceof Failure) {
    runInAction(() => {
      before.take_over(written);
      if (is_current) manager._first_prompt = '';
    });
    return undefined;
  }
  runInAction(() => {
    unsent_store.in_conversation(session_key(session.uuid)).take_over(written);
    if (!is_current) return;
    bind(manager, session);
    if (session.background_tasks_enabled) manager._start_background_watcher();
    // Polls ask for events after the server's time. With the time of a phone whose clock is ahead, the first answers
    // would be missing.
    follow_from(manager, session.last_activity_at);
  });
  if (is_current) await send_later_choices(manager, sent);
  return session.uuid;
}

function bind(manager: AgentManager, session: AgentSessionRecord) {
  const written = manager.is_new ? manager.unsent : undefined;
  manager.session_uuid = session.uuid;
  manager._preset_session_uuid = null;
  manager.session_metadata = session;
  if (written) manager.unsent.take_over(written);
  // The session itself holds these settings from now on.
  manager.unsent.choices = undefined;
}

export function set_session(manager: AgentManager, given: AgentSessionDetail | AgentSessionRecord | null) {
  const detail = given && 'session' in given ? given : { session: given, conversation: [] };
  const { session } = detail;
  if (session?.uuid) bind(manager, session);
  const read = as_followed(detail, rows => manager._normalize_reload_entries(rows));
  if (read.length) {
    manager.transcript = read;
    manager.unsent.arrived(read);
    for (const own of manager.unsent.messages.filter(({ status }) => status === 'sent')) {
      const fate = fate_of(own, detail.conversation);
      if (fate === 'over') own.drop();
      else if (fate === 'lost') own.give_up();
      // The view that sent the prompt has closed before it could set `heard`.
      else own.heard ??= max_timestamp(detail.conversation);
    }
  } else manager.set_welcome_message();
  manager._sync_selected_team();
  manager._sync_selected_plan_mode();
  manager._sync_selected_background_tasks();
  manager._sync_selected_target_role();
  if (manager.is_new) restore_choices(manager);
}

/** Shows a session as it was just read, and polls for what happens after that. */
export function take_over(manager: AgentManager, detail: AgentSessionDetail) {
  const { session, conversation } = detail;
  runInAction(() => {
    if (!session) return begin_anew(manager);
    manager.set_session(detail);
    manager.run.progress = progress_of(detail, manager.unsent.stopped);
    follow_from(manager, max_timestamp(conversation) ?? session.last_activity_at);
  });
  const { run, unsent } = manager;
  const is_sending = () => unsent.messages.some(({ status }) => status === 'sending');
  // A closed view is still sending a prompt. Read the session again after that.
  if (!run.latest && is_sending()) in_background(when(() => !is_sending()).then(() => look_again(manager)));
  // The run of the waiting prompt may never begin, so read the session again later.
  else if (manager.is_queued) in_background(look_again(manager, patience));
}
/**
 * Updates questions, approvals and actions that were answered on another device. If a run failed or was stopped before
 * it took up an answer, the question opens again.
 */
export function settle_rows(manager: AgentManager, detail: AgentSessionDetail) {
  const { session, conversation } = detail;
  const rows = new Map(as_followed(detail).map(row => [row.id, row]));
  const last = conversation.findLast(row => row.type !== 'status_change');
  const may_reopen =
    !manager.generating && (session?.runtime_status === 'error' || (!!last && is_stop(last)));
  manager.transcript = manager.transcript.map(entry => {
    const stored = entry.id && rows.get(entry.id);
    if (!stored || is_pending(stored.status) === is_pending(entry.status)) return entry;
    const is_card = /^hitl_/.test(entry.content_type ?? '');
    return is_pending(entry.status) || (may_reopen && is_card)
      ? { ...entry, ...stored, status: stored.status }
      : entry;
  });
}

/**
 * Reads the open session after `moment` milliseconds, and tries again until that succeeds. With 0, it reads at once and
 * tells the user if that fails. Gives undefined when `is_wanted()` turns false or the session is left.
 */
export async function read_later(
  manager: AgentManager,
  is_wanted: () => boolean,
  moment = 0,
): Promise<AgentSessionDetail | undefined> {
  const { run, session_uuid } = manager;
  const is_due = () => manager.run === run && !manager._closed && !is_session_over(manager) && is_wanted();
  // Automatic actions of an agent only run when they arrive as events, so the events are read first.
  const has_read_events = async () => {
    await manager.event_bus?.flush();
    return is_due() && !manager.is_behind;
  };
  for (let delay = moment; is_due(); delay = Math.min(delay * 2 || 2000, 30_000)) {
    if (delay) await pause(manager.clock, delay, manager.connection);
    // Events are read before the session and after it. The first ones may already make `is_wanted()` false. The later
    // ones bring automatic actions that came meanwhile.
    const detail =
      is_due() && (await has_read_events()) && (await manager._get_session_detail(session_uuid!));
    if (detail && (await has_read_events())) return detail;
    if (!delay && is_due()) tell_failure(manager, 'unreachable');
  }
  return undefined;
}

/** Reads the session again after `moment` milliseconds and shows it, unless an event or a new prompt comes first. */
export async function look_again(manager: AgentManager, moment = 2000) {
  const { run } = manager;
  const has_news = run.watch();
  const detail = await read_later(manager, () => !has_news() && !run.latest, moment);
  if (detail) take_over(manager, detail);
}

/**
 * Begins a new conversation because there is no session, or it was deleted. Messages that never reached the old session
 * move to the new conversation.
 */
function begin_anew(manager: AgentManager) {
  const written = manager.unsent;
  if (!manager.is_new) manager.detach_session();
  manager.set_session(no_session);
  manager.unsent.inherit(written);
}

function follow_from(manager: AgentManager, initial_since?: string | null) {
  manager._disconnect();
  if (manager._closed) return;
  const bus = new AgentEventBus(manager, manager.session_uuid!, { initial_since });
  bus.on('connectionStatus', ({ status }) => runInAction(() => (manager.is_behind = status === 'error')));
  manager.event_bus = bus.on('event', event => manager._on_event(event));
}

/** Time of the newest event that has been read of the session. */
export const heard_until = ({ event_bus, _read_until }: AgentManager) =>
  event_bus?.last_event_timestamp ?? _read_until;
/** Starts polling again if `dispose` has ended it, as when a view closes and opens again. */
export function keep_following(manager: AgentManager) {
  if (manager.session_uuid && !manager.event_bus?.is_connected) follow_from(manager, heard_until(manager));
}

export function max_timestamp(conversation?: readonly SessionEvent[] | null): string | undefined {
  let newest: string | undefined;
  for (const item of conversation ?? []) {
    const moment = item?.timestamp;
    if (moment && (!newest || moment > newest)) newest = moment;
  }
  return newest;
}
