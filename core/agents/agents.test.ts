/*
 * Tests how an agent's conversation manager keeps in step with a server while requests are slow,
 * lost, refused or answered twice. Each test starts with a new manager whose session has been
 * started, and ends with the disposal of those that were made. The tests steer the server through
 * its faults and the pace, queue and clock of its agents, then wait for a state of the manager
 * instead of a fixed time. Many of them also count requests, since a result can look right
 * although a prompt was sent twice.
 */
import { autorun } from 'mobx';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connection, server, until, with_server } from '../screens/testing';
import { signed_in, snack_texts } from '../session/testing';
import { quiet } from '../testing';
import type { AgentManager } from './manager/manager';
import { as_followed, isSessionRunStale } from './sessions';
import { AgentSessionsStore } from './sessions-store';
import { StandaloneAgentManager } from './standalone-manager';
import { fast_clock, texts } from './testing';
import { groupChatEntries, groupTurnActivity } from './transcript';
import type { AgentDefinition, AgentSessionDetail } from './types';

with_server();

let agent: AgentDefinition;
let manager: StandaloneAgentManager;
beforeEach(async () => {
  // The pace is set before each test, so a slower or faster one chosen inside a test does not
  // carry over.
  server.world.agents.pace = 20;
  const answer: any = await connection.dispatch('GET', '/ai/agents', { key: 'operation_agent' });
  agent = answer.agents[0];
  manager = make();
  await manager.start_session();
});

/**
 * A manager that a test constructs without `make` has to be added here by hand, or it keeps
 * polling into the next test.
 */
const managers: AgentManager[] = [];
afterEach(() => {
  // splice empties the list while it hands over its content, so the next test does not dispose of
  // these managers again.
  for (const made of managers.splice(0)) made.dispose();
});
/**
 * `of` lets a test act as another user or device. The clock is replaced before the manager is
 * started, so its timers run on the fast one.
 */
function make(options = {}, of = connection) {
  const made = new StandaloneAgentManager(agent, of, options);
  made.clock = fast_clock;
  managers.push(made);
  return made;
}
/**
 * This looks at `loading` alone: it tells that a run is over, not how it went. Tests check the
 * last entry for that.
 */
const idle = (of: AgentManager = manager) => until(() => !of.loading, 'the run to end');
const last = (of: AgentManager = manager) => of.entries.at(-1)!;
/**
 * Paths are compared by their ends, so "/ai/sessions" counts the creation of sessions but not the
 * runs inside them, and "/run" counts the runs of all sessions.
 */
const asked = (path: string, method = 'GET') =>
  server.world.requests.filter(request => request.method === method && request.path.endsWith(path)).length;
const runs = () => asked('/run', 'POST');
/**
 * The first entry of the type is returned. With two plans in a conversation this finds the older
 * one.
 */
const find = (type: string) => manager.entries.find(entry => entry.content_type === type);

/** The agent does the first steps of a long task, and the others only when the test lets it. */
async function begin_long_task() {
  const { agents } = server.world;
  // With this pace the agent makes practically no step in real time, so it moves on only when a
  // test advances the server's clock.
  agents.pace = 1e6;
  await manager.submit('a long task');
  // The clock moves 5.5 paces ahead, and the half keeps the moment away from a whole multiple of
  // the pace, where a few milliseconds could decide about a step.
  agents.advance(Date.now() + 5.5 * agents.pace);
  await until(() => manager.entries.length > 3);
}

test('the first prompt creates the session, which is polled only while the agent works', async () => {
  expect(texts(manager)).toEqual([agent.presentation_message]);
  await manager.submit('hello');
  await until(() => texts(manager).includes('search_records'));
  await idle();
  // The manager shows the prompt before the server reports it, so the count proves that the two
  // were merged.
  expect(texts(manager).filter(text => text === 'hello')).toHaveLength(1);
  expect(last().content).toContain('Shall I go through them');
  await manager.event_bus!.flush();
  // An abandoned poll may still be on its way to the server.
  await quiet(server);
  const polls = asked('/events');
  const looks = () => asked('/ai/background-tasks');
  const before = looks();
  // A new look for background tasks shows that timers are still firing. Only then does an
  // unchanged number of event polls mean that polling has stopped, and not that too little time
  // has passed.
  await until(() => looks() > before, 'the next look for background tasks');
  expect(asked('/events')).toBe(polls);

  const again = make({ session_uuid: manager.session_uuid });
  await again.start_session();
  // The greeting belongs to a conversation without a session, so the reopened one lacks the first
  // entry of the other.
  expect(texts(again)).toEqual(texts(manager).slice(1));
  expect(again.loading).toBe(false);
});

test('a host can connect the event bus of a run again', async () => {
  await begin_long_task();
  const bus = manager.event_bus!;
  bus.disconnect();
  const followed: unknown[] = [];
  bus.on('connected', ({ type }) => followed.push(type)).on('event', event => followed.push(event));
  bus.connect();
  // The second call must not start a second loop of polls. The test expects exactly one "polling"
  // event.
  bus.connect();
  server.world.agents.advance(Date.now() + 1e9);
  await idle();
  expect(followed[0]).toBe('polling');
  expect(followed.length).toBeGreaterThan(1);
  expect(followed.filter(each => each === 'polling')).toHaveLength(1);
});

test('each event arrives once, though answers take longer than the pause between two polls', async () => {
  // Each answer takes longer than the pause between polls, so a manager that did not wait for the
  // former answer would ask twice for the same events.
  server.world.faults.add({ path: '*/events', delay: 200 });
  // The spy still calls the real method, so the conversation goes on as usual while the events are
  // recorded.
  const events = vi.spyOn(manager, '_on_event');
  await manager.submit('hello');
  await idle();
  const times = events.mock.calls.map(([{ timestamp }]) => timestamp);
  expect(times.length).toBeGreaterThan(3);
  // A set drops repeated values, so the two lists are equal only if each time stamp came once.
  expect(times).toEqual([...new Set(times)]);
});

test('the first prompt about a record begins a session, though the server leaves out empty lists', async () => {
  const about_sale = { bound_model: 'sale', bound_record_id: 1 };
  const of_rita = make(about_sale, await signed_in(server.url, 'rita@example.com'));
  await of_rita.start_session();
  await of_rita.submit('hello');
  await idle(of_rita);
  await of_rita.event_bus!.flush();
  expect(last(of_rita).content).toContain('Shall I go through them');
  // A failed poll would set this mark, so it shows that the answers could be read in spite of the
  // left out lists.
  expect(of_rita.is_behind).toBe(false);
});

