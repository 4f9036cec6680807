/*
 * Drives forms over a simulated server to check that rows sent along with their parent record are
 * stored once, whatever becomes of the answer. All cases but the last start from a sale with two
 * new lines, and the last adds one row to another kind of list. A case then drops or holds a
 * request, edits, deletes or searches meanwhile, and saves again. The verdict comes from the
 * simulated database, mostly as the notes of lines stored since a count that was taken before the
 * first save. The order of holds and releases is what creates each situation, so moving one of
 * these lines changes what is tested.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { quiet } from '../../testing';
import { Action } from '../action/action';
import type { ActionDefinition } from '../types';
import type { Record } from './record';
import { find_sent_rows } from './sent-lists';
import { a_draft, active, new_sale, open_sale, sales, type } from './testing';

with_server();
beforeEach(() => {
  // A line sent with price 3.4 and discount 0 is then stored with 3 and 3, so comparing values for
  // equality would not recognise it after a lost answer.
  server.world.reworks_lines = true;
});

/**
 * Gives the stored rows themselves, not copies: tests write into them to play a colleague or the
 * server.
 */
const stored_lines = () => server.world.db.all('sale.line');
/** The notes of the lines that the server has stored since `count`, without the one that it has added itself. */
const notes_since = (count: number) =>
  stored_lines()
    .slice(count)
    .flatMap(({ note }) => (note === 'Delivery' ? [] : note));

async function shown_lines(form: Screen, name = 'lines'): Promise<One2ManyField> {
  const lines = form.get_field_by_name(name) as One2ManyField;
  lines.initialize(active(form));
  // The list screen comes into being only during this wait, which is why the next line may assert
  // that it exists.
  await until(() => lines.list_screen?.initialized && lines.list_screen.actions.length, 'the list of lines');
  await settled(lines.list_screen!);
  return lines;
}

/** A new sale, or a stored one, with two new lines. */
async function with_new_lines(kind: string) {
  const form = kind === 'a new sale' ? await new_sale() : await open_sale(a_draft().id);
  const lines = await shown_lines(form);
  // Both lines have the same product, quantity, price and discount. Only the note tells them
  // apart, so it is what the tests compare.
  const [first, second] = ['First', 'Second'].map(note =>
    lines.addRecord({ values: { product: 1, quantity: 2, price: 3.4, discount: 0, note } }),
  ) as [Record, Record];
  // Nothing has been sent yet, so `count` is also the index of the first line that will be stored:
  // `stored_lines()[count]` becomes 'First'.
  return { form, lines, first, second, count: stored_lines().length };
}

const save = (form: Screen) => form.save_active_record({ with_childs: true });

/** The app has found the record of a request without an answer, and the user recognises it. */
async function recognise() {
  // Call this only after a save or a press that returned false because it asks. Without a waiting
  // dialog there is no question, and the next line throws.
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
}

/** Saves until it succeeds. */
async function save_again(form: Screen) {
  // For a stored sale, looking up its lines is enough and the save can succeed at once. A new sale
  // may exist on the server already, so its save is refused until the user has answered the
  // question.
  if (await save(form)) return;
  await recognise();
  await until(() => active(form).id > 0 && !form.is_dirty, 'the saved record');
}

async function open_line(lines: One2ManyField, row?: Record) {
  const form = lines.openFormView(row) as Screen;
  await until(() => form.active_record && form.default_save_action, 'the form of the line');
  // The form is there before its values are. Waiting for one of them keeps a test from typing into
  // a record that is still being filled.
  await until(() => active(form).get_value('quantity') !== undefined, 'its values');
  return form;
}

test.each(['a new sale', 'a stored sale'])(
  'stores the lines of %s once after a lost answer, although the server has changed them',
  async kind => {
    const { form, count } = await with_new_lines(kind);
    // 'after' loses the answer once the server has done its work: the lines are stored, but the
    // form cannot know it. With `times: 1` the next save gets its answer.
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    expect(await save(form)).toBeFalsy();
    await save_again(form);
    expect(notes_since(count)).toEqual(['First', 'Second']);
    // What the server has made of them stays.
    expect(stored_lines()[count]).toMatchObject({ price: 3, discount: 3 });
  },
);

