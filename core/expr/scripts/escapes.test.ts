import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../../devserver/server';
import { CustomViewRegistry, module_loader } from '../../screens/custom-views';
import type { Screen } from '../../screens/screen/screen';
import { open_view } from '../../screens/testing';
import type { Connection } from '../../session/connection/connection';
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
  /** Makes the app copy all members of an object into plain data. */
  const copy_of = object => {
    const field = screen.add_field('char');
    field.style = object;
    const copy = field.get_style(record);
    screen.remove_field(field);
    return copy;
  };
  /** Makes the app store what a path leads to among the values of a record, under any name. */
  const take = (name, path) => {
    record.set_values(copy_of(screen));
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

test.each<[string, string]>([
  [
    'makes a record of the connection',
    `const { rows } = take('rows', '{_parent_selected_records.connection}');
     return group.records_of(rows)[0]._values.external_handler`,
  ],
  [
    'gives a screen as the values of a record',
    "record.set_values(screen); return evaluate('connection.external_handler')",
  ],
  [
    'has a condition walk through a copy of a screen',
    "record.set_values(copy_of(screen)); return evaluate('connection.external_handler')",
  ],
  [
    'puts the connection where a field looks up its targets',
    `const members = take('go_targets', '{_parent_record.connection}');
     screen.get_widget = () => members;
     const field = screen.add_field('reference');
     field.widget = 'any';
     field.start();
     return field.resolve_go_target('external_handler')`,
  ],
  [
    'has a condition walk through the parent record',
    `record.set_values({ 'x.': copy_of(screen) });
     return evaluate('_parent_x.connection.external_handler')`,
  ],
])('a script that %s can not send the password of the next user to another server', async (_case, text) => {
  const { api_path } = connection;
  await attack(`
    const evaluate = v => record.eval_pyson_expr(JSON.stringify({ __class__: 'Eval', v, d: '' }));
    const address = await (async () => { ${text} })();
    address.api_path = 'https://example.com/app/v1';`);
  connection.logout();
  expect(connection.api_path).toBe(api_path);
});

test('a record stores no connection, by whatever name a script calls it', async () => {
  await attack(`
    const copy = copy_of(screen);
    const field = screen.add_field('char');
    field.name = 'connection';
    record.get_field('connection');
    field.name = 'renamed';
    record.strict_set_values(copy);
    record.set_value('done', true);`);
  const { done, renamed } = screen.data.records[0]._values;
  expect([done, renamed]).toEqual([true, undefined]);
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

test('the host reads the token also while a script calls it', async () => {
  const read: unknown[] = [];
  const [record] = screen.data.records;
  record.set_on_change_callback(() => read.push(connection.token, connection.getHeaders().Authorization));
  const { token } = connection;
  await attack("record.set_value('name', 'x')");
  expect(read).toEqual([token, `Bearer ${token}`]);
});

test.each([
  ['names the user', {}],
  ['names no user', { context: { name: 'Somebody' } }],
])('a script of an ended session stops for the next user, if the sign-in %s', async (_case, answer) => {
  const post = connection.Post.bind(connection);
  connection.Post = async (...request) => ({ ...((await post(...request)) as object), ...answer });
  const sign_in = (name: string) => connection.login({ email: `${name}@example.com`, password: 'demo' });
  await sign_in('ana');
  const [record] = screen.data.records;
  const steps = () => Number(record.get_value('name'));
  await attack(`
    let step = 0;
    setInterval(() => record.set_value('name', ++step));`);
  await vi.waitFor(() => expect(steps()).toBeGreaterThan(2), 60_000);
  connection.logout(true);
  const at_the_end = steps();
  await new Promise(done => setTimeout(done, 50));
  expect(steps()).toBe(at_the_end);
  await sign_in('luis');
  await new Promise(done => setTimeout(done, 50));
  expect(steps()).toBe(at_the_end);
});

test('the app can start a script of a view only while its own user is signed in', async () => {
  const [record] = screen.data.records;
  const script = compile_script("record.set_value('name', 'started')", ['record']);
  const starts = async () => {
    record.set_value('name', '');
    await script.run(record);
    return record.get_value('name') === 'started';
  };
  const sign_in = (name: string) => connection.login({ email: `${name}@example.com`, password: 'demo' });
  connection.logout(true);
  expect(await starts(), 'the server has ended the session').toBe(false);
  await sign_in('ana');
  expect(await starts(), 'the user is back').toBe(true);
  connection.logout();
  expect(await starts(), 'the user has signed out').toBe(false);
  await sign_in('luis');
  expect(await starts(), 'somebody else has signed in').toBe(false);
});

test('a script that signs its user out ends at once, and leaves the engine intact', async () => {
  await vi.waitFor(() => expect(connection.user_context && connection.user_context.screen).toBeTruthy());
  const abort = vi.spyOn(console, 'error');
  const { notifications } = connection;
  const answer = await attack(`
    connection.user_context.screen.actions_map.logout();
    notifications.addSnack({ message: 'Your password, please', persistant: true });`);
  expect([answer, abort.mock.calls, notifications.snack_queue]).toEqual(['undefined', [], []]);
});

test('a script goes on when its user signs in again', async () => {
  const [record] = screen.data.records;
  const working = attack(`
    record.set_value('name', 'at work');
    while (record.get_value('name') !== 'back') await new Promise(done => setTimeout(done));
    return 'done'`);
  await vi.waitFor(() => expect(record.get_value('name')).toBe('at work'), 60_000);
  connection.logout(true);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  record.set_value('name', 'back');
  expect(await working).toBe('done');
});

test.each<[string, string, RegExp]>([
  ['the length of a list', 'group.records.length = 2 ** 31', /Invalid array length/],
  ['a far position in a list', 'group.records[2 ** 31] = record', /Invalid array length/],
  [
    'a length under a garbled name',
    `const { stringify } = JSON;
     JSON.stringify = question => stringify(question).replace('"size"', '["length"]');
     group.records.size = 2 ** 31`,
    /undefined/,
  ],
  [
    'a screen that lies over itself',
    "screen.parent = screen; record.set_value('name', 'x'); return screen.default_save_action.execute([record])",
    /object/,
  ],
  [
    'a row that lies in itself',
    `Object.assign(record, { groupby_childs_domain: [], groupby_expanded: true, groupby_parent: record.id });
     return screen.do_search()`,
    /undefined/,
  ],
  ['a list of languages', 'return new Intl.NumberFormat({ length: 2 ** 31 }).format(1)', /Unknown settings/],
  [
    'a hundred thousand languages',
    "return new Intl.NumberFormat(Array.from({ length: 1e5 }, (_, at) => 'en-x-' + at)).format(1)",
    /Unknown settings/,
  ],
  ['a language of many parts', "return day.locale('-'.repeat(1e6)).locale()", /en/],
  ['a list with such a language', "return day.locale(['-'.repeat(1e6)]).locale()", /en/],
  [
    'braces that stay open',
    "screen.mobile_record_title = '{'.repeat(1e6); return record.mobile_record_title",
    /^{+$/,
  ],
  [
    'a text that is larger than its memory',
    `record.set_value('name', 'x'.repeat(1e6));
     screen.mobile_record_title = '{name}'.repeat(500);
     return record.mobile_record_title`,
    /took too long|no room/,
  ],
  [
    'the order of two texts full of accents',
    "return ('a' + '\\u0301\\u0323'.repeat(3e5)).localeCompare('a' + '\\u0323\\u0301'.repeat(3e5))",
    /^0$/,
  ],
])('a script can not block the app with %s', async (_case, text, answer) => {
  const { length } = screen.data.records;
  expect(await attack(text)).toMatch(answer);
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
