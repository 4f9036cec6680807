/*
 * Checks what becomes of drafts, files, room messages, prompts and half-finished answers when
 * requests fail, the app restarts, the login ends or another view takes over. The tests make
 * managers through two helpers, which speed up the clock and register them for disposal. They then
 * inject a network trouble, and compare the view with what the server or the device holds. A
 * restart is played by cutting off the old connection and signing in again on the same
 * `MemoryStore`, so only stored texts survive. Room messages are expected to go out by themselves,
 * prompts only when sent again.
 */
import { runInAction } from 'mobx';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connection, server, until, with_server } from '../../screens/testing';
import type { Connection } from '../../session/connection/connection';
import { SESSION_STORAGE_KEY } from '../../session/storage';
import { MemoryStore, signed_in, snack_texts } from '../../session/testing';
import { sign_out } from '../../session/unsaved-work';
import { ChatRoomManager } from '../rooms/manager';
import { StandaloneAgentManager } from '../standalone-manager';
import { fast_clock, texts } from '../testing';
import type { AgentDefinition, ChatAnchor, ConversationEntry } from '../types';
import { unsent_of } from './store';
import { DraftFile, Written } from './written';

with_server();

const managers: { dispose(): void }[] = [];
beforeEach(() => {
  server.world.agents.pace = 20;
});
afterEach(() => {
  // `splice(0)` empties the list while handing over its items, so no manager is disposed again
  // after the next test. Disposing ends polling that would otherwise run on into that test.
  for (const made of managers.splice(0)) made.dispose();
});
function rooms_of(of: Connection, anchor: ChatAnchor = { kind: 'standalone' }) {
  const made = new ChatRoomManager({ connection: of }, { anchor });
  made.clock = fast_clock;
  managers.push(made);
  return made;
}
/**
 * Without a `session_uuid` the manager stands for a conversation that has not begun; with one it
 * reopens that session. The clock is replaced before `start_session`, which starts the polling.
 */
async function agent_of(of: Connection, session_uuid?: string | null) {
  const answer: any = await of.dispatch('GET', '/ai/agents', { key: 'operation_agent' });
  const made = new StandaloneAgentManager(answer.agents[0] as AgentDefinition, of, { session_uuid });
  made.clock = fast_clock;
  managers.push(made);
  await made.start_session();
  return made;
}
/** Waits until the store has written everything to the device. */
const stored = async (of: Connection) => {
  await unsent_of(of).loaded;
  // The store's queue of writes is private, so a short pause stands in for waiting on it.
  await new Promise(resolve => setTimeout(resolve, 10));
};
/** Ends the app: from now on it sends and stores nothing. */
function end_app(of: Connection) {
  of.token = 'ended';
  // What is on the device stays as it was at this moment, and late writes of the old app are
  // dropped while reporting success.
  of.storage.setItem = of.storage.removeItem = async () => true;
  of.initialize = async () => undefined;
}
const posts = (path: RegExp) =>
  server.world.requests.filter(request => request.method === 'POST' && path.test(request.path)).length;

test('an unsent message about a record also waits in the inbox, and goes out once', async () => {
  const about = rooms_of(connection, { kind: 'record', view_id: 21, record_id: 3 });
  await about.load_sessions();
  // Without `times` the trouble lasts until `clear`, so the message is still waiting when the
  // inbox opens the room.
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before' });
  await about.send('I do');
  const inbox = rooms_of(connection);
  inbox.switch_session(about.active_session_uuid);
  // The view in which the message was written is gone, so sending it must not depend on that view.
  about.dispose();
  await until(() => texts(inbox).length === 2);
  expect(inbox.entries.at(-1)).toMatchObject({ content: 'I do', delivery: 'waiting' });
  server.world.faults.clear();
  await until(() => inbox.entries.at(-1)!.db_id);
  expect(texts(inbox)).toEqual(['Who signs for this one?', 'I do']);
});

