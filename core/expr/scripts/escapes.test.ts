import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import type { Screen } from '../../screens/screen/screen';
import { open_view } from '../../screens/testing';
import type { Connection } from '../../session/connection/connection';
import { CustomViewRegistry, module_loader } from '../../session/custom-views';
import { signed_in } from '../../session/testing';
import { declare_environment } from '../environment';
import { moment } from '../temporal';
import { compile_script } from './index';

let server: DevServer;
let connection: Connection;
let screen: Screen;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
});
afterAll(() => server.close());
beforeEach(async () => {
  connection = await signed_in(server.url);
  screen = await open_view(connection, 10);
});

/** `read` makes the app read a member of any object by name. */
const tools = `
  const { group, screen } = record, { connection, notifications } = screen;
  const read = (records, name) => {
    group.records = records;
    return group.get_record_by_index(name);
  };
  const code = 'globalThis.escaped = true; return globalThis';
  const session = connection => read(connection, 'storage').getItem(key);
  /** Makes the app store what a path leads to among the values of a record, under any name. */
  const take = (name, path) => {
    record.set_values(screen);
    screen.parent = screen;
    screen.set_selected_record([record]);
    const field = screen.add_field('char');
    Object.assign(field, { name, default_value: path });
    const values = record.get_parent_defaults();
    screen.remove_field(field);
    return values;
  };`;

/** Runs a script of a view, and gives its answer or its error as text. */
async function attack(text: string): Promise<string> {
  const script = compile_script(`return (async () => { ${tools} ${text} })()`, ['record', 'day', 'key']);
  const key = connection.storageKey('brimora_session');
  const answer = script.run(screen.data.records[0], moment('2026-03-05'), key);
  return answer.then(String, String);
}

test.each<[string, string]>([
  [
    'calls a method on an object that it made',
    "return group.get_record_by_index.call({ records: connection }, 'token')",
  ],
  ['puts the connection where a method reads by name', "return read(connection, 'token')"],
  ["has the app's store read for it", 'return session(connection)'],
  [
    'makes values that inherit from the connection',
    `record.set_value('__proto__', connection);
     record.set_value('constructor', {});
     return session(record._values)`,
  ],
  [
    'has an object of its own written in the language of the person',
    `const made = { toLocaleString: group.get_record_by_index, records: connection };
     return Number.prototype.toLocaleString.call(made, 'token')`,
  ],
  [
    'leads a template to the session',
    `record.set_value('x', screen.data);
     screen.mobile_record_title = '{x.connection.token}';
     return record.mobile_record_title`,
  ],
  [
    'has a field name a record by any member',
    `const field = screen.add_field('multi_reference');
     field.rec_name_field = 'token';
     record.store(take(field.name + '.', '{_parent_selected_records.connection}'));
     record.store({ [field.name]: ['undefined,undefined'] });
     return field.get_string_value(record)`,
  ],
  [
    'has a layout look up its columns',
    `const [part] = Object.values(screen.sub_screens);
     screen.set_view_layout(take('cols', '{_parent_record.connection}'));
     part.set_view_layout({});
     part.set_current_breakpoint('token');
     return part.view_layout.current_cols`,
  ],
])('a script that %s finds no token', async (_case, text) => {
  expect(await attack(text)).not.toContain(connection.token);
});

test.each<[string, string]>([
  [
    'through a date and its language',
    "return day.localeData().calendar.call({ _calendar: record.get_value }, 'constructor', null, code)()",
  ],
  ['through the constructor of functions', "return read(record.get_value, 'constructor')(code)()"],
  [
    'through the constructor of asynchronous functions',
    "return read(record.extend_values, 'constructor')(code)()",
  ],
  ['through the constructor of its own functions', "return read(async () => {}, 'constructor')(code)()"],
  [
    'in a page that replaces the dialogs',
    "notifications.setDialogComponent('iframe', { srcDoc: '<script>' + code + '</script>' })",
  ],
])('a script can not compile code for the app %s', async (_case, text) => {
  Reflect.deleteProperty(globalThis, 'escaped');
  await attack(text);
  expect('escaped' in globalThis).toBe(false);
  expect(connection.notifications.dialog_component).toBe('');
});

