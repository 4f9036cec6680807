/*
 * Runs several chat room managers against a simulated server and checks that messages, rooms,
 * inboxes and agent cards come out right when requests are lost, slow, refused or overtaken.
 * Before a test, Ana's manager creates a room and Ben's opens it. Tests then act through the
 * managers, or on `server.world` as another device would. Faults are added before the request that
 * they should hit, and one without `times` stays until it is cleared. Results are awaited by
 * watching entries and recorded requests. Where nothing may happen, a test waits for a fixed time
 * instead, as absence can't be awaited.
 */
import { runInAction } from 'mobx';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { Phone } from '../offline/testing';
import { connection, server, until, with_server } from '../screens/testing';
import type { Connection } from '../session/connection/connection';
import { Retry } from '../session/requests/retry';
import { signed_in, snack_texts } from '../session/testing';
import { change_delays, quiet } from '../testing';
import { poll_timeout } from './polling';
import { ChatRoomManager } from './rooms/manager';
import { fast_clock, texts } from './testing';
import type { ChatAnchor } from './types';

with_server();

/**
 * Managers made by `manager_of` are kept here, so that `afterEach` also disposes them when a test
 * fails halfway. A manager left over would go on polling and add requests to those that the next
 * test counts.
 */
const managers: ChatRoomManager[] = [];
/**
 * The clock is replaced before a room is opened. A test that needs another clock has to set it
 * before `switch_session`, too, because `Polling` takes its clock when it is constructed.
 */
function manager_of(of: Connection, anchor: ChatAnchor = { kind: 'standalone' }) {
  const made = new ChatRoomManager({ connection: of }, { anchor });
  made.clock = fast_clock;
  managers.push(made);
  return made;
}

let ana: ChatRoomManager;
let ben: ChatRoomManager;
beforeEach(async () => {
  server.world.rooms.pace = 20;
  ana = manager_of(connection);
  ben = manager_of(await signed_in(server.url, 'ben@example.com'));
  // Id 4 is Ben. The same number stands for him in `mentions`, in `manage_participants` and in the
  // `reader` objects below.
  const { uuid }: any = await ana.create_session('Two of us', { participant_ids: [4] });
  ben.switch_session(uuid);
});
// `splice(0)` empties the list while handing over its managers, so none is carried into the next
// test. Some tests have already disposed theirs, so `dispose` has to bear a second call.
afterEach(() => {
  for (const made of managers.splice(0)) made.dispose();
});

/**
 * The pattern is tied to the end of the path, so posts to `/read` or `/plan_action` don't count.
 * Attempts that a fault drops are recorded as well, which is why tests compare with an earlier
 * count.
 */
const posts = () =>
  server.world.requests.filter(({ method, path }) => method === 'POST' && /messages$/.test(path));
/**
 * Compares whole lists, so a duplicate, a gap or a wrong order keeps it waiting: `['one', 'one']`
 * doesn't match `['one']`.
 */
const both = (expected: string[]) =>
  until(
    () => [ana, ben].every(each => JSON.stringify(texts(each)) === JSON.stringify(expected)),
    `both to read ${expected}, not ${texts(ana)} and ${texts(ben)}`,
  );

test('each message arrives once and in order, though requests and answers get lost', async () => {
  await ana.send('one');
  await ben.send('two');
  // With `after`, the server has handled the message and just its answer is lost. Sending "three"
  // again must therefore not add it a second time. With `before`, as for "four", the server hasn't
  // handled it.
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'after', times: 1 });
  await ana.send('three');
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before', times: 2 });
  await ana.send('four');
  expect(ana.entries.at(-1)).toMatchObject({ content: 'four', delivery: 'waiting' });
  // "four" is still waiting at this point, so "five" has to queue behind it. If it went out
  // directly, the order awaited below would be wrong.
  await ana.send('five');
  await both(['one', 'two', 'three', 'four', 'five']);
  expect(ana.entries.every(({ db_id, delivery }) => db_id && !delivery)).toBe(true);
  // Roles are relative to the reader: Ben sees his own "two" as `user`, and Ana's four messages as
  // `assistant`.
  expect(ben.entries.map(({ role }) => role)).toEqual([
    'assistant',
    'user',
    'assistant',
    'assistant',
    'assistant',
  ]);
});

test("unsent messages wait through another user's login until their author signs in again", async () => {
  // Without `times`, the fault outlasts any number of attempts, so the three messages are still
  // unsent when Ana logs out.
  server.world.faults.add({ path: '*/messages', method: 'POST', drop: 'before' });
  for (const text of ['one', 'two', 'three']) await ana.send(text);
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  server.world.faults.clear();
  // Counted after the faults are gone, so that an attempt made in Ben's name would get through and
  // raise the count. The dropped attempts from before are part of it.
  const before = posts().length;
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(posts()).toHaveLength(before);
  // The messages go out when their author signs in again.
  connection.logout();
  await until(() => connection.status === false);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  await until(() => texts(ben).length === 3, 'the messages to arrive');
  expect(texts(ben)).toEqual(['one', 'two', 'three']);
});

