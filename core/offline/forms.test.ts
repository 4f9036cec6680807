import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { Model } from '../../devserver/db/model';
import { is, is_not } from '../../devserver/views/build';
import '..';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import type { FormScreen } from '../screens/form';
import { kept_forms } from '../screens/kept-forms';
import { reload_data } from '../screens/screen/reload';
import type { ViewDefinition } from '../screens/types';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { unsaved_in } from '../session/unsaved-work';
import { phone, server, with_phone } from './testing';

const patience = 60_000;
with_phone();

const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

async function open_sale(id?: number, more?: Partial<ViewDefinition>) {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  const view = { ...((await phone.connection.ensureRouteDefinition(21)) as ViewDefinition), ...more };
  const screen = group.addScreen(view, false, id ? { current_search: [['id', '=', id]] } : {}) as FormScreen;
  const sale = () => screen.active_record as Record;
  await vi.waitFor(() => expect(sale() && screen.default_save_action && !sale().awaits_defaults).toBe(true));
  return { screen, sale, save: () => screen.default_save_action!.execute([sale()]) };
}

const drafts_only = is_not('state', 'draft');
const older_rule = { pyson_readonly_expr: false, states: '{"readonly": [["{state}", "!=", "draft"]]}' };
test.each([
  ['the field', { pyson_readonly_expr: drafts_only }, {}],
  ['the field, in the older form', older_rule, {}],
  ['the form', {}, { view_states: drafts_only }],
])(
  'a sale made offline gets a customer, although a rule of %s locks all but drafts',
  async (_case, rule, view) => {
    phone.network(false);
    let id: number | undefined;
    for (const party of [1, 2]) {
      const { screen, sale, save } = await open_sale(id, view);
      const customer = Object.assign(screen.get_field_by_name('party')!, rule);
      await sale().reset_state_attrs(customer);
      expect([screen.readonly, customer.is_readonly(sale())]).toEqual([false, false]);
      sale().set_values({ party, date: '2026-03-10' });
      await save();
      id = sale().id;
    }
    phone.network(true);
    await all_sent();
    expect(server.world.db.all('sale').at(-1)).toMatchObject({ party: 2, state: 'draft' });
  },
);

test('a rule that reads what people type also locks fields of a record made offline', async () => {
  phone.network(false);
  const { screen, sale } = await open_sale();
  const contact = Object.assign(screen.get_field_by_name('contact')!, {
    pyson_readonly_expr: is('party', ''),
  });
  expect(contact.is_readonly(sale())).toBe(true);
  sale().set_value('party', 1);
  expect(contact.is_readonly(sale())).toBe(false);
});

test('a chosen name stays after an offline save, although the device keeps no records of its kind', async () => {
  const named = (id: number) => ({ id, rec_name: server.world.db.get('party', id)!.name });
  phone.network(false);
  const { screen, sale, save } = await open_sale();
  const customer = () => screen.get_field_by_name('party')!.get_string_value(sale());
  sale().set_value('date', '2026-03-10');
  for (const id of [1, 2]) {
    screen.get_field_by_name('party')!.set_value(named(id), sale());
    await save();
    expect(customer()).toBe(named(id).rec_name);
  }
  await phone.close_app();
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
  const again = await open_sale(sale().id);
  expect(again.screen.get_field_by_name('party')!.get_string_value(again.sale())).toBe(named(2).rec_name);
});

test('a line that the device has not read yet keeps its values when it is changed offline', async () => {
  const { sale, save } = await open_sale(1);
  const lines = sale().get_field('lines') as One2ManyField;
  lines.initialize(sale());
  await vi.waitFor(() => expect(lines.getRecords().length).toBeGreaterThan(0));
  const [line] = lines.getRecords() as [Record];
  const product = line.get_value('product');
  const key = phone.store.get_record_id('sale.line', line.id);
  await phone.store.exclusively(() => phone.store.pool.get('sale.line').delete([key]));
  phone.network(false);
  line.set_value('quantity', 7);
  await save();
  expect(await phone.store.copies([key])).toMatchObject([
    { quantity: 7, product, 'product.': { id: product } },
  ]);
});

test('a sale made offline has the date of the day on which it was made', async () => {
  vi.setSystemTime(new Date(2026, 2, 10, 12));
  onTestFinished(() => void vi.useRealTimers());
  const { answers } = phone.store;
  const args = { view_id: 21, search: {}, order: [], pivot_values: [] };
  await phone.connection.dispatch('GET', '/view/default_values', args);
  const kept = () => answers.get('/app/v1/view/default_values', { view_id: 21 });
  await vi.waitFor(async () => expect(await kept()).toEqual({ date: '' }));
  vi.setSystemTime(new Date(2026, 2, 11, 12));
  phone.network(false);
  const { sale, save } = await open_sale();
  sale().set_value('party', 1);
  await save();
  Object.assign(server.world.db, { today: '2026-03-12' });
  phone.network(true);
  await all_sent();
  expect(server.world.db.all('sale').at(-1)).toMatchObject({ party: 1, date: '2026-03-11' });
});

test('new lines stay below the others, in the order of their entry, when their sale is saved offline', async () => {
  const { sale, save } = await open_sale(1);
  const lines = sale().get_field('lines') as One2ManyField;
  lines.initialize(sale());
  await vi.waitFor(() => expect(lines.getRecords().length).toBeGreaterThan(0));
  phone.network(false);
  for (const note of ['First', 'Second'])
    lines.addRecord({ values: { product: 3, quantity: 2, price: 5, note } });
  const ids = () => lines.getRecords().map(({ id }) => id);
  const former = ids().filter(id => id > 0);
  await save();
  await vi.waitFor(() => expect(ids().every(saved_somewhere)).toBe(true));
  const rows = lines.getRecords();
  expect(rows.slice(0, -2).map(({ id }) => id)).toEqual(former);
  expect(rows.slice(-2).map(row => row.get_value('note'))).toEqual(['First', 'Second']);
});

