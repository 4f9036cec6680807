import { runInAction } from 'mobx';
import { isRecord, succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { type Failure, is_lost, plain_answer, tell_failure } from '../../session/failures';
import { is_done } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import { write } from '../../session/writing';
import { pause } from '../clock';
import { change_entry } from '../entries';
import { isSessionRunStale, isWorkingStatus } from '../sessions';
import type { AgentSessionDetail } from '../types';
import { is_part, type OwnPrompt } from './agent-run';
import { keep_following, path_of, session_for_run, take_over } from './binding';
import { end_run } from './events';
import type { AgentManager } from './manager';
import { type RunPrompt, read_prompt, run_failed } from './prompts';

const refusal = { refused: true };

/** A session that is being read is waited for; one that could not be read is read again first. */
async function is_ready(manager: AgentManager): Promise<boolean> {
  const { run } = manager;
  if (manager.loading_session || manager.load_failed) await manager.start_session();
  // The user has gone on to another session, to which this prompt says nothing.
  if (run !== manager.run || is_session_over(manager)) return false;
  if (!manager.load_failed && !manager.loading_session) return true;
  tell_failure(manager.connection, 'unreachable');
  return false;
}

export async function get_agent_response(
  manager: AgentManager,
  input?: RunPrompt | string | null,
): Promise<unknown> {
  const prompt = read_prompt(input);
  if (!(await is_ready(manager))) return refusal;
  manager._closed = false;
  const own = runInAction(() => {
    keep_following(manager);
    const begun = manager.run.begin(prompt);
    show_prompt(manager, begun);
    return begun;
  });
  const { signal } = own.abort;
  let answer: unknown = false;
  try {
    const uuid = await session_for_run(manager);
    answer = uuid && !is_session_over(manager) ? await send(manager, own, uuid) : refusal;
    return signal.aborted ? undefined : plain_answer(answer);
  } catch (error) {
    if (!signal.aborted && !is_cancellation(error)) throw error;
    answer = undefined;
    return undefined;
  } finally {
    if (answer === refusal) {
      manager.run.forget(own.id);
      withdraw_prompt(manager, own.id);
    } else if (run_failed(answer)) keep_unsent(manager, own);
    else own.status = 'sent';
    await finish(manager, own, answer);
  }
}

const is_cancellation = (error: unknown) =>
  isRecord(error) &&
  (error.name === 'AbortError' || error.code === 'ERR_CANCELED' || error.message === 'canceled');

/** The prompt shows at once; the server brings it back under the same id. */
function show_prompt(manager: AgentManager, { id, prompt }: OwnPrompt) {
  withdraw_prompt(manager, id);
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
  if (manager.entries.some(entry => is_part(entry, id)))
    manager.entries = manager.entries.filter(entry => !is_part(entry, id));
}
/** It can be sent again, unless it has arrived or is under way again by now. */
function keep_unsent(manager: AgentManager, own: OwnPrompt) {
  if (!manager.run.is_open(own)) return;
  own.status = 'failed';
  manager.entries = change_entry(manager.entries, own.id, { delivery: 'failed' });
}

async function send(manager: AgentManager, own: OwnPrompt, uuid: string): Promise<unknown> {
  const { agent, foreign_session } = manager;
  const { id, prompt } = own;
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
  const answer = await write(manager, 'POST', path, { inputs }, is_done, { if_lost: 'caller' });
  if (is_lost(answer)) return look_for_run(manager, own, uuid, answer);
  if (manager.session_uuid === uuid) await manager.event_bus?.flush();
  return answer;
}

/**
 * A run whose answer was lost may have begun all the same: only the session can tell, so it is asked until it answers
 * or the user gives up.
 */
async function look_for_run(
  manager: AgentManager,
  own: OwnPrompt,
  uuid: string,
  failure: Failure,
): Promise<unknown> {
  const is_wanted = () => manager.run.latest === own && !own.abort.signal.aborted && !manager._closed;
  own.status = 'lost';
  let told = false;
  for (let delay = 2000; is_wanted(); delay = Math.min(delay * 2, 30_000)) {
    const detail = await manager._get_session_detail(uuid);
    if (detail && is_wanted()) {
      if (!holds_prompt(detail, own.id)) break;
      take_over(manager, detail);
      return { status: isWorkingStatus(detail.session?.runtime_status) ? 'queued' : 'done' };
    }
    if (!told) tell_failure(manager.connection, 'unreachable');
    told = true;
    await pause(manager.clock, delay);
  }
  if (!told) tell_failure(manager.connection, 'repeat');
  return failure;
}
const holds_prompt = ({ conversation }: AgentSessionDetail, id: string) =>
  !!conversation?.some(item => item?.id === id || item?.entry?.id === id);

/** A later prompt decides about the run in place of this one. */
async function finish(manager: AgentManager, own: OwnPrompt, answer: unknown) {
  const is_latest = () => manager.run.latest === own;
  if (!is_latest()) return;
  const goes_on =
    isRecord(answer) &&
    answer.status === 'queued' &&
    !own.abort.signal.aborted &&
    !(await has_ended(manager, own));
  if (!is_latest()) return;
  manager.run.latest = undefined;
  if (!goes_on) end_run(manager);
}

/** A short run can be over before its request is; an end that was told meanwhile may also be that of the run before. */
async function has_ended(manager: AgentManager, own: OwnPrompt): Promise<boolean> {
  const uuid = manager.session_uuid;
  if (!own.end_told || !uuid) return false;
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
  const { run } = manager;
  const lost = run.latest?.status === 'lost' ? run.latest : undefined;
  if (!succeeded(answer) && !lost && (await is_still_running(manager, uuid))) return;
  // The last rows come along, unless that takes too long for somebody who pressed "stop".
  await Promise.race([manager.event_bus?.flush(), pause(manager.clock, 1500)]);
  if (manager.session_uuid !== uuid) return;
  run.stop();
  if (lost) keep_unsent(manager, lost);
  if (lost || isWorkingStatus(manager.session_metadata?.runtime_status))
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
    take_over(manager, detail);
    return;
  }
}