test("a colleague's message from just before the user's own one is not skipped", async () => {
  await both([]);
  // The slow reads let Ana's own message be answered before a poll has brought her "first". If
  // that answer moved on the point from which she reads, "first" would be skipped for good.
  server.world.faults.add({ path: '*/messages', method: 'GET', delay: 150, times: 2 });
  await ben.send('first');
  await ana.send('second');
  await both(['first', 'second']);
});

const polls = { path: '*/messages', method: 'GET' };
/** Ben opens the room, and the answer to his first poll waits for its release. Nobody else polls. */
async function open_without_answer() {
  const room = ana.active_session_uuid;
  // Both managers stop, and their last requests end, before the hold is set. Otherwise it could
  // catch an older poll or one of Ana's instead of Ben's first.
  for (const each of [ana, ben]) each.dispose();
  await quiet(server);
  const poll = server.world.faults.hold(polls);
  ben.switch_session(room);
  // Waits until the poll has come in, so callers can rely on it being under way, with its number
  // taken, when this function returns.
  await poll.ready;
  return poll;
}

test("polls that get no answer don't hold back the messages of colleagues", async () => {
  // Changes just the delay that equals `poll_timeout`, from 30,000 to 1e9 milliseconds. The
  // hanging polls are then not aborted for their age, and the limit on their number has to make
  // room for new ones.
  const delays = change_delays(delay => (delay === poll_timeout ? 1e9 : delay));
  onTestFinished(() => delays.mockRestore());
  const hanging = [await open_without_answer()];
  // Four is one more than `most_polls` allows. Polls 1, 2 and 3 hang, so the next tick gives up
  // the second one, and poll 4 can go out.
  while (hanging.length < 4) {
    const next = server.world.faults.hold(polls);
    await next.ready;
    hanging.push(next);
  }
  // Polls 1, 3 and 4 are under way now. The next tick gives up 3, and poll 5, which no hold
  // catches, can bring the message.
  await ana.send('hello');
  await until(() => texts(ben).includes('hello'), 'the message');
  for (const each of hanging) each.release();
});

test('a long conversation has a weak line for itself: no other poll asks for it while it arrives', async () => {
  const room = ana.active_session_uuid;
  await ana.send('hello');
  for (const each of [ana, ben]) each.dispose();
  await quiet(server);
  let tick = () => {};
  // Keeps the callback instead of running it, so an interval passes when the test calls `tick`.
  // The callback is also returned as the timer, which must not be null, because `Polling` takes
  // null to mean that none is set.
  ben.clock = { ...fast_clock, setTimer: next => (tick = next) };
  const { fetch } = globalThis;
  const arriving: (() => void)[] = [];
  // Reads the server's answer in full, then passes on its first byte and holds back the rest until
  // the matching function in `arriving` is called. Requests for anything but messages go through
  // untouched.
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const answer = await fetch(address, init);
    if (!address.includes('/messages')) return answer;
    const text = new TextEncoder().encode(await answer.text());
    const start = (body: ReadableStreamDefaultController) => {
      body.enqueue(text.slice(0, 1));
      arriving.push(() => {
        body.enqueue(text.slice(1));
        body.close();
      });
    };
    // Passing the old answer as the second argument keeps its status and headers.
    return new Response(new ReadableStream({ start }), answer);
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  ben.switch_session(room);
  await until(() => arriving.length, 'the first part');
  await quiet(server);
  // The first byte has set `is_arriving`, and one poll is under way, so this tick returns without
  // sending another. It also clears the flag: a second tick without new bytes would send one, so
  // the test runs a single tick.
  tick();
  await quiet(server);
  // Each request for messages adds one function to `arriving`, so its length tells how many were
  // sent.
  expect(arriving).toHaveLength(1);
  arriving[0]!();
  await until(() => texts(ben).includes('hello'), 'the rest');
});