test('a host can make the list of sessions before it has a connection', async () => {
  await manager.submit('now');
  const store = new AgentSessionsStore();
  // Without a connection this call must end without an error. The store is then usable as soon as
  // one is attached.
  await store.load_sessions();
  store.attachConnection(connection);
  await store.load_sessions();
  expect(store.sessions).toMatchObject([{ uuid: manager.session_uuid }]);
});

test('a prompt is not sent after another user has signed in while its session was being created', async () => {
  const creation = server.world.faults.hold({ path: '/ai/sessions', method: 'POST' });
  const sent = manager.submit('hello');
  // The request has to be under way before the logout, or the test would only cover a prompt that
  // was sent while signed out.
  await creation.ready;
  connection.logout();
  // The login waits until the logout has taken effect, so that the connection really passes from
  // one user to the other.
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  creation.release();
  // The result is a refusal and not an error with a retry, because no request for a run went out.
  expect(await sent).toEqual({ refused: true });
  expect(runs()).toBe(0);
});

test('a setting that waits for an earlier write is not sent after another user has signed in', async () => {
  await manager.submit('now');
  const first = server.world.faults.hold({ path: '/ai/sessions/*', method: 'PATCH' });
  // Both changes are started without waiting. The second stays behind the first, whose request is
  // held, and is still unsent when the user changes.
  const changes = [manager.set_session_team(2), manager.set_session_plan_mode(true)];
  await first.ready;
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  first.release();
  await Promise.all(changes);
  // One request is the held one of the first user. A second would have written that user's setting
  // with the session of the next.
  expect(asked(manager.session_uuid!, 'PATCH')).toBe(1);
});

test('a late failure of a change to a session is not shown to the next user', async () => {
  await manager.submit('hello');
  const uuid = manager.session_uuid!;
  // The request is held and then dropped, so its failure arrives only when the next user is
  // already signed in.
  const change = server.world.faults.hold({ path: '/ai/sessions/*', method: 'PATCH', drop: 'before' });
  const renamed = manager.sessions_store.rename_session(uuid, 'Mine');
  await change.ready;
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  change.release();
  await renamed;
  expect(snack_texts(connection)).toEqual([]);
});

test('the user answers a question and approves a plan', async () => {
  await manager.submit('ask me');
  await until(() => manager.awaiting_human);
  const question = find('hitl_question')!;
  // The answer travels as a copy of the entry with the choice added. The state of the shown entry
  // is then looked up again from the manager.
  await manager.on_entry_click({ ...question, selected_option: question.options![0] });
  expect(find('hitl_question')!.status).toBe('done');
  await idle();
  expect(last().content).toContain('Harbour');

  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  expect(manager.plan_refs).toMatchObject([{ number: 1, name: 'Deliver what is late' }]);
  // An approval uses the same method as an answer; the action on the copy tells them apart.
  await manager.on_entry_click({ ...find('hitl_approval')!, hitl_action: 'approve' });
  await idle();
  expect(find('hitl_approval')!.status).toBe('done');
  expect(last().content).toContain('truck is booked');
});

test('an answer that never arrived opens the question again, and leaves no prompt to resend', async () => {
  await manager.submit('ask me');
  await until(() => manager.awaiting_human);
  const question = find('hitl_question')!;
  const before = texts(manager);
  // The request is dropped before it reaches the server, so the answer may be given again without
  // the risk of a second run.
  server.world.faults.add({ path: '*/run', drop: 'before', times: 1 });
  await manager.on_entry_click({ ...question, text_response: 'Harbour' });
  expect(find('hitl_question')!.status).toBe('pending');
  // If the answer had stayed behind as a failed prompt, the user could send it both by resending
  // and by answering the open question.
  expect(texts(manager)).toEqual(before);
  expect(snack_texts(connection)).toHaveLength(1);
  await manager.on_entry_click({ ...question, text_response: 'Harbour' });
  await idle();
  expect(last().content).toContain('Harbour');
});

test.each(['after', 504] as const)(
  'a prompt whose answer was lost (%s) is found in the session, and runs once',
  async fault => {
    await manager.submit('now');
    const times = 1;
    if (fault === 504) {
      server.world.faults.add({ path: '*/run', status: 504, times });
      // After this status the manager can't find the prompt in the session, so it asks for a retry
      // and marks the entry as failed.
      expect(await manager.submit('hello')).toEqual({ error: 'retry' });
      expect(last()).toMatchObject({ content: 'hello', delivery: 'failed' });
      const { id } = last();
      await manager.resend_entry(last());
      // Resending keeps the id of the entry. A list with just this one element also shows that no
      // second copy was added.
      expect(manager.entries.filter(entry => entry.content === 'hello')).toMatchObject([{ id }]);
    } else {
      server.world.faults.add({ path: '*/run', drop: 'after', times });
      // Here the prompt did arrive and only its answer was lost. The manager finds it in the
      // session and returns a result with a status, as if nothing had happened.
      expect(await manager.submit('hello')).toHaveProperty('status');
      // One run belongs to "now" and one to "hello", so the lost answer did not make the manager
      // send the prompt again.
      expect(runs()).toBe(2);
    }
    await idle();
    expect(texts(manager).filter(text => text === 'hello')).toHaveLength(1);
    expect(last().content).toContain('Shall I go through them');
  },
);

test('offline, a prompt waits until it is known whether it arrived, and the user can give it up', async () => {
  await manager.submit('now');
  server.world.faults.add({ path: '*', drop: 'before' });
  const sent = manager.submit('hello');
  // The message to the user comes while the outcome is still open. The prompt is not offered for
  // resending yet, since it may have arrived.
  await until(() => snack_texts(connection).length);
  expect(manager.loading).toBe(true);
  server.world.faults.clear();
  // Once the session can be read, it shows that the prompt never arrived, and only now may it be
  // sent again.
  expect(await sent).toEqual({ error: 'retry' });
  expect([last().delivery, manager.loading]).toEqual(['failed', false]);

  server.world.faults.add({ path: '*', drop: 'before' });
  const given_up = manager.resend_entry(last());
  // The stop must come after the manager has noticed the loss. Before that, it would be a stop of
  // a prompt that is still being sent.
  await until(() => manager.run.latest?.is_lost);
  await manager.cancel_current_run();
  expect([last().delivery, manager.loading]).toEqual(['failed', false]);
  server.world.faults.clear();
  await given_up;
  expect(texts(manager).filter(text => text === 'hello')).toHaveLength(1);
  await manager.resend_entry(last());
  await idle();
  expect(last().content).toContain('Shall I go through them');
});