test('keeps what is typed into a line that was sent while the list still looked for others', async () => {
  const { form, lines, count } = await with_new_lines('a stored sale');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(form)).toBeFalsy();
  const search = server.world.faults.hold('/data/get');
  // Asks about the first two lines only, as 'Third' does not exist yet. The search stays open
  // while 'Third' is added, sent and edited.
  const searching = find_sent_rows(lines.getRecords());
  await search.ready;
  const third = lines.addRecord({ values: { product: 1, quantity: 2, price: 3.4, note: 'Third' } }) as Record;
  const held = server.world.faults.hold('/data/save');
  const saving = save(form);
  await held.ready;
  // The request already carries 'Third', so this edit belongs to the next save.
  third.set_value('note', 'Typed');
  // The earlier hold has caught the search. This one catches the reading that follows the save, so
  // that the search can end between the save's answer and the new rows.
  const reload = server.world.faults.hold('/data/get');
  held.release();
  await reload.ready;
  search.release();
  await searching;
  reload.release();
  expect(await saving).toBeTruthy();
  // Must send 'Typed' as a change to the row just stored. A lost edit would leave 'Third' in the
  // result, and a row sent as new would add a fourth note.
  expect(await save(form)).toBeTruthy();
  expect(notes_since(count)).toEqual(['First', 'Second', 'Typed']);
});

test('while the list shows a line both as stored and as new, edits count once and a deletion removes one', async () => {
  const { form, lines, second, count } = await with_new_lines('a stored sale');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(form)).toBeFalsy();
  // The list is read again, but the search for its new lines fails.
  await lines.list_screen!.do_search({ ...lines.get_domain(active(form)) }, false, { unasked: true });
  await settled(lines.list_screen!);
  // Each line now stands in the list twice: as read from the server, with its real id, and as the
  // new row that still waits for one. The edit goes to the stored copy of 'First', the deletion to
  // the new copy of 'Second'.
  const stored = lines.getRecords().find(({ id }) => id === stored_lines()[count]!.id)!;
  stored.set_value('quantity', 9);
  expect(await lines.deleteRecords([second], true)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  // 'Second' is still there, because deleting its new copy must not take the stored one along.
  expect(notes_since(count)).toEqual(['First', 'Second']);
  expect(stored_lines()[count]).toMatchObject({ quantity: 9 });
});

/** Presses the button of a method that gets the sale's values without a save, and stores them or only computes. */
function method_on(form: Screen, definition: object, { stores = true } = {}) {
  // Taken before the spy is installed. Calling `connection.dispatch` inside the mock would end up
  // in the mock again.
  const dispatch = connection.dispatch.bind(connection);
  vi.spyOn(connection, 'dispatch').mockImplementation((method, path, args, ...others) => {
    if (!path.startsWith('/actions/')) return dispatch(method, path, args, ...others);
    // The data is either one record or a list with one, and `flat` makes both a list.
    const [sale] = [(args as { data: { id: number } | [{ id: number }] }).data].flat();
    if (!stores) return Promise.resolve({ [sale!.id]: { reason: 'Computed' } });
    // Sent on as an ordinary save, so the server really stores the values, and a fault set for
    // '/data/save' hits the method too.
    return dispatch(method, '/data/save', { model: 'sale', values: { [sale!.id]: sale } }, ...others);
  });
  const action = { id: 980, name: 'approve', post_action: 'update_record', ...definition };
  // The active record is looked up at each press, because a save can put another object in its
  // place.
  return () => new Action(action as ActionDefinition, form).execute([active(form)]);
}
const custom_method = { type: 'custom_method', custom_method_op: 'POST' };

