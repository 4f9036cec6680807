import { expect, test } from 'vitest';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Record } from '../records/record/record';
import type { Connection } from '../session/connection/connection';
import { Phone } from '../session/offline/testing';
import { add_screen } from '../session/open-screens/add-screen';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { MemoryStore, signed_in, snack_texts } from '../session/testing';
import { unsaved_in } from '../session/unsaved-work';
import { kept_forms } from './kept-forms';
import type { Screen } from './screen/screen';
import { open_view, server, until, with_server } from './testing';

type Json = any;

with_server();

const shown = (form: Screen) => form.active_record as Record;
const set = (form: Screen, name: string, value: unknown) =>
  form.get_field_by_name(name)!.set_value(value, shown(form));

async function start(store: MemoryStore, email = 'ana@example.com') {
  const connection = await signed_in(server.url, email, store);
  new ScreenGroup(connection);
  kept_forms(connection).go_on();
  await (kept_forms(connection) as Json).loaded;
  return connection;
}
/** The user leaves the app, and the system ends it. */
async function end(connection: Connection) {
  kept_forms(connection).store();
  await (kept_forms(connection) as Json).writes;
}
async function reopen(connection: Connection, view_id = 21): Promise<Screen | undefined> {
  const view = (await connection.ensureRouteDefinition(view_id)) as Json;
  const group = connection.main_screen_group as ScreenGroup;
  await kept_forms(connection).reopen(view_id, search => add_screen(group, view, { search }));
  return group.getScreen(view_id);
}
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
  const count = server.world.db.all('sale').length;
  expect(await again.save_active_record({ with_childs: true })).toBeTruthy();
  const sale = server.world.db.all('sale').at(-1)!;
  const stored = server.world.db.all('sale.line').filter(line => line.sale === sale.id);
  expect([server.world.db.all('sale').length, sale.party]).toEqual([count + 1, 3]);
  expect(stored).toMatchObject([{ product: 1, quantity: 4, price: 2.5 }]);
  await end(after);
  expect((kept_forms(await start(store)) as Json).forms.size).toBe(0);
});