test('a prompt that the user gave up is not offered again if it had arrived', async () => {
  await manager.submit('now');
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  // The session can't be read either, so the manager has no way to learn that the prompt arrived
  // before the user gives it up.
  server.world.faults.add({ path: '/ai/sessions/*', method: 'GET', drop: 'before' });
  const sent = manager.submit('hello');
  await until(() => snack_texts(connection).length);
  await manager.cancel_current_run();
  server.world.faults.clear();
  await sent;
  await until(() => last().content !== 'hello', 'the session to be read');
  const own = manager.entries.filter(entry => entry.content === 'hello');
  // The single undefined proves two things: the prompt is there once, and it no longer counts as
  // failed.
  expect(own.map(({ delivery }) => delivery)).toEqual([undefined]);
  // Resending an entry that was delivered returns nothing and sends nothing, so the number of runs
  // below stays at 2: "now" and "hello".
  expect(await manager.resend_entry(own[0]!)).toBeUndefined();
  expect(runs()).toBe(2);
});

test('a run that could not be stopped is still followed, and ends with the next try', async () => {
  await begin_long_task();
  server.world.faults.add({ path: '*/cancel', drop: 'before', times: 1 });
  await manager.cancel_current_run();
  // The run may still be working, so the manager keeps following it. Showing it as stopped would
  // hide what it still does.
  expect(manager.loading).toBe(true);
  await manager.cancel_current_run();
  expect(manager.loading).toBe(false);
  await until(() => last().status === 'cancelled', 'the last row to say so');
  expect(manager.session_metadata?.runtime_status).toBe('idle');
});

test("a prompt for a session that can't be read is refused, and creates no other session", async () => {
  await manager.submit('now');
  const uuid = manager.session_uuid!;
  const other = make({ session_uuid: uuid });
  server.world.faults.add({ path: `/ai/sessions/${uuid}`, drop: true });
  await other.start_session();
  // The session may well exist, so its id is kept and the prompt is refused. A new session here
  // would split the conversation in two.
  expect(await other.submit('hello')).toEqual({ refused: true });
  expect(other.load_failed).toBe(true);
  expect(asked('/ai/sessions', 'POST')).toBe(1);
  server.world.faults.clear();
  // The prompt itself makes the manager read the session again, so no new call of start_session is
  // needed once the server answers.
  await other.submit('now');
  expect(other.session_uuid).toBe(uuid);
  expect(asked('/ai/sessions', 'POST')).toBe(1);
});

test("if the session can't be created, the prompt is refused and the composer keeps the text", async () => {
  server.world.faults.add({ path: '/ai/sessions', method: 'POST', status: 500, times: 1 });
  expect(await manager.submit('hello')).toEqual({ refused: true });
  expect(runs()).toBe(0);
  // No failed entry is left in the conversation. The text exists only in the composer, so the user
  // can't send it twice.
  expect(texts(manager)).toEqual([agent.presentation_message]);
  expect(manager.loading).toBe(false);
});

test('a manager that is disposed during a request stops polling', async () => {
  await begin_long_task();
  const other = make({ session_uuid: manager.session_uuid });
  // The first manager has to stop as well, or its polls would appear among the requests that are
  // counted below.
  manager.dispose();
  const read = server.world.faults.hold(`/ai/sessions/${manager.session_uuid}`);
  const start = other.start_session();
  await read.ready;
  // The disposal falls between the request and its answer. The answer must then not start the
  // polling that normally follows a read.
  other.dispose();
  read.release();
  await start;
  await quiet(server);
  // The log is emptied once the server is quiet, so that whatever it holds after the pause was
  // sent by a disposed manager.
  server.world.requests.length = 0;
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(server.world.requests).toEqual([]);
  // Disposal is not final: the same manager can be started again and follows the run, which has
  // not ended meanwhile.
  await other.start_session();
  expect(other.loading).toBe(true);
  await until(() => other.entries.length > 3);
  other.dispose();
});

test("late events of the session before don't show in the session that was opened", async () => {
  await manager.submit('now');
  const first = manager.session_uuid!;
  // A new session is begun by showing the greeting again. The server creates it only with the next
  // prompt.
  manager.start_new_session();
  expect(texts(manager)).toEqual([agent.presentation_message]);
  await begin_long_task();
  expect(manager.session_uuid).not.toBe(first);
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  const events = server.world.faults.hold('*/events');
  // The switch must happen while a poll of the second session is unanswered, so the test waits
  // until one is held.
  await events.ready;
  await manager.switch_session(first);
  events.release();
  // After the late events have been released, another read of the first session gives any wrongly
  // added entry the time to show.
  await manager._refresh_task_session();
  expect(texts(manager)).toEqual(['now', 'Done.']);
  expect(manager.loading).toBe(false);
});

test('background tasks are polled until they end, and the result shows by itself', async () => {
  await manager.submit('in the background');
  await until(() => manager.background_tasks.length);
  const [task] = manager.background_tasks;
  manager.open_background_task(task!);
  expect(manager.background_task_panel).toBe(task!.uuid);
  await until(() => manager.background_tasks.every(({ status }) => status === 'done'));
  // The result shows by itself.
  await until(() => last().thought === 'A background task has finished', 'the result');
  // Disposal also empties the list of tasks, so no task seems to run in a conversation that nobody
  // follows.
  manager.dispose();
  expect(manager.background_tasks).toEqual([]);
});

test('no background task is left if the server answers with null in place of a list', async () => {
  await manager.submit('in the background');
  await until(() => manager.background_tasks.length);
  server.world.faults.add({ path: '/ai/background-tasks', body: { tasks: null } });
  // A null list counts as an empty one. Otherwise the task would stay on show for good, as no
  // later answer would name it.
  await until(() => !manager.background_tasks.length, 'the end of the task');
});

test('a resting conversation polls calmly on a server that repeats the event of a background task', async () => {
  await manager.submit('now');
  const task = { uuid: 't', name: 'Count', status: 'done' };
  const event = { type: 'background_task', task_uuid: 't', timestamp: new Date().toISOString() };
  server.world.faults.add({ path: '/ai/background-tasks', body: { tasks: [task] } });
  // Each poll brings the same event again, as if it were new. If each one called for an immediate
  // look at the tasks, the manager would poll without a pause.
  server.world.faults.add({ path: '*/events', body: { events: [event] } });
  const delays: number[] = [];
  // This clock writes down each delay and leaves the timing to the fast one, so the pauses can be
  // checked without waiting for them.
  const clock = {
    ...fast_clock,
    setTimer: (callback: () => void, delay: number) => {
      delays.push(delay);
      return fast_clock.setTimer(callback, delay);
    },
  };
  const resting = make({ session_uuid: manager.session_uuid });
  resting.clock = clock;
  await resting.start_session();
  await until(() => delays.length > 8, 'some polls');
  // One timer without a delay is allowed, for the first appearance of the event. Its repetitions
  // must keep to the usual pause.
  expect(delays.filter(delay => !delay)).toHaveLength(1);
});

