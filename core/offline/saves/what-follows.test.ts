import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { sale_models } from '../../../devserver/data/sales';
import '../..';
import type { RecordValues, StoredRow } from '../../records/types';
import { quiet } from '../../testing';
import { phone, server, with_phone } from '../testing';
import { without_outdated } from './outdated';

const patience = 60_000;
/** People may leave the price empty: with a network, the server fills it in when they choose a product. */
const price_field = sale_models.find(({ name }) => name === 'sale.line')!.fields.price!;
beforeAll(() => void (price_field.required = false));
afterAll(() => void (price_field.required = true));
with_phone();

async function save(model: string, values: StoredRow): Promise<number> {
  const args = { model, values: { [values.id]: values } };
  const saved = (await phone.connection.dispatch('POST', '/data/save', args)) as { [id: string]: StoredRow };
  return Object.values(saved)[0]!.id;
}
/** Adds a line to the first sale without a network. Gives its id on the device. */
async function add_line(values: RecordValues = {}): Promise<number> {
  phone.network(false);
  await save('sale', {
    id: 1,
    lines: [{ id: -1, product: 3, quantity: 2, note: 'Made offline', ...values }],
  });
  return [...phone.store.pending.new_copies('sale.line').keys()].map(copy => Number(copy.split(':')[1]))[0]!;
}
const change_product = (product: number) => save('sale', { id: 1, lines: [{ id: 1, product }] });
/** The price of the first line, as the device shows it. */
async function price_shown(): Promise<unknown> {
  const [line] = await without_outdated(phone.store, 'sale.line', [{ id: 1, price: 1 }]);
  return line!.price;
}
const price_of = (product: number) => server.world.db.get('product', product)!.price;
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);
const lines_sent = () => server.world.db.all('sale.line').filter(({ note }) => note === 'Made offline');
const asked = () =>
  vi.waitFor(() => expect(phone.connection.notifications.dialog_queue).toHaveLength(1), patience);

test.each([
  [undefined, 16.9],
  [null, 16.9],
  [0, 0],
  [5, 5],
])('a line made offline with the price %s arrives with %d', async (price, expected) => {
  await add_line({ price });
  phone.network(true);
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 3, quantity: 2, price: expected }]);
});

test('a sale made offline gets the contact and address of its customer, and its lines their prices', async () => {
  phone.network(false);
  const lines = [3, 4].map((product, at) => ({ id: -1 - at, product, quantity: 2, note: 'Made offline' }));
  await save('sale', { id: -1, party: 2, contact: null, comment: 'New', lines });
  phone.network(true);
  await all_sent();
  const sale = server.world.db.all('sale').find(({ comment }) => comment === 'New')!;
  expect(sale.address && sale.contact).toBeTruthy();
  expect(lines_sent().map(({ price }) => price)).toEqual([3, 4].map(price_of));
});

test.each([
  ['quantity', { quantity: 7 }, 3],
  ['product and quantity', { product: 4, quantity: 7 }, 4],
])('a refused line whose %s is corrected gets the price of its product', async (_case, values, product) => {
  const id = await add_line({ quantity: 0 });
  phone.network(true);
  await asked();
  await save('sale', { id: 1, lines: [{ id, ...values }] });
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product, quantity: 7, price: price_of(product) }]);
});

test.each([
  ['a new line', () => add_line({ price: 5 })],
  ['a changed line', () => change_product(8)],
])(
  'from %s that was sent, the device learns that the price follows from the product',
  async (_case, work) => {
    phone.network(false);
    await work();
    expect(await price_shown()).not.toBe(undefined);
    phone.network(true);
    await all_sent();
    phone.network(false);
    await change_product(4);
    expect(await price_shown()).toBe(undefined);
  },
);

test('a comment that the server writes in its own way stays in sight when the customer is changed later', async () => {
  const answers = vi.spyOn(sale_models.find(({ name }) => name === 'sale')!, 'on_change');
  answers.mockImplementation(({ comment }) => ({ comment: String(comment).toUpperCase() }));
  onTestFinished(() => answers.mockRestore());
  phone.network(false);
  await save('sale', { id: -1, party: 2, comment: 'Ring twice' });
  phone.network(true);
  await all_sent();
  phone.network(false);
  await save('sale', { id: 1, party: 3 });
  const [sale] = await without_outdated(phone.store, 'sale', [{ id: 1, comment: 'Mine' }]);
  expect(sale!.comment).toBe('Mine');
});

test('a line whose product is changed before it is sent gets the price of the last one', async () => {
  const id = await add_line();
  await save('sale', { id: 1, lines: [{ id, product: 4 }] });
  phone.network(true);
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 4, price: price_of(4) }]);
});

test.each([false, true])(
  'a line whose product is changed before the device has its price gets that of the last one (after a restart: %s)',
  async has_ended => {
    const id = await add_line();
    phone.network(true);
    await vi.waitFor(() => expect(lines_sent()).toHaveLength(1), { timeout: patience, interval: 1 });
    phone.network(false);
    await save('sale', { id: 1, lines: [{ id, product: 4 }] });
    if (has_ended) {
      await phone.close_app();
      phone.connected = true;
      await phone.open_app();
    } else phone.network(true);
    await vi.waitFor(() => expect(lines_sent()[0]!.product).toBe(4), patience);
    expect(lines_sent()).toMatchObject([{ price: price_of(4) }]);
  },
);

