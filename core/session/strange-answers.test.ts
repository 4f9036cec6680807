/*
 * Checks what the client keeps and tells the user when the server answers with the wrong thing.
 * One development server runs for all tests; before each, its world is reset and a new connection
 * signs in. The tests first load what they need from the working server, then add faults to its
 * world and repeat the reads or save. What was held before the faults is the measure for what must
 * be left afterwards.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Fault } from '../../devserver/faults';
import { type DevServer, start_server } from '../../devserver/server';
import type { Many2OneField } from '../fields/many2one';
import { open_view } from '../screens/testing';
import '../index';
import { NotificationStore } from '../notifications/notification-store';
import type { Connection } from './connection/connection';
import { signed_in } from './testing';
import { Theme } from './theme/theme';

let server: DevServer;
let connection: Connection;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});
beforeEach(async () => {
  server.world.reset();
  connection = await signed_in(server.url, 'luis@example.com');
});
afterAll(() => server.close());

/** What a network answers to every request until the user has signed in there. */
const strange: Omit<Fault, 'path'>[] = [
  { html: '<!doctype html><title>Hotel</title>' },
  { body: null },
  { body: {} },
];
/**
 * The type of the answer leaves out a path, so the spread cannot narrow the fault from every path
 * to one.
 */
const fail = (answer: Omit<Fault, 'path'>) => server.world.faults.add({ path: '*', ...answer });
const mend = () => server.world.faults.clear();

test.each(strange)('the answer %o is not cached, and does not replace earlier data', async answer => {
  const { locale, icon_manager } = connection;
  await locale.loadLocalTranslations('es');
  const terms = locale.local_translations;
  // An empty set of terms would make the comparison below pass without proving that anything was
  // kept.
  expect(Object.keys(terms).length).toBeGreaterThan(3);
  const store = new NotificationStore(connection);
  store.setPanelOpen(true);
  await store.refreshUnread();
  const theme = new Theme(connection);
  await theme.getTheme();
  const { values } = theme;
  // Servers may leave out an empty list, so {} says that nothing is unread.
  const unread = answer.body ? [] : store.unread_notifications;
  // The view, its field and its record have to be loaded before the faults, which match every
  // path.
  const screen = await open_view(connection, 20);
  const field = screen.fields.find(({ type }) => type === 'many2one') as Many2OneField;
  const [record] = screen.data.records;

  // Otherwise an answer held from the steps above could satisfy a read that is meant to meet the
  // fault.
  connection.cache.clear();
  fail(answer);
  await locale.loadLocalTranslations('es').catch(() => undefined);
  await store.refreshUnread();
  await theme.getTheme();
  // A strange answer may end in null or in a rejection here. The catch turns both into null, since
  // either is fine as long as no icon comes back.
  expect(await icon_manager._get_icon({ id: 1 }).catch(() => null)).toBeFalsy();
  await expect(field.getOptions(record, '')).rejects.toThrow();
  await expect(connection.ensureRouteDefinition(10)).rejects.toThrow();
  // Only {} is a truthy body, so that row expects an empty unread list, while the page and null
  // rows expect the list from before.
  expect([locale.local_translations, store.unread_notifications, theme.values]).toEqual([
    terms,
    unread,
    values,
  ]);

  mend();
  theme.dispose();
  // This succeeds only if the failure left nothing behind: fetch_icon stores real icons alone and
  // removes its pending entry in either case.
  expect(await icon_manager._get_icon({ id: 1 })).toContain('<svg');
  expect((await field.getOptions(record, '')).length).toBeGreaterThan(0);
});

test('null means that there are no comments, files, reports or unread chats', async () => {
  const screen = await open_view(connection, 20);
  screen.set_active_record(screen.data.records[0]);
  const read_later = vi.spyOn(connection.recovery, 'read_later');
  const resources = ['notes', 'list', 'note_categories'].map(name => `/attachment/${name}/*`);
  const others = ['/view/record_log_timeline', '/data/party/search_read', '/chat/unread', '/report/*'];
  for (const path of [...resources, ...others]) server.world.faults.add({ path, body: null });
  const lists = await Promise.all([
    screen.load_record_notes(),
    screen.load_record_attachments(),
    screen.load_record_timeline(),
    screen.load_note_categories(),
    screen.search_read('party'),
  ]);
  expect(lists).toEqual([[], [], [], [], []]);
  await Promise.all([screen.refresh_chat_unread(), screen.loadReports()]);
  // For these paths null is a complete answer, so nothing may be handed to recovery as a failed
  // read.
  expect(read_later).not.toHaveBeenCalled();
});

test.each([...strange, { body: [] }, { body: 7 }, { body: { error: 'Full' } }])(
  'a save answered by %o tells the user that it failed, and keeps the edit',
  async answer => {
    const screen = await open_view(connection, 10);
    const [record] = screen.data.records;
    record.set_value('name', 'mine');
    const told = vi.spyOn(connection.notifications, 'addSnack');
    server.world.faults.add({ path: '/data/save', ...answer, times: 1 });
    // The failure arrives as false and not as a rejection, so the caller needs no catch.
    expect(await screen.default_save_action!.executeCreateUpdate([record])).toBe(false);
    expect(told.mock.calls.map(([{ level }]) => level)).toContain('error');
    // The field must still be marked as changed as well as hold its text, or the edit would no
    // longer count as unsaved.
    expect([record.get_value('name'), record._changed.name]).toEqual(['mine', true]);
  },
);