test('background tasks are not polled after another user has signed in', async () => {
  await manager.submit('in the background');
  await until(() => manager.background_tasks.length);
  const watcher = manager._bg_watcher!;
  const { token } = connection;
  const requests = vi.spyOn(globalThis, 'fetch');
  // Another token on the same connection is how the test plays a change of user. The watcher has
  // to notice it by itself, as no logout tells it.
  connection.token = 'of somebody else';
  await until(() => !watcher.running);
  // The real token goes back before the checks, so a failed expectation does not leave the shared
  // connection with a wrong one.
  connection.token = token;
  const sent = requests.mock.calls.map(
    ([address, options]) => `${address} ${JSON.stringify(options?.headers)}`,
  );
  requests.mockRestore();
  // Address and headers were joined into one text, so a single pattern finds a task poll that
  // carries the other user's token.
  const polls = sent.filter(text => /background-tasks.*of somebody else/.test(text));
  expect([polls, watcher.running]).toEqual([[], false]);
});

test('a prompt whose answer was lost is not looked for after another user has signed in', async () => {
  await manager.submit('now');
  server.world.faults.add({ path: '*', drop: 'before' });
  const sent = manager.submit('hello');
  await until(() => snack_texts(connection).length);
  const { token } = connection;
  connection.token = 'of somebody else';
  // The search for the prompt ends with the change of the token, although the server is still
  // unreachable. The next user's rights must not be used to read this session.
  expect(await sent).toEqual({ error: 'retry' });
  connection.token = token;
  server.world.faults.clear();
});

test('a new session gets the chosen team, level and plan mode, which then show what the server has', async () => {
  expect(manager.selected_team?.name).toBe('Quick');
  await manager.set_session_team(2);
  // The level was not chosen here: it comes with the team. No session exists yet, so both values
  // wait in the manager until the first prompt creates one.
  expect(manager.selected_level).toBe('high');
  await manager.submit('now');
  expect(manager.session_metadata).toMatchObject({ team_config: { id: 2 }, effort_level: 'high' });
  server.world.faults.add({ path: '/ai/sessions/*', method: 'PATCH', drop: true, times: 1 });
  await manager.set_session_level('low');
  // The refused change falls back to the value that the server has, and not to the one that the
  // user picked.
  expect(manager.selected_level).toBe('high');
  await manager.set_session_plan_mode(true);
  await manager.submit('hello');
  // In plan mode even "hello" leads to a plan that waits for approval. This shows that the mode
  // reached the server.
  await until(() => manager.awaiting_human);
  await manager.on_entry_click({ ...find('hitl_approval')!, hitl_action: 'build' });
  // Choosing to build ends the plan mode in the manager as well, so the next prompt is not planned
  // again.
  expect(manager.selected_plan_mode).toBe(false);
  await idle();
  expect(last().content).toContain('Done');
});

test('two settings that are changed at once both stay, and a refused one shows its old value', async () => {
  await manager.submit('now');
  const chosen = () => [manager.selected_team?.id, manager.selected_plan_mode];
  const change = { path: '/ai/sessions/*', method: 'PATCH', times: 1 };
  const first = server.world.faults.hold(change);
  const changes = [manager.set_session_team(2), manager.set_session_plan_mode(true)];
  // The second change is made while the first is unanswered. The answer to the first knows nothing
  // of the plan mode and must not reset it.
  await first.ready;
  first.release();
  await Promise.all(changes);
  expect(chosen()).toEqual([2, true]);
  // Reading the session again replaces local values by those of the server, so the second check
  // proves that both were stored.
  await manager.start_session();
  expect(chosen()).toEqual([2, true]);
  // The fault hits one request only. The change of the team goes first and is refused, so it stays
  // 2, while the plan mode after it is stored as false.
  server.world.faults.add({ ...change, status: 500 });
  await Promise.all([manager.set_session_team(1), manager.set_session_plan_mode(false)]);
  expect(chosen()).toEqual([2, false]);
});

test('a failed poll marks the conversation as outdated until the next one succeeds', async () => {
  await manager.submit('a long task');
  server.world.faults.add({ path: '*/events', drop: 'before' });
  // The run goes on at the server while the polls fail, so the manager marks what it shows as
  // outdated instead of ending the run.
  await until(() => manager.is_behind);
  server.world.faults.clear();
  await until(() => !manager.is_behind);
  await idle();
  expect(last().content).toContain('Nothing has changed');
});

test('an action that the agent offers is done once, and only shows as done when the server did it', async () => {
  await manager.submit('offer something');
  await idle();
  const tasks = server.world.db.all('task').length;
  const offered = () => find('user_action')!;
  server.world.faults.add({ path: '*/user_actions/*', drop: 'before', times: 1 });
  expect(await manager.on_entry_click(offered())).toEqual({ error: 'retry' });
  // Without a status the action can be pressed again, and `busy` must be false, or the button
  // would stay blocked after the failure.
  expect([offered().status, offered().busy]).toEqual([undefined, false]);

  // Offline, the request fails at once, and the session is not searched for it.
  connection.setOfflineMode(true);
  // All requests are dropped here. A search in the session would therefore go on until the faults
  // are cleared, and the awaited click would not return.
  server.world.faults.add({ path: '*', drop: 'before' });
  expect(await manager.on_entry_click(offered())).toEqual({ error: 'retry' });
  server.world.faults.clear();
  connection.setOfflineMode(false);

  // After a lost answer, the session is read until it tells the outcome. Only then can the user press again.
  server.world.faults.add({ path: '*/user_actions/*', drop: 'after', times: 1 });
  // The first read of the session fails too, so the manager has to read it a second time to learn
  // the outcome.
  server.world.faults.add({ path: `/ai/sessions/${manager.session_uuid}`, drop: 'before', times: 1 });
  // The second press comes while the first is unanswered. Both get the same result from one
  // request.
  const presses = [manager.on_entry_click(offered()), manager.on_entry_click(offered())];
  expect(offered().busy).toBe(true);
  expect(await Promise.all(presses)).toEqual([true, true]);
  // The three requests are the first failed press, the one made offline, and one for both presses
  // at the end.
  expect(asked(`/user_actions/${offered().id}`, 'POST')).toBe(3);
  expect([offered().status, offered().busy]).toEqual(['done', false]);
  // The number of tasks at the server is the real proof: three requests were made, but only one
  // had an effect.
  expect(server.world.db.all('task')).toHaveLength(tasks + 1);
  expect(await manager.sessions_store.refresh_touched(manager.session_uuid)).toHaveLength(1);
});

test('an automatic action runs once, however often it arrives', () => {
  let count = 0;
  // The handler counts its calls, and the double negation turns the count into true, which reports
  // success.
  manager.client_actions.set('beep', async () => !!++count);
  const entry = { id: 'a1', content_type: 'user_action', action_type: 'client_action', method_name: 'beep' };
  // The same id comes three times, as it can when polls and reads of the session overlap. The id
  // is what makes the action run once.
  for (let time = 0; time < 3; time++) manager._on_event({ ...entry, automatic: true });
  expect(count).toBe(1);
});

