/*
 * Sends reads with `ask` and writes with `write` to a development server whose faults replace,
 * delay or drop answers. The tests check which kind of `Failure` comes back, what is cached and
 * which messages the user sees. The shape given with a request decides whether an answer is
 * usable. One server serves all tests, but its world is reset and a connection signed in before
 * each of them.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Fault } from '../../../devserver/faults';
import { type DevServer, start_server } from '../../../devserver/server';
import type { Connection } from '../connection/connection';
import { this_session } from '../session-owner';
import { signed_in, snack_texts } from '../testing';
import { type Failure, tell_failure } from './failures';
import {
  ask,
  description,
  is_id,
  is_text,
  list_of,
  object_with,
  object_with_list,
  optional,
  or_empty,
  type Shape,
} from './reading';
import { write } from './writing';

let server: DevServer;
let connection: Connection;
beforeAll(async () => {
  server = await start_server();
});
beforeEach(async () => {
  server.world.reset();
  connection = await signed_in(server.url);
});
afterAll(() => server.close());

interface Label {
  id: number | string;
  name: string;
  colour?: string;
}
/**
 * `colour` may be missing, as in `label`, or null, as in the list test below.
 */
const is_label = object_with<Label>({ id: is_id, name: is_text, colour: optional(is_text) });
const label = { id: 1, name: 'Red' };
const path = '/labels';
/**
 * Without a status in the fault, this page counts as unreadable. With 502 it counts as
 * unreachable.
 */
const html = '<!doctype html><title>Sign in to the hotel</title>';

/** What can arrive in place of the expected answer, and which kind of failure this is for a read and for a write. */
const strange: [Fault, Failure['kind'], Failure['kind']][] = [
  [{ path, html }, 'unreadable', 'unreadable'],
  [{ path, html, status: 502 }, 'unreachable', 'unreachable'],
  ...[null, {}, 7, 'text', { id: 1 }].map((body): [Fault, Failure['kind'], Failure['kind']] => [
    { path, body },
    'unreadable',
    'unreadable',
  ]),
  [{ path, body: { error: 'Busy' } }, 'refused', 'refused'],
  [{ path, error: 'Busy' }, 'refused', 'refused'],
  [{ path, body: label, status: 403 }, 'refused', 'refused'],
  [{ path, drop: true }, 'unreachable', 'unreachable'],
];

test.each(strange)(
  'the answer %o counts as %s for a read, without being cached, and as %s for a write',
  async (fault, of_read, of_write) => {
    // Two times, so that the read and the write meet the same fault once each.
    server.world.faults.add({ ...fault, times: 2 });
    const read = () => ask(connection, path, { of: 3 }, is_label, { cached: true });
    expect(await read()).toMatchObject({ kind: of_read });
    // A read without `tell` leaves the message to its caller, whereas the write below shows one by
    // itself.
    expect(snack_texts(connection)).toEqual([]);
    const save = () => write(this_session(connection), 'POST', path, {}, is_label);
    expect(await save()).toMatchObject({ kind: of_write });
    expect(snack_texts(connection)).toHaveLength(1);

    // This fault has no `times` and serves both requests. The label arriving here proves that the
    // failed read was not cached.
    server.world.faults.add({ path, body: label });
    expect(await read()).toEqual(label);
    expect(await save()).toEqual(label);
    server.world.faults.clear();
    // The fault that gave the label is gone, so this read shows that the good answer was cached.
    expect(await read()).toEqual(label);
  },
);

test('checks every entry of a list, and tells a waiting user about a failure', async () => {
  // Without `cached`, each of the four reads sends its own request and meets the fault added just
  // before it.
  const read = () => ask(connection, path, {}, list_of(is_label), { tell: true });
  // A label called an error is no refusal.
  server.world.faults.add({ path, body: [label, { ...label, colour: null, error: 'Faded' }], times: 1 });
  expect(await read()).toHaveLength(2);
  server.world.faults.add({ path, body: [label, { id: 2 }], times: 1 });
  // The second entry has no name, and one unfit entry makes the whole list unreadable.
  expect(await read()).toMatchObject({ kind: 'unreadable' });
  server.world.faults.add({ path, drop: true, times: 1 });
  expect(await read()).toMatchObject({ kind: 'unreachable' });
  server.world.faults.add({ path, status: 404, times: 1 });
  expect(await read()).toMatchObject({ kind: 'refused' });
  expect(snack_texts(connection)).toEqual([
    "The server's answer can't be used. Try again later.",
    "Can't reach the server. Check your connection and try again.",
    "This can't be found. It may have been deleted, or you may no longer have access to it.",
  ]);
});

