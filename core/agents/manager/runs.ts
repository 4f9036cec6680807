import { runInAction } from 'mobx';
import { failedAtNetwork, isRecord, succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { tellUnreachable, tellUnsent } from '../../session/network-failure';
import { is_done } from '../../session/reading';
import { pause } from '../clock';
import { change_entry, client_id } from '../entries';
import { write } from '../reading';
import { isSessionRunStale, isWorkingStatus } from '../sessions';
import type { AgentSessionDetail, ConversationEntry } from '../types';
import { follow, keep_following, path_of, session_for_run } from './binding';
import { end_run } from './events';
import type { AgentManager } from './manager';
import { type RunPrompt, read_prompt, run_failed } from './prompts';

const refusal = { refused: true };

/** A session that is being read is waited for; one that could not be read is read again first. */
async function is_ready(manager: AgentManager): Promise<boolean> {
  const { _departures: departures } = manager;
  if (manager.loading_session || manager.load_failed) await manager.start_session();
  // The user has gone on to another session, to which this prompt says nothing.
  if (departures !== manager._departures) return false;
  if (!manager.load_failed && !manager.loading_session) return true;
  tellUnreachable(manager.connection);
  return false;
}

export async function get_agent_response(
  manager: AgentManager,
  input?: RunPrompt | string | null,
): Promise<unknown> {
  const prompt = read_prompt(input);
  const { token } = manager.connection;
  // What one person wrote must not go out under the name of the next.
  const is_over = () => manager.connection.token !== token;
  if (!(await is_ready(manager)) || is_over()) return refusal;
  const id = manager._unsent.take(prompt) ?? client_id('umsg');
  const run = new AbortController();
  manager._closed = false;
  runInAction(() => {
    keep_following(manager);
    manager._run_abort = run;
    manager._run_in_flight = true;
    manager._ended_in_flight = false;
    manager.set_loading(true);
    manager.set_awaiting_human(false);
    show_prompt(manager, id, prompt);
  });
  let answer: unknown = false;
  try {
    const uuid = await session_for_run(manager);
    if (!uuid || is_over()) {
      withdraw_prompt(manager, id);
      answer = refusal;
    } else answer = await send(manager, run, uuid, id, prompt);
    if (run.signal.aborted) return undefined;
    return answer;
  } catch (error) {
    if (!run.signal.aborted && !is_cancellation(error)) throw error;
    answer = undefined;
    return undefined;
  } finally {
    if (answer !== refusal && run_failed(answer)) keep_unsent(manager, id, prompt);
    await finish(manager, run, answer);
  }
}

const is_cancellation = (error: unknown) =>
  isRecord(error) &&
  (error.name === 'AbortError' || error.code === 'ERR_CANCELED' || error.message === 'canceled');

/** The prompt shows at once; the server brings it back under the same id. */
function show_prompt(manager: AgentManager, id: string, prompt: RunPrompt) {
  withdraw_prompt(manager, id);
  manager._echoes.add(id);
  manager.add_entry_object({ id, role: 'user', content: prompt.prompt ?? '', content_type: 'md' });
  for (const attachment of prompt.attachments ?? [])
    manager.add_entry_object({
      id: `${id}_${attachment.id}`,
      role: 'user',
      content: attachment.name,
      content_type: 'attachment',
      attachment_id: attachment.id,
      attachment_name: attachment.name,
      mime_type: attachment.type,
    });
}
export function withdraw_prompt(manager: AgentManager, id: string) {
  const is_part = (entry: ConversationEntry) => entry.id === id || !!entry.id?.startsWith(`${id}_`);
  if (manager.entries.some(is_part)) manager.entries = manager.entries.filter(entry => !is_part(entry));
}
function keep_unsent(manager: AgentManager, id: string, prompt: RunPrompt) {
  manager._unsent.keep(id, prompt);
  manager.entries = change_entry(manager.entries, id, { delivery: 'failed' });
}

async function send(
  manager: AgentManager,
  run: AbortController,
  uuid: string,
  id: string,
  prompt: RunPrompt,
): Promise<unknown> {
  const { agent, foreign_session } = manager;
  const path = (!foreign_session && agent?.run_endpoint) || `${path_of(uuid)}/run`;
  const inputs = {
    user_prompt: prompt.prompt ?? '',
    client_msg_id: id,
    active_record: prompt.active_record,
    model: prompt.model,
    attachment_ids: prompt.attachment_ids ?? [],
    session_uuid: uuid,
    ...prompt.custom_inputs,
    ...(manager.session_agent.allow_plan_mode && { plan_mode: manager.selected_plan_mode }),
  };
  const answer = await write(manager.connection, 'POST', path, { inputs }, is_done);
  if (failedAtNetwork(answer)) return look_for_run(manager, run, uuid, id);
  if (manager.session_uuid === uuid) await manager.event_bus?.flush();
  return answer;
}

/**
 * A run whose answer was lost may have begun all the same: only the session can tell, so it is asked until it answers
 * or the user gives up.
 */
async function look_for_run(
  manager: AgentManager,
  run: AbortController,
  uuid: string,
  id: string,
): Promise<unknown> {
  const is_wanted = () => manager._run_abort === run && !run.signal.aborted && !manager._closed;
  manager._lost_run = run;
  let told = false;
  for (let delay = 2000; is_wanted(); delay = Math.min(delay * 2, 30_000)) {
    const detail = await manager._get_session_detail(uuid);
    if (detail && is_wanted()) {
      if (!holds_prompt(detail, id)) break;
      runInAction(() => {
        manager.set_session(detail);
        follow(manager, detail);
      });
      return { status: isWorkingStatus(detail.session?.runtime_status) ? 'queued' : 'done' };
    }
    if (!told) tellUnreachable(manager.connection);
    told = true;
    await pause(manager.clock, delay);
  }
  if (!told) tellUnsent(manager.connection);
  return { error: 'retry' };
}
const holds_prompt = ({ conversation }: AgentSessionDetail, id: string) =>
  !!conversation?.some(item => item?.id === id || item?.entry?.id === id);

/** A later prompt decides about the run in place of this one. */
async function finish(manager: AgentManager, run: AbortController, answer: unknown) {
  if (manager._run_abort !== run) return;
  const goes_on =
    isRecord(answer) && answer.status === 'queued' && !run.signal.aborted && !(await has_ended(manager));
  if (manager._run_abort !== run) return;
  manager._run_in_flight = false;
  manager._run_abort = null;
  if (!goes_on) end_run(manager);
}

/** A short run can be over before its request is; an end that was told meanwhile may also be that of the run before. */
async function has_ended(manager: AgentManager): Promise<boolean> {
  const uuid = manager.session_uuid;
  if (!manager._ended_in_flight || !uuid) return false;
  const detail = await manager._get_session_detail(uuid);
  if (isWorkingStatus(detail ? detail.session?.runtime_status : undefined)) return false;
  // What a poll still brings of the run must not begin it again.
  await manager.event_bus?.flush();
  return true;
}

export async function cancel_current_run(manager: AgentManager): Promise<void> {
  const uuid = manager.session_uuid;
  if (!uuid) return;
  const force = isSessionRunStale(manager.session_metadata);
  const answer = await manager.sessions_store.cancel_session(uuid, { force });
  if (manager.session_uuid !== uuid) return;
  // Whether a run whose answer was lost has begun is not known: nobody has to wait for that.
  const is_lost = !!manager._run_abort && manager._lost_run === manager._run_abort;
  if (!succeeded(answer) && !is_lost && (await is_still_running(manager, uuid))) return;
  // The last rows come along, unless that takes too long for somebody who pressed "stop".
  await Promise.race([manager.event_bus?.flush(), pause(manager.clock, 1500)]);
  if (manager.session_uuid !== uuid) return;
  manager._run_abort?.abort();
  manager._run_in_flight = false;
  manager.set_loading(false);
  if (is_lost || isWorkingStatus(manager.session_metadata?.runtime_status))
    in_background(check_end(manager, uuid));
}

/** Without an answer nobody knows, so the run is followed as before. */
async function is_still_running(manager: AgentManager, uuid: string): Promise<boolean> {
  const detail = await manager._get_session_detail(uuid);
  return manager.session_uuid !== uuid || !detail || isWorkingStatus(detail.session?.runtime_status);
}

/** An agent may need a moment to stop, or go on in spite of it: then it is followed again. */
async function check_end(manager: AgentManager, uuid: string) {
  const is_wanted = () => manager.session_uuid === uuid && !manager._closed && !manager.loading;
  for (let delay = 2000; is_wanted(); delay = Math.min(delay * 2, 30_000)) {
    await pause(manager.clock, delay);
    const detail = is_wanted() && (await manager._get_session_detail(uuid));
    if (!detail || !is_wanted()) continue;
    runInAction(() => {
      manager.set_session(detail);
      follow(manager, detail);
    });
    return;
  }
}