test.each([
  ['a new sale', 'a method', custom_method],
  ['a stored sale', 'a method', custom_method],
  ['a stored sale', 'an update of its lines', { type: 'batch_update' }],
])(
  'stores %s and its lines once if %s has stored them, also when its answer got lost',
  async (kind, _what, definition) => {
    const { form, lines, count } = await with_new_lines(kind);
    const before = sales().length;
    const press = method_on(form, { ...definition, batch_records_field: lines.id });
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    expect(await press()).toBeFalsy();
    // The press failed, yet its work was done: one more sale if it was new, none if it was stored.
    // The same sum at the end shows that the later presses and the save added no second one.
    expect(sales()).toHaveLength(before + Number(kind === 'a new sale'));
    if (!(await press())) await recognise();
    expect(await press()).toBeTruthy();
    expect(await save(form)).toBeTruthy();
    expect(notes_since(count)).toEqual(['First', 'Second']);
    expect(sales()).toHaveLength(before + Number(kind === 'a new sale'));
  },
);

test('keeps what a colleague has made of a line that a method has stored', async () => {
  const { form, first, count } = await with_new_lines('a stored sale');
  expect(await method_on(form, custom_method)()).toBeTruthy();
  await until(() => first.id > 0, 'the id of the line');
  // Changes the database behind the form's back. If the next save still sent 'First' with its old
  // values, it would overwrite the colleague's note.
  Object.assign(stored_lines()[count]!, { note: 'Changed', product: 2 });
  expect(await save(form)).toBeTruthy();
  expect(notes_since(count)).toEqual(['Changed', 'Second']);
});

test('saves new lines while a mail about their sale is being sent', async () => {
  const { form, count } = await with_new_lines('a stored sale');
  const mail = server.world.faults.hold('/actions/send_mail', 'request');
  const sending = new Action({ id: 980, name: 'mail', type: 'send_email' }, form).execute([active(form)]);
  await mail.ready;
  // The mail is released only afterwards, so a save that waited for it would hang here.
  expect(await save(form)).toBeTruthy();
  expect(notes_since(count)).toEqual(['First', 'Second']);
  mail.release();
  await sending;
});

test('a line that is deleted after a method has computed something, and then entered again, is stored', async () => {
  const { form, lines, first, second, count } = await with_new_lines('a new sale');
  expect(await method_on(form, custom_method, { stores: false })()).toBeTruthy();
  // Without its id, the line entered again is a new row whose values equal those the method was
  // given. It must not be taken for the deleted one.
  const { id: _, ...values } = first.get_all_values();
  expect(await lines.deleteRecords([first, second], true)).toBeTruthy();
  lines.addRecord({ values });
  expect(await save(form)).toBeTruthy();
  // Each further save would also send whatever the list still remembers of the deleted rows. The
  // entered line must neither vanish nor be stored twice.
  for (const comment of ['One', 'Two']) {
    type(form, 'comment', comment);
    expect(await save(form)).toBeTruthy();
    await settled(lines.list_screen!);
  }
  expect(notes_since(count)).toEqual(['First']);
});

test.each(['a new sale', 'a stored sale'])(
  'stores what is typed into a new line of %s during its save, although the server has changed the line',
  async kind => {
    const { form, lines, second, count } = await with_new_lines(kind);
    const held = server.world.faults.hold('/data/save');
    const saving = save(form);
    await held.ready;
    // Opened while the answer is held, so this form starts with the row as it was before it had a
    // stored id, and must still work after the row is replaced.
    const line = await open_line(lines, second);
    type(line, 'note', 'Typed');
    held.release();
    expect(await saving).toBeTruthy();
    await settled(lines.list_screen!);
    type(line, 'quantity', 7);
    expect(await line.default_save_action!.execute()).toBeTruthy();
    expect(await save(form)).toBeTruthy();
    expect(notes_since(count)).toEqual(['First', 'Typed']);
    expect(stored_lines().at(-1)).toMatchObject({ quantity: 7 });
  },
);

