import { runInAction } from 'mobx';
import { in_background } from '../../session/requests/background';
import { client_id, is_stop, merge_entry } from '../entries';
import { at_rest, is_end_status, without_passing } from '../sessions';
import type { ConversationEntry, SessionEvent } from '../types';
import type { OwnMessage } from '../unsent/written';
import { look_again } from './binding';
import type { AgentManager } from './manager';
import { is_client_prompt } from './prompts';

/** Begins the ids of entries that came without one. The server doesn't know these ids. */
const local_prefix = 'evt';
export const has_server_id = ({ id }: ConversationEntry): boolean =>
  !!id && !id.startsWith(`${local_prefix}_`);

export function on_event(manager: AgentManager, event: SessionEvent) {
  const { run, unsent } = manager;
  // This event confirms a stop that was pressed on this device. Prompts that were sent after that press are not stopped
  // by it.
  if (is_stop(event) && run.progress.status === 'ended_here')
    for (const sent of [run.latest, ...unsent.messages]) if (sent?.heard) sent.heard = event.timestamp;
  run.take_event(event);
  if (event.type === 'status_change') manager._handle_runtime_status_event(event);
  else if (event.type === 'user_message') take_user_message(manager, event.entry);
  else if (event.type === 'background_task') {
    manager._start_background_watcher();
    // While the agent rests, events are read after each poll of the tasks. Some servers repeat them without end.
    manager._bg_watcher?.bump(manager.loading ? 0 : 5000);
  } else if (event.type === 'turn_result') {
    for (const entry of Array.isArray(event.entries) ? event.entries : []) manager.add_entry_object(entry);
  } else manager.add_entry_object(event as ConversationEntry);
}

/** Adds a prompt that the server reports: one of another device, or one of this device, perhaps under another id. */
function take_user_message(manager: AgentManager, entry?: ConversationEntry) {
  if (!entry) return;
  const own = find_own(manager.unsent.messages, entry);
  if (own) {
    // The prompt moves to where the server has it: a prompt of another device may have come first.
    manager.withdraw(own);
    const [text, ...files] = own.entries;
    for (const each of [{ ...text, ...entry }, ...files]) manager.add_entry_object(each);
  } else if (!entry.id || !manager.transcript.some(({ id }) => id === entry.id))
    manager.add_entry_object(entry);
}
function find_own(messages: readonly OwnMessage[], entry: ConversationEntry): OwnMessage | undefined {
  if (is_client_prompt(entry)) return messages.find(({ id }) => id === entry.id);
  const same = messages.filter(({ entries }) => entries[0]?.content?.trim() === entry.content?.trim());
  return same.find(({ status }) => status !== 'failed') ?? same[0];
}

export function add_entry_object(manager: AgentManager, given: ConversationEntry) {
  const entry = given.id ? given : { ...given, id: client_id(local_prefix, 9) };
  if (given.automatic) run_automatically(manager, entry, given);
  manager.transcript = merge_entry(manager.transcript, entry);
}

/**
 * Runs an action that needs no press, once for each entry. Polls may bring the entry again, and a session that is
 * opened again already has it.
 */
function run_automatically(manager: AgentManager, entry: ConversationEntry, given: ConversationEntry) {
  const key = given.id || given.tool_usage_id || `${given.timestamp} ${given.method_name}`;
  const is_known = manager._automatic_actions.has(key) || manager.entries.some(({ id }) => id === entry.id);
  manager._automatic_actions.add(key);
  if (!is_known && entry.status !== 'done') in_background(manager.on_user_action(entry));
}

export function remove_transient_entries(manager: AgentManager) {
  const kept = without_passing(manager.transcript);
  if (kept.length < manager.transcript.length) manager.transcript = kept;
}

export function handle_runtime_status(manager: AgentManager, { type, runtime_status }: SessionEvent) {
  if (type !== 'status_change') return;
  // While a prompt is being sent, its request decides when the run has ended.
  const has_ended = is_end_status(runtime_status) && !manager.run.latest;
  if (manager.session_metadata) manager.session_metadata = { ...manager.session_metadata, runtime_status };
  // A prompt still waits for its run, so this event is about the run before.
  if (manager.is_queued) return in_background(look_again(manager));
  if (has_ended) end_run(manager);
  if (has_ended || manager.awaiting_human) in_background(manager._refresh_task_session());
}

/**
 * Notes that the session is alive. Uses the device's clock, which later tells how long the session has been silent. The
 * server's clock may differ by minutes.
 */
export function note_activity(manager: AgentManager) {
  const session = manager.session_metadata;
  if (session) manager.session_metadata = { ...session, last_activity_at: new Date().toISOString() };
}

export function end_run(manager: AgentManager) {
  runInAction(() => {
    manager.transcript = at_rest(manager.transcript);
    manager.run.end();
    manager.unsent.end();
  });
}
