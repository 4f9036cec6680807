/*
 * Plays an app restart from both sides, to check that unsaved work in forms comes back: a store
 * and a phone database outlive each connection, and a test server can hold, drop or refuse its
 * answers. A typical test starts a connection, types into a form, ends the connection so that the
 * copies are written, perhaps changes rows on the server, then starts a second connection on the
 * same store and opens the record again. The runs share just the store, the server's data and the
 * module's device. End has to be awaited before the next start, which reads what it wrote.
 */
import { observe } from 'mobx';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { users } from '../../devserver/data/users';
import type { Row } from '../../devserver/db/model';
import type { One2ManyField } from '../fields/one2many/one2many';
import { Phone } from '../offline/testing';
import { Action } from '../records/action/action';
import { EditLog } from '../records/record/edits';
import type { Record } from '../records/record/record';
import { begin_edit } from '../records/record/values';
import type { Connection } from '../session/connection/connection';
import { add_screen } from '../session/open-screens/add-screen';
import { screens_of } from '../session/open-screens/in-sight';
import { remove_screen, ScreenGroup } from '../session/open-screens/screen-group';
import { in_background } from '../session/requests/background';
import { session_services } from '../session/services';
import { MemoryStore, signed_in, snack_texts } from '../session/testing';
import { sign_out, unsaved_in } from '../session/unsaved-work';
import type { UserContext } from '../session/user-context';
import { quiet } from '../testing';
import type { BoardScreen } from '../views/board/board';
import type { CalendarScreen } from '../views/calendar/calendar';
import { put_aside } from './begun';
import { kept_forms } from './kept-forms';
import { reload_data } from './screen/reload';
import type { Screen } from './screen/screen';
import { open_view, server, until, with_server } from './testing';

/**
 * Turns type checking off where the tests reach into kept_forms, as for loaded, writes, written
 * and files, and where they read or change server rows and designs whose fields differ from model
 * to model.
 */
type Json = any;

with_server();
// Assigned while the module loads, hence before the first test body signs in and needs it.
session_services.kept_forms = kept_forms;

/**
 * Reads active_record anew at each call, so it follows the form when a search or a reload puts
 * another record there. The cast hides that there may be none yet: wait for the record first, or
 * the callers fail on undefined.
 */
const shown = (form: Screen) => form.active_record as Record;
/**
 * Sets the value and nothing more. Tests that need the server to work something out from it use
 * choose, or call custom_on_change after set_value. A name that the form lacks fails at once
 * because of the exclamation mark.
 */
const set = (form: Screen, name: string, value: unknown) =>
  form.get_field_by_name(name)!.set_value(value, shown(form));

/** The databases of the phone. */
let device: Phone['Database'] | undefined;
/**
 * Gets each connection that start makes, and nothing takes them out again. So afterEach also stops
 * connections that end has stopped already, and those of earlier tests: stop_watching has to bear
 * repeated calls.
 */
const running = new Set<Connection>();
const stop = (connection: Connection) => (kept_forms(connection) as Json).stop_watching();
afterEach(() => running.forEach(stop));

/**
 * One run of the app. The order counts: the database adapter and the screen group are in place
 * before go_on, and loaded is awaited last, so that a test can look at the messages and at the
 * left copies as soon as it has the connection.
 */
async function start(store: MemoryStore, email = 'ana@example.com') {
  const connection = await signed_in(server.url, email, store);
  running.add(connection);
  // Made once and then kept for the whole module. With a new Phone for each start, the second run
  // would get other databases than the first one, and the long texts that are stored apart could
  // not be found again.
  device ??= new Phone(server.url).Database;
  connection.db_adapter = () => device!;
  new ScreenGroup(connection);
  kept_forms(connection).go_on();
  // The tests look at the snack messages and at left right after start, without waiting for them.
  // Both depend on the copies having been read.
  await (kept_forms(connection) as Json).loaded;
  return connection;
}
/** The user leaves the app, and the system ends it. */
async function end(connection: Connection) {
  // The call to store begins the writing, and writes is the promise that tells when it is done.
  // Without that wait, the next start could read the store before the copies are in it. Watching
  // stops last. The connection itself stays usable, and some tests call end on it twice.
  kept_forms(connection).store();
  await (kept_forms(connection) as Json).writes;
  stop(connection);
}
/**
 * Looks the screen up without waiting, by default the sale form, which is view 21. The cast hides
 * that the group may not have it yet, so a caller that asks early has to allow for undefined.
 */
const opened = (connection: Connection, view_id: number | string = 21) =>
  (connection.main_screen_group as ScreenGroup).getScreen(view_id) as Screen;
/**
 * Opens this record, or begins a new one. Gives its form once it has back what was typed there before the restart, and
 * undefined if that was nothing.
 */
async function reopen(connection: Connection, id = 0, view_id: number | string = 21) {
  const view = (await connection.ensureRouteDefinition(view_id)) as Json;
  // With id 7 this searches for [['id', '=', 7]]. With 0 the search is empty, which gives a form
  // with a new record.
  const search = { current_search: id ? [['id', '=', id]] : [] } as Json;
  const form = add_screen(connection.main_screen_group as ScreenGroup, view, { search }) as Screen;
  // Any value of actions_failed other than undefined will do, so the wait ends whether or not the
  // actions could be read. While processing is true, what was typed may still be on its way into
  // the form, and the check for unsaved changes below would come too early.
  const is_there = () => form.active_record && form.actions_failed !== undefined && !form.processing;
  await until(is_there, 'the form');
  // Many tests rest on this undefined: it is how they see that nothing came back. It comes before
  // the wait for the question, which would otherwise run out for a new record with nothing kept.
  if (!unsaved_in(form).length) return undefined;
  // Looks for this one question, wherever it stands in the queue. Others, such as the one about a
  // colleague's changes, are left there for the test to check.
  const question = () => connection.notifications.dialog_queue.find(is_about_begun);
  // A new record has to bring the question, so its absence fails here. A stored record may come
  // back without one; then the optional call below does nothing, and its argument isn't even
  // evaluated.
  if (!id) await until(question, 'the question');
  await question()?.callbackWrapper(question()!.actions[0]!.callback);
  return form;
}
const is_about_begun = ({ message }: { message: string }) => message.startsWith('You have begun this before');
/**
 * Gives the field, not its list screen, since the tests need both: the field to add and read rows,
 * the list screen to choose values in a column. It waits until the rows are loaded, because
 * getRecords would otherwise lack those of the server. It is called again after each restart and
 * for lists within rows, hence the name as a parameter.
 */
async function lines_of(form: Screen, name = 'lines') {
  const field = form.get_field_by_name(name) as One2ManyField;
  field.initialize(shown(form));
  await until(() => field.list_screen?.initialized && !field.list_screen.data.loading, 'the lines');
  return field;
}

test('a new sale with lines is there again after the system has ended the app', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  // The date comes with the server's defaults, so its presence shows that they have arrived.
  // Typing earlier would mix two cases: defaults that come late have a test of their own.
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
  const lines = await lines_of(form);
  lines.addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
  await end(before);

  const after = await start(store);
  expect(snack_texts(after).join()).toContain('Sale: Castro Tools');
  const again = (await reopen(after)) as Screen;
  expect(unsaved_in(again)).toEqual([again]);
  expect(again.get_field_by_name('party')!.get_string_value(shown(again))).toBe('Castro Tools');
  // Counted after the restart and before the save. One more afterwards means that the restored
  // form made a single sale, and that neither run had stored one before.
  const count = server.world.db.all('sale').length;
  expect(await again.save_active_record({ with_childs: true })).toBeTruthy();
  const sale = server.world.db.all('sale').at(-1)!;
  const stored = server.world.db.all('sale.line').filter(line => line.sale === sale.id);
  expect([server.world.db.all('sale').length, sale.party]).toEqual([count + 1, 3]);
  expect(stored).toMatchObject([{ product: 1, quantity: 4, price: 2.5 }]);
  await end(after);
  // A third start is needed to see this: left is filled from the device, so an empty list shows
  // that the saved sale's copy is gone from the store and not just from memory.
  expect(kept_forms(await start(store)).left.length).toBe(0);
});

test('a begun sale is known by its customer, also if the server repeats that in its answer', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  const party = { id: 3, rec_name: 'Castro Tools' };
  // Answers the request that choose sends with the customer once more, as the bare id 3 with its
  // name beside it under 'party.'. A copy that took over the id alone would have no name to show
  // in the message after the restart.
  server.world.faults.add({ path: '/data/on_change', body: { party: 3, 'party.': party } });
  form.get_field_by_name('party')!.choose(party, shown(form));
  await quiet(server);
  await end(before);
  expect(snack_texts(await start(store))).toEqual(['Not saved yet: Sale: Castro Tools']);
});

test('an emptied default stays empty, and later defaults replace nothing', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  // The request for the defaults gets no answer, so the user types into a form without them. They
  // arrive in the second run instead, after the faults are cleared, and then meet values that are
  // already kept.
  server.world.faults.add({ path: '/view/default_values', drop: 'before' });
  const form = await open_view(before, 21);
  set(form, 'comment', 'Typed');
  set(form, 'date', null);
  // The priority gets its value through take_values instead of set_value, so the test also covers
  // a value that wasn't typed into a field.
  shown(form).take_values({ priority: 'urgent' });
  await end(before);
  server.world.faults.clear();

  const again = (await reopen(await start(store))) as Screen;
  // The state was never set here, so it can come from the defaults alone. Once it is there, they
  // have been applied, and the check shows that they replaced neither the typed values nor the
  // null in date.
  await until(() => shown(again).get_value('state'), 'the defaults');
  expect(['comment', 'date', 'priority'].map(name => shown(again).get_value(name))).toEqual([
    'Typed',
    null,
    'urgent',
  ]);
});

test("unsaved changes never replace what a colleague has changed since, and don't show to others", async () => {
  const { db } = server.world;
  const sale = db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
  const [line] = db.all('sale.line').filter(each => each.sale === sale.id) as [Json];
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21, { current_search: [['id', '=', sale.id]] });
  set(form, 'comment', 'Typed');
  set(form, 'priority', 'urgent');
  const lines = await lines_of(form);
  const row = lines.getRecords().find(({ id }) => id === line.id)!;
  row.set_values({ quantity: 77, note: 'Typed' });
  await end(before);
  // Changes the server's own rows after the copy was written, with values that differ from both
  // the old and the typed ones. The line's note and the sale's priority stay as they were, so each
  // record has one field changed on both sides and one changed here alone.
  sale.comment = 'By a colleague';
  line.quantity = 5;

  // The server ends the session, and a colleague signs in on this device.
  before.logout(true);
  const other = await start(store, 'ben@example.com');
  // The second user opens the same sale on the same store and must find nothing unsaved. The first
  // user's copy has to survive this visit, since the next start brings it back.
  expect(await reopen(other, sale.id)).toBeUndefined();
  other.logout();
  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  expect(['comment', 'priority'].map(name => shown(again).get_value(name))).toEqual([
    'By a colleague',
    'urgent',
  ]);
  const [question] = after.notifications.dialog_queue;
  expect(question!.message).toContain('Comment: Typed');
  await again.save_active_record({ with_childs: true });
  // Field by field: the comment and the quantity were changed on both sides, so the colleague's
  // text and 5 stay, not the typed 77. The priority and the note were changed here alone and are
  // saved. The question is still unanswered at this point, so saving doesn't depend on it.
  expect([sale.comment, sale.priority, line.quantity, line.note]).toEqual([
    'By a colleague',
    'urgent',
    5,
    'Typed',
  ]);
  // The typed comment was held by the question all the while, even through a save. Pressing the
  // button puts it into the form, and it takes a second save to bring it to the server.
  await question!.actions.find(({ name }) => name === 'Use what I had typed')!.callback!();
  await again.save_active_record({ with_childs: true });
  expect(sale.comment).toBe('Typed');
});