test('a write tells what a lost answer means, and is not sent after its session has ended', async () => {
  // Holds on to the present session, so that the write at the end still belongs to it after
  // another user has signed in.
  const begun = this_session(connection);
  server.world.faults.add({ path, drop: 'after', times: 3 });
  await write(begun, 'POST', path, {}, is_label);
  await write(begun, 'POST', path, {}, is_label, { if_lost: 'uncertain' });
  await write(begun, 'DELETE', path, {}, is_label);
  // The same loss gives three texts: a POST says by default that it can be repeated, `if_lost`
  // replaces this with a warning, and a DELETE speaks only of the connection.
  expect(snack_texts(connection)).toEqual([
    "Can't reach the server. Your changes are kept: try again when you are connected.",
    "The server didn't answer. It may have done this: look before you try again.",
    "Can't reach the server. Check your connection and try again.",
  ]);

  connection.logout();
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  // Counted after the login, so that only the write of the old session could still change the
  // number.
  const asked = server.world.requests.length;
  expect(await write(begun, 'POST', path, {}, is_label)).toMatchObject({ kind: 'ended' });
  expect(server.world.requests.length).toBe(asked);
});

test('a failure after the end of its session is not shown to the next user', async () => {
  const begun = this_session(connection);
  // Holds back both requests, so that the session can end while they are under way.
  const held = ['GET', 'POST'].map(method => server.world.faults.hold({ path, method, drop: 'before' }));
  const read = ask(connection, path, {}, is_label, { tell: true });
  const written = write(begun, 'POST', path, {}, is_label, { if_lost: 'caller' });
  // Without this wait, the logout could come before the write is sent, which would then end as
  // `ended`, as in the test above.
  await Promise.all(held.map(({ ready }) => ready));
  connection.logout();
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  for (const { release } of held) release();
  expect(await read).toMatchObject({ kind: 'ended' });
  // The caller asked to handle a lost answer itself, so it learns that the write may have been done.
  expect(await written).toMatchObject({ kind: 'unreachable' });
  // `begun` is over although a new session is running, so `tell_failure` returns before it adds a
  // snack.
  tell_failure(begun, 'repeat');
  expect(snack_texts(connection)).toEqual([]);
});

/**
 * Each null meets another rule: `value` keeps its null, `colour` and `childs` are removed, and `d`
 * stays because an object with `__class__` is left untouched.
 */
const menu = {
  options: [{ value: null, label: 'None', colour: null }],
  states: { __class__: 'Eval', v: 'total', d: null },
  childs: null,
};

test('removes nulls from a description, except for values, and leaves the cached answer as it came', async () => {
  server.world.faults.add({ path, body: menu });
  const read = (fits: Shape<object>) => ask(connection, path, {}, fits, { cached: true });
  const { childs: _, ...others } = menu;
  const described = description(object_with({}));
  const first = await read(described);
  expect(first).toEqual({ ...others, options: [{ value: null, label: 'None' }] });
  // `toEqual` would also accept a `childs` that is undefined, so this checks that the member
  // itself is gone.
  expect(first).not.toHaveProperty('childs');
  // The very same object, not just an equal one, comes back for a cached answer.
  expect(await read(described)).toBe(first);
  // A shape without `description` still finds the nulls in the cached answer, so removing them has
  // changed only a copy.
  expect(await read(object_with({}))).toEqual(menu);
});

// A null or missing list becomes an empty one, while any other value in its place is unreadable. A
// refusal counts first, even if its list is null.
test.each([
  ['null', { rows: null, total: 0 }, { rows: [], total: 0 }],
  ['a list', { rows: [1] }, { rows: [1] }],
  ['no list', { total: 0 }, { rows: [], total: 0 }],
  ['another value', { rows: 'none' }, 'unreadable'],
  ['nothing', null, 'unreadable'],
  ['a refusal', { rows: null, error: 'No' }, 'refused'],
])('expects an object with a list, and gets %s', async (_case, body, read) => {
  server.world.faults.add({ path, body });
  const answer = await ask(connection, path, {}, object_with_list('rows'));
  expect(answer).toMatchObject(typeof read === 'string' ? { kind: read } : read);
});

// Only null and an empty response stand for an empty list. A sign-in page or a failure must not
// look as if there were nothing.
test.each([
  ['null', { body: null }, []],
  ['an empty response', { status: 204 }, []],
  ['a list', { body: [1] }, [1]],
  ['another answer', { body: {} }, 'unreadable'],
  ["a network's sign-in page", { html }, 'unreadable'],
  ['a failure', { status: 500 }, 'refused'],
])('expects a list of things that need not exist, and gets %s', async (_case, fault, read) => {
  server.world.faults.add({ path, ...fault });
  const answer = await ask(connection, path, {}, description(or_empty(list_of(is_id))));
  if (typeof read === 'string') expect(answer).toMatchObject({ kind: read });
  else expect(answer).toEqual(read);
});

test('repeats a read whose answer broke off, once the server answers again', async () => {
  // `read` is declared on the next line and has no value yet, so a function looks it up when the
  // repeat is due.
  const again = { wanted: () => true, read: () => read() };
  const read = vi.fn(() => ask(connection, '/ai/agents', {}, object_with_list('agents'), { again }));
  server.world.faults.add({ path: '/ai/agents', drop: 'within', times: 1 });
  expect(await read()).toMatchObject({ kind: 'unreachable' });
  // Success on another path shows that the server answers again, and this sets off the repeat.
  await ask(connection, '/user/menu', {}, object_with({}));
  // Nobody awaits the repeated read, so the test polls until the second call has been made and
  // then awaits its promise.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2));
  expect(await read.mock.results[1]!.value).toHaveProperty('agents');
});