test('an automatic action runs, even if the agent begins a while after the prompt', async () => {
  await manager.submit('now');
  let count = 0;
  manager.client_actions.set('apply_smart_filter', async () => !!++count);
  // The long queue holds the run back after the prompt was accepted. The manager must still treat
  // the action as new when it finally comes.
  server.world.agents.queue = 1e6;
  await manager.submit('filter them');
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle();
  expect(count).toBe(1);
});

test('an automatic action runs, even if the answer to the prompt was lost', async () => {
  // The timers run at a fifth of their real delay, which makes this clock a different one from
  // that of the other tests.
  manager.clock = { ...fast_clock, setTimer: (callback, delay) => setTimeout(callback, delay / 5) };
  await manager.submit('now');
  let count = 0;
  manager.client_actions.set('apply_smart_filter', async () => !!++count);
  // Without a pace the whole run can be over before the manager has found its lost prompt. The
  // action must count as new even if it is first seen in the stored session.
  server.world.agents.pace = 0;
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  await manager.submit('filter them');
  await idle();
  expect([count, last().content]).toEqual([1, 'I have filtered the list.']);
});

test('each answer shows on a server that only reports the end of runs', async () => {
  const { agents } = server.world;
  // The original method is bound before the spy takes its place. Calling it through the object
  // inside the mock would end in endless recursion.
  const post = agents.post.bind(agents);
  const telling = vi.spyOn(agents, 'post').mockImplementation((session, event) => {
    if (event.runtime_status !== 'running') return post(session, event);
    // The start of a run is written into the session but not reported as an event, so the manager
    // hears only of its end.
    session.record.runtime_status = 'running';
    return event;
  });
  // Two rounds are needed: in the second, the end of the first run is already known and must not
  // be taken for the end of the new one.
  for (const text of ['hello', 'hello again']) {
    await manager.submit(text);
    await idle();
    expect(last().content).toContain('Shall I go through them');
  }
  telling.mockRestore();
});

test('an unknown status leaves the agent working', async () => {
  await manager.submit('hang');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  manager._on_event({ type: 'status_change', runtime_status: 'waiting_for_parent' });
  // A status that the manager does not know must not end the run, or the answer that follows would
  // be missed.
  expect(manager.state).toBe('working');
});

test('during a long run only events are polled, not the whole session', async () => {
  await manager.submit('hang');
  // `reopen` is defined further down. That works because the body of a test runs only after the
  // whole module has been evaluated.
  const again = await reopen();
  await until(() => again.state === 'working');
  const before = asked(manager.session_uuid!);
  // More than a minute by the fast clock.
  await new Promise(resolve => setTimeout(resolve, 1500));
  // Reads of the whole session grow with its length, so only the events may be asked for while
  // nothing else is needed.
  expect(asked(manager.session_uuid!)).toBe(before);
});

test('repeated step numbers, calls stored twice and times without a zone change nothing', async () => {
  const rita = await signed_in(server.url, 'rita@example.com');
  const of_rita = make({}, rita);
  // This reduces the conversation to one key for each drawn item, with the running mark for groups
  // of activity. Items without a group key use their id, or their place if they have none.
  const shown = (of: AgentManager) =>
    groupTurnActivity(groupChatEntries(of.entries)).map((item, place) =>
      item.type === 'turn_activity'
        ? `${item.group_key} ${item.running}`
        : (item.group_key ?? ('id' in item ? item.id : place)),
    );
  await of_rita.submit('hello');
  await idle(of_rita);
  await of_rita.submit('delegate it');
  await idle(of_rita);
  const followed = shown(of_rita);
  // The keys must differ from each other although step numbers repeat, since equal keys would mix
  // up the drawn items.
  expect(new Set(followed).size).toBe(followed.length);
  expect(followed.join()).not.toContain('true');
  expect(followed.join()).toContain('del:');
  const again = make({ session_uuid: of_rita.session_uuid }, rita);
  await again.start_session();
  // The first list was built from live events and the second from the stored session. Equal keys
  // mean that reopening changes nothing on the screen.
  expect(shown(again)).toEqual(followed);

  const { child_session_uuid } = again.entries.find(entry => entry.child_session_uuid)!;
  const detail = await again._get_session_detail(child_session_uuid!);
  const [card] = groupChatEntries(again.entries).filter(item => item.type === 'delegation_group');
  expect(card).toMatchObject({ is_done: true, inner_entries: [{ thought: 'I read the price list.' }] });
  const calls = as_followed(detail as AgentSessionDetail).filter(({ tool }) => tool);
  // The call is stored twice in the session of the child, but only one finished call may remain.
  expect(calls).toMatchObject([{ status: 'completed' }]);
});

test('events keep a session from counting as stale, and touched records and plans are read after a run', async () => {
  await manager.submit('now');
  const session = server.world.agents.find({ id: 1 } as never, manager.session_uuid);
  // The stored time of the last activity is made old, so the session would count as stale if the
  // manager went by this value alone.
  session.record.last_activity_at = '2026-03-01T10:00:00.000Z';
  await manager.start_session();
  await manager.sessions_store.refresh_touched(manager.session_uuid);
  // The slower pace leaves enough time to see the session while its run is going on.
  server.world.agents.pace = 100;
  await manager.submit('write a note');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  expect(isSessionRunStale(manager.session_metadata)).toBe(false);
  await idle();
  await until(() => manager.sessions_store.touched_records.length, 'the touched records');

  server.world.agents.pace = 20;
  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  await until(() => manager.plan_refs[0]?.status === 'proposed', 'the plan to wait for a review');
  await manager.on_entry_click({ ...find('hitl_approval')!, hitl_action: 'approve' });
  // The first read after the approval fails. The completed plan can then show only if the manager
  // tries again.
  server.world.faults.add({ path: `/ai/sessions/${manager.session_uuid}`, drop: 'before', times: 1 });
  await until(() => manager.plan_refs[0]!.status === 'completed', 'the plan to be completed');
});

test('the status of a plan shows even if the plan comes as fast as the answer to the prompt', async () => {
  server.world.agents.pace = 0;
  await manager.submit('now');
  await manager.submit('a plan, please');
  // There is no wait before this check: the plan has already arrived when submit returns. The
  // manager must still fetch its status afterwards.
  expect(manager.awaiting_human).toBe(true);
  await until(() => manager.plan_refs[0]?.status === 'proposed', 'the plan to wait for a review');
});