test.each([
  ['the discount of a changed line', { discount: 50 }, { quantity: 10, amount: 50 }],
  ['the quantity that was changed here, too', { quantity: 3 }, { quantity: 3, amount: 30 }],
])('amounts are right again after a colleague has changed %s', async (_case, theirs, expected) => {
  const { db } = server.world;
  const sale = draft();
  const [line, ...others] = lines_in(sale);
  // With the other lines gone, the sale's total equals the amount of the one line, so one expected
  // number serves for both.
  for (const { id } of others) db.remove('sale.line', id);
  Object.assign(line, { quantity: 1, price: 10, discount: 0 });
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  const lines = await lines_of(form);
  const [row] = lines.getRecords() as [Record];
  // Takes the amount from 1 × 10 to 10 × 10 = 100. After the restart, a discount of 50 percent
  // makes that 10 × 10 × 0.5 = 50. In the other case the colleague's quantity of 3 wins over the
  // typed 10, and 3 × 10 = 30. The kept 100 is wrong in both.
  lines.list_screen!.get_field_by_name('quantity')!.choose(10, row);
  await until(() => shown(form).get_value('total') === 100, 'the total');
  await end(before);
  Object.assign(line, theirs);

  const after = await start(store);
  await reopen(after, sale.id);
  // Takes the form from the group, since reopen gives undefined if nothing counts as unsaved any
  // more. That may be so when the colleague's quantity has replaced the one change made here.
  const again = (after.main_screen_group as ScreenGroup).getScreen(21) as Screen;
  await until(() => shown(again).get_value('total') === expected.amount, 'the total');
  const [kept] = (await lines_of(again)).getRecords() as [Record];
  expect({ quantity: kept.get_value('quantity'), amount: kept.get_value('amount') }).toEqual(expected);
});

test('a number that was typed over another one is there again', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  // The condition skips tasks whose progress is 0 or empty, so that there is a number to type
  // over.
  const task = server.world.db.all('task').find(({ progress }) => progress)!;
  const form = await open_view(before, 41, { current_search: [['id', '=', task.id]] });
  begin_edit(shown(form), 'progress');
  // Typed as text, as from an input, and expected below as the number 61: toBe would not accept
  // '61'.
  set(form, 'progress', '61');
  await end(before);
  const again = (await reopen(await start(store), task.id, 41))!;
  expect(shown(again).get_value('progress')).toBe(61);
});

test('a price that was typed after the choice of the product is there again', async () => {
  const { db } = server.world;
  const sale = db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
  const [line] = db.all('sale.line').filter(each => each.sale === sale.id) as [Json];
  // Another product than the line has, as choosing the same one again would change nothing.
  const [product] = db.all('product').filter(({ id }) => id !== line.product);
  const store = new MemoryStore();
  const row_of = async (form: Screen) => {
    const lines = await lines_of(form);
    const find = () => lines.getRecords().find(({ id }) => id === line.id);
    await until(find, 'the line');
    const row = find() as Record;
    const choose = async (name: string, value: unknown) => {
      (lines.list_screen as Screen).get_field_by_name(name)!.choose(value, row);
      // Waits for the server's answer to each choice. So the product's price has been filled in
      // before 1.23 is typed over it, and the order of the two edits is beyond doubt.
      await row.answered();
    };
    return { row, choose };
  };
  const before = await start(store);
  const form = await open_view(before, 21, { current_search: [['id', '=', sale.id]] });
  const { row, choose } = await row_of(form);
  await choose('product', { id: product!.id, rec_name: 'Product' });
  expect(row.get_value('price')).toBe(product!.price);
  await choose('price', 1.23);
  await end(before);

  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  const { row: same } = await row_of(again);
  await same.answered();
  // The kept line may ask the server about the product again after the restart, and the answer
  // brings the product's own price. It must not replace 1.23, which was typed later. The empty
  // queue below shows that this price isn't taken for a colleague's change either.
  expect([same.get_value('product'), same.get_value('price')]).toEqual([product!.id, 1.23]);
  expect(after.notifications.dialog_queue).toEqual([]);
});

test.each([
  ['a stored', false],
  ['a new', true],
])(
  'what was typed into the form of %s row is there again, with the rows of its own list',
  async (_case, is_new) => {
    const { db } = server.world;
    // Starts from an item and takes its specimen, so the list of items is sure to have a first row
    // for the case of the stored one.
    const { specimen } = db.all('specimen.item')[0]!;
    const store = new MemoryStore();
    const before = await start(store);
    const form = await open_view(before, 81, { current_search: [['id', '=', specimen]] });
    const items = await lines_of(form, 'items');
    await until(() => items.getRecords().length, 'the items');
    // Without a record, openMemberForm begins a new row. The rest of the test is the same for both
    // cases.
    const row = items.openMemberForm(is_new ? undefined : items.getRecords()[0]) as Screen;
    await until(
      () => row.active_record && row.default_save_action && !row.data.loading,
      'the form of the item',
    );
    set(row, 'name', 'An item');
    set(row, 'remark', 'Typed');
    (await lines_of(row, 'parts')).addRecord({ values: { name: 'A part' } });
    // Saves the form of the row, while the form of the specimen stays unsaved. The part is now two
    // levels down: a row in the list of a row, and the copy has to carry both levels.
    await row.default_save_action!.execute([shown(row)]);
    await end(before);

    const again = (await reopen(await start(store), specimen, 81)) as Screen;
    expect(await again.save_active_record({ with_childs: true })).toBeTruthy();
    const item = db.all('specimen.item').find(({ name }) => name === 'An item')!;
    expect(item).toMatchObject({ specimen, remark: 'Typed' });
    // The part has to point to the item's id. A new item gets its id from the server when the
    // specimen is saved, so the link can't have been in the copy.
    expect(db.all('specimen.part').filter(({ name }) => name === 'A part')).toMatchObject([
      { item: item.id },
    ]);
  },
);

test('a large photo is there again, too, and leaves the device when the form is saved', async () => {
  const specimen = server.world.db.all('specimen')[0]!;
  // Empties the file on the server first, so that the name found there after the save can't be
  // that of an earlier one.
  specimen.file = null;
  const store = new MemoryStore();
  const before = await start(store);
  const view = before.routes.find(({ name }) => name === 'Specimen')!.id;
  const form = await open_view(before, view, { current_search: [['id', '=', specimen.id]] });
  // Eight characters × 300,000 are 2,400,000, far above the 10,000 from which KeptFiles stores a
  // text apart. Every four characters of base64 stand for three bytes, which gives the size of
  // 1,800,000 below.
  const data = `data:image/jpeg;base64,${'QSBmaWxl'.repeat(300_000)}`;
  set(form, 'file', { name: 'a.jpg', type: 'image/jpeg', data, readed: true, size: 1_800_000 });
  await until(() => (shown(form).get_value('file') as Json).data, 'the file');
  await end(before);

  const after = await start(store);
  const again = (await reopen(after, specimen.id, view)) as Screen;
  expect((shown(again).get_value('file') as Json).data).toBe(data);
  await again.save_active_record();
  expect(JSON.stringify(specimen)).toContain('a.jpg');
  await end(after);
  // Reads the database of the long texts itself. The copy in the store could be gone while the
  // photo stays behind, which would fill the phone unnoticed.
  const files = await (kept_forms(after) as Json).files.documents.open();
  expect((await files.allDocs({})).rows).toEqual([]);
});

test('a begun sale is the same after two restarts, with all that the server has worked out', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  const customer = form.get_field_by_name('party')!;
  customer.set_value({ id: 3, rec_name: 'Castro Tools' }, shown(form));
  // Setting the value doesn't ask the server, so this does, with the same customer. The address
  // that comes back is then a value that nobody typed.
  customer.custom_on_change({ value: 3, record: shown(form) });
  await until(() => shown(form).get_value('address'), 'the address of the customer');
  const lines = await lines_of(form);
  lines.addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
  lines._notify_parent_on_change();
  await shown(form).answered();
  // Emptied after the defaults and all answers, so the empty date is the user's last word. A
  // restart that asks for defaults again must not fill it.
  set(form, 'date', null);
  // The other fields are compared by the text they show. The lines are left out, since they are a
  // list; the total stands in for them.
  const names = form.fields.map(({ name }) => name).filter(name => name !== 'lines');
  const texts = (each: Screen) =>
    Object.fromEntries(
      names.map(name => [name, each.get_field_by_name(name)!.get_string_value(shown(each)) || '']),
    );
  const begun = texts(form);
  // Makes sure that the comparison means something: if the server had worked out nothing, both
  // sides would be equal without a total.
  expect(begun).toMatchObject({ date: '', party: 'Castro Tools', total: expect.stringMatching(/\d/) });
  await end(before);
  // The second round restores what the first one had restored and stored again. A value that gets
  // lost on the way back into the copy shows up there and not in the first round.
  for (const _restart of [1, 2]) {
    const after = await start(store);
    const again = (await reopen(after)) as Screen;
    await lines_of(again);
    await shown(again).answered();
    expect(texts(again)).toEqual(begun);
    await end(after);
  }
});

test('a form whose changes were saved in another tab is not offered again', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
  await end(before);
  // Two connections on one store at the same time, as two tabs have. Both have read the copy of
  // the sale before the first one saves it, so the second still knows a sale that is no longer
  // begun.
  const [one, other] = [await start(store), await start(store)];
  expect(await ((await reopen(one)) as Screen).save_active_record()).toBeTruthy();
  await end(one);
  const party = await open_view(other, 11);
  set(party, 'phone', '555');
  // The second tab now writes its own work, the phone number of the party. If it wrote back all it
  // had read at its start, the saved sale would return with it.
  await end(other);
  expect(await reopen(other)).toBeUndefined();
  expect(snack_texts(await start(store)).join()).toBe('Not saved yet: Party: 555');
});

test('a price typed after the product stays when the kept line asks the server again', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const sale = server.world.db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
  const form = await open_view(before, 21, { current_search: [['id', '=', sale.id]] });
  const row = (await lines_of(form)).getRecords()[0]!;
  // Keeps the answer about the product back until the app has ended. The price is therefore typed
  // while the question is open, and the copy holds a product that the server has yet to answer.
  const answer = server.world.faults.hold('/data/on_change');
  const product = row.get_field('product')!;
  product.set_value({ id: 2, rec_name: 'Green tea' }, row);
  product.custom_on_change({ value: 2, record: row });
  row.set_value('price', 1.25);
  await end(before);
  // Too late for the first run, whose copy is written. The second run asks again, and its answer
  // with the product's price must give way to the typed 1.25.
  answer.release();
  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  const line = (await lines_of(again)).getRecords().find(({ id }) => id === row.id)!;
  await line.answered();
  expect([line.get_value('product'), line.get_value('price')]).toEqual([2, 1.25]);
});

