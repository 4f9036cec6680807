import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sale_models } from '../../../devserver/data/sales';
import { view_of } from '../../../devserver/views';
import '../..';
import type { RecordValues } from '../../records/types';
import { phone, server, with_phone } from '../testing';

const line_model = sale_models.find(({ name }) => name === 'sale.line')!;
const on_change = line_model.on_change!;
const quantity = view_of(23)!.fields.find(({ name }) => name === 'quantity')!;
/** As on a server that gives a discount for large quantities. Like many servers, it repeats all other values. */
beforeAll(() => void (quantity.on_change_method = true));
afterAll(() => void (quantity.on_change_method = undefined));
beforeEach(() => {
  vi.spyOn(line_model, 'on_change').mockImplementation((values, changed, db) => ({
    ...values,
    ...on_change(values, changed, db),
    discount: changed.includes('quantity') ? (values.quantity >= 10 ? 10 : 0) : (values.discount ?? 0),
  }));
});
with_phone();

const patience = 60_000;
/** The first line of a sale. */
const line_of = (sale: number) => server.world.db.all('sale.line').find(line => line.sale === sale)!;
async function save_line(sale: number, values: RecordValues) {
  const lines = [{ id: line_of(sale).id, ...values }];
  const args = { model: 'sale', values: { [sale]: { id: sale, lines } } };
  await phone.connection.dispatch('POST', '/data/save', args);
}
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

test('stored lines that are changed without a network get what follows, and keep what was typed', async () => {
  const price_of = (product: number) => server.world.db.get('product', product)!.price;
  const former = line_of(4).product;
  const cases: [sale: number, saves: RecordValues[], expected: RecordValues][] = [
    [1, [{ quantity: 10 }], { discount: 10 }],
    [2, [{ quantity: 10, discount: 0 }], { discount: 0 }],
    [3, [{ quantity: 10 }, { discount: 3 }], { discount: 3 }],
    [4, [{ product: 13 }, { product: former }], { product: former, price: price_of(former) }],
    [5, [{ product: 13 }], { product: 13, price: price_of(13), discount: 7 }],
  ];
  phone.network(false);
  for (const [sale, saves] of cases) for (const values of saves) await save_line(sale, values);
  // A colleague gives a discount meanwhile.
  line_of(5).discount = 7;
  phone.network(true);
  await all_sent();
  expect(cases.map(([sale]) => line_of(sale))).toMatchObject(cases.map(([, , expected]) => expected));
});

test('a changed quantity brings back no price that a colleague or an earlier save has replaced', async () => {
  const price = server.world.db.get('product', 3)!.price;
  phone.network(false);
  await save_line(1, { id: -1, product: 3, quantity: 2 });
  phone.network(true);
  await all_sent();
  phone.network(false);
  await save_line(2, { quantity: 3 });
  await save_line(3, { product: 3 });
  await save_line(3, { quantity: 3 });
  line_of(2).price = 1234;
  phone.network(true);
  await all_sent();
  expect([2, 3].map(line_of)).toMatchObject([
    { quantity: 3, price: 1234 },
    { quantity: 3, price },
  ]);
});

test('a sale whose customer is corrected without a network keeps no address of the former one', async () => {
  const { db } = server.world;
  const party = db.get('sale', 1)!.party === 3 ? 2 : 3;
  for (const address of db.all('address')) if (address.party === party) address.delivery = false;
  phone.network(false);
  await phone.connection.dispatch('POST', '/data/save', { model: 'sale', values: { 1: { id: 1, party } } });
  phone.network(true);
  await all_sent();
  expect(db.get('sale', 1)).toMatchObject({ party, address: null });
});

test('a discount that the server gave to a refused quantity does not outlive it', async () => {
  const check = vi.spyOn(line_model, 'check');
  onTestFinished(() => check.mockRestore());
  check.mockImplementation(({ quantity }) => (quantity === 10 ? { quantity: 'Too many' } : {}));
  phone.network(false);
  await save_line(1, { quantity: 10 });
  phone.network(true);
  const { notifications } = phone.connection;
  await vi.waitFor(() => expect(notifications.dialog_queue).toHaveLength(1), patience);
  await save_line(1, { quantity: 2 });
  await all_sent();
  expect(line_of(1)).toMatchObject({ quantity: 2, discount: 0 });
});

test('a value that follows and closes its line is left out only while other changes of the line wait', async () => {
  for (const sale of [1, 2]) line_of(sale).discount = 0;
  const closes = vi.spyOn(phone.store.closing, 'closes');
  closes.mockImplementation((_model, name, value) => name === 'discount' && value === 10);
  phone.network(false);
  await save_line(1, { quantity: 10 });
  await save_line(2, { quantity: 10 });
  await save_line(2, { note: 'Later' });
  phone.network(true);
  await all_sent();
  expect([1, 2].map(sale => line_of(sale).discount)).toEqual([10, 0]);
});