test('a look for the latest messages brings them, though an earlier poll is answered meanwhile', async () => {
  // Timers never fire here, so no interval adds a poll that could bring the message by chance. The
  // 0 still counts as a set timer, since `Polling` compares with null.
  ben.clock = { ...fast_clock, setTimer: () => 0 };
  const earlier = await open_without_answer();
  await ana.send('hello');
  const later = server.world.faults.hold(polls, 'request');
  // `flush` in `Polling` notes the newest number sent, here 1. When the earlier poll is answered,
  // `newest_over` becomes 1, and as 1 <= 1 the loop goes on. It takes the answer to poll 2 or a
  // later one to end it.
  const look = ben.event_bus!.flush();
  await later.ready;
  earlier.release();
  // The end of loading shows that the earlier answer has been taken in. Releasing the later poll
  // sooner would leave the order of the two answers to chance.
  await until(() => !ben.loading_session, 'the earlier answer');
  later.release();
  await look;
  expect(texts(ben)).toEqual(['hello']);
});

test('a message counts as read once it was on the screen, though the first request is lost', async () => {
  const reader = { id: 4 } as Parameters<typeof server.world.rooms.inbox>[0];
  // Looks at the server's own state without sending a request, so it shows what Ben's other
  // devices would be told, whatever his manager believes.
  const is_unread = () =>
    server.world.rooms.inbox(reader, false).find(each => each.name === 'Two of us')!.unread;
  await both([]);
  // Ben is not at the newest message, so "one" arrives without counting as seen.
  ben.set_at_newest(false);
  await ana.send('one');
  await both(['one']);
  await quiet(server);
  expect([is_unread(), ben.has_unseen]).toEqual([true, true]);

  server.world.faults.add({ path: '*/read', drop: 'before', times: 1 });
  ben.set_at_newest(true);
  // The mark disappears for Ben at once, while the server still holds the message as unread,
  // because the request that tells it was lost.
  expect([ben.has_unseen, is_unread()]).toEqual([false, true]);
  // Closing the room does not end the attempts to mark it as read.
  ben.switch_session(null);
  await expect.poll(is_unread).toBe(false);

  // But they end when a newer message has come, which stays unread.
  ben.switch_session(ana.active_session_uuid);
  await both(['one']);
  await until(() => !ben.has_unseen);
  // The request that marks "two" as read is lost, and the room is closed with another attempt due.
  // If that attempt still ran after "three" has come, it would mark as read a message that Ben
  // hasn't seen.
  server.world.faults.add({ path: '*/read', drop: 'before', times: 1 });
  await ana.send('two');
  await both(['one', 'two']);
  ben.switch_session(null);
  await ana.send('three');
  await new Promise(resolve => setTimeout(resolve, 150));
  expect(is_unread()).toBe(true);
});

test('a removed participant is told and leaves the room; a room archived elsewhere stays open', async () => {
  const uuid = ben.active_session_uuid!;
  // Ben opened the room by its id alone. Loading the inbox puts it on his list, so that its
  // absence from the next list means something.
  await ben.load_inbox();
  server.world.rooms.archive({ id: 4 } as Parameters<typeof server.world.rooms.inbox>[0], uuid, true);
  await ben.load_inbox();
  await quiet(server);
  expect(ben.active_session_uuid).toBe(uuid);
  // The room is restored first, so that its later disappearance can have no other cause than the
  // removal of Ben.
  server.world.rooms.archive({ id: 4 } as Parameters<typeof server.world.rooms.inbox>[0], uuid, false);
  await ben.load_inbox();
  await ana.manage_participants(uuid, { remove: [4] });
  await until(() => !ben.active_session_uuid);
  expect(snack_texts(ben.connection)).toEqual(['You are no longer in this conversation.']);
  await until(() => !ben.load_failed && !ben.sessions.some(room => room.uuid === uuid));
});

test('a room that another device restores while it is looked for stays open', async () => {
  const uuid = ben.active_session_uuid!;
  const { rooms, faults } = server.world;
  const archive = (archived: boolean) => rooms.archive({ id: 4 } as never, uuid, archived);
  await ben.load_inbox();
  // Without `drop`, `delay` or `status`, this fault changes nothing. It uses up the first two
  // reads of the inbox, so that `restored` meets the third.
  archive(true);
  // The first two reads of the inbox find the room archived. It is restored during the third.
  faults.add({ path: '/chat/inbox', times: 2 });
  const restored = {
    path: '/chat/inbox',
    times: 1,
    // A getter, so that the room is restored at the moment when the server looks up the delay for
    // the third read. The 0 adds no delay of its own.
    get delay() {
      archive(false);
      return 0;
    },
  };
  faults.add(restored);
  // Emptied so that the four reads below are counted from this call: two that find the room
  // archived, the one that restores it, and the one that finds it.
  server.world.requests.length = 0;
  await ben.load_inbox();
  const reads = () => server.world.requests.filter(({ path }) => path === '/chat/inbox').length;
  await until(() => reads() === 4, 'the read that finds the room');
  await quiet(server);
  expect([ben.active_session_uuid, snack_texts(ben.connection)]).toEqual([uuid, []]);
});