test('what the user has discarded before signing out does not come back', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'comment', 'Begun');
  await end(before);
  // The copy is on the device by now, because end has stored it. Forgetting thus has to remove
  // something stored, and the wait for writes lets that reach the store before the next start.
  kept_forms(before).forget_open();
  before.logout();
  await (kept_forms(before) as Json).writes;
  expect(await reopen(await start(store))).toBeUndefined();
});

test('a line whose save had no answer yet is not added twice, and a saved form is forgotten', async () => {
  const sale = server.world.db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
  const lines = () => server.world.db.all('sale.line').filter(line => line.sale === sale.id).length;
  const count = lines();
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21, { current_search: [['id', '=', sale.id]] });
  const field = await lines_of(form);
  field.addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
  // Holds the save at the server. Once ready resolves, the request is there without an answer,
  // which is the state in which the app ends.
  const save = server.world.faults.hold('/data/save');
  void form.save_active_record({ with_childs: true });
  await save.ready;
  await end(before);
  before.logout(true);
  save.release();
  // Shows that the server did carry the save out after the app had gone. From here on, the added
  // line exists twice: as a stored row and in the kept copy.
  expect(lines()).toBe(count + 1);

  const after = await start(store);
  await reopen(after, sale.id);
  const again = opened(after);
  // The stored line and the kept one have to be recognised as the same. Added blindly, they would
  // give count + 2.
  expect((await lines_of(again)).getRecords().length).toBe(count + 1);
  set(again, 'comment', 'Typed');
  await again.save_active_record({ with_childs: true });
  expect([sale.comment, lines()]).toEqual(['Typed', count + 1]);
  // The copy is removed in the background after the save, so the test waits for it instead of
  // checking at once.
  await until(() => !(kept_forms(after) as Json).written.size, 'the form to be forgotten');
});

test('a new record whose save had no answer yet is not created twice', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
  set(form, 'comment', 'Ring twice');
  (await lines_of(form)).addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
  const save = server.world.faults.hold('/data/save');
  void form.save_active_record({ with_childs: true });
  await save.ready;
  await end(before);
  before.logout(true);
  save.release();

  const after = await start(store);
  const again = (await reopen(after)) as Screen;
  await lines_of(again);
  const count = () => ['sale', 'sale.line'].map(model => server.world.db.all(model).length);
  // Counted after the held save has gone through, so the sale and its line are already in it.
  // Saving again must leave both numbers as they are.
  const before_save = count();
  await again.save_active_record({ with_childs: true });
  const [question] = after.notifications.dialog_queue;
  expect(question!.message).toContain('Is it this one?');
  // A new record has no id to recognise it by, so the user is asked. This answer ties the form to
  // the sale on the server: it gets a positive id, and nothing in it counts as unsaved.
  await question!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
  await until(() => shown(again).id > 0 && !unsaved_in(again).length, 'the saved sale');
  expect(count()).toEqual(before_save);
});

test.each([
  ['once', 'Sent', 1],
  ['twice', 'Sent', 2],
  ['once, with a later comment', 'Later', 1],
  ['twice, with a later comment', 'Later', 2],
])(
  'a new sale whose save lost its answer is not created again after the app has ended %s',
  async (_case, comment, restarts) => {
    const { db } = server.world;
    const store = new MemoryStore();
    let connection = await start(store);
    let form = await open_view(connection, 21);
    await until(() => shown(form).get_value('date'), 'the defaults');
    set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
    set(form, 'comment', 'Sent');
    (await lines_of(form)).addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
    // With 'after', the server carries the request out and its answer is lost; with 'before', the
    // request has no effect at all. Being limited to one time, it lets the next save through.
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    expect(await form.save_active_record({ with_childs: true })).toBeFalsy();
    const count = () => ['sale', 'sale.line'].map(model => db.all(model).length);
    const stored = count();
    // Typed after the server has stored 'Sent', so the form and the stored sale differ in the
    // comment. They still have to be recognised as one, and the later text has to win.
    if (comment !== 'Sent') set(form, 'comment', comment);
    // In the second round, the copy is written by a run that never sent the save itself. That a
    // save was sent without an answer has to be kept as well, or the next save would simply create
    // another sale.
    for (let at = 0; at < restarts; at++) {
      await end(connection);
      connection = await start(store);
      form = (await reopen(connection)) as Screen;
    }
    await form.save_active_record({ with_childs: true });
    const [question] = connection.notifications.dialog_queue;
    await question!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
    await until(() => shown(form).id > 0 && !unsaved_in(form).length, 'the saved sale');
    expect([count(), db.all('sale').at(-1)!.comment]).toEqual([stored, comment]);
  },
);

/**
 * Looks again at each call, so it follows changes of state and removed rows. It gives the server's
 * own row and not a copy: tests assign to it to play a colleague, and read it after a save to see
 * what was stored.
 */
const draft = () =>
  server.world.db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
const lines_in = ({ id }: Json): Json[] => server.world.db.all('sale.line').filter(({ sale }) => sale === id);
const open_sale = (connection: Connection, { id }: Json) =>
  open_view(connection, 21, { current_search: [['id', '=', id]] });
/**
 * Its one line comes to 4 × 2.5 = 10, the first part of the totals that later tests expect.
 */
async function new_sale(connection: Connection) {
  const form = await open_view(connection, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
  set(form, 'comment', 'Sent');
  const lines = await lines_of(form);
  lines.addRecord({ values: { product: 1, quantity: 4, price: 2.5 } });
  return { form, lines };
}
/**
 * The sale is on the server afterwards, but the form takes its save for failed and keeps its
 * changes. That is the starting point for all questions of whether a stored record is this one.
 */
const lose_save = async (form: Screen) => {
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await form.save_active_record({ with_childs: true })).toBeFalsy();
};
const recognise = async (connection: Connection, answer = "Yes, that's it") => {
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === answer)!.callback!();
};

test.each([
  ['itself with a line added before the restart', 'add before', [4, 7]],
  ['itself with a line added after the restart', 'add after', [4, 7]],
  ['itself with a line and a comment changed before the restart', 'change before', [5]],
  ['itself with a line and a comment changed after the restart', 'change after', [5]],
  ['itself without a line deleted after the restart', 'delete after', []],
  ['another one', 'another', [4]],
])(
  'a new sale whose save had lost its answer before a restart is then saved as %s',
  async (_case, what, quantities) => {
    const { db } = server.world;
    const store = new MemoryStore();
    // Called once in each run, but acts just in the one that the case names: 'add before' does
    // nothing when called with 'after'. So the same steps serve all six cases, and for 'another'
    // neither call changes anything.
    const edit = async (form: Screen, when: string) => {
      const lines = await lines_of(form);
      const [line] = lines.getRecords();
      if (what === `add ${when}`) lines.addRecord({ values: { product: 2, quantity: 7, price: 1 } });
      if (what === `change ${when}`) {
        line!.set_values({ quantity: 5 });
        set(form, 'comment', 'Later');
      }
      if (what !== `delete ${when}`) return;
      // The button arrives with the list's actions, some time after the rows. Deleting needs it.
      await until(() => lines.list_screen!.delete_action, 'the button to delete');
      await lines.deleteRecords([line!], true);
    };
    const before = await start(store);
    const { form } = await new_sale(before);
    await lose_save(form);
    // Counted after the lost save, so the sale that the server has stored is included. Saving as
    // the same one leaves the number; a new one adds 1.
    const count = db.all('sale').length;
    await edit(form, 'before');
    await end(before);

    const after = await start(store);
    const again = (await reopen(after)) as Screen;
    await edit(again, 'after');
    await again.save_active_record({ with_childs: true });
    await recognise(after, what === 'another' ? 'No, save a new one' : undefined);
    await until(() => shown(again).id > 0 && !unsaved_in(again).length, 'the saved sale');
    const sale = db.all('sale').at(-1)!;
    const stored = () => lines_in(sale).map(({ quantity }) => quantity);
    // Lines may be added or removed after the sale has its id, so the test waits for their number
    // first and then compares the quantities. The line begins with 4; the cases add one with 7,
    // change it to 5, or delete it. For another sale, the last one in the table is the new one,
    // with the unchanged 4.
    await until(() => stored().length === quantities.length, 'the lines');
    expect(stored()).toEqual(quantities);
    expect(sale.comment).toBe(what.startsWith('change') ? 'Later' : 'Sent');
    expect(db.all('sale').length).toBe(count + Number(what === 'another'));
  },
);

test('a sale is not created twice if the app ends without a warning while it is being saved', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const { form } = await new_sale(before);
  // The last call of store, and it comes before the save. What the device knows about the sent
  // save has to be written by the app on its own when it sends it.
  kept_forms(before).store();
  const save = server.world.faults.hold('/data/save');
  void form.save_active_record({ with_childs: true });
  await save.ready;
  // Stops without storing, in contrast to end. The wait that follows is for writes that had
  // already begun, not for new ones.
  stop(before);
  await (kept_forms(before) as Json).writes;
  before.logout(true);
  save.release();

  const after = await start(store);
  await ((await reopen(after)) as Screen).save_active_record({ with_childs: true });
  expect(after.notifications.dialog_queue[0]?.message).toContain('Is it this one?');
});

test("what was typed after a lost save doesn't count as outdated after a restart", async () => {
  const sale = draft();
  const [line] = lines_in(sale);
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  const lines = await lines_of(form);
  const row = lines.getRecords().find(({ id }) => id === line.id)!;
  const added = lines.addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  // Changes three things at once: the sale, a stored line and a line that is new. With 3 they
  // become 'Text 3', 53 and 63.
  const type = (at: number) => {
    set(form, 'comment', `Text ${at}`);
    row.set_values({ quantity: 50 + at });
    added.set_values({ quantity: 60 + at });
  };
  type(1);
  await lose_save(form);
  type(2);
  // This second save never reaches the server, which therefore stays at 'Text 1', 51 and 61, while
  // the form was read before any of that. The app has to know those values as its own earlier
  // ones, or it would take them for a colleague's work.
  server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
  expect(await form.save_active_record({ with_childs: true })).toBeFalsy();
  type(3);
  await end(before);
  // Some servers write numbers as text.
  line.quantity = line.quantity.toFixed(2);

  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  expect(after.notifications.dialog_queue).toEqual([]);
  await again.save_active_record({ with_childs: true });
  // All of the third round is saved. The stored 51 had been turned into the text '51.00'
  // meanwhile, so comparing has to go by the number and not by how it is written.
  expect([sale.comment, line.quantity, lines_in(sale).at(-1).quantity]).toEqual(['Text 3', 53, 63]);
});

