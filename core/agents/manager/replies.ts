import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, tell_failure, Unsent } from '../../session/requests/failures';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { refusal } from '../conversation';
import { is_pending, is_stop } from '../entries';
import { answer_text } from '../question-steps';
import { no_session } from '../reading';
import { read_state } from '../run-progress';
import { as_followed, is_end_status, path_of } from '../sessions';
import type { AgentSessionDetail, ChatEntryClick, ConversationEntry } from '../types';
import { handleViewLinkAction, tell_dead_action } from '../view-links';
import { read_later, take_over } from './binding';
import { has_server_id } from './events';
import type { AgentManager } from './manager';
import { answer_id, type RunPrompt, read_prompt, run_failed } from './prompts';
import { change_session } from './settings';

export async function on_entry_click(manager: AgentManager, click: ChatEntryClick): Promise<unknown> {
  switch (click.content_type) {
    case 'attachment':
      return manager.download_attachment(click.attachment_id!, click.attachment_name);
    case 'view_link':
      return handleViewLinkAction(manager, click);
    case 'hitl_question': {
      const text = answer_text(click);
      return text ? reply(manager, click, 'done', text) : undefined;
    }
    case 'hitl_approval':
      return decide(manager, click);
    case 'user_action': {
      const done = await manager.on_user_action(click);
      const entry = manager.entries.find(({ id }) => id === click.id);
      if (click.action_type === 'client_action' && is_pending(entry?.status))
        tell_dead_action(manager.connection);
      return done;
    }
    default:
      return undefined;
  }
}

async function decide(manager: AgentManager, click: ChatEntryClick): Promise<unknown> {
  const { hitl_action, feedback, reason, status } = click;
  switch (hitl_action) {
    case 'open_plan':
      return manager.open_plan_record(click.plan_id, click.plan_view_key);
    case 'build': {
      const is_answer = status !== 'done' && status !== 'rejected';
      const prompt = is_answer
        ? 'approved — exit Plan Mode and build the plan now.'
        : 'Exit Plan Mode and build the approved plan now.';
      const custom_inputs = { exit_plan_and_build: true };
      return reply(manager, click, is_answer ? 'done' : status, { prompt, custom_inputs, is_answer });
    }
    case 'request_changes': {
      const wish = feedback?.trim() || 'Please revise the plan with the changes I described.';
      return reply(manager, click, 'revised', wish);
    }
    case 'approve':
      return reply(manager, click, 'done', 'approved');
    default:
      return reply(manager, click, 'rejected', `rejected: ${(reason ?? '').trim()}`.trim());
  }
}

/**
 * Sends the user's answer to the agent as a prompt. If it can't be delivered, the question opens again and the prompt
 * is removed. Otherwise the user could answer twice: in the question, and by sending the prompt again.
 */
async function reply(
  manager: AgentManager,
  click: ConversationEntry,
  status: string,
  given: RunPrompt | string,
): Promise<unknown> {
  const { id } = click;
  const current = () => manager.entries.find(entry => entry.id === id);
  const question = current();
  const before = question?.status ?? null;
  const reopen = () => {
    if (current()?.status === status) manager.update_entry({ id }, { status: before });
  };
  manager.update_entry({ id }, { status });
  const { session_uuid: uuid } = manager;
  const detail = uuid ? await manager._get_session_detail(uuid) : no_session;
  if (manager.session_uuid !== uuid) return refusal;
  if (!detail) {
    reopen();
    tell_failure(manager, 'unreachable');
    return refusal;
  }
  if (was_answered(manager, click, detail)) {
    take_over(manager, detail);
    return refusal;
  }
  let answer: unknown = false;
  try {
    const prompt = { is_answer: true, ...read_prompt(given) };
    // The id depends on the answer and on the number of runs that have ended. After a stop or a failure, the same
    // answer is a new prompt for the server.
    const ends = detail.conversation.filter(row => is_stop(row) || is_end_status(row.runtime_status)).length;
    if (prompt.is_answer) prompt.id = answer_id({ ...click, ...question }, prompt.prompt, ends);
    if (prompt.custom_inputs?.exit_plan_and_build) {
      manager.set_selected_plan_mode(false);
      in_background(change_session(manager, { plan_mode: false }));
    }
    answer = await manager.get_agent_response(prompt);
    return answer;
  } finally {
    if (run_failed(answer)) reopen();
  }
}

