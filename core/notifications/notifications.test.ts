/*
 * Tests the notification store, the pollers and the desktop coordinator against a server that
 * lives in memory. The store and the pollers send their requests through the fake connection's
 * `dispatch`, which logs each one, so a test can check both the resulting lists and counts and
 * what was asked for. Time is faked, so polling rounds pass only when a test advances the clock.
 * Several tests hold an answer back or let it fail, to check what the store shows in the meantime
 * and afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Connection } from '../session/connection/connection';
import { Failure } from '../session/requests/failures';
import { browser_notifications } from './browser-notifications';
import {
  DesktopNotificationCoordinator,
  EventPoller,
  NotificationUnreadListPollHandler,
  startNotificationPollerLocal,
} from './notification-poller';
import { NotificationStore, type ServerNotification } from './notification-store';

const notification = (id: number, is_read = false): ServerNotification => ({
  id,
  title: `Notification ${id}`,
  created_at: 0,
  is_read,
});

/** A server with an inbox. Requests to the paths in `failing` fail as without a network. */
function inbox(ids: number[]) {
  // `failing` makes a request throw, while `refusing` makes a POST return a `Failure`. The code
  // under test has to cope with both forms.
  const server = {
    unread: ids.map(id => notification(id)),
    read: [notification(9, true)],
    failing: new Set<string>(),
    refusing: false,
    asked: [] as string[],
  };
  const dispatch = async (type: string, path: string, args: any = {}) => {
    // Only list requests carry this suffix, so "GET /notifications?unread:20" in `asked` tells
    // which list was wanted and with what limit.
    const suffix = path === '/notifications' ? `?${args.is_read ? 'read' : 'unread'}:${args.limit}` : '';
    server.asked.push(`${type} ${path}${suffix}`);
    if (server.failing.has(path)) throw new Error('network');
    if (type === 'POST' && server.refusing) return new Failure('refused');
    if (path === '/notifications/unread-count') return { count: server.unread.length };
    // The path ends with the step's token. Here only the token "open" still has a form to fill in;
    // any other counts as done.
    if (path.startsWith('/workflow/human_input/'))
      return { type: path.endsWith('/open') ? 'open_form_modal' : 'none' };
    if (path !== '/notifications') return null;
    const notifications = args.is_read ? server.read : server.unread;
    // The list is copied, so an answer doesn't share its array with the server. The total is 30
    // whatever the list's length, so it can't be mistaken for the number of loaded rows.
    return { notifications: [...notifications], total: 30 };
  };
  const connection = { token: 'one', dispatch } as unknown as Connection;
  return { server, connection };
}
const ids = (list: ServerNotification[]) => list.map(({ id }) => id);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('reading the messages of a room marks its notifications as read', async () => {
  const { connection, server } = inbox([1, 2, 3]);
  // The two notifications name the room differently: the first by the last part of its reference,
  // the second by `chat_session_uuid`, which takes precedence over the "5" in its reference.
  server.unread[0]!.reference = 'chat:standalone:r1';
  Object.assign(server.unread[1]!, { reference: 'chat:record:5', metadata: { chat_session_uuid: 'r1' } });
  const store = new NotificationStore(connection);
  store.setUnreadCountPayload({ count: 3 });
  await store.markRoomAsRead('r1');
  expect(store.unread_count).toBe(1);
  // The first request is skipped because it isn't a mark. Notification 3 has no reference, so it
  // stays unread and the count goes from 3 to 1.
  expect(server.asked.slice(1)).toEqual(['POST /notifications/1/read', 'POST /notifications/2/read']);
});