test('what the server had not answered yet is asked again: the price of a new line, then the total', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const { form, lines } = await new_sale(before);
  lines._notify_parent_on_change();
  await shown(form).answered();
  expect(shown(form).get_value('total')).toBe(10);
  // Has a quantity but no price, so the line is worth nothing until the server answers the choice
  // of the product. That answer is held until the app has ended.
  const row = lines.addRecord({ values: { quantity: 10 } });
  const answer = server.world.faults.hold('/data/on_change');
  lines.list_screen!.get_field_by_name('product')!.choose({ id: 2, rec_name: 'Green tea' }, row);
  await answer.ready;
  await end(before);
  answer.release();

  const again = (await reopen(await start(store))) as Screen;
  const price = server.world.db.get('product', 2)!.price as number;
  // Needs two answers in a row: first the price of the line, then the total, which asks with that
  // price. The 10 is from the first line, 4 × 2.5, and the rest is the new one with a quantity of
  // 10.
  await until(() => shown(again).get_value('total') === 10 + 10 * price, 'the total');
  expect((await lines_of(again)).getRecords()[1]!.get_value('price')).toBe(price);
});

test('a line is soon on the device, also if nothing else of the sale changes', async () => {
  const store = new MemoryStore();
  const connection = await start(store);
  const form = await open_sale(connection, draft());
  const lines = await lines_of(form);
  // Looks through the whole store as text, whatever the entries are called. The test never calls
  // end or store, so the texts can get there just by the app watching the form.
  const is_kept = (text: string) => () => [...store.entries.values()].join().includes(text);
  set(form, 'comment', 'Begun');
  await until(is_kept('Begun'), 'the comment');
  // The comment is stored already, and from here on only the lines change. Watching the sale's own
  // fields alone would miss both this line and the later change of its note.
  const row = lines.addRecord({ values: { note: 'Added' } });
  await until(is_kept('Added'), 'the line');
  row.set_value('note', 'Changed');
  await until(is_kept('Changed'), 'the changed line');
});

test('what was typed comes back as soon as the record and its lines can be read', async () => {
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  set(form, 'comment', 'Begun');
  set(form, 'priority', 'urgent');
  (await lines_of(form)).addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  await end(before);

  const after = await start(store);
  const { faults } = server.world;
  faults.add({ path: '/data/get', drop: 'before' });
  // Not awaited, as reopen waits for the record, and that can't be read until the faults are
  // cleared.
  const opening = reopen(after, sale.id);
  // The screen may not be in the group yet when this is first asked, hence the question mark.
  await until(() => opened(after)?.data.load_failure, 'the failure');
  faults.clear();
  // Held from before the new attempt, so that the reading goes through a moment where it is under
  // way but unanswered. What was typed has to wait for it.
  const lines = faults.hold('/data/get');
  after.recovery.read_now();
  await lines.ready;
  lines.release();
  const again = (await opening) as Screen;
  await until(() => shown(again) && shown(again).get_value('comment') === 'Begun', 'the kept comment');
  expect(shown(again).get_value('priority')).toBe('urgent');
  expect((await lines_of(again)).getRecords().at(-1)!.get_value('quantity')).toBe(61);
});

test.each([
  ['and they follow later', false],
  ['which stay away if the user discards the changes', true],
])('what was typed comes back without the lines if they are refused, %s', async (_case, discards) => {
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  set(form, 'comment', 'Begun');
  (await lines_of(form)).addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  await end(before);

  const after = await start(store);
  const { faults } = server.world;
  // The first reading is that of the sale. The refusal is added while it is held, so it meets the
  // next one, that of the lines, and the sale itself still arrives.
  const reading = faults.hold('/data/get');
  const opening = reopen(after, sale.id);
  await reading.ready;
  faults.add({ path: '/data/get', status: 400 });
  reading.release();
  const again = (await opening) as Screen;
  // The comment doesn't wait for lines that were refused. The kept line stays pending, and the
  // rest of the test is about what becomes of it.
  expect(shown(again).get_value('comment')).toBe('Begun');
  faults.clear();
  // Discarding has to take the pending line as well. It isn't in the list yet, so clearing what
  // the form shows would not be enough.
  if (discards) await reload_data(again, true);
  const lines = again.get_field_by_name('lines') as One2ManyField;
  // The lines can be read this time, which is the moment for the kept line to follow. The wait
  // until the server is quiet also gives a wrongly kept one the time to appear.
  await lines.reload(shown(again));
  await quiet(server);
  await until(() => !again.processing, 'what was typed');
  expect(lines.getRecords().some(row => row.get_value('quantity') === 61)).toBe(!discards);
});

/** Opens a sale with a begun comment after a restart. Its lines are still on their way, so the comment is not there yet. */
async function open_begun(sale: Row) {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  set(form, 'comment', 'Begun');
  (await lines_of(form)).addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  await end(before);
  const after = await start(store);
  const { faults } = server.world;
  // Two holds in turn: the first catches the reading of the sale. The second is set before the
  // first is released, or the reading of the lines could slip through between them.
  const reading = faults.hold('/data/get');
  const opening = open_sale(after, sale);
  await reading.ready;
  const lines = faults.hold('/data/get');
  reading.release();
  await lines.ready;
  return { form: await opening, lines };
}

test('"Save" waits for what was typed before the restart', async () => {
  const sale = draft();
  const { form, lines } = await open_begun(sale);
  // Pressed while the lines are held, so the comment isn't in the form yet. A save at this moment
  // would have nothing to send; it has to wait and then bring both the comment and the line with
  // 61.
  const saving = form.default_save_action!.execute([shown(form)]);
  lines.release();
  await saving;
  expect([sale.comment, lines_in(sale).at(-1).quantity]).toEqual(['Begun', 61]);
});

test('what was typed before the restart outlives a reload that began before it was back', async () => {
  const { form, lines } = await open_begun(draft());
  const reload = server.world.faults.hold('/data/get');
  // Searching without an argument reads the same record again. The reload is held while the lines
  // arrive, so what was typed is put into a record that the reload then replaces.
  const reloading = form.do_search(undefined);
  await reload.ready;
  lines.release();
  await until(() => !form.processing, 'the lines');
  reload.release();
  await reloading;
  // Waits for unsaved changes as well as for processing to end, since just after the reload the
  // form may be idle and show the server's values.
  await until(() => unsaved_in(form).length && !form.processing, 'what was typed');
  expect(shown(form).get_value('comment')).toBe('Begun');
});

test('the total counts a line whose form was still open when the app ended', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const { form, lines } = await new_sale(before);
  lines._notify_parent_on_change();
  await shown(form).answered();
  // Called without a record, so the form begins a new line. Its save button is never pressed in
  // this test: the line exists in the open dialog alone when the app ends.
  const member = lines.openMemberForm() as Screen;
  await until(() => member.initialized && shown(member), 'the form of the line');
  const choose = async (name: string, value: unknown) => {
    member.get_field_by_name(name)!.choose(value, shown(member));
    await shown(member).answered();
  };
  await choose('product', { id: 2, rec_name: 'Green tea' });
  // Deliberately not awaited: the app ends before the server has answered the quantity. The line's
  // amount and the sale's total therefore have to be asked for after the restart, and come to 10 +
  // 10 × the price of the product.
  void choose('quantity', 10);
  await end(before);

  const again = (await reopen(await start(store))) as Screen;
  const price = server.world.db.get('product', 2)!.price as number;
  await until(() => shown(again).get_value('total') === 10 + 10 * price, 'the total');
  const [, line] = (await lines_of(again)).getRecords();
  expect([line!.get_value('price'), line!.get_value('amount')]).toEqual([price, 10 * price]);
});

test.each([
  ['its form', '/view/fields'],
  ['its record', '/data/get'],
])(
  'a begun sale has its new line once if it is opened again while %s can not be read',
  async (_case, path) => {
    const sale = draft();
    const count = lines_in(sale).length;
    const store = new MemoryStore();
    const before = await start(store);
    (await lines_of(await open_sale(before, sale))).addRecord({ values: { product: 1, quantity: 61 } });
    await end(before);

    const after = await start(store);
    const view = (await after.ensureRouteDefinition(21)) as Json;
    const group = after.main_screen_group as ScreenGroup;
    const search = { current_search: [['id', '=', sale.id]] } as Json;
    server.world.faults.add({ path, drop: 'before' });
    // The user tries twice, and each attempt may prepare the kept line for the form. It must still
    // be added once: count + 2 would be the sign of a line per attempt.
    for (const _time of [1, 2]) {
      add_screen(group, view, { search });
      // Depending on the path, either the form or its record fails, and each is noted in another
      // place.
      await until(() => opened(after).load_failed || opened(after).data.load_failure, 'the failure');
    }
    server.world.faults.clear();
    after.recovery.read_now();
    const again = opened(after);
    await until(() => unsaved_in(again).length, 'the new line');
    expect((await lines_of(again)).getRecords().length).toBe(count + 1);
  },
);

test('a begun sale stays on the device if the user goes on to another one, which is gone', async () => {
  // Takes the first two sales of the company, whatever their state. The second is removed later,
  // so the two have to be different rows.
  const [sale, other] = server.world.db.all('sale').filter(({ company }) => company === 1);
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_sale(before, sale), 'comment', 'Begun');
  await end(before);
  const after = await start(store);
  server.world.faults.add({ path: '/data/get', drop: 'before' });
  const view = (await after.ensureRouteDefinition(21)) as Json;
  const show = ({ id }: Json) =>
    add_screen(after.main_screen_group as ScreenGroup, view, {
      search: { current_search: [['id', '=', id]] } as Json,
    }) as Screen;
  const form = show(sale);
  await until(() => form.data.load_failure, 'the failure');
  server.world.faults.clear();
  server.world.db.remove('sale', other!.id);
  show(other);
  // Asks the screen from the first call, although the second sale was shown with the second: both
  // are the same view in one group, hence one screen. Its failure changes from the one of the sale
  // to 'gone'.
  await until(() => form.data.load_failure === 'gone', 'the message that it is gone');
  // The sale was never shown in this run, and another record that is gone came in between. Neither
  // may count as a reason to drop its copy.
  expect(shown((await reopen(after, sale!.id)) as Screen).get_value('comment')).toBe('Begun');
});

test('what was typed into a sale that is gone is named at once, also if lines were added to it', async () => {
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  const begun = await open_sale(before, sale);
  set(begun, 'comment', 'Begun');
  (await lines_of(begun)).addRecord({ values: { product: 1, quantity: 61 } });
  await end(before);
  server.world.db.remove('sale', sale.id);

  const after = await start(store);
  const view = (await after.ensureRouteDefinition(21)) as Json;
  const search = { current_search: [['id', '=', sale.id]] } as Json;
  const form = add_screen(after.main_screen_group as ScreenGroup, view, { search }) as Screen;
  await until(() => form.data.load_failure === 'gone', 'the message that it is gone');
  await quiet(server);
  // The kept line can't be added to a sale that is gone. Waiting for the lines would keep the form
  // busy for good and the message from appearing.
  expect(form.processing).toBe(false);
  expect(after.notifications.dialog_queue[0]!.message).toContain('Comment: Begun');
});

test('a sale with hundreds of new lines is still there if the app ends after a lost save', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const { form, lines } = await new_sale(before);
  // From 1 to 299, which makes 300 lines with the one from new_sale.
  for (let quantity = 1; quantity < 300; quantity++)
    lines.addRecord({ values: { product: 1, quantity, price: 2.5 } });
  await lose_save(form);
  await end(before);
  const again = (await reopen(await start(store))) as Screen;
  expect((await lines_of(again)).getRecords().length).toBe(300);
});

