/*
 * Checks how failed reads are repeated: how soon, how many at once, and for which data. Some tests
 * drive a Recovery of their own with plain functions under a fake clock, others open real views
 * against the test server and count the requests that reach it. A read that fails calls read_later
 * again from within itself, which makes its pause grow from one attempt to the next.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { change_delays, quiet } from '../../testing';
import { type Missing, missing, Recovery } from './recovery';

with_server();

/**
 * The ids of the records whose attachments were counted, in the order of the requests. The id is
 * the fifth part of the split path, as the leading slash gives an empty first part:
 * "/attachment/count/x/4" yields "4".
 */
const counted = () =>
  server.world.requests.flatMap(({ path }) =>
    path.startsWith('/attachment/count') ? path.split('/')[4] : [],
  );

test('reads only the shown record again, not those opened before it', async () => {
  // The test itself starts each recovery, so that no timer does on a slow machine.
  const clock = change_delays(delay => (delay < 1000 ? delay : delay * 100));
  onTestFinished(() => clock.mockRestore());
  server.world.faults.add({ path: '/attachment/count/*', status: 503 });
  const form = await open_view(connection, 11, { current_search: [['id', '=', 1]] });
  for (const id of [2, 3, 4, 4]) {
    await form.do_search({ current_search: [['id', '=', id]] });
    await settled(form);
  }
  // One count for the record opened first and one for each of the four searches. Record 4 is
  // searched twice, so that its two failures must still lead to a single new read.
  await until(() => counted().length >= 5, 'the counts');
  await quiet(server);
  // The second round shows that a repeated read which fails again is registered anew, and still
  // just once.
  for (let times = 0; times < 2; times++) {
    server.world.requests.length = 0;
    connection.recovery.read_now();
    await until(() => counted().length, 'the count');
    await quiet(server);
    expect(counted()).toEqual(['4']);
  }
});

