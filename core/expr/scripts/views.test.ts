/*
 * Runs scripts against real records, screens and actions, loaded from a development server that is
 * started once for all tests here. The table reads members that scripts of views use and compares
 * them with what the app itself reads. The next test writes and asks the server, and the last one
 * searches for the token from inside a script. The tests share one screen, so names written by one
 * stay there for those after it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import type { Screen } from '../../screens/screen/screen';
import { open_view } from '../../screens/testing';
import type { Connection } from '../../session/connection/connection';
import { signed_in, snack_texts } from '../../session/testing';
import type { Json } from '../types';
import { compile_script } from './index';

let server: DevServer;
let connection: Connection;
let screen: Screen;
// The steps depend on each other: the server gives the address, the connection needs it, and the
// view needs the connection. The fixed day keeps the server's data independent of the real date.
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  connection = await signed_in(server.url);
  screen = await open_view(connection, 10);
});
afterAll(() => server.close());

/**
 * Scripts get the first two records, in a new list, so changes to that list do not reach the
 * screen's own.
 */
const run = (text: string) => {
  const records = screen.data.records.slice(0, 2);
  return compile_script(text, ['action', 'records']).run(screen.actions[0], records);
};

/** What scripts of views do with the real records, screens and actions that they get. */
test.each<[string, string, () => Json]>([
  ['records.length', 'return records.length', () => 2],
  [
    'record.id',
    'return records.map(record => record.id)',
    () => screen.data.records.slice(0, 2).map(r => r.id),
  ],
  ['record.get_value', "return records[0].get_value('name')", () => screen.data.records[0].get_value('name')],
  ['record._values', 'return records[0]._values.name', () => screen.data.records[0].get_value('name')],
  ['record.get_all_values', 'return Object.keys(records[0].get_all_values()).length > 3', () => true],
  ['record.isField', "return [records[0].isField('name'), records[0].isField('x')]", () => [true, false]],
  ['record.validate', 'return records.every(record => record.validate())', () => true],
  ['record.screen', 'return records[0].screen === action.screen', () => true],
  ['action.name', 'return action.name', () => screen.actions[0].name],
  ['screen.fields', "return action.screen.fields.some(field => field.name === 'name')", () => true],
  ['screen.get_field_by_name', "return action.screen.get_field_by_name('name').type", () => 'char'],
  ['screen.data.records', 'return action.screen.data.records.length', () => screen.data.records.length],
  ['screen.connection.user_context', 'return typeof action.screen.connection.user_context', () => 'object'],
])('reads %s', async (_member, text, result) => {
  // The expected value is a function, because the table is built before beforeAll has set screen.
  expect(await run(text)).toEqual(result());
});

// Covers a single write, a write of several values at once, a message and a request. The changes
// are read back from the app's own objects, not through the script.
test('a script writes values, shows messages and asks the server', async () => {
  const text = `
    const [record, other] = records;
    record.set_value('name', 'New name');
    other.set_values({ name: other.id + ' too' });
    action.screen.notifications.addSnack({ message: 'Renamed', level: 'success' });`;
  const [record, other] = screen.data.records;
  await run(text);
  expect(record.get_value('name')).toBe('New name');
  expect(other.get_value('name')).toBe(`${other.id} too`);
  expect(snack_texts(connection)).toContain('Renamed');
  const asked = "return action.screen.connection.dispatch('GET', '/user/menu', { environment: 'native' })";
  expect(await run(asked)).toHaveProperty('tree');
});

test('no path from a record leads to the token', async () => {
  // Walks from the action and the first record, at most 3000 objects deep into the queue.
  // Object.keys misses getters of classes, so the likely names are added by hand. The set seen
  // ends cycles only because an object that is met twice is the same object in the script.
  const text = `
    const seen = new Set(), found = [], queue = [[action, 'action'], [records[0], 'record']];
    while (queue.length && seen.size < 3000) {
      const [object, path] = queue.shift();
      if (seen.has(object)) continue;
      seen.add(object);
      const names = new Set(Object.keys(object));
      for (const name of ['connection', 'screen', 'group', 'notifications', 'token', 'storage', 'locale', 'user_context',
        'main_screen_group', 'menu', 'parent', 'attachment_handler', 'data', 'db_handler']) names.add(name);
      for (const name of names) {
        let value;
        try { value = object[name] } catch { continue }
        if (typeof value === 'string' && value.includes(token)) found.push(path + '.' + name);
        if (typeof value === 'object' && value) queue.push([value, path + '.' + name]);
      }
    }
    return [seen.size > 100, found];`;
  const { token } = connection;
  // A very short token could turn up in other texts by chance, and an empty one is part of every
  // text.
  expect(token.length).toBeGreaterThan(5);
  const script = compile_script(text, ['action', 'records', 'token']);
  // The token is passed in only so that the script can look for it. The first value must be true,
  // as proof that over 100 objects were visited, and the list of paths must be empty.
  expect(await script.run(screen.actions[0], screen.data.records, token)).toEqual([true, []]);
});