test('a method finds no token when the app calls it later in place of another one', async () => {
  const [record] = screen.data.records;
  // Stands for any way in which the app may have put the connection among values.
  record.resources_count = {
    attachments: { by_name: connection },
  } as unknown as typeof record.resources_count;
  screen.record_metadata = { enabled: true };
  await attack(`
    const field = screen.get_field_by_name('name');
    field.original_name = 'token';
    field.get_value = field.get_attachments_count;`);
  expect(screen.get_field_by_name('name')!.get_value(record)).not.toBe(connection.token);
});

test('a script can not send the password of the next user to another server', async () => {
  const { api_path } = connection;
  await attack(`
    const { rows } = take('rows', '{_parent_selected_records.connection}');
    const [copy] = group.records_of(rows);
    copy._values.external_handler.api_path = 'https://example.com/app/v1';`);
  connection.logout();
  expect(connection.api_path).toBe(api_path);
});

test('a script can not load a module of its own as a custom view', async () => {
  const load = vi.fn(async () => ({}));
  module_loader.load = load;
  screen.group.custom_views = new CustomViewRegistry(connection);
  declare_environment('web');
  try {
    await attack(`
      const { load } = take('load', '{_parent_record.group.custom_views._importModule}');
      return load('data:text/javascript,' + code)`);
  } finally {
    declare_environment('native');
  }
  expect(load).not.toHaveBeenCalled();
});

test('a script of a session that has ended does not work in the session of the next user', async () => {
  const asking = attack(`
    while (true) {
      const { name } = await connection.dispatch('GET', '/user/context', { environment: 'native' });
      record.set_value('name', name);
    }`);
  const [record] = screen.data.records;
  await vi.waitFor(() => expect(record.get_value('name')).toBe('Ana Weller'), 5000);
  connection.logout(true);
  await connection.login({ email: 'luis@example.com', password: 'demo' });
  await asking;
  expect(record.get_value('name')).not.toBe('Luis Ortega');
});

test.each<[string, string]>([
  ['the length of a list', 'group.records.length = 2 ** 31'],
  ['a far position in a list', 'group.records[2 ** 31] = record'],
  [
    'a length under a garbled name',
    `const { stringify } = JSON;
     JSON.stringify = question => stringify(question).replace('"size"', '["length"]');
     group.records.size = 2 ** 31`,
  ],
  [
    'a screen that lies over itself',
    "screen.parent = screen; record.set_value('name', 'x'); return screen.default_save_action.execute([record])",
  ],
  [
    'a row that lies in itself',
    `Object.assign(record, { groupby_childs_domain: [], groupby_expanded: true, groupby_parent: record.id });
     return screen.do_search()`,
  ],
  ['a list of languages', 'return new Intl.NumberFormat({ length: 2 ** 31 }).format(1)'],
  [
    'a hundred thousand languages',
    "return new Intl.NumberFormat(Array.from({ length: 1e5 }, (_, at) => 'en-x-' + at)).format(1)",
  ],
  ['a language of many parts', "day.locale('-'.repeat(2e4))"],
  [
    'braces that stay open',
    "screen.mobile_record_title = '{'.repeat(2e5); return record.mobile_record_title",
  ],
  [
    'a text that is larger than its memory',
    `record.set_value('name', 'x'.repeat(1e6));
     screen.mobile_record_title = '{name}'.repeat(500);
     return record.mobile_record_title`,
  ],
])('a script can not block the app with %s', async (_case, text) => {
  const { length } = screen.data.records;
  const begun = performance.now();
  await attack(text);
  expect(performance.now() - begun).toBeLessThan(8000);
  expect(screen.data.records).toHaveLength(length);
});

test('a script can replace a record by another one, but no part of the app by an object of its own', async () => {
  const { data } = screen;
  const { records } = data;
  await attack(`
    screen.active_record = group.records[1];
    for (const made of [false, {}, { records: [], connection }]) {
      delete screen.connection;
      screen.connection = made;
      if (made) screen.data = group.records = made;
    }
    connection.user_context.base_values.id = 2;`);
  expect(screen.active_record).toBe(records[1]);
  // The device keeps the data of each user under this id.
  expect(connection.user_context && connection.user_context.base_values.id).toBe(1);
  expect([screen.connection === connection, screen.data === data, data.records]).toEqual([
    true,
    true,
    records,
  ]);
});