test('two presses on "new room" create one room', async () => {
  const anchor = { kind: 'record', view_id: 21, record_id: 6 };
  const about = manager_of(connection, anchor);
  // The second call starts before the first has been answered, so it must notice that a creation
  // is under way.
  const both_answers = Promise.all([about.create_session(), about.create_session()]);
  expect(about.creating).toBe(true);
  await both_answers;
  expect([about.creating, about.sessions.length]).toEqual([false, 1]);
  // Reads the list from the server again: a second room could exist there even if the manager
  // showed just one.
  expect(await about.load_sessions()).toHaveLength(1);
});

test('a refused message can be sent again under the same id', async () => {
  // An `error` is a refusal by the server, so the message ends as `failed` and waits for the user.
  // After a lost request it would be `waiting` and go out by itself.
  server.world.faults.add({ path: '*/messages', method: 'POST', error: 'Not now', times: 1 });
  expect(await ana.send('hello')).toBe(false);
  const [entry] = ana.entries;
  expect(entry).toMatchObject({ delivery: 'failed' });
  const uuid = ana.active_session_uuid;
  // Closing and reopening the room shows that the failed message is kept apart from what the
  // server sends, as the server doesn't have it.
  ana.switch_session(null);
  ana.switch_session(uuid);
  expect(ana.entries).toEqual([entry]);
  await ana.resend_entry(entry!);
  await both(['hello']);
  expect(ana.entries[0]!.id).toBe(entry!.id);
});

test("a message waits for the record's rooms, and creates one only if there is none", async () => {
  const anchor = { kind: 'record', view_id: 21, record_id: 3 };
  const about = manager_of(connection, anchor);
  server.world.faults.add({ path: '/chat/rooms', method: 'GET', delay: 50, times: 1 });
  // Not awaited on purpose: the message is sent while it is still unknown whether the record has a
  // room.
  void about.load_sessions();
  await about.send('I do');
  expect(about.sessions).toHaveLength(1);
  await until(() => texts(about).length === 2);
  expect(texts(about)).toEqual(['Who signs for this one?', 'I do']);

  const unread = manager_of(connection, anchor);
  server.world.faults.add({ path: '/chat/rooms', method: 'GET', status: 500 });
  // While the list can't be read, a room may exist. Sending is refused, because creating one could
  // split the conversation in two.
  expect(await unread.send('Hello?')).toEqual({ refused: true });
  expect(unread.load_failed).toBe(true);

  server.world.faults.clear();
  const told = snack_texts(connection).length;
  // The server creates the room, but the answer is lost. The manager has to end up with that one
  // room, and the user is told nothing, as `told` shows.
  server.world.faults.add({ path: '/chat/rooms', method: 'POST', drop: 'after', times: 1 });
  const lost = manager_of(connection, { ...anchor, record_id: 5 });
  await lost.send('made, though nobody heard');
  expect([lost.sessions.length, snack_texts(connection).length]).toEqual([1, told]);

  const fresh = manager_of(connection, { ...anchor, record_id: 4 });
  // Both messages find no room and need one. They must share a single creation and keep their
  // order.
  await Promise.all([fresh.send('one'), fresh.send('two')]);
  expect(fresh.sessions).toHaveLength(1);
  await until(() => fresh.entries.every(({ db_id }) => db_id));
  expect(texts(fresh)).toEqual(['one', 'two']);
});

test('an empty list of rooms lets a chat begin, but does not close an open room', async () => {
  const rita = await signed_in(server.url, 'rita@example.com');
  const about = manager_of(rita, { kind: 'record', view_id: 21, record_id: 10 });
  await about.load_sessions();
  await about.send('one');
  const open = [about.active_session_uuid, ben.active_session_uuid];
  // The rooms must have finished loading before the empty answers begin, so that an open
  // conversation is at stake and not one that is still being read.
  await Promise.all([about, ben].map(each => until(() => !each.loading_session)));
  await ben.load_inbox();
  // A body of null stands for an empty list. These faults have no `times`, so reading again gives
  // the same answer, and the open rooms have to survive it.
  server.world.faults.add({ path: '/chat/rooms', body: null });
  server.world.faults.add({ path: '/chat/inbox', body: null });
  await about.load_sessions();
  await ben.load_inbox();
  await quiet(server);
  expect([about.active_session_uuid, ben.active_session_uuid]).toEqual(open);
  expect([...snack_texts(rita), ...snack_texts(ben.connection)]).toEqual([]);
});