test.each([
  ['unread', [3, 4, 5]],
  ['read', [2, 3, 4, 5]],
])('after the answer to a step whose notification is %s, no former one asks for it', async (state, left) => {
  const { connection, server } = inbox([1, 2, 3, 4, 5]);
  // Steps belong together when their links are equal without `_hi`. Notifications 1 to 3 are about
  // sale 1 and notification 4 is about sale 2.
  const asks = (sale: number, token: string) => ({ link: `/Sale?id==;${sale}&_hi=${token}` });
  // After the answer, 1 goes because its step is closed and 2 because it was answered. 3 stays
  // because its step is still open, and 4 stays although its step is closed, because it is about
  // another sale.
  const metadata = [asks(1, 'closed'), asks(1, 'answered'), asks(1, 'open'), asks(2, 'closed')];
  for (const [index, each] of metadata.entries()) server.unread[index]!.metadata = each;
  // Here the answered notification is in the read list, and a plain one with the same id takes its
  // place among the unread. Only 1 is then marked, which leaves four.
  if (state === 'read') {
    server.read.push(server.unread[1]!);
    server.unread[1] = notification(2);
  }
  const store = new NotificationStore(connection);
  store.setUnreadCountPayload({ count: 5 });
  store.setPanelOpen(true);
  await store.refreshUnread();
  await store.markStepAsRead('answered');
  expect([ids(store.unread_notifications), store.unread_count]).toEqual([left, left.length]);
});

test('moves read notifications to the read list, once that is loaded', async () => {
  const { connection, server } = inbox([1, 2, 3]);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  await store.refreshUnread();
  store.setUnreadCountPayload({ count: 3 });

  await store.markAsRead(1);
  // The read list stays empty although 1 was just read: before its first load, adding a single row
  // would make it look complete.
  expect([ids(store.unread_notifications), ids(store.read_notifications), store.unread_count]).toEqual([
    [2, 3],
    [],
    2,
  ]);
  await store.loadReadNotificationsIfNeeded();
  await store.markAsRead(2);
  // The second mark of the same notification must neither lower the count again nor send a
  // request, as the list of POST requests below shows.
  await store.markAsRead(2);
  await store.markAllAsRead();
  // Each newly read notification goes to the front: 2 before the loaded 9, then 3 before both.
  expect(ids(store.read_notifications)).toEqual([3, 2, 9]);
  expect(store.read_notifications.every(({ is_read }) => is_read)).toBe(true);
  expect(store.unread_count).toBe(0);
  expect(server.asked.filter(request => request.startsWith('POST'))).toEqual([
    'POST /notifications/1/read',
    'POST /notifications/2/read',
    'POST /notifications/read-all',
  ]);
});

test("a list that was requested before a mark doesn't show the notification as unread again", async () => {
  const { connection, server } = inbox([1, 2]);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  await store.refreshUnread();
  // This answer is built before the mark and delivered after it, as from a slow request. It still
  // holds notification 1 and a total of 2, and the store has to correct both.
  const late = { notifications: [...server.unread], total: 2 };
  await store.markAsRead(1);
  store.setFromUnreadListPayload(late);
  expect([ids(store.unread_notifications), store.unread_total]).toEqual([[2], 1]);
});

test('notifications are unread again when the server refuses to mark them as read', async () => {
  const { connection, server } = inbox([1, 2, 3]);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  await store.refreshUnread();
  store.setUnreadCountPayload({ count: 30 });
  await store.loadReadNotificationsIfNeeded();
  server.refusing = true;
  // The unread ids are sorted because two refused marks may put their notifications back in either
  // order.
  const state = () => [
    ids(store.unread_notifications).sort(),
    ids(store.read_notifications),
    store.unread_total,
    store.unread_count,
  ];
  const before = state();
  const marking = [store.markAsRead(2), store.markAsRead(3)];
  // The count falls before the server has answered, from 30 to 28, and returns only once both
  // marks are refused.
  expect(store.unread_count).toBe(28);
  await Promise.all(marking);
  expect(state()).toEqual(before);
  const all = store.markAllAsRead();
  expect(store.unread_count).toBe(0);
  await all;
  expect(state()).toEqual(before);
});

test('a failed load ends its spinner, keeps the list and can be repeated', async () => {
  const { connection, server } = inbox([1]);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  await store.refreshUnread();
  server.failing.add('/notifications');
  // Both loads must resolve in spite of the network error; a rejection would fail the test here.
  await Promise.all([store.refreshUnread(), store.loadReadNotificationsIfNeeded()]);
  expect([store.unread_refreshing, store.read_refreshing, ids(store.unread_notifications)]).toEqual([
    false,
    false,
    [1],
  ]);
  server.failing.clear();
  // A failed first load must not count as loaded, or this call would ask for nothing.
  await store.loadReadNotificationsIfNeeded();
  expect(ids(store.read_notifications)).toEqual([9]);
});

