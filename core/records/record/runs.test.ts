/*
 * Checks that repeated or nested presses of actions, buttons and saves share one run or queue up,
 * and that none of them ends up waiting for itself. Several tests hold a request in
 * `server.world.faults`, press again while it is held, release it and then count the logged
 * requests by path. Others let scripts save or start actions inside running work and simply await
 * the result, so a deadlock shows as a test that doesn't end. A hold has to be set before the
 * press, and its `ready` awaited before the next step, or the presses would not overlap.
 */
import { expect, test, vi } from 'vitest';
import type { Button } from '../../fields/button';
import { compile_change_script } from '../../fields/field/change';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { change_delays, quiet } from '../../testing';
import { Action } from '../action/action';
import { a_draft, active, messages, open_sale, sale_list, stored, type } from './testing';

type Json = any;

with_server();

/**
 * The cast drops `undefined`, so a name that the screen lacks fails only where the action is first
 * used.
 */
const named = (screen: Screen, name: string) => screen.actions.find(each => each.name === name) as Action;
/**
 * Counts by prefix, so '/actions/method/' includes the method name that follows it, and covers
 * everything logged since `requests` was last emptied.
 */
const asked = (path: string) => server.world.requests.filter(each => each.path.startsWith(path)).length;

test.each<[string, string, (form: Screen) => { run(): Json; busy(): boolean }]>([
  [
    'a mail',
    '/actions/send_mail',
    form => {
      const mail = new Action({ id: 901, name: 'mail', type: 'send_email' }, form);
      return { run: () => mail.execute(), busy: () => mail.is_running() };
    },
  ],
  [
    'a server method',
    '/actions/classmethod',
    form => {
      const discount = named(form, 'apply_discount');
      // `active(form)` is read again at each press, so a press after a reload passes the new
      // record object.
      return { run: () => discount.execute([active(form)]), busy: () => discount.is_running() };
    },
  ],
  [
    "a button's method",
    '/actions/method/',
    form => {
      const button = form.fields.find(
        ({ type, ...more }: Json) => type === 'button' && more.method,
      ) as Button;
      return { run: () => button.execute(active(form)), busy: () => button.is_running(active(form)) };
    },
  ],
  [
    'a transition',
    '/workflow/21/run_transition/',
    form => {
      // Without a workflow or a visible button, `button` is undefined and the first press throws,
      // so the row can't pass by doing nothing.
      const [button] = form.workflow ? form.workflow.visible_buttons : [];
      return { run: () => button!.execute(active(form)), busy: () => button!.is_running(active(form)) };
    },
  ],
])(
  '%s runs once when it is pressed repeatedly, and its button shows that it is running',
  async (_case, path, make) => {
    const form = await open_sale(a_draft().id);
    const { run, busy } = make(form);
    // Opening the form may have sent requests, too. They must not count below.
    server.world.requests.length = 0;
    const call = server.world.faults.hold(`${path}*`);
    // Both presses happen before any answer, and `busy()` must be true at once, not only when the
    // request has left.
    const presses = [run(), run()];
    expect(busy()).toBe(true);
    await call.ready;
    // This makes a new object of the same record.
    await form.do_search(form.search_state);
    await settled(form);
    // Runs compare records by model and id, not by object, so this press joins the run that began
    // before the reload.
    presses.push(run());
    call.release();
    await Promise.all(presses);
    await until(() => !busy(), 'the end of the run');
    expect(asked(path)).toBe(1);
  },
);

test('an action on several records runs once until it has ended, and then can run again', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  list.set_selected_record(list.data.records.slice(0, 3));
  const mark = named(list, 'mark_urgent');
  // The third argument is true here, but the plain `mark.execute()` below leaves it out. That call
  // must join the run without putting a dialog into the queue.
  const press = () => mark.execute(undefined, false, true);
  const call = server.world.faults.hold('/actions/classmethod');
  const presses = [press()];
  await call.ready;
  expect(mark.is_running()).toBe(true);
  // The second press doesn't ask for a confirmation again.
  presses.push(press(), mark.execute());
  call.release();
  await Promise.all(presses);
  expect([asked('/actions/classmethod'), connection.notifications.dialog_queue, mark.is_running()]).toEqual([
    1,
    [],
    false,
  ]);
  // The ended run has been removed, so there is nothing to join and the count goes from 1 to 2.
  await press();
  expect(asked('/actions/classmethod')).toBe(2);
});

