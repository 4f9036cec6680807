/*
 * Carries out what a click on a chat entry asks for, and the actions that entries themselves
 * bring. Answers to questions and decisions on plans become prompts: the entry gets its new status
 * first, and gets the old one back if the run fails. Actions run either through a handler
 * registered on the manager or by a request to the server, whose answer can name further callbacks
 * to run here.
 */
import { runInAction } from 'mobx';
import { isRecord } from '../../session/answers';
import { in_background } from '../../session/background';
import { Failure, plain_answer } from '../../session/failures';
import { is_done } from '../../session/reading';
import { translated } from '../../session/translated';
import { write } from '../../session/writing';
import type { ChatEntryClick, ConversationEntry } from '../types';
import { handleViewLinkAction } from '../view-links';
import { path_of } from './binding';
import { has_server_id } from './events';
import type { AgentManager } from './manager';
import { type RunPrompt, run_failed } from './prompts';
import { withdraw_prompt } from './runs';
import { change_session } from './settings';

export async function on_entry_click(manager: AgentManager, click: ChatEntryClick): Promise<unknown> {
  switch (click.content_type) {
    case 'attachment':
      return manager.download_attachment(click.attachment_id!, click.attachment_name);
    case 'view_link':
      return handleViewLinkAction(manager, click);
    case 'hitl_question': {
      const text = answer_text(click);
      // A blank answer sends nothing and leaves the question open.
      return text ? reply(manager, click, 'done', text) : undefined;
    }
    case 'hitl_approval':
      return decide(manager, click);
    case 'user_action':
      return manager.on_user_action(click);
    default:
      return undefined;
  }
}

/**
 * Wizard answers come before a chosen option, and that before free text. The answers { id: 'a',
 * text: ' Yes ' } and { text: null } give the lines 'Q1 (a): Yes' and 'Q2:', so a wizard's text is
 * never empty.
 */
function answer_text({ hitl_wizard_answers, selected_option, text_response }: ChatEntryClick): string {
  if (Array.isArray(hitl_wizard_answers) && hitl_wizard_answers.length)
    return hitl_wizard_answers
      .map(({ id, text }, index) => `Q${index + 1}${id ? ` (${id})` : ''}: ${String(text ?? '').trim()}`)
      .join('\n')
      .trim();
  const text = selected_option ? selected_option.label || selected_option.id : text_response;
  return String(text ?? '').trim();
}

async function decide(manager: AgentManager, click: ChatEntryClick): Promise<unknown> {
  const { hitl_action, feedback, reason, status } = click;
  switch (hitl_action) {
    case 'open_plan':
      return manager.open_plan_record(click.plan_id, click.plan_view_key);
    case 'build': {
      manager.set_selected_plan_mode(false);
      // The prompt below doesn't wait for this change to reach the server.
      in_background(change_session(manager, { plan_mode: false }));
      const custom_inputs = { exit_plan_and_build: true };
      // The card has already been decided, so the prompt goes out without `reply` and the card
      // keeps its status.
      if (status === 'done' || status === 'rejected')
        return manager.get_agent_response({
          prompt: 'Exit Plan Mode and build the approved plan now.',
          custom_inputs,
        });
      const prompt = 'approved — exit Plan Mode and build the plan now.';
      return reply(manager, click, 'done', { prompt, custom_inputs });
    }
    case 'request_changes': {
      const wish = feedback?.trim() || 'Please revise the plan with the changes I described.';
      return reply(manager, click, 'revised', wish);
    }
    case 'approve':
      return reply(manager, click, 'done', 'approved');
    default:
      // Any action not listed above counts as a rejection. The reason ' too long ' gives
      // 'rejected: too long', and no reason gives 'rejected:'.
      return reply(manager, click, 'rejected', `rejected: ${(reason ?? '').trim()}`.trim());
  }
}

/**
 * The answer goes to the agent as a prompt. When it never arrived, the question is open again and the prompt goes:
 * there is one way to answer, not two.
 */
async function reply(
  manager: AgentManager,
  { id }: ConversationEntry,
  status: string,
  prompt: RunPrompt | string,
): Promise<unknown> {
  // Looked up by id each time, since an update of the transcript can replace the entry's object
  // while the prompt is under way.
  const current = () => manager.entries.find(entry => entry.id === id);
  const before = current()?.status ?? null;
  // Tells the message of this answer from an older failed one with the same text, which must stay.
  const known = new Set(manager.entries.map(entry => entry.id));
  manager.update_entry({ id }, { status });
  // Stays false if the call below throws, so the cleanup still has a value to judge.
  let answer: unknown = false;
  try {
    answer = await manager.get_agent_response(prompt);
    return answer;
  } finally {
    if (run_failed(answer))
      runInAction(() => {
        // A status that something else has set in the meantime is kept.
        if (current()?.status === status) manager.update_entry({ id }, { status: before });
        const text = typeof prompt === 'string' ? prompt : prompt.prompt;
        const carrier = manager.entries.find(
          entry => entry.delivery === 'failed' && entry.content === text && !known.has(entry.id),
        );
        if (carrier) withdraw_prompt(manager, carrier.id!);
      });
  }
}

/**
 * The result tells whether a handler exists, not whether it succeeded. The entry becomes done only
 * if the handler gives something truthy; otherwise its status is unchanged.
 */
export async function run_client_action(manager: AgentManager, entry: ConversationEntry): Promise<boolean> {
  const handler = manager.client_actions.get(entry.method_name ?? '');
  if (!handler) return false;
  if (await handler(entry)) manager.update_entry(entry, { status: 'done' });
  return true;
}

interface ActionDone {
  /** What the client does next, by name. */
  client_callbacks?: { actions?: string[] };
  success_message?: string;
  status?: string;
}

/** True when the server did it; else its answer. Only entries that the server knows can be acted on there. */
export async function run_back_user_action(
  manager: AgentManager,
  entry: ConversationEntry,
): Promise<unknown> {
  const { screen, session_uuid } = manager;
  if (!session_uuid || !has_server_id(entry)) return false;
  const path = `${path_of(session_uuid)}/user_actions/${encodeURIComponent(entry.id!)}`;
  const answer = await write(manager, 'POST', path, {}, is_done, { if_lost: 'uncertain' });
  if (answer instanceof Failure) return plain_answer(answer);
  const done: ActionDone = isRecord(answer) ? answer : {};
  const callbacks = done.client_callbacks?.actions;
  // Callbacks run one after another in the order given. If one throws, the rest, the message and
  // the new status are skipped.
  for (const name of Array.isArray(callbacks) ? callbacks : []) await manager.run_client_callback(name);
  const message = done.success_message || translated(screen?.locale, 'Action executed successfully');
  screen?.notifications?.addSnack({ message });
  // The user may have changed sessions during the waits above, and then the entry no longer
  // belongs to the transcript shown.
  if (manager.session_uuid === session_uuid) manager.update_entry(entry, { status: done.status });
  return true;
}