test.each(['a new sale', 'a stored sale'])('a button works in the form of a new line of %s', async kind => {
  const { form, lines, count } = await with_new_lines(kind);
  const line = await open_line(lines);
  active(line).set_values({ product: 2, note: 'Third', price: 5.2 });
  const pressed: unknown[] = [];
  server.world.db.model('sale.line')!.methods = { check: ([row]) => void pressed.push(row!.note) };
  // The first press has to store the sale and the line before the method can run. The second must
  // use that same line, or 'Third' would be stored twice.
  for (const _time of [1, 2]) expect(await line.run_method('check', active(line))).toBeTruthy();
  expect([pressed, line.is_open]).toEqual([['Third', 'Third'], true]);
  expect(form.active_record && form.active_record.id).toBeGreaterThan(0);
  expect(notes_since(count)).toEqual(['First', 'Second', 'Third']);
});

test.each([
  ['a new sale', 'names no lines'],
  ['a new sale', 'gets lost'],
  ['a stored sale', 'names no lines'],
  ['a stored sale', 'gets lost'],
])('a line of %s that is deleted during the save stays deleted if the answer %s', async (kind, what) => {
  const { form, lines, first, count } = await with_new_lines(kind);
  const is_lost = what === 'gets lost';
  const held = server.world.faults.hold({ path: '/data/save', drop: is_lost && 'after' });
  const saving = save(form);
  await held.ready;
  // Not awaited here: the deletion has to start while the answer that tells the row's id is still
  // held.
  const deleting = lines.deleteRecords([first], true);
  held.release();
  expect([Boolean(await saving), Boolean(await deleting)]).toEqual([!is_lost, true]);
  await save_again(form);
  const shown = () => lines.getRecords().map(row => row.get_value('note'));
  await until(() => notes_since(count).length === 1 && !shown().includes('First'), 'the deletion');
  expect(notes_since(count)).toEqual(['Second']);
});

test('shows lines that were discarded during their save, once the server turns out to have them', async () => {
  const { form, lines, first, second } = await with_new_lines('a stored sale');
  const held = server.world.faults.hold({ path: '/data/save', drop: 'after' }, 'request');
  const saving = save(form);
  await held.ready;
  // The request has not reached the database yet, so this reading finds neither line and the list
  // drops both.
  const reading = lines.reload(active(form));
  const shown = () => lines.getRecords().map(row => row.get_value('note'));
  await until(() => !shown().includes('First'), 'the list without the new lines');
  held.release();
  expect(await saving).toBeFalsy();
  await reading;
  expect(await find_sent_rows([first, second])).toBe(true);
  await settled(lines.list_screen!);
  expect(shown()).toEqual(expect.arrayContaining(['First', 'Second']));
});

test('a line that the server has merged with another one leaves the list, and is not stored again', async () => {
  const { form, lines, second, count } = await with_new_lines('a new sale');
  const held = server.world.faults.hold('/data/save');
  const saving = save(form);
  await held.ready;
  // The hold keeps back only the answer. The lines are stored by now, and the last one is
  // 'Second'.
  const { id } = stored_lines().at(-1)!;
  server.world.db.remove('sale.line', id);
  // An edit made during the save would normally be sent with the next one. Here its row is gone
  // from the server, and the edit must not bring it back.
  second.set_value('discount', 5);
  held.release();
  expect(await saving).toBeTruthy();
  await settled(lines.list_screen!);
  expect(await save(form)).toBeTruthy();
  expect(notes_since(count)).toEqual(['First']);
  await quiet(server);
  expect(lines.getRecords().map(row => row.get_value('note'))).toEqual(['First', 'Delivery']);
});

test.each([null, undefined, 0, ''])(
  'stores a new row once after a lost answer, though the server writes %j for its empty boxes',
  async nothing => {
    const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
    const items = await shown_lines(form, 'items');
    items.addRecord({ values: { name: 'Added', done: false } });
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    expect(await save(form)).toBeFalsy();
    const added = () => server.world.db.all('specimen.item').filter(({ name }) => name === 'Added');
    // The row was sent with `done: false`, but the stored copy now says null, undefined, 0 or an
    // empty text. The search must count these as the same, or the next save would add a second
    // 'Added'.
    added()[0]!.done = nothing;
    expect(await save(form)).toBeTruthy();
    expect(added()).toHaveLength(1);
  },
);