test('the form of a sale made offline shows the lines that were entered elsewhere, and gives up typed ones', async () => {
  phone.network(false);
  const { screen, sale, save } = await open_sale();
  sale().set_values({ party: 1, date: '2026-03-10' });
  const lines = sale().get_field('lines') as One2ManyField;
  lines.initialize(sale());
  lines.addRecord({ values: { product: 3, quantity: 2, price: 5, note: 'Here' } });
  await save();
  const quantities = () => lines.getRecords().map(row => row.get_value('quantity'));
  const values = { [-5]: { id: -5, sale: sale().id, product: 8, quantity: 4, price: 5 } };
  await phone.connection.dispatch('POST', '/data/save', { model: 'sale.line', values });
  await reload_data(screen);
  await vi.waitFor(() => expect(quantities().sort()).toEqual([2, 4]));
  lines.getRecords()[0]!.set_value('quantity', 9);
  await reload_data(screen, true);
  await vi.waitFor(() => expect(quantities().sort()).toEqual([2, 4]));
});

describe('fields that the server describes for each record', () => {
  beforeEach(() => {
    server.world.designs.edit(21).fields.push({ id: 2190, name: 'questions', type: 'dynamic_one2many' });
    const [{ fields }, samples] = ['sale', 'specimen'].map(name => server.world.db.model(name)!) as [
      Model,
      Model,
    ];
    const names = ['extra_1', 'extra_2'];
    for (const name of names) fields[name] = { ...samples.fields[name]!, part_of: 'questions' };
    onTestFinished(() => {
      for (const name of names) delete fields[name];
    });
  });
  /** The server describes one field if the id of the record is odd, two if it is even, and none for a new record. */
  const has_fields = (screen: FormScreen, count: number) =>
    vi.waitFor(() => expect(screen.fields.filter(({ name }) => /^extra_\d$/.test(name))).toHaveLength(count));

  test('are also shown without a network, if the device has read them', async () => {
    const { screen, sale } = await open_sale(1);
    const show = async (id: number, count: number, is_unread = false) => {
      await screen.do_search({ current_search: [['id', '=', id]] });
      await has_fields(screen, count);
      const questions = screen.get_field_by_name('questions')!;
      await vi.waitFor(() => expect(questions.is_unread(sale())).toBe(is_unread));
    };
    await show(1, 1);
    await show(2, 2);
    phone.network(false);
    await show(1, 1);
    await show(4, 0, true);
    await show(2, 2);
    phone.network(true);
    server.world.db.remove('sale', 2);
    await phone.store.pool.get('sale').loadRecords();
    const kept = await Promise.all([1, 2].map(id => phone.store.extra_fields.of('sale', id)));
    expect(kept.map(fields => fields.length)).toEqual([1, 0]);
  });

  test('arrive when the server has created a record that was made offline', async () => {
    const { id } = server.world.db.all('sale').at(-1)!;
    const { screen, sale, save } = await open_sale();
    phone.network(false);
    sale().set_values({ party: 1, date: '2026-03-10' });
    await save();
    phone.network(true);
    await has_fields(screen, 2 - ((id + 1) % 2));
    expect(sale().id).toBe(id + 1);
  });

  test('are named in the question about a refused save, with what "Discard" gives up', async () => {
    const { screen, sale, save } = await open_sale(2);
    await has_fields(screen, 2);
    phone.network(false);
    sale().set_values({ extra_1: 'Yes', extra_2: 'As long as a hand' });
    await save();
    Object.assign(server.world.db.get('sale', 2)!, { state: 'done' });
    phone.network(true);
    const { notifications } = phone.connection;
    await vi.waitFor(() => expect(notifications.dialog_queue).toHaveLength(1), patience);
    expect(notifications.dialog_queue[0]!.message).toMatch(
      /changed\nExtra 1: Yes\nExtra 2, .* is filled in: As long as a hand$/,
    );
  });
});

test('what is typed into a line that was added offline is there again after the server has got the line', async () => {
  const lines_of = async (sale: Record) => {
    const lines = sale.get_field('lines') as One2ManyField;
    lines.initialize(sale);
    await vi.waitFor(() => expect(lines.getRecords().length).toBeGreaterThan(0));
    return lines;
  };
  phone.network(false);
  const { sale, save } = await open_sale(1);
  (await lines_of(sale())).addRecord({ values: { product: 1, quantity: 61, price: 2.5 } });
  await save();
  (await lines_of(sale())).getRecords().at(-1)!.set_value('note', 'Ring twice');
  kept_forms(phone.connection).go_on();
  kept_forms(phone.connection).store();
  await vi.waitFor(() => expect([...phone.storage.entries.values()].join()).toContain('Ring twice'));
  await phone.close_app();

  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
  phone.network(true);
  await all_sent();
  const { screen, sale: again } = await open_sale(1);
  kept_forms(phone.connection).go_on();
  await vi.waitFor(() => expect(unsaved_in(screen)).toEqual([screen]), patience);
  const notes = (await lines_of(again())).getRecords().map(line => line.get_value('note'));
  expect(notes).toContain('Ring twice');
});