/**
 * Whether the question was already answered, perhaps on another device. That is so if its status has changed, if a
 * prompt follows it that this conversation doesn't show yet, or if a prompt still waits for its run.
 */
function was_answered(manager: AgentManager, click: ConversationEntry, detail: AgentSessionDetail): boolean {
  const rows = as_followed(detail);
  const place = rows.findLastIndex(({ id }) => id === click.id);
  if (place < 0) return false;
  const { status } = rows[place];
  const is_same = is_pending(status) ? is_pending(click.status) : status === click.status;
  const shown = new Set(manager.entries.map(({ id }) => id));
  return (
    !is_same ||
    read_state(detail, manager.unsent) === 'queued' ||
    rows.slice(place).some(({ role, id }) => role === 'user' && !shown.has(id))
  );
}

export async function run_client_action(manager: AgentManager, entry: ConversationEntry): Promise<boolean> {
  const handler = manager.client_actions.get(entry.method_name ?? '');
  if (!handler) return false;
  if (await handler(entry)) manager.update_entry(entry, { status: 'done' });
  return true;
}

interface ActionDone {
  /** Names of callbacks that the app runs next. */
  client_callbacks?: { actions?: string[] };
  success_message?: string;
  status?: string;
}

/**
 * Asks the server to do an action that the agent offered. Gives true when it is done, else the server's answer. A
 * second press waits for the first request.
 */
export function run_back_user_action(manager: AgentManager, entry: ConversationEntry): Promise<unknown> {
  const { session_uuid: uuid, _pressed_actions } = manager;
  // The server can't find entries that got their id on this device.
  if (!uuid || !has_server_id(entry)) return Promise.resolve(false);
  const id = entry.id!;
  const action =
    _pressed_actions.get(id) ?? act(manager, id, uuid).finally(() => _pressed_actions.delete(id));
  _pressed_actions.set(id, action);
  return action;
}

async function act(manager: AgentManager, id: string, uuid: string): Promise<unknown> {
  const { screen } = manager;
  manager.update_entry({ id }, { busy: true });
  try {
    const path = `${path_of(uuid)}/user_actions/${encodeURIComponent(id)}`;
    const answer = await write(manager, 'POST', path, {}, is_done, { if_lost: 'caller' });
    if (is_lost(answer)) return await look_for_outcome(manager, id, uuid, answer);
    if (answer instanceof Failure) return plain_answer(answer);
    const done: ActionDone = is_object(answer) ? answer : {};
    const { success_message, status = 'done' } = done;
    const callbacks = done.client_callbacks?.actions;
    for (const name of Array.isArray(callbacks) ? callbacks : []) await manager.run_client_callback(name);
    const message = success_message || translated(screen?.locale, 'Action executed successfully');
    screen?.notifications?.addSnack({ message });
    manager.update_entry({ id }, { status, ...(success_message && { success_message }) });
    return true;
  } finally {
    manager.update_entry({ id }, { busy: false });
  }
}

/**
 * The answer was lost, but the server may have done the action. The session shows whether it did. Until then, the
 * action isn't offered again.
 */
async function look_for_outcome(
  manager: AgentManager,
  id: string,
  uuid: string,
  failure: Failure,
): Promise<unknown> {
  const is_wanted = () => manager.session_uuid === uuid;
  const detail = !(failure instanceof Unsent) && (await read_later(manager, is_wanted));
  const { status, success_message } = (detail && detail.conversation.findLast(row => row.id === id)) || {};
  if (is_pending(status)) {
    if (detail !== undefined) tell_failure(manager, 'repeat');
    return plain_answer(failure);
  }
  manager.update_entry({ id }, { status, ...(success_message && { success_message }) });
  return true;
}