test('amounts and the total count what a colleague has changed in the lines since', async () => {
  const { db } = server.world;
  const sale = draft();
  const [line, other] = lines_in(sale);
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_sale(before, sale);
  const lines = await lines_of(form);
  // The user types 77 and 6. The colleague then changes the price of the first line and the
  // quantity of the second, so one line has changes in different fields and the other in the same
  // one.
  for (const [id, quantity] of [
    [line.id, 77],
    [other.id, 6],
  ]) {
    const row = lines.getRecords().find(each => each.id === id)!;
    lines.list_screen!.get_field_by_name('quantity')!.choose(quantity, row);
    await row.answered();
  }
  // The answers to the lines have arrived, but the total is worked out in a further step. It has
  // to be in the copy, so that the restart has an outdated one to correct.
  await until(() => shown(form).get_value('total') !== db.get('sale', sale.id)!.total, 'the total');
  await shown(form).answered();
  await end(before);
  Object.assign(line, { price: 2, discount: 0 });
  Object.assign(other, { quantity: 3, price: 10, discount: 0 });
  // Removes any further lines, whose amounts would otherwise add to the expected totals.
  for (const { id } of lines_in(sale).slice(2)) db.remove('sale.line', id);

  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  // The first line keeps the typed 77 at the new price of 2, which is 154. The second has the
  // colleague's 3 × 10 = 30, together 184. Accepting what was typed sets the 6 again, and the
  // total becomes 154 + 60 = 214.
  await until(() => shown(again).get_value('total') === 77 * 2 + 3 * 10, 'the total');
  const [first] = (await lines_of(again)).getRecords();
  expect([first!.get_value('quantity'), first!.get_value('amount')]).toEqual([77, 154]);
  const [question] = after.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Use what I had typed')!.callback!();
  await until(() => shown(again).get_value('total') === 77 * 2 + 6 * 10, 'the total with what was typed');
});

test('tells once what was typed into a line that a colleague has deleted since', async () => {
  const sale = draft();
  const [line] = lines_in(sale);
  // Read before the line is deleted. The message has to name the line by the product it had on the
  // server, although the user had chosen another one since.
  const product = server.world.db.get('product', line.product)!.name;
  const store = new MemoryStore();
  const before = await start(store);
  const lines = await lines_of(await open_sale(before, sale));
  const row = lines.getRecords().find(({ id }) => id === line.id)!;
  row.set_values({ note: 'Ring twice' });
  const other = server.world.db.all('product').find(({ id }) => id !== line.product)!;
  lines.list_screen!.get_field_by_name('product')!.choose({ id: other.id, rec_name: other.name }, row);
  await row.answered();
  await end(before);
  server.world.db.remove('sale.line', line.id);
  // A further run on the same store each time, so the second call shows what the first one has
  // left behind.
  const told = async () => {
    const connection = await start(store);
    await reopen(connection, sale.id);
    return { connection, dialog: connection.notifications.dialog_queue[0] };
  };
  const { connection, dialog } = await told();
  expect(dialog!.message).toContain(`${product}, Note: Ring twice`);
  // The server had filled it in after the choice of the product.
  expect(dialog!.message).not.toContain('Price');
  await end(connection);
  // The line can't come back, so telling once is enough. The end before this writes down that it
  // was told.
  expect((await told()).dialog).toBeUndefined();
});

test('a long text does not take other begun records off the device', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_sale(before, draft()), 'comment', 'Begun');
  // Five characters × 120,000 are 600,000. A text of that length goes into the database of
  // KeptFiles, so the copies in the store stay small and leave room for the sale.
  const text = 'Long '.repeat(120_000);
  set(await open_view(before, 11), 'notes', text);
  await end(before);
  const after = await start(store);
  expect(shown((await reopen(after, draft().id)) as Screen).get_value('comment')).toBe('Begun');
  // Found by its view, because the party was opened without a search and the test doesn't know its
  // id. In left, the view is a text: '11', not 11.
  const party = kept_forms(after).left.find(({ view }) => view === '11')!;
  expect(shown((await reopen(after, party.id, 11)) as Screen).get_value('notes')).toBe(text);
});

test('photos are there again that were chosen in place of a stored one, or while another one was being stored', async () => {
  const specimen = server.world.db.all('specimen')[0]!;
  specimen.file = { name: 'stored.jpg', type: 'image/jpeg', data: 'QSBmaWxl' };
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 81, { current_search: [['id', '=', specimen.id]] });
  const choose = async (letter: string) => {
    // Both photos have 40,000 letters, above the limit of 10,000, so they are stored apart. At
    // three bytes for four characters that makes the 30,000 given as the size.
    const data = `data:image/jpeg;base64,${letter.repeat(40_000)}`;
    set(form, 'file', { name: `${letter}.jpg`, type: 'image/jpeg', data, readed: true, size: 30_000 });
    await until(() => (shown(form).get_value('file') as Json).data === data, 'the file');
    // Asks for storing after each choice, so that the second request comes while the first is
    // still writing.
    kept_forms(before).store();
    return data;
  };
  const { documents } = (kept_forms(before) as Json).files;
  const { write } = documents;
  let go_on = () => {};
  const storing = new Promise<void>(begun => {
    // Stands in for write and stops each call until go_on is called. The promise around it
    // resolves when the first write has begun, which tells the test when to choose the next photo.
    documents.write = async (...args: Json[]) => {
      begun();
      await new Promise<void>(resolve => {
        go_on = resolve;
      });
      return write.apply(documents, args);
    };
  });
  await choose('A');
  await storing;
  // KeptFiles.store goes through the keys that it had at its start, so this photo isn't in the
  // round that is under way. It has to be written by a further one, and the first round must not
  // remove it.
  const latest = await choose('B');
  // Puts the real write back before the first is let go, so the later round isn't stopped as well.
  // The held call still gets through, since it uses the write that was saved above.
  documents.write = write;
  go_on();
  await (kept_forms(before) as Json).writes;

  const again = (await reopen(await start(store), specimen.id, 81)) as Screen;
  expect((shown(again).get_value('file') as Json).data).toBe(latest);
});

test('a photo that was chosen for a line is there again, and nothing counts as changed since', async () => {
  const { db, designs } = server.world;
  const photo = { type: 'binary', description: 'Photo' };
  const { fields } = db.model('sale.line')!;
  fields.photo = photo as Json;
  // The server's model is changed in place, so the field would otherwise stay there for later
  // tests. Registered before anything can fail, this runs whatever the outcome.
  onTestFinished(() => {
    delete fields.photo;
  });
  for (const view of [22, 23])
    designs.edit(view).fields.push({ id: 999, name: 'photo', ...photo, visible: true } as Json);
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  const lines = await lines_of(await open_sale(before, sale));
  const member = lines.openMemberForm(lines.getRecords()[0]) as Screen;
  await until(() => member.default_save_action && shown(member) && !member.data.loading, 'the form');
  // Just 30 characters, so it stays within the copy itself and isn't stored apart. This is the
  // other way for a file to be kept than in the tests with large photos.
  const data = 'data:image/png;base64,QSBmaWxl';
  set(member, 'photo', { name: 'hose.png', type: 'image/png', data, readed: true, size: 6 });
  await until(() => (shown(member).get_value('photo') as Json).data, 'the file');
  await member.default_save_action!.execute([shown(member)]);
  await end(before);

  const after = await start(store);
  const again = (await reopen(after, sale.id)) as Screen;
  // A file has another form while it is being chosen than it has on the server. Comparing the two
  // must not make the untouched server row look changed.
  expect(after.notifications.dialog_queue).toEqual([]);
  await again.save_active_record({ with_childs: true });
  expect(JSON.stringify(lines_in(sale)[0])).toContain('hose.png');
});

test('a password typed into a row of a row is not stored on the device', async () => {
  const { db, designs } = server.world;
  const pin = { type: 'char', description: 'PIN', hide_value: true };
  const { fields } = db.model('specimen.part')!;
  fields.pin = pin as Json;
  onTestFinished(() => {
    delete fields.pin;
  });
  designs.edit(84).fields.push({ id: 999, name: 'pin', ...pin, visible: true } as Json);
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 81, { current_search: [['id', '=', 1]] });
  const items = await lines_of(form, 'items');
  await until(() => items.getRecords().length, 'the items');
  const row = items.openMemberForm(items.getRecords()[0]) as Screen;
  await until(() => row.default_save_action && shown(row) && !row.data.loading, 'the form of the item');
  (await lines_of(row, 'parts')).addRecord({ values: { name: 'A part', pin: '4711' } });
  await row.default_save_action!.execute([shown(row)]);
  await end(before);
  // Joins all entries of the store, so the PIN would be found wherever it was written. That the
  // name of its part is there shows that the row was kept and just the hidden value left out.
  const device = [...store.entries.values()].join();
  expect(device).toContain('A part');
  expect(device).not.toContain('4711');
});

test('what was typed into a form on a dashboard is there again', async () => {
  const store = new MemoryStore();
  const form_on = async (connection: Connection) => {
    const view = (await connection.ensureRouteDefinition(76)) as Json;
    const board = add_screen(connection.main_screen_group as ScreenGroup, view, {}) as BoardScreen;
    // Looks for the tile at each call, as the board fills its tiles over time. Waiting on a tile
    // found once could mean waiting on undefined.
    const tile = () => screens_of(board.tiles).find(({ type }) => type === 'form');
    await until(() => tile()?.active_record && !tile()!.processing, 'the form');
    return tile()!;
  };
  const before = await start(store);
  set(await form_on(before), 'title', 'Stocktaking');
  await end(before);
  const after = await start(store);
  expect(shown(await form_on(after)).get_value('title')).toBe('Stocktaking');
  // The form comes with the dashboard and wasn't asked for, so what was typed is simply put back,
  // without a question.
  expect(after.notifications.dialog_queue).toEqual([]);
});

test('what was typed into a form without records is there again', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_view(before, 25), 'reason', 'Six rooms');
  await end(before);
  const after = await start(store);
  expect(snack_texts(after).join()).toContain('Not saved yet: Cancel sale');
  // Such a form has no id to search for. The kept changes are found by the view alone, in the way
  // of a new record, with 0.
  expect(shown((await reopen(after, 0, 25)) as Screen).get_value('reason')).toBe('Six rooms');
});

/**
 * Waits for the dialog's button before its record, since the tests that use this press it later.
 * It takes the first dialog over the given screen.
 */
const opened_over = async (screen: Screen) => {
  await until(() => screen.current_modals[0]?.default_save_action, 'the dialog');
  const [form] = screen.current_modals as [Screen];
  await until(() => form.active_record && !form.data.loading, 'its record');
  return form;
};

