/*
 * Runs several tabs in one process to check how they share polling, exchange results and hand over
 * the lead. A fake channel and a fake lock connect the tabs, and each tab has its own connection
 * and store. The tests advance the clock by polling rounds, then compare the requests in `asked`
 * and the desktop notifications in `raised` with what each store shows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { browser_notifications } from './browser-notifications';
import { NotificationStore } from './notification-store';
import { startNotificationTabSync } from './tab-sync';

/** Fakes a browser's `BroadcastChannel` and `navigator.locks`, so that several tabs run in one test. */
function play_browser() {
  const channels = new Set<any>();
  class Channel {
    onmessage?: (event: { data: unknown }) => void;
    constructor(readonly name: string) {
      channels.add(this);
    }
    postMessage(data: unknown) {
      // A real channel also throws when it is used after `close`, so a late message from a closed
      // tab would fail here.
      if (!channels.has(this)) throw new Error('The channel is closed');
      // As in a browser, the sender doesn't receive its own message and the others get a copy.
      // Unlike there, delivery is immediate.
      for (const other of [...channels])
        if (other !== this && other.name === this.name) other.onmessage?.({ data: structuredClone(data) });
    }
    close() {
      channels.delete(this);
    }
  }
  // Holds the last turn requested for each lock name. A new request waits for that turn to settle,
  // so the tabs lead in the order in which they were opened.
  const held = new Map<string, Promise<unknown>>();
  const request = async (name: string, { signal }: { signal: AbortSignal }, work: () => Promise<unknown>) => {
    // A tab whose session ended while it waited gets its turn but does nothing with it, so the
    // lock passes on.
    const turn = (held.get(name) ?? Promise.resolve()).then(() => (signal.aborted ? undefined : work()));
    held.set(name, turn);
    return turn;
  };
  vi.stubGlobal('BroadcastChannel', Channel);
  vi.stubGlobal('navigator', { locks: { request } });
  vi.stubGlobal('window', new EventTarget());
  // No tab has the focus, since a focused one would keep desktop notifications from being shown.
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false, hasFocus: () => false }));
}

let unread: { id: number }[];
let asked: string[];
let raised: string[];

/** Opens a tab with a store of its own. `asked` notes its requests under `name`. */
function open_tab(name: string, { person = 1, company = 1 } = {}) {
  const connection: any = {
    token: `token ${person}`,
    api_path: '/app/v1',
    user_context: { base_values: { id: person }, portal_company: { id: company } },
    dispatch: async (_type: string, path: string, { limit }: any) => {
      // A limit of 20 marks the list for an open panel and 10 the desktop coordinator's list. A
      // request without a limit is for the count.
      asked.push(`${name} ${limit ?? 'count'}`);
      return path.endsWith('count')
        ? { count: unread.length }
        : { notifications: [...unread], total: unread.length };
    },
  };
  const store = new NotificationStore(connection);
  const session = new AbortController();
  const sync = startNotificationTabSync({
    connection,
    store,
    abortSignal: session.signal,
    tabId: name,
    getIsPanelOpen: () => store.is_panel_open,
  });
  return {
    store,
    show(open: boolean) {
      store.setPanelOpen(open);
      sync.reportNeedUnreadList();
    },
    close() {
      // The abort ends a leader's turn and thereby frees the lock; `close` then says goodbye and
      // shuts the channel.
      session.abort();
      sync.close();
    },
  };
}
/**
 * One round is as long as the leader's polling interval.
 */
const rounds = (count = 1) => vi.advanceTimersByTimeAsync(count * 5000);
/**
 * Taking the requests out of `asked` means that each call covers only what came since the last
 * one.
 */
const lists_asked = () => asked.splice(0).filter(request => request.endsWith(' 20'));

beforeEach(() => {
  vi.useFakeTimers();
  play_browser();
  [unread, asked, raised] = [[{ id: 1 }], [], []];
  vi.spyOn(browser_notifications, 'desktopNotificationsActive').mockReturnValue(true);
  vi.spyOn(browser_notifications, 'showDesktopNotification').mockImplementation(({ id }) =>
    raised.push(`${id}`),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('only the leading tab polls, and asks for the list only while a tab has its panel open', async () => {
  const [leader, follower] = [open_tab('first'), open_tab('second')];
  await rounds();
  expect([lists_asked(), leader.store.unread_count, follower.store.unread_count]).toEqual([[], 1, 1]);
  follower.show(true);
  await rounds();
  // The follower's open panel makes the leader ask, and the list then reaches the follower through
  // the channel.
  expect([lists_asked(), follower.store.unread_notifications]).toEqual([['first 20'], unread]);
  follower.show(false);
  leader.show(true);
  await rounds();
  expect(lists_asked()).toEqual(['first 20']);
  leader.show(false);
  await rounds();
  expect(lists_asked()).toEqual([]);
});

test('another tab polls when the leading one closes, and repeats no desktop notification', async () => {
  const leader = open_tab('first');
  const follower = open_tab('second');
  follower.show(true);
  await rounds();
  unread = [{ id: 2 }, ...unread];
  await rounds();
  leader.close();
  asked = [];
  await rounds(2);
  // Notification 2 was raised by the first leader. The new one takes what is unread at its first
  // count as known and doesn't raise it again.
  expect([raised, lists_asked().every(request => request === 'second 20')]).toEqual([['2'], true]);
  unread = [{ id: 3 }, ...unread];
  await rounds();
  // The closed tab keeps its last count of 2, while the remaining one has moved on to 3.
  expect([raised, leader.store.unread_count, follower.store.unread_count]).toEqual([['2', '3'], 2, 3]);
});

test('tabs of different users or companies poll separately and exchange nothing', async () => {
  const tabs = [{}, { person: 2 }, { company: 2 }].map((whose, place) => open_tab(`tab ${place}`, whose));
  await rounds();
  // Each tab asks for itself, so none of them waits for another's lock.
  expect(new Set(asked)).toEqual(
    new Set(['tab 0 count', 'tab 1 count', 'tab 2 count', 'tab 0 10', 'tab 1 10', 'tab 2 10']),
  );
  tabs[1]!.store.setUnreadCountPayload({ count: 40 });
  tabs[2]!.close();
  unread = [];
  tabs[1]!.close();
  await rounds();
  // Only tab 0 still polls and sees the empty inbox. The others closed with 40 and 1, and neither
  // number reached another tab.
  expect(tabs.map(({ store }) => store.unread_count)).toEqual([0, 40, 1]);
});

test('malformed messages from other tabs are ignored, or shown as far as they can be read', async () => {
  const leader = open_tab('first');
  await rounds();
  // The name has to match what the tab builds from API path, user id and company id, or the
  // messages would reach nobody.
  const channel = new BroadcastChannel('brimora-portal-notifications:/app/v1:1:1');
  const list = { notifications: [null, 'x', { id: 7, title: { a: 1 }, body: 5 }] };
  for (const message of [
    null,
    'unread_list',
    { type: 'unread_count', payload: { count: 'many' } },
    { type: 'unread_list', payload: 'none' },
    { type: 'focus_state' },
    { type: 'need_unread_list', tabId: {}, need: false },
    { type: 'unread_list', payload: list },
  ])
    channel.postMessage(message);
  expect(leader.store.unread_count).toBe(1);
  // From the last list, the null and the string are dropped. The object as title becomes
  // undefined, and the number 5 becomes text.
  expect(leader.store.unread_notifications).toEqual([{ id: 7, title: undefined, body: '5' }]);
});