test('drafts, files and unsent messages return after a restart, but only for their author', async () => {
  const device = new MemoryStore();
  const phone = await signed_in(server.url, 'ana@example.com', device);
  const room = rooms_of(phone);
  const { uuid }: any = await room.create_session('Two of us', { participant_ids: [4] });
  const source = { name: 'a.txt', type: 'text/plain', size: 1, data: 'data:text/plain;base64,QQ==' };
  // In one action, the store's reaction sees both changes together and saves once.
  runInAction(() => {
    room.unsent.text = 'Half a thou';
    room.unsent.files = [new DraftFile('a.txt', 'text/plain', source)];
  });
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before' });
  await room.send('on its way');
  await stored(phone);

  device.entries.delete(`${SESSION_STORAGE_KEY}::${server.url}`);
  // The device is the same, but the storage key contains the person, so Ben's store reads an entry
  // of its own and finds nothing.
  const other = rooms_of(await signed_in(server.url, 'ben@example.com', device));
  other.switch_session(uuid);
  await stored(other.connection);
  expect([other.unsent.text, unsent_of(other.connection).is_empty]).toEqual(['', true]);

  end_app(phone);
  server.world.faults.clear();
  device.entries.delete(`${SESSION_STORAGE_KEY}::${server.url}`);
  const again = rooms_of(await signed_in(server.url, 'ana@example.com', device));
  again.switch_session(uuid);
  // Nothing here calls `send` again: the store passes the waiting message to the outbox after
  // loading. `db_id` shows that the server has it.
  await until(() => texts(again).includes('on its way') && again.entries.at(-1)!.db_id);
  expect(again.unsent.text).toBe('Half a thou');
  const [file] = again.unsent.files;
  // The file's content was found on the device; otherwise the error would be "Choose the file
  // again." The upload can therefore be repeated without picking the file anew.
  expect(file).toMatchObject({ name: 'a.txt', error: 'Upload failed' });
  await file!.upload(given => again.upload_prompt_attachment(given));
  expect([file!.error, file!.id]).toEqual([undefined, expect.any(Number)]);
  await stored(again.connection);
  // After the upload the content is no longer needed, and `save_files` removes its separate
  // storage entry.
  expect([...device.entries.values()].join()).not.toContain('QQ==');
});

test('messages with numbers as ids and people without a name are shown', async () => {
  const room = rooms_of(connection);
  await room.create_session('Two of us', { participant_ids: [4] });
  // The ids are numbers here, while entries use text: the view must show "77" and still recognize
  // the answer to its own message.
  const body = { id: 77, db_id: 77, content: 'one', role: 'user', timestamp: '2026-03-10T10:00:00.000Z' };
  server.world.faults.add({ path: '*/messages', method: 'POST', body, times: 1 });
  await room.send('one');
  expect(room.entries).toMatchObject([{ id: '77', content: 'one' }]);
  // Leaves time for a repeated request, which would come if the answer had not been accepted.
  await new Promise(resolve => setTimeout(resolve, 150));
  expect(posts(/messages$/)).toBe(1);

  const people = [{ id: 1, name: null, email: 'x@example.com' }, { id: 2, name: 'Ben' }, { id: 3 }, null];
  server.world.faults.add({ path: '/chat/mention/users', body: people, times: 1 });
  // A missing name is replaced by the email address. The person with neither and the null entry
  // are left out.
  expect((await room.search_users('')).map(({ name }) => name)).toEqual(['x@example.com', 'Ben']);
});

test('a repeated text is a new prompt, and a failed prompt that had arrived is not sent twice', async () => {
  const agent = await agent_of(connection);
  await agent.submit('now');
  // Only the next run request is lost; later ones get through.
  server.world.faults.add({ path: '*/run', drop: 'before', times: 1 });
  await agent.submit('now');
  expect(agent.entries.at(-1)).toMatchObject({ content: 'now', delivery: 'failed' });
  const failed = agent.entries.at(-1)!;
  await agent.submit('now');
  await until(() => !agent.loading);
  // The first entry stands before all prompts and is skipped. The failed "now" stays beside the
  // new one, because equal text doesn't make them the same prompt.
  expect(texts(agent).slice(1)).toEqual(['now', 'Done.', 'now', 'now', 'Done.']);

  // The failed prompt arrives by another way. Sending it again finds it in the session.
  const session = server.world.agents.find({ id: 1 } as never, agent.session_uuid);
  // `client_msg_id` carries the id of the failed entry. By this id, and not by the text, the
  // prompt can be told from the two other "now" prompts.
  server.world.agents.run(session, { user_prompt: 'now', client_msg_id: failed.id });
  await agent.resend_entry(failed);
  await until(() => !agent.loading);
  expect(agent.entries.filter(({ delivery }) => delivery)).toEqual([]);
  expect(posts(/run$/)).toBe(3);
});

test('after a restart of the app, the answer to a queued prompt still shows', async () => {
  const device = new MemoryStore();
  const rita = await signed_in(server.url, 'rita@example.com', device);
  const agent = await agent_of(rita);
  await agent.submit('now');
  // The long queue holds the answer back, so that the app ends while the prompt is unanswered.
  // `advance` lets it through later.
  server.world.agents.queue = 1e6;
  await agent.submit('hello');
  await stored(rita);
  end_app(rita);
  agent.dispose();
  device.entries.delete(`${SESSION_STORAGE_KEY}::${server.url}`);
  const later = await signed_in(server.url, 'rita@example.com', device);
  await unsent_of(later).loaded;
  const again = await agent_of(later, agent.session_uuid);
  expect([texts(again).at(-1), again.generating]).toEqual(['hello', true]);
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await until(() => !again.loading);
  expect(texts(again).at(-1)).toContain('Shall I go through them');
  // The device and the server may both know this prompt, yet it must show only once.
  expect(texts(again).filter(text => text === 'hello')).toHaveLength(1);
});