test("an event keeps a session from counting as stale, though the server's clock is behind", async () => {
  await manager.submit('now');
  server.world.agents.pace = 1e6;
  // The time lies 600,000 milliseconds, or ten minutes, in the past, as a server with a late clock
  // would report it.
  const timestamp = new Date(Date.now() - 600_000).toISOString();
  const session = server.world.agents.find({ id: 1 } as never, manager.session_uuid);
  await manager.submit('Work long');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  session.record.last_activity_at = timestamp;
  await manager._refresh_task_session();
  // This first check makes the second one meaningful: going by the server's time alone, the run
  // does count as stale.
  expect(isSessionRunStale(manager.session_metadata)).toBe(true);
  // The event carries the same old time. What keeps the session fresh is that the event arrived
  // now, not what its time stamp says.
  const events = [{ type: 'feedback', id: 'f1', thought: 'Reading on', timestamp }];
  server.world.faults.add({ path: '*/events', body: { events } });
  await until(() => manager.entries.some(({ id }) => id === 'f1'));
  expect(isSessionRunStale(manager.session_metadata)).toBe(false);
});

test('tool calls and texts that a run left unfinished show as ended after it', async () => {
  await manager.submit('now');
  const call = { type: 'feedback', id: 'c1', tool: 'read', tool_usage_id: 'c1', status: 'ongoing' };
  manager._on_event({ type: 'status_change', runtime_status: 'running' });
  manager._on_event(call);
  manager._on_event({ id: 'a1', role: 'assistant', content: 'Half an ans', status_state: 'working' });
  manager._on_event({ type: 'status_change', runtime_status: 'idle' });
  // The call without a result becomes cancelled, while the half text becomes done and keeps its
  // words. Otherwise both would look busy for ever.
  expect(manager.entries.slice(-2)).toMatchObject([{ status: 'cancelled' }, { status_state: 'done' }]);
});

test('if a session was deleted on another device, a new conversation begins with its unsent prompt', async () => {
  await manager.submit('now');
  const uuid = manager.session_uuid!;
  await until(() => manager.session_metadata!.title, 'the session to have a name');
  const other = make({ session_uuid: uuid });
  const wanted: unknown[] = [];
  // autorun runs at once and again after each change, so the list records the wanted session from
  // the start: first its id, then null.
  const stop = autorun(() => wanted.push(other.wanted_session));
  server.world.agents.remove(server.world.agents.find({ id: 1 } as never, uuid));
  await other.start_session();
  stop();
  expect(wanted).toEqual([uuid, null]);
  expect([other.load_failed, texts(other)]).toEqual([false, [agent.presentation_message]]);
  // A session that does not exist gives an empty result and not an error, so callers can tell it
  // from a failed request.
  expect(await other._get_session_detail(uuid)).toEqual({ session: null, conversation: [] });

  await manager.submit('hello');
  await until(() => !manager.session_uuid, 'the session to be given up');
  // The prompt did not reach the deleted session, so it stays below the greeting and can be sent
  // again.
  expect(texts(manager)).toEqual([agent.presentation_message, 'hello']);
  await manager.resend_entry(last());
  await idle();
  // Resending creates a new session, because the manager has given up the id of the deleted one.
  expect(manager.session_uuid).not.toBe(uuid);
  expect(last().content).toContain('Shall I go through them');
});

test('a prompt that had reached a deleted session does not move to the next conversation', async () => {
  await manager.submit('now');
  server.world.agents.pace = 1e6;
  // With the polls failing, the manager can't learn of the deletion until the faults are cleared,
  // by which time the prompt has long been accepted.
  server.world.faults.add({ path: '*/events', drop: 'before' });
  await manager.submit('Work long');
  server.world.agents.remove(server.world.agents.find({ id: 1 } as never, manager.session_uuid));
  server.world.faults.clear();
  await until(() => !manager.session_uuid, 'the session to be given up');
  // The prompt had been delivered, so it goes with its session. Keeping it would offer to run the
  // same work a second time.
  expect(texts(manager)).toEqual([agent.presentation_message]);
});

test('a late answer does not bring back the former title of a session', async () => {
  await manager.submit('now');
  await until(() => manager.session_metadata!.title, 'the session to have a name');
  const { record } = server.world.agents.find({ id: 1 } as never, manager.session_uuid);
  // The clone keeps the state from before the renaming. Without it, the held answer would share
  // the record and show the new title.
  const body = { session: { ...structuredClone(record), title: 'Before' }, conversation: [] };
  const held = server.world.faults.hold({ path: `/ai/sessions/${manager.session_uuid}`, body });
  const late = manager._refresh_task_session();
  await held.ready;
  record.title = 'After';
  // This read starts later but is answered first. The order in which the reads began decides, so
  // the held answer must not overwrite it.
  await manager._refresh_task_session();
  held.release();
  await late;
  expect(manager.session_metadata!.title).toBe('After');
});

test('a message that the agent adds right after its run shows', async () => {
  await manager.submit('hang');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  const { agents, faults } = server.world;
  const session = agents.find({ id: 1 } as never, manager.session_uuid);
  // The read that follows the end of the run is held, so the message can be added in the gap
  // between that end and the read.
  const read = faults.hold(`/ai/sessions/${manager.session_uuid}`, 'request');
  agents.status(session, 'idle');
  await idle();
  agents.post(session, { id: 'late', role: 'assistant', content: 'One more thing' });
  read.release();
  // The run is over and nothing is loading any more, yet the manager must still take in what was
  // added after the end.
  await until(() => last().content === 'One more thing');
});

test("prompts go to the agent's own path if it has one", async () => {
  const builder = new StandaloneAgentManager(
    { id: 3, name: 'View builder', run_endpoint: '/ai/builder/run' },
    connection,
  );
  // This manager is not made by `make`, so it is registered here for disposal. It also keeps its
  // own clock.
  managers.push(builder);
  await builder.submit('now');
  expect([asked('/ai/builder/run', 'POST'), last(builder).content]).toEqual([1, 'Done.']);
});

test('an action without a handler in this conversation tells the user so', async () => {
  await manager.submit('filter them');
  await idle();
  // The run ends without a message about the missing handler. The user is told only after pressing
  // the action.
  expect(snack_texts(connection)).toEqual([]);
  await manager.on_entry_click(find('user_action')!);
  expect(snack_texts(connection)).toEqual(["This can't be done here."]);
});

test('a touched record may come without an action and a tool', async () => {
  await manager.submit('now');
  const body = { touched_records: [{ model: 'sale', id: 1, action: null, tool: null }] };
  server.world.faults.add({ path: '*/touched_records', body, times: 1 });
  const [touched] = await manager.sessions_store.refresh_touched(manager.session_uuid);
  // Null from the server becomes undefined, the form that optional fields have in the rest of the
  // program.
  expect([touched!.action, touched!.tool]).toEqual([undefined, undefined]);
});

