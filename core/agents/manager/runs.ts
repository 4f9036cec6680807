import { runInAction } from 'mobx';
import { long_timeout } from '../../session/connection/timeout';
import { is_object, succeeded } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, tell_failure, Unsent } from '../../session/requests/failures';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import { pause } from '../clock';
import { refusal } from '../conversation';
import { is_open, read_state, state_of, stopped_after } from '../run-progress';
import { isSessionRunStale, isWorkingStatus, path_of } from '../sessions';
import type { AgentSessionDetail } from '../types';
import { session_key } from '../unsent/keys';
import type { OwnMessage } from '../unsent/written';
import { type Attempt, settle } from './agent-run';
import { heard_until, keep_following, look_again, read_later, session_for_run, take_over } from './binding';
import { end_run } from './events';
import type { AgentManager } from './manager';
import { own_prompt, type RunPrompt, read_prompt, run_failed } from './prompts';

/** Whether a prompt can be sent now. Waits for a session that is being read, and reads it again after a failure. */
async function is_ready(manager: AgentManager): Promise<boolean> {
  const { run } = manager;
  const is_known = !manager.loading_session && !manager.load_failed;
  if (!is_known) await manager.start_session();
  // Meanwhile the user has opened another session or signed out, or closed the view before the session was read.
  if (run !== manager.run || is_session_over(manager) || (!is_known && manager._closed)) return false;
  if (!manager.load_failed && !manager.loading_session) return true;
  tell_failure(manager, 'unreachable');
  return false;
}

/** Sends a prompt and waits for the answer to its request. The agent may go on working after that. */
export async function get_agent_response(
  manager: AgentManager,
  input?: RunPrompt | string | null,
): Promise<unknown> {
  const prompt = read_prompt(input);
  const failed_before = manager.unsent.failed(prompt.id) as OwnMessage<RunPrompt> | undefined;
  const own = failed_before ?? own_prompt(prompt, heard_until(manager));
  // Before the first await, so that a second press on "send again" finds no failed message.
  runInAction(() => (own.status = 'sending'));
  manager.unsent.add(own);
  if (!(await is_ready(manager))) {
    if (failed_before) runInAction(() => (own.status = 'failed'));
    else own.drop();
    return refusal;
  }
  const attempt = begin_attempt(manager, own);
  const { signal } = attempt.abort;
  let answer: unknown = false;
  try {
    const uuid = await session_for_attempt(manager, attempt);
    answer = uuid ? await send(manager, attempt, uuid) : refusal;
    return uuid && signal.aborted ? undefined : plain_answer(answer);
  } catch (error) {
    if (!signal.aborted && !is_cancellation(error)) throw error;
    answer = undefined;
    return undefined;
  } finally {
    // The composer takes back the text of a new message. That of a message from before exists nowhere else, so it stays.
    const is_taken_back = answer === refusal || (run_failed(answer) && prompt.is_answer);
    if (!failed_before && is_taken_back) manager.withdraw(own);
    else settle(attempt, run_failed(answer) ? 'failed' : 'sent');
    finish(manager, attempt, answer);
    look_for_late_run(manager, attempt, answer);
  }
}

function begin_attempt(manager: AgentManager, own: OwnMessage<RunPrompt>): Attempt {
  return runInAction(() => {
    keep_following(manager);
    // The prompt goes into the transcript now, before what the agent does next. The server may later report another
    // place.
    for (const entry of own.entries) manager.add_entry_object(entry);
    if (manager.unsent.stopped === own.id) manager.unsent.stopped = undefined;
    return manager.run.begin(own);
  });
}

/** Undefined if the prompt must not be sent any more, because the user has stopped it or signed out. */
async function session_for_attempt(manager: AgentManager, { own, abort }: Attempt) {
  const uuid = await session_for_run(manager, own.id);
  if (uuid) manager.unsent_store.in_conversation(session_key(uuid)).add(own);
  return abort.signal.aborted || is_session_over(manager) ? undefined : uuid;
}

/** The prompt may still arrive, or its run may continue after the stop, so this reads the session again later. */
function look_for_late_run(manager: AgentManager, { own, abort, is_lost }: Attempt, answer: unknown) {
  const is_doubtful =
    abort.signal.aborted || (run_failed(answer) ? is_lost : !is_open(own, manager.transcript));
  if (is_doubtful && manager.session_uuid)
    in_background(look_again(manager).then(() => look_again(manager, 15_000)));
}

const is_cancellation = (error: unknown) =>
  is_object(error) &&
  (error.name === 'AbortError' || error.code === 'ERR_CANCELED' || error.message === 'canceled');