test('what the user types while the form opens again stays, and an emptied default stays empty', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  for (const [name, value] of [
    ['comment', 'Former'],
    ['reason', 'Former'],
    ['date', null],
  ] as const)
    set(form, name, value);
  await end(before);

  const after = await start(store);
  const actions = server.world.faults.hold('/view/actions');
  const opening = reopen(after);
  const opened = () => (after.main_screen_group as ScreenGroup).getScreen(21);
  await until(() => opened()?.active_record, 'the new sale');
  set(opened()!, 'comment', 'Typed');
  actions.release();
  const again = (await opening) as Screen;
  await shown(again).answered();
  expect(['comment', 'reason', 'date'].map(name => shown(again).get_value(name))).toEqual([
    'Typed',
    'Former',
    null,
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
  sale.comment = 'By a colleague';
  line.quantity = 5;

  // The server ends the session, and a colleague signs in on this device.
  before.logout(true);
  const other = await start(store, 'ben@example.com');
  expect(await reopen(other)).toBeUndefined();
  other.logout();
  const after = await start(store);
  const again = (await reopen(after)) as Screen;
  expect(['comment', 'priority'].map(name => shown(again).get_value(name))).toEqual([
    'By a colleague',
    'urgent',
  ]);
  const [question] = after.notifications.dialog_queue;
  expect(question!.message).toContain('Comment: Typed');
  await again.save_active_record({ with_childs: true });
  expect([sale.comment, sale.priority, line.quantity, line.note]).toEqual([
    'By a colleague',
    'urgent',
    5,
    'Typed',
  ]);
});

test('a price that was typed after the choice of the product is there again', async () => {
  const { db } = server.world;
  const sale = db.all('sale').find(({ state, company }) => state === 'draft' && company === 1)!;
  const [line] = db.all('sale.line').filter(each => each.sale === sale.id) as [Json];
  const [product] = db.all('product').filter(({ id }) => id !== line.product);
  const store = new MemoryStore();
  const row_of = async (form: Screen) => {
    const lines = await lines_of(form);
    const find = () => lines.getRecords().find(({ id }) => id === line.id);
    await until(find, 'the line');
    const row = find() as Record;
    const choose = async (name: string, value: unknown) => {
      (lines.list_screen as Screen).get_field_by_name(name)!.choose(value, row);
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
  const again = (await reopen(after)) as Screen;
  const { row: same } = await row_of(again);
  await same.answered();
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
    const { specimen } = db.all('specimen.item')[0]!;
    const store = new MemoryStore();
    const before = await start(store);
    const form = await open_view(before, 81, { current_search: [['id', '=', specimen]] });
    const items = await lines_of(form, 'items');
    await until(() => items.getRecords().length, 'the items');
    const row = items.openMemberForm(is_new ? undefined : items.getRecords()[0]) as Screen;
    await until(
      () => row.active_record && row.default_save_action && !row.data.loading,
      'the form of the item',
    );
    set(row, 'name', 'An item');
    set(row, 'remark', 'Typed');
    (await lines_of(row, 'parts')).addRecord({ values: { name: 'A part' } });
    await row.default_save_action!.execute([shown(row)]);
    await end(before);

    const again = (await reopen(await start(store), 81)) as Screen;
    expect(await again.save_active_record({ with_childs: true })).toBeTruthy();
    const item = db.all('specimen.item').find(({ name }) => name === 'An item')!;
    expect(item).toMatchObject({ specimen, remark: 'Typed' });
    expect(db.all('specimen.part').filter(({ name }) => name === 'A part')).toMatchObject([
      { item: item.id },
    ]);
  },
);

test('a photo is there again, too, and the device forgets it when the record is saved', async () => {
  const device = new Phone(server.url).Database;
  const start_there = async (store: MemoryStore) => {
    const connection = await start(store);
    connection.db_adapter = async () => device;
    return connection;
  };
  const stored = async (connection: Connection) => {
    const db = await (kept_forms(connection) as Json).documents.open();
    return (await db.allDocs({})).rows.length;
  };
  const specimen = server.world.db.all('specimen')[0]!;
  specimen.file = null;
  const store = new MemoryStore();
  const before = await start_there(store);
  const view = before.routes.find(({ name }) => name === 'Specimen')!.id;
  const form = await open_view(before, view, { current_search: [['id', '=', specimen.id]] });
  const data = 'QSBwaG90'.repeat(300_000);
  set(form, 'file', { name: 'a.jpg', type: 'image/jpeg', data, readed: true, size: 1_800_000 });
  await until(() => (shown(form).get_value('file') as Json).data, 'the photo');
  await end(before);

  const after = await start_there(store);
  const again = (await reopen(after, Number(view))) as Screen;
  await end(after);
  expect(await stored(after)).toBe(1);
  await again.save_active_record();
  expect(specimen.file).toMatchObject({ name: 'a.jpg' });
  await end(after);
  expect(await stored(after)).toBe(0);
});

test('what the user has discarded before signing out does not come back', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'comment', 'Begun');
  await end(before);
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
  const save = server.world.faults.hold('/data/save');
  void form.save_active_record({ with_childs: true });
  await save.ready;
  await end(before);
  before.logout(true);
  save.release();
  expect(lines()).toBe(count + 1);

  const after = await start(store);
  const again = (await reopen(after)) as Screen;
  expect((await lines_of(again)).getRecords().length).toBe(count + 1);
  set(again, 'comment', 'Typed');
  await again.save_active_record({ with_childs: true });
  expect([sale.comment, lines()]).toEqual(['Typed', count + 1]);
  await until(() => !(kept_forms(after) as Json).stored, 'the form to be forgotten');
});

test('a new record whose save had no answer yet is not created twice', async () => {
  const store = new MemoryStore();
  const before = await start(store);
  const form = await open_view(before, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  set(form, 'party', { id: 3, rec_name: 'Castro Tools' });
  set(form, 'comment', 'Ring twice');
  const save = server.world.faults.hold('/data/save');
  void form.save_active_record();
  await save.ready;
  await end(before);
  before.logout(true);
  save.release();

  const after = await start(store);
  const again = (await reopen(after)) as Screen;
  const count = server.world.db.all('sale').length;
  await again.save_active_record();
  const [question] = after.notifications.dialog_queue;
  expect(question!.message).toContain('Is it this one?');
  expect(server.world.db.all('sale').length).toBe(count);
});