test('the begun record that the user chooses opens first, also after "Later", which leads to a blank one', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  for (const name of ['First', 'Second', 'Third']) {
    const form = await open_view(before, 11);
    set(form, 'name', name);
    // Makes room: the next open_view then gives a blank form, where it would otherwise show the
    // record just begun.
    put_aside(form);
  }
  await end(before);

  const after = await start(store);
  const { notifications } = after;
  const press = async (name: string) => {
    const [question] = notifications.dialog_queue;
    await question!.callbackWrapper(question!.actions.find(each => each.name === name)!.callback);
  };
  // Keeps the callback of the last message, since the user presses it twice in this test, and the
  // message may be gone from the queue by the second time.
  const { callback: open } = notifications.snack_queue.at(-1)!.action!;
  open!();
  await press('Party: Second');
  const form = await open_view(after, 11);
  await until(() => unsaved_in(form).length, 'the chosen record');
  expect(shown(form).get_value('name')).toBe('Second');
  // Leaves the second record begun, so all three are still there for the next form, and the choice
  // made before is used up.
  put_aside(form);

  const next = await open_view(after, 11);
  await until(() => notifications.dialog_queue.length, 'the question');
  // Without a choice by the user, the form shows a begun record at once, while the question about
  // it is still open.
  expect(shown(next).get_value('name')).toBe('First');
  await press('Later');
  await quiet(server);
  // After "Later", the form is blank and asks nothing more. The first record must not be lost by
  // this, as the next choice shows.
  expect([notifications.dialog_queue, unsaved_in(next)]).toEqual([[], []]);

  open!();
  await press('Party: First');
  await next.do_search({ current_search: [] });
  await until(() => unsaved_in(next).length && !next.processing, 'the chosen record');
  expect(shown(next).get_value('name')).toBe('First');
});

test('"New" asks about the begun record that the user has chosen while another form had changes', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_view(before, 11), 'name', 'First');
  await end(before);

  const after = await start(store);
  const { notifications } = after;
  const [message] = notifications.snack_queue;
  const form = await open_view(after, 11, { current_search: [['id', '=', 1]] });
  set(form, 'phone', '555');
  // Chooses the begun party while the open form has an unsaved phone number, so it can't be shown
  // right away. The choice has to wait until that is saved and a new record is asked for.
  message!.runAction();
  await form.save_active_record();
  await form.do_search({ current_search: [] });
  await until(() => unsaved_in(form).length && !form.processing, 'the begun record');
  await quiet(server);
  // Exactly one question, and the one about begun records. The wait until the server is quiet
  // gives a second one the time to show up.
  expect(notifications.dialog_queue.map(is_about_begun)).toEqual([true]);
});

test('what an older version of the app has left on the device comes back', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_view(before, 21), 'comment', 'Begun');
  await end(before);
  const [entry, text] = [...store.entries].find(([, value]) => value.includes('Begun'))!;
  // The entry is a JSON object whose values are JSON texts themselves, one for each copy. So each
  // is parsed, freed of around and page, and turned into text again, before the whole is written
  // under the same name.
  const older = Object.entries(JSON.parse(text) as { [key: string]: string }).map(([key, copy]) => {
    const { around: _, page: __, ...others } = JSON.parse(copy);
    return [key, JSON.stringify(others)];
  });
  store.entries.set(entry, JSON.stringify(Object.fromEntries(older)));
  expect(shown((await reopen(await start(store))) as Screen).get_value('comment')).toBe('Begun');
});

test('a begun sale has its new line, too, if the user steps to it from another one', async () => {
  const [sale, other] = server.world.db.all('sale').filter(({ company }) => company === 1) as Json[];
  const store = new MemoryStore();
  const before = await start(store);
  const count = lines_in(sale).length;
  (await lines_of(await open_sale(before, sale))).addRecord({ values: { product: 1, quantity: 61 } });
  await end(before);
  const form = await open_sale(await start(store), other);
  // The kept line belongs to the first sale and must not show up in this one, though both use the
  // same form.
  expect(unsaved_in(form)).toEqual([]);
  // Goes to the sale within the open form, with no new screen. The kept changes have to be applied
  // on a change of record as well as on opening.
  await form.do_search({ current_search: [['id', '=', sale.id]] });
  await until(() => unsaved_in(form).length && !form.processing, 'the new line');
  expect((await lines_of(form)).getRecords().length).toBe(count + 1);
});

test('lines of a begun sale that arrive late stay out of the sale that was opened meanwhile', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  await new_sale(before);
  await end(before);
  const after = await start(store);
  const fields = server.world.faults.hold('/view/fields');
  const opening = open_view(after, 21);
  await fields.ready;
  // The first hold catches the fields of the form, this one those of its list. It is set before
  // the first is released, so that the form opens while its lines can't be built yet.
  const list = server.world.faults.hold('/view/fields');
  fields.release();
  await list.ready;
  const begun = await opening;
  expect(begun.processing).toBe(true);
  // The user moves on while the kept line waits for the list. The line belongs to the new sale and
  // not to whatever the form shows when the list arrives.
  await begun.do_search({ current_search: [['id', '=', draft().id]] });
  list.release();
  await until(() => !begun.processing, 'the lines');
  expect((await lines_of(begun)).getRecords().length).toBe(lines_in(draft()).length);
  await begun.do_search({ current_search: [] });
  await until(() => unsaved_in(begun).length, 'the begun sale');
  // One line, neither none nor two: the interrupted attempt has neither used the kept line up nor
  // added it already.
  expect((await lines_of(begun)).getRecords().length).toBe(1);
});

test('a part begun for one machine is offered for this one only', async () => {
  // Two different machines; both get their part through the same action and the same dialog view,
  // so just the machine over which it was opened tells the two apart.
  const [oven, truck] = server.world.db.all('machine').slice(1) as Json[];
  const new_part = async (connection: Connection, { id }: Json) => {
    const view = connection.routes.find(({ name }) => name === 'Machine')!.id;
    // Each machine is opened in a form of its own, as after a look at others.
    new ScreenGroup(connection);
    const form = await open_view(connection, view, { current_search: [['id', '=', id]] });
    await form.actions.find(({ name }) => name === 'new_part')!.execute([shown(form)]);
    const dialog = await opened_over(form);
    await until(() => !dialog.processing, 'the kept changes');
    return dialog;
  };
  const store = new MemoryStore();
  const before = await start(store);
  set(await new_part(before, oven), 'name', 'Hinge');
  await end(before);
  const after = await start(store);
  expect(unsaved_in(await new_part(after, truck))).toEqual([]);
  expect(shown(await new_part(after, oven)).get_value('name')).toBe('Hinge');
});

test('edits have an order however often their record was opened again', () => {
  const log = new EditLog();
  log.note(['comment']);
  // Each round repeats the log's own history. If the numbers grew by doubling, they would pass 2
  // to the power of 53 well within 100 rounds. Beyond that, adding 1 to a number in JavaScript may
  // change nothing, and two edits in a row would get the same place.
  for (let times = 0; times < 100; times++) log.repeat(log.history);
  log.note(['product']);
  log.note(['price']);
  expect(log.edit_of('price')).toBeGreaterThan(log.edit_of('product'));
});

test('a row whose save had lost its answer before a restart has the rows of its own list once', async () => {
  const { db } = server.world;
  const store = new MemoryStore();
  const add_part = async (form: Screen, name: string) => {
    const items = await lines_of(form, 'items');
    // On a new specimen the list is empty, so the first call gets undefined and begins a row.
    // After the restart it opens the row that is there.
    const row = items.openMemberForm(items.getRecords()[0]) as Screen;
    await until(
      () => row.active_record && row.default_save_action && !row.data.loading,
      'the form of the item',
    );
    set(row, 'name', 'Lost item');
    (await lines_of(row, 'parts')).addRecord({ values: { name } });
    await row.default_save_action!.execute([shown(row)]);
  };
  const before = await start(store);
  const form = await open_view(before, 81, { current_search: [] });
  await until(() => form.active_record, 'the new specimen');
  set(form, 'name', 'A specimen');
  await add_part(form, 'First part');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await form.save_active_record({ with_childs: true })).toBeFalsy();
  await end(before);

  const after = await start(store);
  const again = (await reopen(after, 0, 81)) as Screen;
  await again.save_active_record({ with_childs: true });
  // The user recognises the specimen. Its item has to be matched with the stored one as well, or
  // the next save would add the item and its part a second time.
  await recognise(after);
  await until(() => shown(again).id > 0 && !unsaved_in(again).length, 'the saved specimen');
  await add_part(again, 'Second part');
  await again.save_active_record({ with_childs: true });
  const [item, ...others] = db.all('specimen.item').filter(({ name }) => name === 'Lost item');
  const parts = db.all('specimen.part').flatMap(part => (part.item === item!.id ? [part.name] : []));
  // No second item, and both parts in the one that there is: the first from the lost save, the
  // second added after it was recognised.
  expect([others, parts]).toEqual([[], ['First part', 'Second part']]);
});

test('a visit begun in the calendar is offered by its next new event, and keeps its own day', async () => {
  const store = new MemoryStore();
  const new_event = async (connection: Connection, day: number) => {
    const calendar = await open_view<CalendarScreen>(connection, 42);
    // Months count from 0 in a JavaScript Date, so 2 is March.
    await calendar.new_event({ start: new Date(2026, 2, day) } as Json);
    const form = await opened_over(calendar);
    await until(() => shown(form).get_value('due'), 'the defaults');
    return form;
  };
  const before = await start(store);
  const begun = await new_event(before, 12);
  set(begun, 'title', 'Visit');
  await end(before);

  const after = await start(store);
  expect(snack_texts(after).join()).toContain('Task: Visit');
  const form = await new_event(after, 20);
  await until(() => after.notifications.dialog_queue.length, 'the question');
  // The calendar had opened the form for the 20th. With "Go on", the begun visit takes its place,
  // with the day on which it was begun.
  await after.notifications.dialog_queue[0]!.actions.find(({ name }) => name === 'Go on')!.callback!();
  await form.default_save_action!.execute([shown(form)]);
  const [visit, ...others] = server.world.db.all('task').filter(({ title }) => title === 'Visit');
  // The stored start is the 12th, there is one visit, and saving has closed the dialog.
  expect([String(visit!.start).slice(0, 10), others, form.is_open]).toEqual(['2026-03-12', [], false]);
  await end(after);
  expect(kept_forms(await start(store)).left.length).toBe(0);
});

/** Presses "Open" in the message at the start of the app, and gives the address to which it leads. */
async function address_of_begun(connection: Connection) {
  const addresses: string[] = [];
  // With navigate set to false, the press doesn't go anywhere, and the address is caught by
  // linkOpener. Joining the list gives the single address, or an empty text if nothing was opened.
  connection.setRouter({ routes: connection.routes, navigate: false });
  connection.linkOpener = address => addresses.push(address);
  const { notifications } = connection;
  await until(() => notifications.snack_queue.length, 'the message');
  notifications.snack_queue[0]!.action!.callback!();
  return addresses.join();
}

test('after a restart, "Open" leads to the form of a visit that was begun in the calendar', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const calendar = await open_view<CalendarScreen>(before, 42);
  await calendar.new_event({ start: new Date(2026, 2, 12) } as Json);
  set(await opened_over(calendar), 'title', 'Visit');
  await end(before);

  const after = await start(store);
  // The visit was begun over the calendar, view 42, but the message leads to the form of tasks,
  // view 41. There is no id in the address, as the visit is not stored yet.
  expect(await address_of_begun(after)).toBe('/Task');
  const form = await open_view(after, 41);
  await until(() => shown(form).get_value('title'), 'the visit');
  expect(after.notifications.dialog_queue).toEqual([]);
});

