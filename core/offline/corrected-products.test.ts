import { expect, test, vi } from 'vitest';
import '..';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Record } from '../records/record/record';
import { active, type } from '../records/record/testing';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { open_view, until } from '../screens/testing';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { phone, server, with_phone } from './testing';

with_phone();

const patience = 60_000;
const product = (id: number) => ({ id, rec_name: `Product ${id}` });
const price_of = (id: number) => server.world.db.get('product', id)!.price;
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

async function open_sale(id = 1) {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  const form = await open_view(phone.connection, 21, { current_search: [['id', '=', id]] }, {}, group);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  return { lines, save: () => form.save_active_record({ with_childs: true }) };
}
/** Fills in a line as its form does. */
async function choose(line: Record, values: RecordValues) {
  for (const [name, value] of Object.entries(values)) line.get_field(name)!.choose(value, line);
  await line.answered();
}
async function add_line(lines: One2ManyField, values: RecordValues) {
  const line = lines.addRecord({ values: { quantity: 2, note: 'Mine' } }) as Record;
  await choose(line, values);
  return line;
}
const made = () => server.world.db.all('sale.line').filter(({ note }) => note === 'Mine');

test('lines can be entered without a network although the price is required, and get it from the server', async () => {
  const online = await open_sale();
  await add_line(online.lines, { product: product(3) });
  await online.save();
  // The device must know this after a start without a network, too.
  await phone.close_app();
  phone.connected = false;
  await phone.open_app();
  await until(() => phone.connection.routes.length, 'the menu');
  const { lines, save } = await open_sale();
  const without_product = await add_line(lines, { price: 5 });
  const without_quantity = await add_line(lines, { product: product(4), quantity: null });
  expect([without_product.validate(), without_quantity.validate()]).toEqual([false, false]);
  lines.list_screen!.data.removeRecords([without_product, without_quantity]);
  for (const id of [4, 5]) {
    await add_line(lines, { product: product(id) });
    expect(await save()).toBeTruthy();
  }
  phone.network(true);
  await all_sent();
  expect(made().map(({ price }) => price)).toEqual([3, 4, 5].map(price_of));
});

test('a new line whose product is corrected when the network has gone gets the price of the last one', async () => {
  const { lines, save } = await open_sale();
  const form = await vi.waitFor(() => {
    const opened = lines.openFormView() as Screen;
    expect(opened).toBeTruthy();
    return opened;
  });
  await until(() => form.default_save_action && active(form)?.get_value('quantity'), 'a new line');
  type(form, 'note', 'Mine');
  type(form, 'product', product(3));
  await until(() => active(form).get_value('price') === price_of(3), 'the price of the first product');
  phone.network(false);
  type(form, 'product', product(4));
  await form.default_save_action!.execute([active(form)]);
  expect(await save()).toBeTruthy();
  phone.network(true);
  await all_sent();
  expect(made()).toMatchObject([{ product: 4, price: price_of(4) }]);
});

test('a stored line whose product is corrected without a network shows no price until the server has given the new one', async () => {
  const other = await open_sale(2);
  const [first] = other.lines.getRecords() as Record[];
  await choose(first!, { product: product(first!.get_value('product') === 3 ? 5 : 3) });
  const { lines, save } = await open_sale();
  const line = () => lines.getRecords()[0] as Record;
  phone.network(false);
  await choose(line(), { product: product(4) });
  const prices = [line().get_value('price')];
  for (const quantity of [3, 4]) {
    expect(await save()).toBeTruthy();
    prices.push(line().get_value('price'));
    await choose(line(), { quantity });
  }
  expect(await save()).toBeTruthy();
  expect(prices.map(price => price ?? null)).toEqual([null, null, null]);
  phone.network(true);
  await vi.waitFor(() => expect(line().get_value('price')).toBe(price_of(4)), patience);
  const stored = () => server.world.db.get('sale.line', line().id as number);
  await vi.waitFor(
    () => expect(stored()).toMatchObject({ product: 4, price: price_of(4), quantity: 4 }),
    patience,
  );
});

test('a line gets the price of its corrected product, although the app asked for it in vain during the save', async () => {
  const other = await open_sale(2);
  await choose(other.lines.getRecords()[0]!, { product: product(5) });
  const { lines, save } = await open_sale();
  const line = () => lines.getRecords()[0] as Record;
  phone.network(false);
  await choose(line(), { product: product(4) });
  const { store } = phone;
  const dispatch = store.dispatch.bind(store);
  vi.spyOn(store, 'dispatch').mockImplementation(async request => {
    if (request.path.endsWith('/data/save')) {
      line().ask_again();
      await line().answered();
    }
    return dispatch(request);
  });
  expect(await save()).toBeTruthy();
  expect(line()._changed).toEqual({});
  await add_line(lines, { product: product(3) });
  phone.network(true);
  await vi.waitFor(() => expect(line().get_value('price')).toBe(price_of(4)), patience);
});

test('a price that was typed without a network and emptied again comes from the server', async () => {
  const online = await open_sale(2);
  await add_line(online.lines, { product: product(3) });
  const { lines, save } = await open_sale();
  phone.network(false);
  const line = await add_line(lines, { product: product(4), price: 5 });
  await choose(line, { price: null });
  expect(await save()).toBeTruthy();
  phone.network(true);
  await all_sent();
  expect(made()).toMatchObject([{ product: 4, price: price_of(4) }]);
});

test('a stored line shows no price of its former product without a network, once two new lines got theirs', async () => {
  const online = await open_sale(2);
  for (const id of [3, 5]) await add_line(online.lines, { product: product(id) });
  const { lines } = await open_sale();
  phone.network(false);
  const [line] = lines.getRecords() as Record[];
  await choose(line!, { product: product(4) });
  expect([line!.awaits('price'), line!.get_value('quantity')]).toEqual([true, 1]);
});

test('a line made without a network can be corrected while the server creates it and its list is read', async () => {
  const online = await open_sale(2);
  await add_line(online.lines, { product: product(3) });
  const { lines, save } = await open_sale();
  phone.network(false);
  await add_line(lines, { product: product(3) });
  expect(await save()).toBeTruthy();
  const line = lines.getRecords().find(row => row.get_value('note') === 'Mine') as Record;
  const opened = lines.openFormView(line) as Screen;
  await until(() => opened.default_save_action && active(opened), 'the form of the line');
  type(opened, 'quantity', 50);
  const { store } = phone;
  const on_sent = store.on_sent.bind(store);
  const told = new Promise<void>(resolve => {
    vi.spyOn(store, 'on_sent').mockImplementation(async copies => {
      await until(() => !phone.connection.offline_mode, 'the network');
      await all_sent();
      await vi.waitFor(async () => {
        await lines.list_screen!.data.loadData(false, false, { unasked: true });
        expect(lines.getRecords().every(({ id }) => Number(id) > 0)).toBe(true);
      }, patience);
      on_sent(copies);
      resolve();
    });
  });
  phone.network(true);
  await told;
  expect(await opened.default_save_action!.execute([active(opened)])).toBeTruthy();
  expect(await save()).toBeTruthy();
  await all_sent();
  expect(made()).toMatchObject([{ product: 3, quantity: 50 }]);
});
