import { runInAction } from 'mobx';
import { isRecord, succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { long_patience } from '../../session/connection/patience';
import { Failure, is_lost, plain_answer, tell_failure, Unsent } from '../../session/failures';
import { is_done } from '../../session/reading';
import { is_session_over } from '../../session/session-owner';
import { write } from '../../session/writing';
import { pause } from '../clock';
import { is_open, read_state, state_of, stopped_after } from '../course';
import { isSessionRunStale, isWorkingStatus, path_of } from '../sessions';
import type { AgentSessionDetail } from '../types';
import { session_key } from '../unsent/keys';
import type { OwnMessage } from '../unsent/written';
import { type Attempt, settle } from './agent-run';
import { keep_following, look_again, newest_heard, read_later, session_for_run, take_over } from './binding';
import { end_run } from './events';
import type { AgentManager } from './manager';
import { own_prompt, type RunPrompt, read_prompt, refusal, run_failed } from './prompts';

/** A session that is being read is waited for; one that could not be read is read again first. */
async function is_ready(manager: AgentManager): Promise<boolean> {
  const { run } = manager;
  const is_known = !manager.loading_session && !manager.load_failed;
  if (!is_known) await manager.start_session();
  // The user has gone on to another session, to which this prompt says nothing, or has left before this one was read.
  if (run !== manager.run || is_session_over(manager) || (!is_known && manager._closed)) return false;
  if (!manager.load_failed && !manager.loading_session) return true;
  tell_failure(manager, 'unreachable');
  return false;
}

export async function get_agent_response(
  manager: AgentManager,
  input?: RunPrompt | string | null,
): Promise<unknown> {
  const prompt = read_prompt(input);
  const known = manager.unsent.failed(prompt.id) as OwnMessage<RunPrompt> | undefined;
  const own = known ?? own_prompt(prompt, newest_heard(manager));
  // At once: a second press finds nothing to send again.
  runInAction(() => (own.status = 'sending'));
  manager.unsent.add(own);
  if (!(await is_ready(manager))) {
    if (known) runInAction(() => (own.status = 'failed'));
    else own.drop();
    return refusal;
  }
  const attempt = runInAction(() => {
    keep_following(manager);
    // It keeps its place among what the agent does meanwhile, until the server tells another one.
    for (const entry of own.entries) manager.add_entry_object(entry);
    if (manager.unsent.stopped === own.id) manager.unsent.stopped = undefined;
    return manager.run.begin(own);
  });
  const { signal } = attempt.abort;
  let answer: unknown = false;
  try {
    const uuid = await session_for_run(manager, own.id);
    if (uuid) manager.unsent_store.in_conversation(session_key(uuid)).add(own);
    const may_send = uuid && !signal.aborted && !is_session_over(manager);
    answer = may_send ? await send(manager, attempt, uuid) : refusal;
    return signal.aborted && may_send ? undefined : plain_answer(answer);
  } catch (error) {
    if (!signal.aborted && !is_cancellation(error)) throw error;
    answer = undefined;
    return undefined;
  } finally {
    const failed = run_failed(answer);
    // What was kept from before stands nowhere else.
    if (!known && (answer === refusal || (failed && prompt.is_answer))) manager.withdraw(own);
    else settle(attempt, failed ? 'failed' : 'sent');
    finish(manager, attempt, answer);
    // It may still arrive, or go on in spite of a stop: workers take their time.
    const is_doubtful = signal.aborted || (failed ? attempt.is_lost : !is_open(own, manager.transcript));
    if (is_doubtful && manager.session_uuid)
      in_background(look_again(manager).then(() => look_again(manager, 15_000)));
  }
}

const is_cancellation = (error: unknown) =>
  isRecord(error) &&
  (error.name === 'AbortError' || error.code === 'ERR_CANCELED' || error.message === 'canceled');

async function send(manager: AgentManager, attempt: Attempt, uuid: string): Promise<unknown> {
  const { agent, foreign_session } = manager;
  const { own } = attempt;
  const { id, body: prompt } = own;
  // Without network it comes to nothing at once.
  if (attempt.number > 1 && !manager.connection.offline_mode) {
    const found = await look_for_run(manager, attempt);
    if (found === 'stopped') {
      // The server may have done with it: it goes out as another one.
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
  const options = { if_lost: 'caller', patience: long_patience } as const;
  // A stop that is told from then on may have met this prompt, also when it is told before the answer.
  const hearing = manager.event_bus?.heard().then(heard => (attempt.heard = heard));
  const answer = await write(manager, 'POST', path, { inputs }, is_done, options);
  if (is_lost(answer)) {
    attempt.is_lost = true;
    attempt.heard = newest_heard(manager);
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
 * A run whose answer was lost may have begun all the same: only the session can tell, so it is asked until it answers
 * or the user gives up.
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
  return { status: state_of(manager.run.course) === 'idle' ? 'done' : 'queued' };
}
const holds_prompt = ({ conversation }: AgentSessionDetail, id: string) =>
  !!conversation?.some(item => item?.id === id || item?.entry?.id === id);

/** A later prompt decides about the run in place of this one. */
function finish(manager: AgentManager, attempt: Attempt, answer: unknown) {
  const { run } = manager;
  if (run.latest !== attempt) return;
  runInAction(() => (run.latest = undefined));
  // Whoever opens the conversation next follows it.
  if (manager._closed) return;
  // A short run can be over before its request is.
  const goes_on = isRecord(answer) && answer.status === 'queued' && manager.loading;
  if (!goes_on) end_run(manager);
  if (manager.is_queued) in_background(look_again(manager));
  // A refusal may mean that the session was deleted, and a question may have come with a plan.
  else if (!attempt.is_lost && !manager.generating) in_background(manager._refresh_task_session());
}

export async function cancel_current_run(manager: AgentManager): Promise<void> {
  const uuid = manager.session_uuid;
  if (!uuid) {
    // The session is still being made: the prompt goes back to its author instead.
    manager.run.latest?.abort.abort();
    manager.run.end();
    return;
  }
  // Its answer may be lost, but a stop that is told from now on took all that was sent.
  for (const own of manager.unsent.messages) if (own.status === 'sent') own.heard ??= newest_heard(manager);
  const force = isSessionRunStale(manager.session_metadata);
  const answer = await manager.sessions_store.cancel_session(uuid, { force });
  if (manager.session_uuid !== uuid) return;
  // Whether a run that nobody has confirmed has begun is not known: nobody has to wait for that.
  const { run } = manager;
  const unheard = run.latest;
  if (!succeeded(answer) && !unheard && (await is_still_running(manager, uuid))) return;
  // The last rows come along, unless that takes too long for somebody who pressed "stop".
  await Promise.race([manager.event_bus?.flush(), pause(manager.clock, 1500)]);
  if (manager.session_uuid !== uuid || (run.latest && run.latest !== unheard)) return;
  const { latest } = run;
  latest?.abort.abort();
  runInAction(() => {
    if (latest) settle(latest, latest.is_lost ? 'failed' : 'stopped');
    manager.unsent.end(latest?.own.id ?? run.course.newest);
    run.end();
  });
  // An agent may need a moment to stop, or go on in spite of it: then it is followed again.
  if (isWorkingStatus(manager.session_metadata?.runtime_status)) in_background(look_again(manager));
  else in_background(manager._refresh_task_session());
}

/** Without an answer nobody knows, so the run is followed as before. */
async function is_still_running(manager: AgentManager, uuid: string): Promise<boolean> {
  const detail = await manager._get_session_detail(uuid);
  return manager.session_uuid !== uuid || !detail || read_state(detail, manager.unsent) !== 'idle';
}
