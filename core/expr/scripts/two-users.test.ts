/*
 * Checks that what a script does in one user's session does not carry over to the next user of the
 * same running app. Two tests walk through all that a script can reach in two sessions in turn,
 * and compare the objects found by identity. The others run a script that tries to change
 * something shared, sign the next user in with next_user, and look at the same place again. The
 * connection and the loaded modules stay the same throughout, which is what makes a leftover
 * change visible.
 */
import { expect, test } from 'vitest';
import { design, in_browser } from '../../design/testing';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, until, with_server } from '../../screens/testing';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { screen_type_registry } from '../../session/open-screens/screen-types';
import { Theme } from '../../session/theme/theme';
import { sign_out } from '../../session/unsaved-work';
import { declare_environment } from '../environment';
import { moment } from '../temporal';
import { compile_script } from './index';
import { for_scripts, has_member } from './visible';

with_server();

/** Signs Ana out and Luis in, as on a phone that they share. */
async function next_user() {
  // The order counts: logging out ends the old session, and the login then starts a new one on the
  // same connection object.
  connection.logout();
  await connection.login({ email: 'luis@example.com', password: 'demo' });
}

/**
 * Each view gets a new group, so an object that two views have in common does not come from a
 * group they share.
 */
const open = (id: number) => open_view(connection, id, [], {}, new ScreenGroup(connection));

/**
 * Getters and methods live on the prototypes of a class, so the walk climbs the chain and stops
 * before Object.prototype. Only names that has_member lets scripts see are kept.
 */
function names_in(object: object): Set<string> {
  const names = new Set<string>();
  for (let at: object | null = object; at && at !== Object.prototype; at = Object.getPrototypeOf(at))
    for (const name of Object.getOwnPropertyNames(at)) if (has_member(object, name)) names.add(name);
  return names;
}