async function send(manager: AgentManager, attempt: Attempt, uuid: string): Promise<unknown> {
  const { agent, foreign_session } = manager;
  const { own } = attempt;
  const { id, body: prompt } = own;
  // Offline, the request below fails at once, so there is nothing to look for.
  if (attempt.number > 1 && !manager.connection.offline_mode) {
    const found = await look_for_run(manager, attempt);
    if (found === 'stopped') {
      // The server may never run a prompt that was stopped, so it goes out as a new one.
      const { place } = own;
      manager.withdraw(own);
      const answer = await get_agent_response(manager, { ...prompt, id: undefined });
      if (answer === refusal) place?.add(own);
      return answer;
    }
    if (found !== 'missing') return found;
  }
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
  const options = { if_lost: 'caller', timeout: long_timeout } as const;
  // A stop that is reported after this time may have stopped this prompt, even if the prompt's answer comes later.
  const hearing = manager.event_bus?.heard().then(heard => (attempt.heard = heard));
  const answer = await write(manager, 'POST', path, { inputs }, is_done, options);
  if (is_lost(answer)) {
    attempt.is_lost = true;
    attempt.heard = heard_until(manager);
    const found = answer instanceof Unsent ? 'missing' : await look_for_run(manager, attempt);
    if (typeof found !== 'string') return found;
    tell_failure(manager, 'repeat');
    return answer;
  }
  if (manager.session_uuid !== uuid) return answer;
  await hearing;
  await manager.event_bus?.flush();
  attempt.heard ??= await manager.event_bus?.heard();
  return answer;
}

/**
 * After a lost answer, the run may have begun all the same. Reads the session to find the prompt, and tries again until
 * the session can be read or the user gives up.
 */
async function look_for_run(
  manager: AgentManager,
  attempt: Attempt,
): Promise<{ status: string } | Failure | 'missing' | 'stopped'> {
  const detail = await read_later(manager, () => manager.run.latest === attempt);
  if (!detail) return new Failure('unreachable');
  const { own } = attempt;
  if (detail.session && !holds_prompt(detail, own.id))
    return stopped_after(detail.conversation, own.heard ?? own.since) ? 'stopped' : 'missing';
  take_over(manager, detail);
  if (!detail.session) return new Failure('unreachable');
  return { status: state_of(manager.run.progress) === 'idle' ? 'done' : 'queued' };
}
const holds_prompt = ({ conversation }: AgentSessionDetail, id: string) =>
  !!conversation?.some(item => item?.id === id || item?.entry?.id === id);

/** Ends the run when the request is over, unless a later prompt has been sent or the server is still at work on it. */
function finish(manager: AgentManager, attempt: Attempt, answer: unknown) {
  const { run } = manager;
  if (run.latest !== attempt) return;
  runInAction(() => (run.latest = undefined));
  // The view has closed. The next one that opens this conversation reads the session.
  if (manager._closed) return;
  // A short run can end before its own request is answered; then `loading` is already false.
  const goes_on = is_object(answer) && answer.status === 'queued' && manager.loading;
  if (!goes_on) end_run(manager);
  if (manager.is_queued) in_background(look_again(manager));
  // A refused prompt may mean that the session was deleted, and a run may have made a plan. The session's record tells.
  else if (!attempt.is_lost && !manager.generating) in_background(manager._refresh_task_session());
}

export async function cancel_current_run(manager: AgentManager): Promise<void> {
  const uuid = manager.session_uuid;
  if (!uuid) {
    // The session is still being created, so there is no run to stop. The prompt isn't sent, and its text returns to
    // the composer.
    manager.run.latest?.abort.abort();
    manager.run.end();
    return;
  }
  // A stop that is reported from now on also covers the prompts that were sent before. That holds even if the answer to
  // this request is lost.
  for (const own of manager.unsent.messages) if (own.status === 'sent') own.heard ??= heard_until(manager);
  const force = isSessionRunStale(manager.session_metadata);
  const answer = await manager.sessions_store.stop(uuid, { force });
  if (manager.session_uuid !== uuid) return;
  // If the stop failed, a run that still works is followed as before. But if the prompt itself has no answer yet, its
  // run may never have begun, and the user must not wait for it.
  const { run } = manager;
  const unanswered = run.latest;
  if (!succeeded(answer) && !unanswered && (await is_still_running(manager, uuid, is_lost(answer)))) return;
  // Reads the last rows of the run, but the user must not wait long after pressing "stop".
  await Promise.race([manager.event_bus?.flush(), pause(manager.clock, 1500)]);
  if (manager.session_uuid !== uuid || (run.latest && run.latest !== unanswered)) return;
  const { latest } = run;
  latest?.abort.abort();
  runInAction(() => {
    if (latest) settle(latest, latest.is_lost ? 'failed' : 'stopped');
    manager.unsent.end(latest?.own.id ?? run.progress.newest_prompt);
    run.end();
  });
  // The agent may need a moment to stop, or ignore the stop. If it still works then, it is followed again.
  if (!succeeded(answer) || isWorkingStatus(manager.session_metadata?.runtime_status))
    in_background(look_again(manager));
  else in_background(manager._refresh_task_session());
}

/**
 * Also true if the session can't be read: the run is then followed as before. After a refused stop, prompts that wait
 * for a run don't count: the server may have dropped them, and then there is nothing to stop.
 */
async function is_still_running(manager: AgentManager, uuid: string, is_unheard: boolean): Promise<boolean> {
  const detail = await manager._get_session_detail(uuid);
  if (manager.session_uuid !== uuid || !detail) return true;
  const state = read_state(detail, manager.unsent);
  return state === 'working' || state === 'waiting' || (state === 'queued' && is_unheard);
}