test.each([true, false])(
  'a sale whose customer is changed while the server is asked keeps no address of the former one (another one: %s)',
  async has_address => {
    const addresses = server.world.db.all('address').filter(({ party }) => party === 3);
    for (const address of addresses) address.delivery = has_address;
    phone.network(false);
    const id = await save('sale', { id: -1, party: 2, comment: 'New' });
    const { ready, release } = server.world.faults.hold('/data/on_change');
    phone.network(true);
    await ready;
    await save('sale', { id, party: 3 });
    release();
    await all_sent();
    const { party, address } = server.world.db.all('sale').find(({ comment }) => comment === 'New')!;
    expect([party, address]).toEqual([3, has_address ? addresses[0]!.id : null]);
  },
);

test('a line keeps the price of its product while the server refuses another product', async () => {
  const id = await add_line();
  await save('sale', { id: 1, lines: [{ id, product: 4 }] });
  const check = vi.spyOn(sale_models.find(({ name }) => name === 'sale.line')!, 'check');
  check.mockImplementation(({ product }) => (product === 4 ? { product: 'Sold out' } : {}));
  phone.network(true);
  await asked();
  expect(lines_sent()).toMatchObject([{ product: 3, price: price_of(3) }]);
  await save('sale', { id: 1, lines: [{ id, product: 5 }] });
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 5, price: price_of(5) }]);
});

test.each([
  ['gets its price although two answers are lost', { drop: 'before', times: 2 }, 16.9],
  ['gets its price although the server is too busy at first', { status: 429, times: 1 }, 16.9],
  ['gets its price although the server fails at first', { status: 500, times: 1 }, 16.9],
  ['leaves without the price if the server never answers', { drop: 'before' }, undefined],
] as const)('a line %s', async (_case, fault, price) => {
  server.world.faults.add({ path: '/data/on_change', ...fault });
  await add_line();
  phone.network(true);
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 3 }]);
  expect(lines_sent()[0]!.price ?? undefined).toBe(price);
});

test('a line for which the server fails costs its sale neither the address nor the other prices', async () => {
  const model = sale_models.find(({ name }) => name === 'sale.line')!;
  const on_change = model.on_change!;
  vi.spyOn(model, 'on_change').mockImplementation((values, ...others) => {
    if (values.quantity === 99) throw new Error('A script has failed');
    return on_change(values, ...others);
  });
  phone.network(false);
  const lines = [99, 1, 1, 1, 1, 1].map((quantity, at) => ({
    id: -1 - at,
    product: 3,
    quantity,
    note: 'Made offline',
  }));
  await save('sale', { id: -1, party: 2, contact: null, comment: 'New', lines });
  phone.network(true);
  await all_sent();
  const sale = server.world.db.all('sale').find(({ comment }) => comment === 'New')!;
  expect(sale.address && sale.contact).toBeTruthy();
  expect(lines_sent().map(({ price }) => price)).toEqual([undefined, 16.9, 16.9, 16.9, 16.9, 16.9]);
});

test('a line does not leave without its price because the network goes while the server is asked', async () => {
  const { ready, release } = server.world.faults.hold({ path: '/data/on_change', drop: 'before' });
  await add_line();
  phone.network(true);
  await ready;
  phone.network(false);
  release();
  for (let times = 0; times < 20 && !lines_sent().length; times++) await quiet(server);
  phone.network(true);
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 3, price: 16.9 }]);
});

test('a line leaves although the network goes each time while the server is asked', async () => {
  await add_line();
  for (let breaks = 0; breaks < 3; breaks++) {
    const { ready, release } = server.world.faults.hold({ path: '/data/on_change', drop: 'before' });
    phone.network(true);
    await ready;
    phone.network(false);
    release();
  }
  const { ready, release } = server.world.faults.hold('/data/on_change');
  phone.network(true);
  const asked = ready.then(() => 'asked');
  const sent = all_sent().then(() => lines_sent().length);
  expect(await Promise.race([asked, sent])).toBe(1);
  release();
});

test('a line still gets its price after the server was out of order for long', async () => {
  await add_line();
  server.world.faults.add({ path: '/data/on_change', drop: 'before' });
  phone.network(true);
  for (let tries = 0; tries < 4; tries++) {
    const { ready, release } = server.world.faults.hold({ path: '*/_bulk_docs', drop: 'before' });
    // The pauses between the attempts become longer and longer. Don't wait for them.
    const again = setInterval(() => phone.store.uploads.go_on(), 20);
    await ready;
    clearInterval(again);
    release();
  }
  server.world.faults.clear();
  phone.network(false);
  phone.network(true);
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 3, price: 16.9 }]);
});

test('a line arrives once if the network goes while the server is asked for its price', async () => {
  const { ready, release } = server.world.faults.hold('/data/on_change');
  const id = await add_line();
  phone.network(true);
  await ready;
  // The user can go on working meanwhile.
  await save('sale', { id: 1, lines: [{ id, quantity: 5 }] });
  phone.network(false);
  phone.network(true);
  release();
  await all_sent();
  expect(lines_sent()).toMatchObject([{ product: 3, quantity: 5, price: 16.9 }]);
});