test('a host can connect the event bus of a room again', async () => {
  await ben.send('one');
  await both(['one']);
  const bus = ana.event_bus!;
  bus.disconnect();
  // Sent while Ana's bus is disconnected. After `connect`, it has to read on from where it stopped
  // to catch up.
  await ben.send('two');
  bus.connect();
  await both(['one', 'two']);
  const since = bus.last_since!;
  // The point from which the bus reads moves forward only. '2000' lies before it and null says
  // nothing, so neither changes it, whereas '2999' does. Moving back would read old messages
  // again.
  for (const each of ['2000', null]) bus.bump_since(each);
  expect(bus.last_since).toBe(since);
  bus.bump_since('2999');
  expect(bus.last_since).toBe('2999');
});

test('two people who start a chat about the same record share one room', async () => {
  const anchor = { kind: 'record', view_id: 21, record_id: 7 };
  const of_ana = manager_of(connection, anchor);
  const of_ben = manager_of(ben.connection, anchor);
  // Both lists are read while the record has no room. When Ben sends "two", his list may still
  // lack the room that Ana has just made, yet he must land in it.
  await Promise.all([of_ana.load_sessions(), of_ben.load_sessions()]);
  await of_ana.send('one');
  await of_ben.send('two');
  await until(() => texts(of_ana).length === 2 && texts(of_ben).length === 2, 'both to read both');
  expect(texts(of_ben)).toEqual(['one', 'two']);
});

test('waiting messages go out as soon as the server or the network is back', async () => {
  // The timers of polls end soon. All other pauses outlast the test.
  const setTimer = (run: () => void, delay: number) => setTimeout(run, delay === 3000 ? 20 : 1e6);
  ana.clock = { ...fast_clock, setTimer };
  const uuid = ana.active_session_uuid;
  // Closing and reopening the room makes its polling start with the new clock.
  ana.switch_session(null);
  ana.switch_session(uuid);
  const arrived = () => texts(ben).length;
  server.world.faults.add({ path: '*/messages', drop: 'before' });
  await ana.send('one');
  expect(ana.entries[0]).toMatchObject({ delivery: 'waiting' });
  server.world.faults.clear();
  // Pauses between attempts last 1,000,000 milliseconds here, so their end can't be what sends the
  // message. A poll that is answered again has to set it off.
  await until(() => arrived() === 1, 'the first message');

  connection.setOfflineMode(true);
  await ana.send('two');
  expect(snack_texts(connection)).toEqual([expect.stringContaining('is sent as soon as you are connected')]);
  // The manager is gone before the connection returns, so sending what waits must not depend on an
  // open chat.
  ana.dispose();
  connection.setOfflineMode(false);
  await until(() => arrived() === 2, 'the second message');
});

test('in an open conversation, a message goes out soon after the server is back', async () => {
  const phone = new Phone(server.url);
  await phone.sign_in('eva@example.com');
  const eva = manager_of(phone.connection);
  await eva.create_session('Alone');
  // Stops the connection's own search for the server, whose pauses grow longer and longer.
  const search = vi.spyOn(Retry.prototype, 'later').mockImplementation(() => undefined);
  // The path `*` cuts off the whole server. As the connection's own search is stopped, the open
  // conversation has to find out that the server is back.
  server.world.faults.add({ path: '*', drop: 'before' });
  await eva.send('one');
  await vi.waitFor(() => expect(phone.connection.offline_mode).toBe(true));
  server.world.faults.clear();
  await until(() => eva.entries[0]?.db_id, 'the message to arrive');
  search.mockRestore();
  eva.dispose();
  await phone.close_app();
});

test('a message shows as "sending" until it has arrived', async () => {
  server.world.faults.add({ path: '*/messages', method: 'POST', delay: 100, times: 1 });
  const sent = ana.send('one');
  // Checked before anything is awaited: the entry must be there as soon as `send` is called.
  expect(ana.entries[0]).toMatchObject({ delivery: 'sending' });
  await sent;
  expect(ana.entries[0]!.delivery).toBeUndefined();
});

test('if all people have the role "user", their names tell who wrote and what is unread', async () => {
  const rita = manager_of(await signed_in(server.url, 'rita@example.com'), {
    kind: 'record',
    view_id: 21,
    record_id: 3,
  });
  const of_ben = manager_of(ben.connection, rita.anchor);
  await Promise.all([rita.load_sessions(), of_ben.load_sessions()]);
  await rita.send('I do');
  await until(() => texts(of_ben).length === 2);
  await of_ben.send('Thanks');
  await until(() => texts(rita).length === 3);
  const people = rita.entries.map(({ role, author_name }) => [role, author_name]);
  // As Rita reads it, just her own message may have the role `user`, though her server gives that
  // role to everybody. The name has to decide.
  expect(people).toEqual([
    ['assistant', 'Ben Tanaka'],
    ['user', 'Rita Moss'],
    ['assistant', 'Ben Tanaka'],
  ]);
  const luis = manager_of(await signed_in(server.url, 'luis@example.com'), rita.anchor);
  await luis.load_sessions();
  await luis.send('Me too');
  await until(() => rita.entries.length === 4);
  expect(rita.entries.at(-1)).toMatchObject({ role: 'assistant', author_name: 'Luis Ortega' });
  const reader = { id: 8 } as Parameters<typeof server.world.rooms.inbox>[0];
  // 21 and 3 are the view and the record of the anchor. An empty list means that this reader has
  // nothing unread there.
  await expect.poll(() => server.world.rooms.unread(reader, 21, [3])).toEqual([]);
});