test('an export with another filter or order runs beside the first one', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const action = named(list, 'export');
  const exported = () =>
    server.world.requests.filter(({ path }) => path === '/data/export').map(({ query }: Json) => query);
  const exports = [1, 2, 3].map(() => server.world.faults.hold('/data/export'));
  const presses = [action.execute(), action.execute()];
  await exports[0]!.ready;
  const search = [['state', '=', 'draft']];
  await list.do_search({ ...list.search_state, current_search: search } as Json);
  // The first export is still held. The action counts as idle because that run belongs to the
  // former search.
  expect(action.is_running()).toBe(false);
  presses.push(action.execute());
  expect(action.is_running()).toBe(true);
  await list.do_search({ ...list.search_state, order: [['number', 'ASC']] } as Json);
  presses.push(action.execute());
  for (const each of exports) each.release();
  await Promise.all(presses);
  // Four presses give three requests: the first two share one, and the new filter and the new
  // order need one each.
  expect(exported()).toHaveLength(3);
});

test.each(['/actions/send_mail', '/data/delete'])(
  'a later press works although %s has never answered the first one',
  async path => {
    const form = await open_sale(a_draft().id);
    const type = path === '/data/delete' ? 'delete_record' : 'send_email';
    const action = new Action({ id: 901, name: 'it', type }, form);
    // The delay of 1e9 ms outlasts the test, and `times: 1` lets the second press get a normal
    // answer.
    server.world.faults.add({ path, delay: 1e9, times: 1 });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const press = action.execute([active(form)], false, true);
      await vi.waitFor(() => expect(asked(path)).toBe(1));
      // Advances up to 600 simulated seconds, one at a time, and stops at the first message, so
      // the test doesn't depend on the exact time limit.
      for (let second = 0; second < 600 && !messages().length; second++)
        await vi.advanceTimersByTimeAsync(1000);
      vi.useRealTimers();
      await press;
      expect(messages().join()).toMatch(/server/);
      // If the unanswered run were still registered, this press would join it and no second
      // request would be sent.
      await action.execute([active(form)], false, true);
      expect(asked(path)).toBe(2);
    } finally {
      vi.useRealTimers();
    }
  },
);

// In the last row the comment goes from 'typed' to 'once' to 'again' as the two actions call each
// other, and the third run of the script saves. An inner run that joined the outer one would wait
// for a promise that waits for it.
test.each<[string, string]>([
  ['saves its record', 'return records[0].save()'],
  ['presses "Save"', 'return records[0].screen.default_save_action.execute(records)'],
  [
    'runs its own action once more',
    `if (records[0].get_value('comment') === 'again') return records[0].save();
     records[0].set_value('comment', 'again');
     return records[0].screen.actions.find(({ name }) => name === 'scripted').execute(records)`,
  ],
  [
    'runs another action, whose script runs the first one',
    `const comment = records[0].get_value('comment');
     if (comment === 'again') return records[0].save();
     records[0].set_value('comment', comment === 'typed' ? 'once' : 'again');
     return records[0].screen.actions.find(({ name }) => name === 'other').execute(records)`,
  ],
])('a script of an action that %s does not wait for itself', async (_case, script) => {
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  for (const default_save of [false, true]) {
    const definition = { id: 901, name: 'scripted', type: 'custom_frontend_method', default_save };
    const action = new Action({ ...definition, custom_frontend_function: script }, form);
    const back = "return action.screen.actions.find(({ name }) => name === 'scripted').execute(records)";
    const other = new Action(
      { id: 902, name: 'other', type: 'custom_frontend_method', custom_frontend_function: back },
      form,
    );
    // The actions of the previous pass have to go, or the scripts would find the old 'scripted' by
    // its name.
    form.actions = [...form.actions.filter(({ id }) => id !== 901 && id !== 902), action, other];
    active(form).set_value('comment', 'typed');
    expect(await action.execute([active(form)])).toBeTruthy();
    expect([stored(id).comment, action.is_running()]).toEqual([
      script.includes('again') ? 'again' : 'typed',
      false,
    ]);
  }
});