test('ignores notifications that were requested before a change of company', async () => {
  const { connection } = inbox([1]);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  // All three loads start before the change of company and end after it. Their answers must be
  // dropped even though the panel is open again by then.
  const loads = [
    store.refreshUnread(),
    store.loadReadNotificationsIfNeeded(),
    new NotificationUnreadListPollHandler(store).poll(connection),
  ];
  store.clearForCompanyChange();
  store.setPanelOpen(true);
  await Promise.all(loads);
  expect([store.unread_notifications, store.read_notifications]).toEqual([[], []]);
});

test('polls at once and then regularly, but the list only while its panel is open', async () => {
  const { connection, server } = inbox([1, 2]);
  const store = new NotificationStore(connection);
  const poller = startNotificationPollerLocal(connection, store);
  // Advancing by zero lets the promises of the first round settle without reaching the next one.
  await vi.advanceTimersByTimeAsync(0);
  // The first count also loads what is unread already, so that it isn't shown as new.
  expect(server.asked).toEqual(['GET /notifications/unread-count', 'GET /notifications?unread:10']);
  expect(store.unread_count).toBe(2);

  server.asked = [];
  server.unread = [];
  // A failing list request must not keep the count of the same round from reaching the store.
  server.failing.add('/notifications');
  store.setPanelOpen(true);
  await vi.advanceTimersByTimeAsync(5000);
  expect(server.asked).toEqual(['GET /notifications?unread:20', 'GET /notifications/unread-count']);
  expect(store.unread_count).toBe(0);

  poller.destroy();
  server.asked = [];
  // Four intervals of 5 seconds pass, so a timer that survived `destroy` would show up here.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(server.asked).toEqual([]);
});

test('does not poll again before a slow server has answered', async () => {
  let answer = (_: unknown) => {};
  // `answer` is replaced with each request, so it settles the latest one.
  const dispatch = vi.fn(() => new Promise(resolve => (answer = resolve)));
  const poller = new EventPoller({ token: 'one', dispatch } as unknown as Connection);
  poller.registerHandler('count', { getEndpoint: () => '/notifications/unread-count' });
  poller.start();
  await vi.advanceTimersByTimeAsync(29_000);
  // Several intervals have passed, but the next round waits for the pending answer and then
  // follows within 5 seconds.
  expect(dispatch).toHaveBeenCalledTimes(1);
  answer({});
  await vi.advanceTimersByTimeAsync(5000);
  expect(dispatch).toHaveBeenCalledTimes(2);
  poller.destroy();
});

test('ignores an answer that comes after the sign-out', async () => {
  const { connection } = inbox([1]);
  const onData = vi.fn();
  const poller = new EventPoller(connection);
  poller.registerHandler('count', { getEndpoint: () => '/notifications/unread-count', onData });
  const round = poller._pollAll();
  // An empty token stands for the sign-out, and it is set while the request is still under way.
  connection.token = '';
  await round;
  expect(onData).not.toHaveBeenCalled();
});

test('shows new notifications when the count rises, and a summary when there are many', async () => {
  const { connection, server } = inbox([1, 2]);
  vi.spyOn(browser_notifications, 'desktopNotificationsActive').mockReturnValue(true);
  const one = vi.spyOn(browser_notifications, 'showDesktopNotification');
  const summary = vi.spyOn(browser_notifications, 'showDesktopNotificationSummary');
  const coordinator = new DesktopNotificationCoordinator({ connection });
  // The first count is only a starting point and a falling count brings nothing new, so neither
  // shows anything.
  await coordinator.observeCount(2);
  await coordinator.observeCount(1);
  expect(one).not.toHaveBeenCalled();
  // The count rises from 1 to 2. Notification 2 is known from the first load, so only 3 is shown.
  server.unread = [3, 2].map(id => notification(id));
  await coordinator.observeCount(2);
  expect(one.mock.calls.map(([{ id }]) => id)).toEqual([3]);
  // Four of these five are new, so one summary with the number 4 replaces single notifications,
  // and `one` keeps its single call.
  server.unread = [4, 5, 6, 7, 3].map(id => notification(id));
  await coordinator.observeCount(5);
  expect(summary).toHaveBeenCalledWith(4);
  expect(one).toHaveBeenCalledTimes(1);
});
