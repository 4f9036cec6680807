/*
 * Checks that reads and writes accept an answer only if it has the expected shape, and treat
 * anything else as a failure. Faults planted in a development server replace its answers on one
 * path. The tests then compare what the caller gets with the messages shown to the person. One
 * server runs for all tests, while each test signs in anew.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Fault } from '../../devserver/faults';
import { type DevServer, startServer } from '../../devserver/server';
import { succeeded } from './answers';
import type { Connection } from './connection/connection';
import { ask, is_id, is_text, list_of, object_with, optional, send } from './reading';
import { signedIn, snackTexts } from './testing';

let server: DevServer;
let connection: Connection;
beforeAll(async () => {
  server = await startServer();
});
beforeEach(async () => {
  server.world.reset();
  connection = await signedIn(server.url);
});
afterAll(() => server.close());

interface Label {
  id: number | string;
  name: string;
  colour?: string;
}
/**
 * `colour` may be absent or null, but `{ id: 1 }` fails for want of a name.
 */
const is_label = object_with<Label>({ id: is_id, name: is_text, colour: optional(is_text) });
const label = { id: 1, name: 'Red' };
const path = '/labels';
const html = '<!doctype html><title>Sign in to the hotel</title>';

/** What comes back in place of an answer, now and then with status 200. */
const strange: Fault[] = [
  { path, html },
  { path, html, status: 502 },
  ...[null, {}, 7, 'text', { error: 'Busy' }, { id: 1 }].map(body => ({ path, body })),
  { path, body: label, status: 403 },
  { path, drop: true },
];

test.each(strange)('%o is a failure: of a read, which no cache keeps, and of a write', async fault => {
  // Two times: one for the read, one for the write below.
  server.world.faults.add({ ...fault, times: 2 });
  const read = () => ask(connection, path, { of: 3 }, is_label, { cached: true });
  expect(await read()).toBe(false);
  // The read didn't set `tell`, so its failure stays silent.
  expect(snackTexts(connection)).toEqual([]);
  const written = await send(connection, 'POST', path, {}, is_label);
  expect(succeeded(written)).toBe(false);
  expect(snackTexts(connection)).toHaveLength(1);

  server.world.faults.add({ path, body: label });
  // Same path and arguments as the failed read: a cached failure would come back here.
  expect(await read()).toEqual(label);
  expect(await send(connection, 'POST', path, {}, is_label)).toEqual(label);
  server.world.faults.clear();
  // With the fault gone, only the cache can still supply this label.
  expect(await read()).toEqual(label);
});

test('a list is read with its entries, and a person who waits hears of a failure', async () => {
  const read = () => ask(connection, path, {}, list_of(is_label), { tell: true });
  server.world.faults.add({ path, body: [label, { ...label, colour: null }], times: 1 });
  expect(await read()).toHaveLength(2);
  server.world.faults.add({ path, body: [label, { id: 2 }], times: 1 });
  // One entry without a name spoils the whole list.
  expect(await read()).toBe(false);
  server.world.faults.add({ path, drop: true, times: 1 });
  expect(await read()).toBe(false);
  expect(snackTexts(connection)).toEqual([
    "The server's answer can't be used. Try again later.",
    "Can't reach the server. Check your connection and try again.",
  ]);
});