test('a prompt that was stopped before it arrived can be sent again, also after a restart', async () => {
  const agent = await agent_of(connection);
  await agent.submit('now');
  server.world.faults.add({ path: '*', drop: 'before' });
  void agent.submit('hello');
  // Stopping matters only once the request counts as lost: the server then has no run to stop, and
  // the prompt must end as "failed" instead of loading on.
  await until(() => agent.run.latest?.is_lost);
  await agent.cancel_current_run();
  expect([agent.entries.at(-1)!.delivery, agent.loading]).toEqual(['failed', false]);
  agent.dispose();
  server.world.faults.clear();
  // Only the manager is new. The connection is the same, so the failed prompt comes from the
  // person's store.
  const again = await agent_of(connection, agent.session_uuid);
  expect(again.entries.at(-1)).toMatchObject({ content: 'hello', delivery: 'failed' });
  await again.resend_entry(again.entries.at(-1)!);
  await until(() => !again.loading);
  expect(texts(again).filter(text => text === 'hello')).toHaveLength(1);
});

test('after an expired login, the message goes out by itself and the prompt can be sent again', async () => {
  const room = rooms_of(connection);
  await room.create_session('Two of us', { participant_ids: [4] });
  const agent = await agent_of(connection);
  await agent.submit('now');
  // Ends the login on the server only. The app learns of it when the two requests below are
  // refused.
  server.world.sign_out(1);
  const [answer] = await Promise.all([room.send('one'), agent.submit('hello')]);
  expect(answer).toEqual({ error: 'retry' });
  await until(() => connection.status === false);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  // The first request was refused; the second follows the login without any call from the test.
  await until(() => posts(/messages$/) === 2);
  const again = rooms_of(connection);
  again.switch_session(room.active_session_uuid);
  await until(() => texts(again).length && !again.entries.at(-1)!.delivery);
  expect(texts(again)).toEqual(['one']);
  const later = await agent_of(connection, agent.session_uuid);
  // Unlike the room message, the prompt is not sent by itself: `go_on` handles only keys of rooms.
  expect(later.entries.at(-1)).toMatchObject({ content: 'hello', delivery: 'failed' });
});

test('a message that was refused for the former login goes out with the new one', async () => {
  const room = rooms_of(connection);
  await room.create_session('Two of us', { participant_ids: [4] });
  // The refusal is held back until a new login exists. It then concerns a token that is no longer
  // in use, and must not end the new login or fail the message.
  const refused = server.world.faults.hold({ path: '*/messages', method: 'POST', status: 401 });
  const sent = room.send('one');
  await refused.ready;
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  refused.release();
  expect(await sent).toMatchObject({ content: 'one' });
  expect(posts(/messages$/)).toBe(2);
});

test('a waiting message is not looked for after another user has signed in', async () => {
  const room = rooms_of(connection);
  await room.create_session('Two of us', { participant_ids: [4] });
  server.world.faults.add({ path: '*/messages', drop: 'before' });
  expect(await room.send('one')).toEqual({ error: 'retry' });
  room.dispose();
  const { token } = connection;
  connection.token = 'of somebody else';
  // Requests that were begun before the switch may still be sent, and don't count.
  await new Promise(resolve => setTimeout(resolve));
  const requests = vi.spyOn(globalThis, 'fetch');
  // With the fast clock, this is long enough for a waiting message to be looked for several times
  // if that had not stopped.
  await new Promise(resolve => setTimeout(resolve, 300));
  const reads = requests.mock.calls.filter(([address]) => String(address).includes('/messages'));
  requests.mockRestore();
  expect(reads).toEqual([]);
  connection.token = token;
  server.world.faults.clear();
});

test('an unfinished answer to a question is stored until the question is answered anywhere', async () => {
  const device = new MemoryStore();
  const phone = await signed_in(server.url, 'ana@example.com', device);
  const agent = await agent_of(phone);
  await agent.submit('details');
  await until(() => agent.awaiting_human);
  const { id } = agent.entries.at(-1)!;
  const draft = { text: 'Half a thou', place: 1, answers: [{ text: 'This year' }] };
  agent.unsent.set_card(id!, draft);
  await stored(phone);
  end_app(phone);
  device.entries.delete(`${SESSION_STORAGE_KEY}::${server.url}`);

  const next = await signed_in(server.url, 'ana@example.com', device);
  const again = await agent_of(next, agent.session_uuid);
  await stored(next);
  expect(again.unsent.cards).toEqual({ [id!]: draft });
  const session = server.world.agents.find({ id: 1 } as never, agent.session_uuid);
  // The answer reaches the session without this manager, as if given on another device. The next
  // read must then drop the stored draft.
  server.world.agents.run(session, { user_prompt: 'This year' });
  await again.start_session();
  expect(again.unsent.is_empty).toBe(true);
});