test('reads again what failed, also if nothing else is read', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const read = vi.fn();
  // Without a `data` object, the entry uses the pause shared by all such entries, which starts at
  // one second.
  new Recovery().read_later({ wanted: () => true, read });
  await vi.advanceTimersByTimeAsync(1000);
  expect(read).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test.each([
  ['5 seconds after the network is back', true, false, 0, 5000],
  ['a minute after a server that fails for long works again', false, false, 0, 60_000],
  ['a minute after an overloaded server, which fails late, works again', false, false, 3000, 63_000],
  ['a minute later while the device works offline', true, true, 0, 60_000],
])('reads again at the latest %s', async (_case, is_silent, offline_mode, fails_after, longest) => {
  vi.useFakeTimers();
  const { recovery } = connection;
  recovery.is_silent = is_silent;
  connection.offline_mode = offline_mode;
  const owner = {};
  // The read returns at once and its failure follows later, as with a server that is slow to fail.
  // In the case of 3000 the failure still comes within the 5 seconds in which it counts for the
  // last attempt, so the pause isn't reset.
  const read = vi.fn(
    () => void setTimeout(() => recovery.read_later(missing(owner, 'rows', read)), fails_after),
  );
  read();
  // Long enough for the pause to reach its limit: 1, 2, 4, 8, 16 and 32 seconds make 63, and from
  // then on it stays at 60. On a silent line it stops at 5 seconds, unless the device works
  // offline. A late failure adds its 3 seconds to each round, hence 63.
  await vi.advanceTimersByTimeAsync(300_000);
  read.mockClear();
  await vi.advanceTimersByTimeAsync(longest);
  expect(read).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('a list asks an overloaded server, which fails after 8 seconds, about once a minute', async () => {
  const list = await open_view(connection, 20);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const fail = async (_address: string) => {
    await new Promise(resolve => setTimeout(resolve, 8000));
    return new Response('', { status: 503 });
  };
  const sent = vi.fn(fail);
  vi.stubGlobal('fetch', sent);
  void list.do_search();
  // The first five minutes let the pauses grow and aren't counted. After that a round takes about
  // 8 seconds to fail and 60 to wait, so some four or five reads fit into the next five minutes.
  await vi.advanceTimersByTimeAsync(300_000);
  sent.mockClear();
  await vi.advanceTimersByTimeAsync(300_000);
  const reads = sent.mock.calls.filter(([address]) => address.includes('/data/get'));
  expect(reads.length).toBeGreaterThan(0);
  expect(reads.length).toBeLessThan(7);
});

test('reads lost data again after a second, although other data has been failing for minutes', async () => {
  vi.useFakeTimers();
  const recovery = new Recovery();
  const menu = {};
  const read_menu = vi.fn(() => recovery.read_later(missing(menu, 'menu', read_menu)));
  read_menu();
  await vi.advanceTimersByTimeAsync(300_000);
  const total = {};
  // Each round loses the same data anew after a read that worked. The 10 seconds in between exceed
  // the 5 in which a failure could still belong to that read, so the pause is one second again
  // instead of the doubled two.
  for (let times = 0; times < 5; times++) {
    const read_total = vi.fn();
    recovery.read_later(missing(total, 'total', read_total));
    await vi.advanceTimersByTimeAsync(1000);
    expect(read_total).toHaveBeenCalledOnce();
    await vi.advanceTimersByTimeAsync(10_000);
  }
  // What gets lost when the network has just returned is read soon, too.
  recovery.recover();
  await vi.advanceTimersByTimeAsync(0);
  read_menu.mockClear();
  await vi.advanceTimersByTimeAsync(2000);
  expect(read_menu).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('reads a few missing things at a time and each once, even if one is never answered', async () => {
  vi.useFakeTimers();
  const recovery = new Recovery();
  const started: number[] = [];
  const answers: (() => void)[] = [];
  const read = (id: number) => () => {
    started.push(id);
    return new Promise<void>(resolve => answers.push(resolve));
  };
  const owner = {};
  // The second entry for the same owner and name replaces the first, so read 0 is no longer wanted
  // and doesn't start.
  recovery.read_later(missing(owner, 'first', read(0)));
  recovery.read_later(missing(owner, 'first', read(1)));
  const others: Missing[] = [2, 3, 4, 5, 6].map(id => ({ wanted: () => id !== 4, read: read(id) }));
  for (const other of others) recovery.read_later(other);
  recovery.read_now();
  // A second call while three reads are running starts no more of them.
  recovery.read_now();
  await vi.advanceTimersByTimeAsync(0);
  expect(started).toEqual([1, 2, 3]);
  // The first answer belongs to read 1. Its place goes to 5, because 4 isn't wanted.
  answers[0]!();
  await vi.advanceTimersByTimeAsync(0);
  expect(started).toEqual([1, 2, 3, 5]);
  // Reads 2 and 3 get no answer, but after 5 seconds they stop holding up the queue, and 6 can
  // start.
  await vi.advanceTimersByTimeAsync(5000);
  expect(started).toEqual([1, 2, 3, 5, 6]);
  vi.useRealTimers();
});

test('reads what a list lacks once the user comes back to the list', async () => {
  const list = await open_view(connection, 10);
  server.world.faults.add({ path: '/report/*', status: 503, times: 1 });
  await list.loadReports();
  const reads = () => server.world.requests.filter(({ path }) => path === '/report/view_reports/10').length;
  const before = reads();
  await open_view(connection, 11, { current_search: [['id', '=', 1]] });
  // The list is out of sight now, so its entry is passed over but stays waiting. That is why the
  // same call reads the reports once the list is active again.
  connection.recovery.read_now();
  await quiet(server);
  expect(reads()).toBe(before);
  connection.main_screen_group && connection.main_screen_group.set_active_screen(list);
  connection.recovery.read_now();
  await until(() => reads() === before + 1, 'the reports');
});