test('an archived session leaves the list only once the server has archived it', async () => {
  await manager.submit('now');
  const store = manager.sessions_store;
  await store.load_sessions();
  expect(store.sessions).toHaveLength(1);
  server.world.faults.add({ path: '/ai/sessions/*', method: 'PATCH', drop: 'before', times: 1 });
  await store.archive_session(manager.session_uuid!);
  // The request never reached the server, so the session has to stay in the list, or it would seem
  // archived until the next reload.
  expect(store.sessions).toHaveLength(1);
  server.world.faults.add({ path: '/ai/sessions/*', method: 'PATCH', drop: 'after', times: 1 });
  await store.archive_session(manager.session_uuid!);
  // This time the server did archive it and only the answer was lost. The list must find that out
  // by reading again.
  await until(() => !store.sessions.length, 'the list to tell that it was done');
});

test('a run ends with every end status, and when its session is deleted', async () => {
  await manager.submit('now');
  manager._on_event({ type: 'status_change', runtime_status: 'running' });
  manager._on_event({ type: 'status_change', runtime_status: 'completed' });
  // "completed" ends a run just as "idle" does. A manager that knew only one of them would wait
  // for ever.
  expect(manager.loading).toBe(false);

  // The slow pace makes sure that the run is still going on when its session is removed.
  server.world.agents.pace = 60_000;
  await manager.submit('write a note');
  expect(manager.loading).toBe(true);
  server.world.agents.remove(server.world.agents.find({ id: 1 } as never, manager.session_uuid));
  await until(() => !manager.session_uuid, 'the session to be given up');
  // The prompt had been delivered before the deletion, so only the greeting is left and nothing is
  // offered for resending.
  expect([manager.loading, texts(manager)]).toEqual([false, [agent.presentation_message]]);
});

/** Opens the session again, as after a restart: everything that is known comes from the server. */
const reopen = async () => {
  // The former manager stops first, so what the new one shows can't come from its polls. `manager`
  // still points to the former one, and it is disposed of again after the test.
  manager.dispose();
  const again = make({ session_uuid: manager.session_uuid });
  await again.start_session();
  return again;
};

// The test runs for two accounts, because some tests with the second one describe a server that
// stores or reports things differently.
test.each(['ana@example.com', 'rita@example.com'])(
  'the answer shows after the user has left before the run began (%s)',
  async email => {
    const person = await signed_in(server.url, email);
    const first = make({}, person);
    await first.submit('now');
    server.world.agents.queue = 1e6;
    await first.submit('hello');
    first.dispose();
    const again = make({ session_uuid: first.session_uuid }, person);
    await again.start_session();
    // No run has begun, so there is no running status to go by. The reopened conversation must
    // conclude from its unanswered last prompt that an answer is still to come.
    expect([again.generating, last(again).content]).toEqual([true, 'hello']);
    server.world.agents.advance(Number.POSITIVE_INFINITY);
    await idle(again);
    expect(last(again).content).toContain('Shall I go through them');
    expect(texts(again).filter(text => text === 'hello')).toHaveLength(1);
  },
);

test('the answer shows if the conversation is opened again while its prompt is being sent', async () => {
  await manager.submit('now');
  const run = server.world.faults.hold('*/run');
  const sent = manager.submit('hello');
  // The conversation is closed and opened again after the request has gone out, but before its
  // answer is let through.
  await run.ready;
  manager.dispose();
  const again = await reopen();
  expect(again.generating).toBe(true);
  run.release();
  // The first manager's call still has to settle although it was disposed of. Its result must not
  // disturb the new manager.
  await sent;
  await idle(again);
  expect(last(again).content).toContain('Shall I go through them');
});

test("the end of another device's run does not end the newest prompt", async () => {
  const rita = await signed_in(server.url, 'rita@example.com');
  const phone = make({}, rita);
  await phone.submit('now');
  // A second sign-in of the same user gives a connection of its own, so the two managers share
  // nothing but the session at the server.
  const tablet = make({ session_uuid: phone.session_uuid }, await signed_in(server.url, 'rita@example.com'));
  await tablet.start_session();
  await phone.submit('now, please');
  server.world.agents.queue = 1e6;
  // The tablet's prompt waits in the queue while the end of the phone's run is reported. That end
  // belongs to an older prompt and must not finish this one.
  await tablet.submit('hello');
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle(tablet);
  expect(last(tablet).content).toContain('Shall I go through them');
});

test('a run that begins on another device after "Stop" is followed to its end', async () => {
  await manager.submit('hang');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  // This answer comes from the fault and not from the agent, so the server says that it has
  // stopped the run but sends no event about its end.
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 1 });
  await manager.cancel_current_run();
  // The status is passed in directly, as if another device had begun a run after the stop.
  manager.run.follow('running');
  manager._on_event({ type: 'status_change', runtime_status: 'idle' });
  // The manager still expected a late end of the stopped run. That expectation must not swallow
  // the end of the run that began afterwards.
  expect(manager.generating).toBe(false);
});

test('a plan is approved once, though the answer to the first approval was lost', async () => {
  const rita = make({}, await signed_in(server.url, 'rita@example.com'));
  await rita.submit('a plan, please');
  await until(() => rita.awaiting_human);
  // The run stays in the queue, so after the lost answer there is no sign of progress that could
  // show that the approval arrived.
  server.world.agents.queue = 1e6;
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  const approve = () => {
    // The plan is looked up for each press, so the second approval uses the entry in its state
    // after the first one.
    const plan = rita.entries.find(entry => entry.content_type === 'hitl_approval')!;
    return rita.on_entry_click({ ...plan, hitl_action: 'approve' });
  };
  expect(await approve()).toMatchObject({ error: 'retry' });
  await approve();
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle(rita);
  // The server has the approval once, although the user pressed twice and the first press ended
  // with an offer to retry.
  expect(texts(rita).filter(text => text === 'approved')).toHaveLength(1);
  expect(last(rita).content).toContain('truck is booked');
});

test("the answer shows though the request's answer was lost before the run began", async () => {
  await manager.submit('now');
  server.world.agents.queue = 1e6;
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  await manager.submit('hello');
  // The prompt was found in the session but its run has not begun. Waiting must go on, or the
  // answer would come unnoticed.
  expect(manager.generating).toBe(true);
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle();
  expect(last().content).toContain('Shall I go through them');
});

test('"Stop" also ends a prompt whose run has not begun, and it stays ended after a reload', async () => {
  await manager.submit('now');
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  const again = await reopen();
  // The server answers the stop, but reports no event about it.
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 1 });
  await again.cancel_current_run();
  expect(again.generating).toBe(false);
  await again.start_session();
  // The session still ends with an unanswered prompt, which normally means that an answer is due.
  // The stop has to be remembered across this second read.
  expect(again.generating).toBe(false);
});