function attempt(read: () => unknown): unknown {
  // A getter that throws on a half-filled object counts as undefined, so one bad member does not
  // end the whole walk.
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Reads everything that a script can reach from here, and gives the path to each text and to each object. */
function reached_from(start: unknown): Map<unknown, string> {
  // Serves as result and as memory: an object already in it is not entered again, which ends
  // cycles between records and screens.
  const found = new Map<unknown, string>();
  const waiting: [unknown, string][] = [[start, 'start']];
  // The list grows while the loop runs, and the loop goes on to the added items. They are taken in
  // order, so the path kept for an object is one of the shortest.
  for (const [value, path] of waiting) {
    const is_object = typeof value === 'object' && value !== null;
    // From here on the walk uses what a script would get, either the object itself, its front or
    // nothing.
    const seen = is_object ? for_scripts(value) : value;
    if (!seen || found.has(seen) || typeof seen === 'function') continue;
    found.set(seen, path);
    // Texts and numbers are noted above but have no members to follow. Nor does the walk wait for
    // promises.
    if (typeof seen !== 'object' || seen instanceof Promise) continue;
    for (const name of names_in(seen)) {
      const member = attempt(() => Reflect.get(seen, name));
      waiting.push([member, `${path}.${name}`]);
      // What this method returns is reached only by a call, so reading members would miss it.
      if (name === 'get_filter_operators')
        waiting.push([attempt(() => Reflect.apply(member as Function, seen, [])), `${path}.${name}()`]);
    }
    // Maps and sets keep their content out of their named members, so it is spread into a list
    // that the walk then enters. Lists are left out, because their items were already found by
    // index.
    if (Symbol.iterator in seen && !Array.isArray(seen))
      waiting.push([attempt(() => [...(seen as Iterable<unknown>)]), `${path}[]`]);
  }
  return found;
}

/** Fronts are frozen. A map can be changed even then. */
const can_change = (value: unknown) =>
  typeof value === 'object' &&
  value !== null &&
  (!Object.isFrozen(value) || Symbol.iterator in value === !Array.isArray(value));

/**
 * Compares by identity and names the path in the second walk. A frozen list or plain object is
 * dropped, since it can't change, but a frozen map stays: it has an iterator without being a list.
 */
const common_paths = (first: Map<unknown, string>, second: Map<unknown, string>): string[] =>
  [...second].filter(([value]) => first.has(value) && can_change(value)).map(([, path]) => path);

test('scripts of two users reach no secret, and no common object that they can change', async () => {
  const walk = async () => {
    // The message stays in the queue, so the walk also meets an object of the notifications.
    connection.notifications.addSnack({ message: 'Saved', persistant: true });
    // A list, a form with lines and files, a calendar, a kanban and a graph.
    const screens = await Promise.all([10, 501, 507, 511, 512].map(open));
    return reached_from([screens, moment('2026-03-05')]);
  };
  // The first token has to be taken now, because the next login replaces it on the same
  // connection.
  const secrets = [connection.token];
  const first = await walk();
  await next_user();
  secrets.push(connection.token);
  const second = await walk();
  // A walk that stopped early would find nothing wrong, so both must have come far enough for the
  // empty lists below to mean something.
  expect(Math.min(first.size, second.size)).toBeGreaterThan(3000);
  // Texts of both walks are searched for both tokens, so a token left over from the first user
  // would be found in the second walk too.
  const paths = [...first, ...second].filter(
    ([value]) => typeof value === 'string' && secrets.some(secret => value.includes(secret)),
  );
  expect(paths).toEqual([]);
  expect(common_paths(first, second)).toEqual([]);
});

test('the editors of a browser host share nothing that a script can change', async () => {
  const walk = async () => {
    await in_browser();
    const group = new ScreenGroup(connection);
    const { editor } = await design(11);
    editor.openFilterScreen();
    // One screen of each registered type, so the walk enters all kinds of editors and not just the
    // one that design opened.
    for (const type of screen_type_registry.keys()) group.addScreen({ id: type, type });
    return reached_from(group);
  };
  const sign_in = () => connection.login({ email: 'rita@example.com', password: 'demo' });
  try {
    await sign_in();
    const first = await walk();
    // The same account signs in again. Objects must differ by session, not only by user.
    connection.logout();
    await sign_in();
    expect(common_paths(first, await walk())).toEqual([]);
  } finally {
    // The environment is declared for the whole module, and the tests below need the native one
    // again.
    declare_environment('native');
  }
});

/**
 * A refused change may throw, and that is as good as one without effect, so both outcomes become
 * text and the promise never rejects. What counts is what the test reads afterwards.
 */
const run = (screen: Screen, text: string) =>
  compile_script(`const { screen } = record; ${text}`, ['record', 'day'])
    .run(screen.data.records[0], moment('2026-03-05'))
    .then(String, String);

/** A condition that the app compiles once for all sessions. */
const is_chosen = '{"__class__":"In","k":["b","c"],"v":{"__class__":"Eval","v":"x","d":[]}}';

test.each<[string, string, (screen: Screen) => unknown]>([
  [
    'the operators of filters',
    "screen.fields[0].get_filter_operators().forEach(option => { option.value = '!=' })",
    screen => screen.fields[0].get_filter_operators().map(({ value }) => value),
  ],
  [
    'the width of a phone',
    'screen.view_layout.breakpoints.default = 1',
    screen => screen.view_layout!.breakpoints['default'],
  ],
  [
    'the fields that look up values',
    'record.listener_fields.push(screen.fields[0])',
    screen => screen.data.records[0].listener_fields.length,
  ],
  [
    'the messages that show',
    'screen.notifications.snack_queue.push({ message: 1 })',
    ({ notifications }) => {
      // This look adds a message itself, so anything left in the queue by the script or by an
      // earlier look would appear next to it.
      notifications.addSnack({ message: 'Saved' });
      return notifications.current_snack_messages;
    },
  ],
  [
    'the names of months',
    `const [field] = screen.fields;
     const copy = () => field.get_style(record);
     field.style = day;
     record.set_values(copy());
     screen.record_style = '_locale';
     record.forget_styles();
     copy()._months.fill('Never')`,
    () => moment('2026-03-05').format('MMMM'),
  ],
  [
    'the conditions of views',
    `record.set_value('x', ['a']);
     record.get_value('x').includes = shared => { shared.length = 0; };
     record.eval_pyson_expr('${is_chosen}')`,
    ({ data }) => {
      // Evaluates the same condition text as the script, with a plain list in place of the one
      // whose includes empties what it is given. A compiled condition emptied by the script would
      // be met again here.
      data.records[0].set_value('x', ['b']);
      return data.records[0].eval_pyson_expr(is_chosen);
    },
  ],
])('a script does not change for the next user: %s', async (_case, text, look) => {
  // Three separate screens are used: one for the expected value, one for the script and one for
  // the next user. Only something shared beyond a screen can make the last differ from the first.
  const expected = look(await open(10));
  connection.notifications.clearSnacks();
  await run(await open(10), text);
  await next_user();
  expect(look(await open(10))).toEqual(expected);
});

test.each<[string, string]>([
  ['an object of its own among the screens', "screen.group.screens.set('x', { is_dirty: true })"],
  ['nothing among the dialogs', 'screen.notifications.dialog_queue.push(null)'],
  ['a method that throws into a record', 'record.note_sent = () => { throw new Error() }'],
  [
    'a method that throws into the question',
    "screen.notifications.dialog_queue[0].remove = () => { throw new Error('Stay') }",
  ],
])('a script that puts %s does not keep the user from signing out', async (_case, text) => {
  const group = new ScreenGroup(connection);
  // The function sign_out gets nothing but the connection, so the group has to be found from
  // there.
  connection.main_screen_group = group;
  const screen = await open_view(connection, 10, [], {}, group);
  // The typed name is unsaved work, which makes sign_out ask before it ends the session.
  screen.data.records[0].set_value('name', 'typed');
  // Called once before the script, so that a question is already in the queue for the script to
  // change, and once after it.
  sign_out(connection);
  await run(screen, text);
  sign_out(connection);
  // Takes the newest entry, because the script may have touched what came before it.
  const question = connection.notifications.dialog_queue.at(-1)!;
  const discard = question.actions.find(({ name }) => name === 'Discard')!;
  await question.callbackWrapper(discard.callback);
  expect(connection.status).not.toBe(true);
});

test('a script does not change the options of a named widget for the next user', async () => {
  const registry = { get_definition: () => stars };
  // One object serves both users, as the definition of a widget would. The script changes a number
  // at the top and a value nested in the list.
  const stars = { max_length: 5, options: [{ value: 1 }] };
  const options = async () => {
    const screen = await open(10);
    screen.group.widgets_registry = registry;
    return screen;
  };
  await run(
    await options(),
    `const stars = screen.get_widget('char', 'stars', true);
     stars.max_length = 0;
     stars.options[0].value = 2;`,
  );
  await next_user();
  // Written out again, because a comparison with stars itself would hold even after a change.
  const expected = { max_length: 5, options: [{ value: 1 }] };
  expect((await options()).get_widget('char', 'stars', true)).toEqual(expected);
});

test('a script does not change what the sign-in page has loaded', async () => {
  connection.logout();
  const theme = new Theme(connection);
  theme.start();
  // The theme must have loaded its data without a user before anyone signs in.
  await until(() => !theme.default);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  // The page's requests have no user context.
  const request = `'GET', '/theme/tooltip_templates', { theme_id: 1 }, false, true, false, null, { context: '' }`;
  const change = `screen.connection.dispatch(${request}).then(shared => shared.push({ id: 1 }))`;
  // The return makes run wait for the answer, so the push has happened before the theme is read.
  // If both requests shared one list, the theme would now hold the item with id 1.
  await run(await open(10), `return ${change}`);
  expect(theme.tooltip_templates).toEqual([]);
});

test('a script leaves no function behind that signs the next user out', async () => {
  const screen = await open(10);
  // The script takes logout from the screen of the user context, so that screen has to be there
  // first.
  await until(() => connection.user_context && connection.user_context.screen);
  const snack = connection.notifications.addSnack({ message: 'Saved' });
  const { remove } = snack;
  await run(
    screen,
    `const { notifications, connection } = screen;
     notifications.snack_queue[0].remove = connection.user_context.screen.actions_map.logout`,
  );
  // Makes sure that the script did replace the method. Otherwise the last check would hold without
  // testing anything.
  expect(snack.remove).not.toBe(remove);
  await next_user();
  // The timer of the message does this.
  snack.remove();
  expect(connection.status).toBe(true);
});