test.each(['record.save()', 'record.screen.default_save_action.execute([record])'])(
  'a change script that saves does not wait for itself: %s',
  async save => {
    const form = await open_sale(a_draft().id);
    const { id } = active(form);
    const comment = form.get_field_by_name('comment')!;
    compile_change_script(comment, `return ${save}`);
    comment.set_value('typed', active(form));
    comment.custom_on_change({ value: 'typed', record: active(form) });
    await until(() => stored(id).comment === 'typed', 'the save');
    // A further save must end as well, which shows that the script left nothing behind that saves
    // wait for.
    expect(await form.save_active_record()).toBeTruthy();
  },
);

test('a save by one change script waits for the values that another script writes', async () => {
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  let write = () => {};
  // The executor runs at once, so `write` is already the resolver when it is called below.
  const other = new Promise<void>(resolve => (write = resolve));
  const type = (name: string, value: unknown) => {
    form.get_field_by_name(name)!.set_value(value, active(form));
    form.get_field_by_name(name)!.custom_on_change({ value, record: active(form) });
  };
  const priority = form.get_field_by_name('priority')!;
  // This script stays pending until `write()` and only then sets the salesperson. The save has to
  // wait for it.
  priority.on_change = () => other.then(() => active(form).set_value('salesperson', 2));
  const script = "record.screen.notifications.addSnack({ message: 'Saving' }); return record.save()";
  compile_change_script(form.get_field_by_name('comment')!, script);
  type('priority', 'urgent');
  type('comment', 'typed');
  await until(() => messages().includes('Saving'), 'the script to save');
  await quiet(server);
  write();
  await until(() => stored(id).comment === 'typed', 'the save');
  // A save that had not waited would have stored the comment without this value.
  expect(stored(id).salesperson).toBe(2);
});

test.each<[string, string, Json]>([
  ['the record itself', 'return record.save()', { priority: 'urgent', comment: 'typed' }],
  [
    'the record around the line',
    'return record.screen.parent.active_record.save()',
    { discount: 7, note: 'typed' },
  ],
])('two change scripts that save %s do not wait for each other', async (_case, script, values) => {
  let form = await open_sale(a_draft().id);
  if ('note' in values) {
    const lines = form.get_field_by_name('lines') as One2ManyField;
    lines.initialize(active(form));
    await until(() => lines.getRecords().length, 'the lines');
    // In the second case `form` becomes the form of a line, whose scripts save the sale around it.
    form = lines.openFormView(lines.getRecords()[0]) as Screen;
    await until(() => form.initialized && active(form), 'the form of a line');
  }
  for (const name of Object.keys(values)) compile_change_script(form.get_field_by_name(name)!, script);
  // Take the time limit for scripts away, or it would free two scripts that wait for each other.
  const clock = change_delays(delay => (delay >= 1000 ? 600_000 : delay));
  try {
    for (const [name, value] of Object.entries(values)) type(form, name, value);
    // Leaving a field a second time runs its script again.
    for (const name of Object.keys(values))
      form.get_field_by_name(name)!.custom_on_change({ value: values[name], record: active(form) });
    const rows = server.world.db.all(form.model);
    // Both values must be in the same row, so one script's save alone is not enough.
    const is_saved = (row: Json) => Object.entries(values).every(([name, value]) => row[name] === value);
    await until(() => rows.some(is_saved), 'the save');
  } finally {
    clock.mockRestore();
  }
});