test('a person who joins shows as a colleague, and among the participants, with the first message', async () => {
  const anchor = { kind: 'record', view_id: 21, record_id: 3 };
  const rita = manager_of(await signed_in(server.url, 'rita@example.com'), anchor);
  const luis = manager_of(await signed_in(server.url, 'luis@example.com'), anchor);
  await Promise.all([rita.load_sessions(), luis.load_sessions()]);
  await until(() => texts(rita).length === 1);
  await luis.send('Me, perhaps');
  await until(() => texts(rita).length === 2);
  expect(rita.entries.at(-1)).toMatchObject({ role: 'assistant', author_name: 'Luis Ortega' });
  const people = () => rita.active_session!.participants!.map(({ name }) => name);
  // The list of people may follow later than the message, so it is awaited, while the role and
  // name of the message are checked at once.
  await until(() => people().includes('Luis Ortega'), 'the list of people');
  // The user's own message has the same author before and after it has arrived.
  const sent = rita.send('Good');
  expect(rita.entries.at(-1)).toMatchObject({ role: 'user', author_name: 'Rita Moss' });
  await sent;
  await until(() => people().includes('Rita Moss'), 'the reader among the people');
});

test("a colleague's message is not the reader's own in a room that their inbox lacks", async () => {
  const about = manager_of(connection, { kind: 'record', view_id: 21, record_id: 3 });
  const [room] = await about.load_sessions();
  // Her server gives all people the role "user".
  const rita = manager_of(await signed_in(server.url, 'rita@example.com'));
  await rita.load_inbox();
  rita.switch_session(room!.uuid);
  await until(() => texts(rita).length === 1);
  // `active_session` is null because Rita's inbox lacks the room. Whose message it is must then be
  // decided without a list of participants.
  expect([rita.active_session, rita.entries[0]]).toMatchObject([null, { role: 'assistant' }]);
});

test('a late list of rooms does not close a room that was found meanwhile', async () => {
  const anchor = { kind: 'record', view_id: 21, record_id: 8 };
  await manager_of(ben.connection, anchor).send('one');
  const about = manager_of(connection, anchor);
  // The held answer is an empty list, as if it had been read before the room was known. It arrives
  // after `send` has found the room and must not remove it.
  const list = server.world.faults.hold({ path: '/chat/rooms', method: 'GET', body: [] });
  const earlier = about.load_sessions();
  await list.ready;
  await about.send('two');
  list.release();
  await earlier;
  expect([about.sessions.length, snack_texts(connection)]).toEqual([1, []]);
});

test("after a record's only room was deleted, draft and unsent message go to the next one", async () => {
  const about = manager_of(connection, { kind: 'record', view_id: 21, record_id: 9 });
  await about.load_sessions();
  await about.send('one');
  // The room has to be fully read, with "one" arrived, before it is deleted. Then "one" goes with
  // the room, while "two" and the draft exist on this device alone and must be kept.
  await until(() => about.entries[0]!.db_id && !about.loading_session);
  runInAction(() => (about.unsent.text = 'Half a thou'));
  server.world.faults.add({ path: '*/messages', method: 'POST', error: 'Not now', times: 1 });
  await about.send('two');
  const reader = { id: 4 } as Parameters<typeof server.world.rooms.remove>[0];
  server.world.rooms.remove(reader, about.active_session_uuid);
  await until(() => !about.active_session_uuid, 'the room to be given up');
  expect(snack_texts(connection).at(-1)).toBe('You are no longer in this conversation.');
  expect([about.load_failed, texts(about), about.unsent.text]).toEqual([false, ['two'], 'Half a thou']);
  // There is no room left to send to, so sending again has to create one and take the draft along.
  await about.resend_entry(about.entries[0]!);
  await until(() => about.entries[0]!.db_id, 'the message to arrive in a room of its own');
  expect([about.sessions.length, texts(about), about.unsent.text]).toEqual([1, ['two'], 'Half a thou']);
});