test('"Stop" also ends a prompt that the server has dropped, though there is no run to stop', async () => {
  await manager.submit('now');
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  // The server refuses the stop, as there is nothing to stop. For the user this has the same
  // result, so the prompt must end and not wait for ever.
  server.world.faults.add({ path: '*/cancel', method: 'POST', error: 'Nothing is running' });
  expect(manager.generating).toBe(true);
  await manager.cancel_current_run();
  expect(manager.generating).toBe(false);
});

test('a waiting prompt is still followed if "Stop" did not reach the server', async () => {
  await manager.submit('now');
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  // A lost request differs from a refused one: the prompt may still run, so the manager goes on
  // following it until a stop gets through.
  server.world.faults.add({ path: '*/cancel', method: 'POST', drop: true, times: 1 });
  await manager.cancel_current_run();
  expect(manager.generating).toBe(true);
  await manager.cancel_current_run();
  expect(manager.generating).toBe(false);
});

test('a prompt that was stopped while being sent can be sent again if it never arrived', async () => {
  await manager.submit('now');
  // The request is held and will then fail. The stop therefore comes at a moment when nobody knows
  // whether the prompt will arrive.
  const run = server.world.faults.hold({ path: '*/run', status: 500 });
  const sent = manager.submit('hello');
  const delivery = () => manager.entries.find(({ content }) => content === 'hello')!.delivery;
  await run.ready;
  await manager.cancel_current_run();
  // Right after the stop the entry is not marked as failed, because its request is still under
  // way. The mark follows once the failure is known.
  expect([manager.generating, delivery()]).toEqual([false, undefined]);
  run.release();
  await sent;
  expect(delivery()).toBe('failed');
});

test('the answer shows if a prompt arrives in spite of a stop while it was being sent', async () => {
  await manager.submit('now');
  const run = server.world.faults.hold('*/run', 'request');
  const sent = manager.submit('hello');
  await run.ready;
  await manager.cancel_current_run();
  expect(manager.generating).toBe(false);
  run.release();
  await sent;
  // The wait is for the text and not for the end of a run, as the manager has already stopped
  // showing one.
  await until(() => texts(manager).some(text => text.includes('Shall I go through them')));
});

test('the late end of a stopped run does not end the next one', async () => {
  await manager.submit('hang');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 1 });
  await manager.cancel_current_run();
  // The next prompt has to wait in the queue, so that the end of the stopped run is reported
  // before its own run begins.
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  const { agents } = server.world;
  const session = agents.find({ id: 1 } as never, manager.session_uuid);
  // These two events belong to the stopped run. Both arrive after the new prompt and look just
  // like the end of its run.
  agents.post(session, { type: 'feedback', id: 'c1', status: 'cancelled', thought: 'Stopped' });
  agents.status(session, 'idle');
  await until(() => texts(manager).includes('Stopped'));
  expect(manager.generating).toBe(true);
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle();
  expect(last().content).toContain('Shall I go through them');
});

test('the late end of a run that was stopped with two presses does not end the next one', async () => {
  await manager.submit('hang');
  await until(() => manager.session_metadata?.runtime_status === 'running');
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 2 });
  // Two presses stop one run, so only one late end follows. It must be matched with that run,
  // whichever press was answered last.
  await Promise.all([manager.cancel_current_run(), manager.cancel_current_run()]);
  server.world.agents.queue = 1e6;
  await manager.submit('hello');
  manager._on_event({ type: 'feedback', status: 'cancelled', thought: 'Stopped' });
  manager._on_event({ type: 'status_change', runtime_status: 'idle' });
  // The prompt is still waiting in the queue, so the events above can only belong to the run
  // before it.
  expect(manager.generating).toBe(true);
});

test('nor does it on a server that stores prompts only when their run begins', async () => {
  const of_rita = make({}, await signed_in(server.url, 'rita@example.com'));
  await of_rita.submit('hang');
  await until(() => of_rita.session_metadata?.runtime_status === 'running');
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 1 });
  await of_rita.cancel_current_run();
  server.world.agents.queue = 1e6;
  await of_rita.submit('hello');
  // The time stamps are taken after the prompt was sent, so comparing times alone would wrongly
  // assign these events to it.
  const timestamp = new Date().toISOString();
  of_rita._on_event({ type: 'feedback', status: 'cancelled', thought: 'Stopped', timestamp });
  of_rita._on_event({ type: 'status_change', runtime_status: 'idle', timestamp });
  // Here the session does not list the waiting prompt yet, so the manager can't use its place in
  // the conversation to tell the runs apart.
  expect(of_rita.generating).toBe(true);
});

test('a plan that was approved on another device is not approved again', async () => {
  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  const other = make({ session_uuid: manager.session_uuid });
  await other.start_session();
  // The second device gets no events, like a phone that was asleep.
  other._disconnect();
  const shown = other.entries.find(entry => entry.content_type === 'hitl_approval')!;
  await manager.on_entry_click({ ...find('hitl_approval')!, hitl_action: 'approve' });
  await idle();
  const before = runs();
  // The shown plan is outdated. The manager reads the session before it sends an approval, finds
  // the plan answered and refuses.
  expect(await other.on_entry_click({ ...shown, hitl_action: 'approve' })).toEqual({ refused: true });
  expect(runs()).toBe(before);
  // The refusal also brings the second device up to date, apart from the greeting, which only the
  // first conversation has.
  expect(texts(other)).toEqual(texts(manager).slice(1));

  // If the session can't be read, the approval is refused: another device may have answered it.
  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  // The conversation now holds two plans and the first is done, so the search goes from the end.
  const open = manager.entries.findLast(entry => entry.content_type === 'hitl_approval')!;
  server.world.faults.add({ path: `/ai/sessions/${manager.session_uuid}`, drop: 'before' });
  expect(await manager.on_entry_click({ ...open, hitl_action: 'approve' })).toEqual({ refused: true });
  // The plan goes back to pending, so the user can approve it once the session can be read again.
  expect(manager.entries.find(({ id }) => id === open.id)!.status).toBe('pending');
});

test('an approval that was answered elsewhere without an event shows after the next run', async () => {
  await manager.submit('a plan, please');
  await until(() => manager.awaiting_human);
  const { conversation } = server.world.agents.find({ id: 1 } as never, manager.session_uuid);
  manager._on_event({ type: 'status_change', runtime_status: 'idle' });
  // The stored row is changed directly, so no event reports the approval and only a read of the
  // session can reveal it.
  conversation.find(row => row.content_type === 'hitl_approval')!.status = 'done';
  await manager._refresh_task_session();
  // The manager's own entry still says that the plan is open. The stored status has to win over it
  // after the read.
  expect(find('hitl_approval')!.status).toBe('done');
});