test('after a restart, "Open" leads to the sale of an approval that was begun over a list', async () => {
  const sale = draft();
  const ask = async (connection: Connection, view: number) => {
    const list = await open_view(connection, view);
    const step = server.world.workflows.ask_why(sale) as Json;
    await list.open_human_input(step, { model: 'sale', id: sale.id });
    await until(() => list.current_modals[0]?.active_record, 'the step');
    return list.current_modals[0] as Screen;
  };
  const store = new MemoryStore();
  const before = await start(store);
  // This list has no states.
  set(await ask(before, 27), 'reason', 'Typed');
  await end(before);

  const after = await start(store);
  expect(await address_of_begun(after)).toBe(`/Sale?id==;${sale.id}&`);
  // Begun over one list and asked again over another. The typed reason has to follow the sale and
  // not the screen on which the step was opened.
  const form = await ask(after, 20);
  await until(() => !form.processing, 'what was typed');
  expect(shown(form).get_value('reason')).toBe('Typed');
});

test.each([
  ['is there again after a restart', false],
  ['is forgotten when the dialog is closed', true],
])('what was typed into a delivery in a dialog over its calendar %s', async (_case, is_closed) => {
  const store = new MemoryStore();
  const [delivery] = server.world.db.all('delivery') as [Json];
  const open = async (connection: Connection) => {
    const calendar = await open_view<CalendarScreen>(connection, 44);
    // Gives the calendar a copy of the row, so typing into the dialog can't change the server's
    // row, with which the test compares at the end.
    calendar.view_event_detail([calendar.data.addRecord({ values: { ...delivery } })]);
    return opened_over(calendar);
  };
  const before = await start(store);
  const form = await open(before);
  set(form, 'name', 'Ring twice');
  await end(before);
  // Comes after the first end, when the copy is already on the device. Closing the dialog
  // therefore has to remove it there, and the second end writes that down.
  if (is_closed) remove_screen(form);
  await end(before);

  const after = await start(store);
  const again = await open(after);
  await until(() => !again.processing, 'the kept changes');
  expect(shown(again).get_value('name')).toBe(is_closed ? delivery.name : 'Ring twice');
  expect(unsaved_in(again)).toEqual(is_closed ? [] : [again]);
});

test('the next user of the device can work on a record that the former one has begun', async () => {
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_sale(before, sale), 'comment', 'Begun');
  await end(before);
  const connection = await start(store);
  const former = kept_forms(connection);
  let times = 0;
  // Counts the changes of covered while the user changes on one connection. The next user's sale
  // is the same as the former one's, and opening it must not touch what is kept for the former.
  observe((former as Json).covered, () => times++);
  connection.logout();
  await until(() => !connection.status && !connection.user_context, 'the end of the session');
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  const form = await open_sale(connection, sale);
  // Nothing was covered, the form isn't waiting for changes that belong to someone else, and the
  // former user's copy is still there.
  expect([times, form.processing, former.left.length]).toEqual([0, false, 1]);
});

test('what was discarded right before a begun sale opens does not come back', async () => {
  const [sale, other] = server.world.db.all('sale').filter(({ company }) => company === 1) as Json[];
  const store = new MemoryStore();
  const before = await start(store);
  const begun = await open_sale(before, sale);
  set(begun, 'comment', 'Begun');
  (await lines_of(begun)).addRecord({ values: { product: 1, quantity: 61 } });
  await end(before);

  const after = await start(store);
  const form = await open_sale(after, other);
  set(form, 'comment', 'Discarded');
  // Puts the text that is about to be discarded on the device, so that discarding has something to
  // remove there.
  kept_forms(after).store();
  await reload_data(form, true);
  const { faults } = server.world;
  const reading = faults.hold('/data/get');
  in_background(form.do_search({ current_search: [['id', '=', sale.id]] }));
  await reading.ready;
  const lines = faults.hold('/data/get');
  reading.release();
  await lines.ready;
  await until(() => form.processing, 'the changes');
  // The app ends while the begun sale is still waiting for its lines. Its copy can't be written
  // anew from the form, which is incomplete, and must neither be lost nor be replaced by what the
  // form held before.
  await end(after);
  lines.release();
  const device = [...store.entries.values()].join();
  expect([device.includes('Begun'), device.includes('Discarded')]).toEqual([true, false]);
});

test.each([
  ['a new sale that waits while its view shows others', 'begun'],
  ['an open sale whose session had ended', 'interrupted'],
])('signing out leaves %s on the device while the user works for another company', async (_case, what) => {
  const store = new MemoryStore();
  const connection = await start(store);
  const forms = kept_forms(connection);
  // Changes the company in the user's settings on the server, which the next sign-in gets. It is
  // set back before the last start, since the sale belongs to company 1.
  const in_company = (company: number) => {
    server.world.setting(users.find(({ email }) => email === 'ana@example.com')!).company = company;
  };
  const id = what === 'begun' ? 0 : Number(draft().id);
  if (what === 'begun') {
    // The new sale waits in the background, and the form shows another one. At the sign-out it is
    // thus not among the open changes, but still among those of the view.
    put_aside((await new_sale(connection)).form);
    await open_sale(connection, draft());
    forms.store();
    await (connection.user_context as UserContext).updateUserContext({ portal_company: 2 });
  } else {
    set(await open_sale(connection, { id }), 'comment', 'Sent');
    forms.store();
    connection.logout(true);
    await until(() => connection.status === false, 'the end of the session');
    in_company(2);
    // After the session has ended, the user gets a fresh group of screens, so the sale with the
    // typed comment is no longer open when they sign in.
    new ScreenGroup(connection);
    await connection.login({ email: 'ana@example.com', password: 'demo' });
  }
  const count = server.world.db.all('sale').length;
  sign_out(connection);
  // No question, since the work belongs to another company than the one in use and can't be saved
  // now. It stays on the device instead, and the count below shows that nothing was stored on the
  // server.
  expect(connection.notifications.dialog_queue).toEqual([]);
  await until(() => connection.status === false, 'the end of the session');
  await (forms as Json).writes;
  stop(connection);
  in_company(1);
  const again = (await reopen(await start(store), id)) as Screen;
  expect([shown(again).get_value('comment'), server.world.db.all('sale').length]).toEqual(['Sent', count]);
});

test('once a begun sale is back, the device has it as it is now', async () => {
  const sale = draft();
  const count = lines_in(sale).length;
  const store = new MemoryStore();
  const before = await start(store);
  const begun = await open_sale(before, sale);
  set(begun, 'comment', 'Begun');
  (await lines_of(begun)).addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  await end(before);
  sale.comment = 'By a colleague';

  const after = await start(store);
  const form = (await reopen(after, sale.id)) as Screen;
  // The end of the pattern makes sure that the comment is the last thing named. The new line has
  // no conflict and must not be listed after it.
  expect(after.notifications.dialog_queue[0]!.message).toMatch(/Comment: Begun$/);
  // The question is still open.
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  set(form, 'priority', 'urgent');
  await end(after);
  const last = await start(store);
  const again = (await reopen(last, sale.id)) as Screen;
  expect((await lines_of(again)).getRecords().length).toBe(count + 1);
  expect(shown(again).get_value('priority')).toBe('urgent');
  // The first restart has told about the colleague's comment, and the copy was then written anew.
  // If the old one had stayed, the question and the line would both come again.
  expect(last.notifications.dialog_queue).toEqual([]);
});

test('a begun sale whose lines are still coming stays on the device when the user signs out', async () => {
  const sale = draft();
  const store = new MemoryStore();
  const before = await start(store);
  const begun = await open_sale(before, sale);
  set(begun, 'comment', 'Begun');
  (await lines_of(begun)).addRecord({ values: { product: 1, quantity: 61 } });
  await end(before);

  const after = await start(store);
  const { faults } = server.world;
  const reading = faults.hold('/data/get');
  const opening = open_sale(after, sale);
  await reading.ready;
  const lines = faults.hold('/data/get');
  reading.release();
  await lines.ready;
  await opening;
  // The form has no unsaved changes to show yet, as they wait for the lines. Signing out neither
  // asks about them nor takes their absence as a sign that nothing is kept.
  sign_out(after);
  expect(after.notifications.dialog_queue).toEqual([]);
  await until(() => after.status === false, 'the end of the session');
  lines.release();
  await end(after);
  expect(kept_forms(await start(store)).left.length).toBe(1);
});

test('a half-typed dialog leads to its sale at each start of that day, and comes back later, too', async () => {
  // Replaces just Date, so timers go on running. With all of them replaced, the waits for the
  // server would never end.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const sale = draft();
  const cancel = async (screen: Screen) => {
    const link = { type: 'link', target_view: 25, modal: true, inline_loading: true };
    const record = screen.data.records.find(({ id }) => id === sale.id) as Record;
    const dialog = (await new Action(link, screen).execute([record])) as Screen;
    await until(() => dialog.active_record && !dialog.processing, 'the dialog');
    return dialog;
  };
  const store = new MemoryStore();
  const before = await start(store);
  set(await cancel(await open_view(before, 20)), 'reason', 'Late');
  await end(before);
  // Two starts on the same day: the message has to come both times, so having shown or opened it
  // once must not use it up.
  for (const _start of [1, 2]) {
    const connection = await start(store);
    expect(await address_of_begun(connection)).toBe(`/Sale?id==;${sale.id}&`);
    await end(connection);
  }
  // 24 × 3,600,000 milliseconds are one day. After that, the message no longer comes, but the copy
  // is still there and shows as soon as the dialog is opened over its sale.
  vi.setSystemTime(Date.now() + 24 * 3_600_000);
  const later = await start(store);
  await quiet(server);
  expect(snack_texts(later)).toEqual([]);
  expect(shown(await cancel(await open_sale(later, sale))).get_value('reason')).toBe('Late');
});

test('a password that was typed before the app ended is not called kept', async () => {
  const { db, designs } = server.world;
  const pin = { type: 'char', description: 'PIN', hide_value: true };
  const { fields } = db.model('specimen')!;
  fields.pin = pin as Json;
  onTestFinished(() => {
    delete fields.pin;
  });
  designs.edit(81).fields.push({ id: 999, name: 'pin', ...pin, visible: true } as Json);
  const store = new MemoryStore();
  const before = await start(store);
  set(await open_view(before, 81, { current_search: [['id', '=', 1]] }), 'pin', '4711');
  await end(before);
  const after = await start(store);
  expect(await reopen(after, 1, 81)).toBeUndefined();
  // The password was the one change, and it isn't stored. So there is nothing to bring back, and a
  // message that promises it would be wrong.
  expect(snack_texts(after)).toEqual([]);
});

test('rows of a list whose view the record names are there again with a new machine', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 501);
  // This field names the view of the list of spares and comes with the defaults. Without it, the
  // list can't be built and no row can be added.
  await until(() => shown(form).get_value('spares_view'), 'the defaults');
  set(form, 'name', 'Mixer');
  (await lines_of(form, 'spares')).addRecord({ values: { name: 'Hook' } });
  await end(before);
  const again = (await reopen(await start(store), 0, 501)) as Screen;
  const spares = (await lines_of(again, 'spares')).getRecords();
  expect([shown(again).get_value('name'), spares.map(row => row.get_value('name'))]).toEqual([
    'Mixer',
    ['Hook'],
  ]);
});