test('a manager that is disposed while it reads the inbox stops polling', async () => {
  ben.dispose();
  const inbox = server.world.faults.hold('/chat/inbox');
  const load = ana.load_inbox();
  await inbox.ready;
  ana.dispose();
  // The answer arrives after `dispose`. Taking it in must not start polling again, which the empty
  // record of requests confirms after a further 200 milliseconds.
  inbox.release();
  await load;
  await quiet(server);
  server.world.requests.length = 0;
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(server.world.requests).toEqual([]);
});

test('the inbox keeps rooms after a failure, and an open room that it does not list', async () => {
  const uuid = ana.active_session_uuid!;
  await ben.load_inbox(true);
  expect(ben.active_session_uuid).toBe(uuid);
  await ana.load_inbox();
  const count = ana.sessions.length;
  server.world.faults.add({ path: '/chat/sessions/*', method: 'DELETE', error: 'Not yours', times: 1 });
  // The server refuses the deletion, so the room must stay listed and open. The archiving that
  // follows succeeds and removes it from both.
  await ana.delete_session(uuid);
  expect([ana.sessions.length, ana.active_session_uuid]).toEqual([count, uuid]);
  await ana.archive_session(uuid);
  expect([ana.sessions.length, ana.active_session_uuid]).toEqual([count - 1, null]);
  server.world.faults.add({ path: '/chat/inbox', status: 500, times: 1 });
  await ana.load_inbox();
  expect(ana.sessions).toHaveLength(count - 1);
});

test('a failed read of the inbox beside an open room shows as a failure, not as an empty inbox', async () => {
  const linked = manager_of(connection);
  linked.switch_session(ana.active_session_uuid);
  server.world.faults.add({ path: '/chat/inbox', status: 500, times: 1 });
  await linked.load_inbox();
  await until(() => !linked.loading_session);
  // Once the room is closed, the list is what the user sees. It must then show the failure, as an
  // empty list would claim that there are no conversations.
  linked.switch_session(null);
  expect([linked.load_failed, linked.sessions.length]).toEqual([true, 0]);
  await linked.load_inbox();
  expect([linked.load_failed, linked.sessions.length > 0]).toEqual([false, true]);
});

test('a mentioned agent proposes a plan, which is approved once', async () => {
  const found = await ana.search_mentions('OPER');
  expect(found[0]).toEqual({ type: 'agent', id: 1, label: 'Operations' });
  await ana.send('a plan, please', { mentions: { users: [4], agents: [1] } });
  // Looked up anew each time, because polls and clicks can change the entry or put another in its
  // place.
  const proposal = () => ana.entries.find(entry => entry.content_type === 'hitl_approval');
  await until(proposal);
  expect(ana.plan_refs).toMatchObject([{ name: 'Deliver what is late' }]);
  server.world.faults.add({ path: '*/plan_action', drop: 'before', times: 1 });
  expect(await ana.on_entry_click({ ...proposal()!, hitl_action: 'approve' })).toEqual({ error: 'retry' });
  expect(proposal()!.status).toBe('pending');
  // This time the server carries out the approval and its answer is lost. The click must still end
  // as `done`, not as another `retry`.
  server.world.faults.add({ path: '*/plan_action', drop: 'after', times: 1 });
  expect(await ana.on_entry_click({ ...proposal()!, hitl_action: 'approve' })).toEqual({ done: true });
  expect(proposal()!.status).toBe('done');
  expect(snack_texts(connection)).toHaveLength(1);
  expect(posts()).toHaveLength(1);

  // A colleague whose view still shows the plan as open can't approve it again.
  const before = server.world.requests.filter(({ path }) => path.endsWith('/plan_action')).length;
  // A copy with the old status stands for a view that is out of date. The refusal must come from
  // what the manager knows or can read, without sending a `plan_action`, as the count at the end
  // shows.
  const open = { ...proposal()!, status: 'pending', hitl_action: 'approve' as const };
  expect(await ben.on_entry_click(open)).toEqual({ refused: true });
  // Nor can a user whose device can't read the room.
  const phone = manager_of(ben.connection);
  server.world.faults.add({ path: '*/messages', drop: 'before' });
  phone.switch_session(ana.active_session_uuid);
  expect(await phone.on_entry_click(open)).toEqual({ refused: true });
  server.world.faults.clear();
  expect(server.world.requests.filter(({ path }) => path.endsWith('/plan_action'))).toHaveLength(before);
});

test('names that were typed reach people and agents, though the first search for them is lost', async () => {
  const { notifications, faults, requests } = server.world;
  faults.add({ path: '/chat/mention/users', drop: 'before' });
  const sent = ana.submit('@Ben Tanaka and @operations: is it loaded?');
  // The fault is lifted only after a search has been dropped, so `submit` must search again. If it
  // gave up, the text would go out without its mentions.
  await until(() => requests.some(({ path }) => path.endsWith('/mention/users')));
  faults.clear();
  await sent;
  await until(() => ana.entries.some(({ content_type }) => content_type === 'md'), 'the answer of the agent');
  expect(notifications.at(-1)).toMatchObject({ user: 4, title: 'Ana Weller mentioned you' });
  expect(posts()).toHaveLength(1);
});