// The second column is the server's answer to the request: undefined if none was sent, false if
// accepted, true if refused. The third is the text expected in the composer.
test.each([
  ['moves to the composer when a colleague approves the plan', undefined, 'Take the small van'],
  ['is gone once the server has accepted it', false, ''],
  ['moves to the composer if a colleague was faster', true, 'Take the small van'],
])('a request for changes %s', async (_case, is_refused, text) => {
  const written = new Written();
  written.set_card('plan', { text: 'Take the small van' });
  const closed = { id: 'plan', content_type: 'hitl_approval', status: 'done' } as ConversationEntry;
  let answer = (_is_refused: boolean) => {};
  // The promise runs its function at once, so `answer` is the real resolver before the test calls
  // it, and the test decides when the server answers.
  const answered = new Promise<boolean>(resolve => {
    answer = resolve;
  });
  const sending = is_refused !== undefined && written.send_card('plan', answered);
  // The server may report the outcome before it answers the request.
  written.arrived([closed]);
  answer(!!is_refused);
  // In the first case `sending` is just false, and awaiting it does nothing.
  await sending;
  expect([written.text, written.cards]).toEqual([text, {}]);
});

test('settings of a new conversation are kept, and later changes reach its session', async () => {
  const left = await agent_of(connection);
  // No session exists yet, so the setting is kept with the draft under the key for new
  // conversations, where the next manager finds it.
  await left.set_session_plan_mode(true);
  runInAction(() => (left.unsent.text = 'Half a th'));
  left.dispose();
  const agent = await agent_of(connection);
  expect([agent.selected_plan_mode, agent.unsent.text]).toEqual([true, 'Half a th']);

  const creation = server.world.faults.hold({ path: '/ai/sessions', method: 'POST' });
  const run = agent.submit('now');
  await creation.ready;
  // A conversation that is opened meanwhile is a new one.
  const other = await agent_of(connection);
  // One entry means that the prompt under way doesn't show here: while its session is being
  // created, its message id keeps the two keys apart.
  expect(texts(other)).toHaveLength(1);
  // Both changes are made before the session has a uuid. They must wait for the creation and then
  // reach the server, replacing the plan mode that was chosen earlier.
  const changes = [agent.set_session_plan_mode(false), agent.set_session_team(2)];
  creation.release();
  await Promise.all([run, ...changes]);
  expect(agent.session_metadata).toMatchObject({ plan_mode: false, team_config: { id: 2 } });
  expect(texts(other)).toHaveLength(1);
});

test('signing out asks about unsent messages', async () => {
  const room = rooms_of(connection);
  await room.create_session('Two of us', { participant_ids: [4] });
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before' });
  await room.send('one');
  sign_out(connection);
  const [dialog] = connection.notifications.dialog_queue;
  // Until the user has chosen, the token must stay: signing out first would leave the message
  // behind unasked.
  expect([dialog!.message, !!connection.token]).toEqual([expect.stringContaining('not been sent'), true]);
  await dialog!.actions.find(({ name }) => name === 'Discard')!.callback!();
  await until(() => connection.status === false);
  expect(room.unsent.is_empty).toBe(true);
});

test('a message that is written while a room is being created goes to that room', async () => {
  const about = rooms_of(connection, { kind: 'record', view_id: 21, record_id: 2 });
  await about.load_sessions();
  // Neither call waits for the other. `send` has to join the creation under way, as starting its
  // own would make a second room.
  await Promise.all([about.create_session(), about.send('one')]);
  expect([posts(/rooms$/), texts(about)]).toEqual([1, ['one']]);
});

test('a lost answer to creating or archiving a room shows no error', async () => {
  const inbox = rooms_of(connection);
  await inbox.load_inbox();
  // The server has made the room and only the answer is lost, so the manager must still arrive at
  // its uuid without showing an error.
  server.world.faults.add({ path: '/chat/rooms', method: 'POST', drop: 'after', times: 1 });
  const { uuid }: any = await inbox.create_session('Fair');
  expect([inbox.active_session_uuid, inbox.active_session!.name]).toEqual([uuid, 'Fair']);
  server.world.faults.add({ path: '*/archive', drop: 'after', times: 1 });
  await inbox.archive_session(uuid);
  expect([inbox.active_session_uuid, snack_texts(connection)]).toEqual([null, []]);

  // This time the request never arrives and no room exists, so one error is shown and the caller
  // is told to retry.
  server.world.faults.add({ path: '/chat/rooms', method: 'POST', drop: 'before', times: 1 });
  expect(await inbox.create_session('Fair')).toEqual({ error: 'retry' });
  expect(snack_texts(connection)).toHaveLength(1);
});