const quantities = (field: One2ManyField) => field.getRecords().map(row => row.get_value('quantity'));

/** Adds the lines of a sale to a form without records, as for a group booking or a checklist. */
function with_lines(view: number) {
  const { designs } = server.world;
  const lines = designs.view(21)!.fields.find(({ name }) => name === 'lines') as Json;
  // With 'none' as its origin, the list has no stored rows to read: its rows live in the form
  // alone. The spread makes a copy, so the design of the sale form isn't changed along with it.
  const display_view = { ...lines.display_view, data_origin: 'none' };
  designs.edit(view).fields.push({ ...lines, id: designs.new_id(), domain: undefined, display_view });
}

test('rows typed into a list without records of its own are there again after the app has ended', async () => {
  with_lines(25);
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 25);
  const lines = await lines_of(form);
  for (const quantity of [1, 2, 3]) lines.addRecord({ values: { product: 1, quantity } });
  await end(before);

  // Opened directly and not through reopen, so no question is answered here: the rows have to come
  // back without one.
  const again = await open_view(await start(store), 25);
  const list = await lines_of(again);
  await until(() => list.getRecords().length && !again.processing, 'the rows');
  expect(quantities(list)).toEqual([1, 2, 3]);
});

async function opened_step(screen: Screen) {
  await until(() => screen.current_modals[0]?.active_record, 'the step');
  const form = screen.current_modals[0] as Screen;
  // The reason shows that the step's defaults are in the form, and the end of processing that
  // anything kept has been put over them. Reading the rows earlier could give the server's values.
  await until(() => shown(form).get_value('reason') && !form.processing, 'its record');
  return { form, lines: await lines_of(form) };
}
/**
 * Presses a button in the sale's workflow. The server asks for a reason, and brings two rows. It uses the same form for
 * several steps.
 */
async function press(connection: Connection, sale: Row, name: string, pending_token: unknown) {
  const screen = await open_sale(connection, sale);
  // The rows get the ids -11 and -12. Like those of new records they aren't positive, so they
  // stand for no stored row, yet the server sends them again with each question.
  const lines = [1, 2].map(quantity => ({ id: -10 - quantity, product: quantity, quantity }));
  const defaults = { reason: 'Usual', lines };
  // The spread comes first, so the given token replaces the one of the workflow. With it, a test
  // decides whether the server is still waiting for the same step or asks for the next one.
  const next_action = { ...server.world.workflows.ask_why(sale), pending_token, defaults };
  // Answers one run of the transition with the step, so the sale's real state stays as it is. A
  // later press needs an answer of its own.
  server.world.faults.add({ path: '*run_transition*', body: { next_action }, times: 1 });
  const button = (screen.workflow || undefined)?.visible_buttons.find(each => each.name === name) as Json;
  await button.custom_action.execute([shown(screen)]);
  return opened_step(screen);
}
/** The user types something into the step of a sale, which the server goes on waiting for. */
async function begin_step(sale: Row) {
  with_lines(25);
  const token = server.world.workflows.ask_why(sale)!.pending_token;
  const store = new MemoryStore();
  const connection = await start(store);
  const { form, lines } = await press(connection, sale, 'cancel', token);
  form.get_field_by_name('reason')!.set_value('Typed', shown(form));
  // The second row goes from 2 to 7 and the first is left alone, so [1, 7] shows that the change
  // came back to the right row.
  lines.getRecords()[1]!.set_values({ quantity: 7 });
  const restart = async () => {
    await end(connection);
    return start(store);
  };
  return { screen: form.parent as Screen, token, restart };
}

test.each([
  ['the app has ended', true],
  ['a look at another sale', false],
])('a workflow step has its rows once after %s, with what was typed there', async (_case, ends) => {
  const sale = draft();
  const other = server.world.db.all('sale').find(({ id, company }) => id !== sale.id && company === 1)!;
  const { screen, token, restart } = await begin_step(sale);
  if (!ends) {
    // The step is shown over one sale, so it has to go when another is shown. Nothing is stored by
    // end in this case: the changes survive within the run.
    await screen.do_search({ current_search: [['id', '=', other.id]] });
    await until(() => !screen.current_modals.length, 'the step to make way');
    await screen.do_search({ current_search: [['id', '=', sale.id]] });
  }
  const { form, lines } = await (ends ? press(await restart(), sale, 'cancel', token) : opened_step(screen));
  // The server or the form brings both rows again, and the kept copy has them, too. Matched by
  // their ids they stay two; otherwise the list would show four.
  expect([shown(form).get_value('reason'), quantities(lines)]).toEqual(['Typed', [1, 7]]);
});

test('the stored rows of a workflow step stay while the user looks at another sale', async () => {
  const [sale, other] = server.world.db.all('sale').filter(({ company }) => company === 1) as [Row, Row];
  const items = server.world.db.all('specimen.item').slice(0, 3);
  // The rows have the ids of stored items, in contrast to the negative ones in the other step.
  // Items come with the question, under other names than the database has, so reading them from
  // the server again would lose 'Row 0'.
  const step = {
    ...server.world.workflows.ask_why(sale)!,
    view_id: 81,
    defaults: { items: items.map(({ id }, at) => ({ id, name: `Row ${at}` })) },
  };
  const connection = await start(new MemoryStore());
  const screen = await open_sale(connection, sale);
  const rows = async () => {
    await until(() => screen.current_modals[0]?.active_record, 'the step');
    const form = screen.current_modals[0] as Screen;
    const list = await lines_of(form, 'items');
    await quiet(server);
    await until(() => !form.processing, 'what was typed');
    return list;
  };
  void screen.open_human_input(step as Json, [shown(screen)]);
  const { list_screen: list } = await rows();
  list!.get_field_by_name('name')!.choose('Changed', list!.data.records[1]!);
  await screen.do_search({ current_search: [['id', '=', other.id]] });
  await until(() => !screen.current_modals.length, 'the step to make way');
  await screen.do_search({ current_search: [['id', '=', sale.id]] });
  const again = (await rows()).getRecords().map(row => [row.id, row.get_value('name')]);
  expect(again).toEqual([
    [items[0]!.id, 'Row 0'],
    [items[1]!.id, 'Changed'],
    [items[2]!.id, 'Row 2'],
  ]);
});

test('what was typed for a step stays out of the next one, which a colleague has led to', async () => {
  const sale = draft();
  const { restart } = await begin_step(sale);
  const connection = await restart();
  // The colleague has moved the sale on, so the server asks about another transition. The form is
  // the same view for the same sale, and even the negative row ids are the same, but nothing of
  // the old step may appear.
  sale.state = 'confirmed';
  const { form, lines } = await press(connection, sale, 'deliver', 'next');
  expect([shown(form).get_value('reason'), quantities(lines)]).toEqual(['Usual', [1, 2]]);
});

test.each([
  ['comes back when the server asks about the same product at another price', 1, 'Two are broken'],
  ['stays out of the same question about the next product', 2, null],
])('what was typed for a step %s', async (_case, next, expected) => {
  const sale = draft();
  const ask = async (connection: Connection, product: number, price: number) => {
    const screen = await open_sale(connection, sale);
    const defaults = { product, 'product.': { id: product, rec_name: `Product ${product}` }, price };
    const step = {
      ...server.world.workflows.ask_why(sale),
      pending_token: `${price}`,
      view_id: 23,
      defaults,
    };
    await screen.open_human_input(step as Json, [shown(screen)]);
    await until(() => screen.current_modals[0]?.active_record, 'the step');
    const form = screen.current_modals[0] as Screen;
    await quiet(server);
    await until(() => !form.processing, 'what was typed');
    return form;
  };
  const store = new MemoryStore();
  const before = await start(store);
  const form = await ask(before, 1, 10);
  form.get_field_by_name('note')!.set_value('Two are broken', shown(form));
  await end(before);
  // An empty note counts as null here, whether it comes as null, undefined or an empty text.
  expect(shown(await ask(await start(store), next, 12)).get_value('note') || null).toBe(expected);
});

test('rows of a step that could not be read after a restart come back after the next one', async () => {
  const sale = draft();
  const rows = server.world.db.all('specimen.item').slice(0, 2);
  const items = rows.map(({ id }, at) => ({ id, name: `Row ${at}` }));
  const defaults = { party: 1, 'party.': { id: 1, rec_name: 'Customer' }, items };
  const step = { ...server.world.workflows.ask_why(sale), view_id: 81, defaults };
  const ask = async (connection: Connection, is_refused = false) => {
    const screen = await open_sale(connection, sale);
    const fields = server.world.faults.hold('/view/fields');
    void screen.open_human_input(step as Json, [shown(screen)]);
    await fields.ready;
    // Added while the first request for fields is held, so the form of the step still arrives and
    // the fields of its list are refused. The form then opens without its rows.
    if (is_refused) server.world.faults.add({ path: '/view/fields', status: 400 });
    fields.release();
    await until(() => screen.current_modals[0]?.active_record, 'the step');
    await quiet(server);
    const form = screen.current_modals[0] as Screen;
    await until(() => !form.processing, 'what was typed');
    server.world.faults.clear();
    return form;
  };
  const store = new MemoryStore();
  const before = await start(store);
  const { list_screen: list } = await lines_of(await ask(before), 'items');
  list!.get_field_by_name('name')!.choose('Changed', list!.data.records[1]!);
  await end(before);
  const again = await start(store);
  await ask(again, true);
  // Writes a copy while the rows are missing from the form. If it held what the form shows, the
  // changed name would be gone; the kept rows have to be carried over until they can be shown.
  await end(again);
  const form = await ask(await start(store));
  const names = (await lines_of(form, 'items')).getRecords().map(row => row.get_value('name'));
  expect(names).toEqual(['Row 0', 'Changed']);
});

test('what was typed for a step comes back although a link of its form was still on its way', async () => {
  const sale = draft();
  const rows = server.world.db.all('specimen.item').slice(0, 2);
  const defaults = { items: rows.map(({ id }, at) => ({ id, name: `Row ${at}` })) };
  const step = { ...server.world.workflows.ask_why(sale), view_id: 81, defaults };
  const link = [{ party: 2, 'party.': { id: 2, rec_name: 'Customer' } }];
  const ask = async (connection: Connection) => {
    const screen = await open_sale(connection, sale);
    void screen.open_human_input(step as Json, [shown(screen)]);
    await until(() => screen.current_modals[0]?.active_record, 'the step');
    return screen.current_modals[0] as Screen;
  };
  const store = new MemoryStore();
  const before = await start(store);
  // Holds the answer that fills in the customer until the app has ended. The copy is therefore
  // written with an empty customer.
  const coming = server.world.faults.hold({ path: '/view/default_values', body: link });
  const form = await ask(before);
  await coming.ready;
  set(form, 'memo', 'Typed');
  (await lines_of(form, 'items')).getRecords()[1]!.set_values({ name: 'Changed' });
  await end(before);
  coming.release();

  // This time the customer arrives. The step then differs from the kept one in a link, just as a
  // question about another product would, but it is the same step, and the typed memo has to come
  // back.
  server.world.faults.add({ path: '/view/default_values', body: link });
  const again = await ask(await start(store));
  await quiet(server);
  await until(() => !again.processing, 'what was typed');
  expect(shown(again).get_value('memo')).toBe('Typed');
});