test('a first name after "@" reaches the colleague who is called so', async () => {
  await ana.submit("Where is @ben's van?");
  expect(server.world.notifications.at(-1)).toMatchObject({ user: 4, title: 'Ana Weller mentioned you' });
});

test("an agent's question in a room is answered once, in its card, with a mention of the agent", async () => {
  await ana.send('@Operations ask me', { mentions: { users: [], agents: [1] } });
  const question = () => ana.entries.find(entry => entry.content_type === 'hitl_question')!;
  await until(question);
  const before = posts().length;
  const choice = { ...question(), selected_option: question().options![0] };
  // Both presses happen before an answer can arrive. The first closes the card at once, so the
  // second is refused, and a single message is posted.
  const presses = [ana.on_entry_click(choice), ana.on_entry_click(choice)];
  expect(question().status).toBe('done');
  expect(await Promise.all(presses)).toEqual([{ done: true }, { refused: true }]);
  // The colleague's view closes the question, too, and the agent goes on.
  await until(() => ben.entries.at(-1)?.content_type === 'md', 'the agent to go on');
  // The agent's reply is the last text, so the answer to its question is the one before it.
  expect(texts(ben).at(-2)).toBe('@Operations Harbour');
  expect(ben.entries.find(({ id }) => id === question().id)!.status).toBe('done');
  expect(posts()).toHaveLength(before + 1);
});

test('a message counts as sent once the room shows it, though its request is never answered', async () => {
  await both([]);
  // The delay of 100 seconds outlasts the test, so `sent` can't end through its own request.
  server.world.faults.add({ path: '*/messages', method: 'POST', delay: 100_000, times: 1 });
  const sent = ana.send('one');
  await until(() => posts().length);
  // The message arrives all the same: another request brings it under the same id.
  const { body } = ana.unsent.messages[0]!;
  // The recorded path includes the prefix `/app/v1`, which `dispatch` is called without. The body
  // is that of the unsent message, so its id lets the manager recognise the entry as its own.
  await connection.dispatch('POST', posts()[0]!.path.replace('/app/v1', ''), { ...body });
  await both(['one']);
  expect(await sent).toMatchObject({ content: 'one' });
  expect([ana.loading, ana.entries[0]!.delivery]).toEqual([false, undefined]);
  // The first request still hangs. "two" must not wait for it.
  await ana.send('two');
  await both(['one', 'two']);
});

test('a new chat gets its room with the first message, also if the user opens another one meanwhile', async () => {
  const anchor = { kind: 'record', view_id: 1, record_id: 5 };
  const chats = manager_of(connection, anchor);
  await chats.send('First chat');
  const [first] = chats.sessions;
  chats.begin_chat();
  // The list is read at intervals. It must not open the existing chat.
  await chats.load_sessions();
  expect([chats.is_new_chat, chats.entries]).toEqual([true, []]);
  // Holding the creation gives the user time to open another room. The message must go to the room
  // being created, and the user must stay in the one they opened.
  const creation = server.world.faults.hold({ path: '/chat/rooms', method: 'POST' });
  const sent = chats.send('Second chat');
  await creation.ready;
  chats.switch_session(first!.uuid);
  creation.release();
  await sent;
  expect([chats.active_session_uuid, chats.sessions.length]).toEqual([first!.uuid, 2]);
  // The new room is first in the list, ahead of the older one.
  chats.switch_session(chats.sessions[0]!.uuid);
  await until(() => texts(chats).join() === 'Second chat');
});

test('a message that is being sent to a deleted room can be sent again', async () => {
  const anchor = { kind: 'record', view_id: 1, record_id: 5 };
  const [one, other] = [manager_of(connection, anchor), manager_of(ben.connection, anchor)];
  await one.create_session('Here');
  await other.load_sessions();
  server.world.faults.add({ path: '*/messages', method: 'POST', delay: 100_000, times: 1 });
  const sent = one.send('one');
  // The message must have left before the room is deleted. Its request won't be answered in time,
  // so the loss of the room has to end `sent`.
  await until(() => posts().length);
  await other.delete_session(one.active_session_uuid!);
  await one.load_sessions();
  expect(await sent).toEqual({ error: 'retry' });
  expect([one.loading, one.entries.at(-1)]).toMatchObject([false, { content: 'one', delivery: 'failed' }]);
});
