import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { view_of } from '../../devserver/views';
import '..';
import type { Domain } from '../expr/types';
import type { One2ManyField } from '../fields/one2many/one2many';
import { keep_record, take_kept } from '../records/record/kept';
import type { Record } from '../records/record/record';
import { active, type } from '../records/record/testing';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { open_view, until } from '../screens/testing';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { phone, server, with_phone } from './testing';

// Like many servers, this one is also asked what follows from the quantity, and from the date of a sale.
for (const [view, name] of [
  [21, 'date'],
  [22, 'quantity'],
  [23, 'quantity'],
] as const)
  view_of(view)!.fields.find(field => field.name === name)!.on_change_method = true;
with_phone();

const patience = 60_000;
const product = (id: number) => ({ id, rec_name: `Product ${id}` });
const price_of = (id: number) => server.world.db.get('product', id)!.price;
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

function open_form(current_search: Domain) {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  return open_view(phone.connection, 21, { current_search }, {}, group);
}
async function open_sale(id = 1) {
  const form = await open_form([['id', '=', id]]);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  const line = () => lines.getRecords()[0] as Record;
  const choose = async (values: RecordValues, record = line()) => {
    for (const [name, value] of Object.entries(values)) record.get_field(name)!.choose(value, record);
    await record.answered();
    await active(form).answered();
  };
  return { lines, line, choose, save: () => form.save_active_record({ with_childs: true }) };
}
const stored = ({ id }: Record) => server.world.db.get('sale.line', id as number);
const made = () => server.world.db.all('sale.line').filter(({ note }) => note === 'Mine');

/** The device learns that the price follows from the product. */
beforeEach(async () => {
  const { choose } = await open_sale(2);
  await choose({ product: product(3) });
  await choose({ product: product(5) });
});

test.each([
  ['new', true],
  ['stored', false],
])(
  'a %s line whose product and quantity were chosen without a network gets its price in a save with one',
  async (_line, is_new) => {
    const { lines, line, choose, save } = await open_sale();
    phone.network(false);
    const edited = is_new ? (lines.addRecord({ values: { note: 'Mine' } }) as Record) : line();
    await choose({ product: product(4), quantity: 7 }, edited);
    phone.network(true);
    expect(await save()).toBeTruthy();
    expect(is_new ? made()[0] : stored(line())).toMatchObject({
      product: 4,
      quantity: 7,
      price: price_of(4),
    });
  },
);

test('no save leaves the price of the former product because answers got lost', async () => {
  const { line, choose, save } = await open_sale();
  phone.network(false);
  await choose({ product: product(4) });
  server.world.faults.add({ path: '/data/on_change', drop: 'before' });
  phone.network(true);
  expect(await save()).toBeFalsy();
  server.world.faults.clear();
  expect(await save()).toBeTruthy();
  await all_sent();
  expect(stored(line())).toMatchObject({ product: 4, price: price_of(4) });
});

test.each([
  ['refuses the product', { error: 'No price list' }],
  ['fails with it', { status: 500 }],
])(
  'a save stops once before a line keeps the price of its former product, if the server %s',
  async (_how, fault) => {
    const { line, choose, save } = await open_sale();
    const price = line().get_value('price');
    phone.network(false);
    await choose({ product: product(4) });
    server.world.faults.add({ path: '/data/on_change', ...fault });
    phone.network(true);
    expect(await save()).toBeFalsy();
    expect(phone.connection.notifications.snack_queue.map(({ level }) => level)).toEqual(['error']);
    expect(line().get_value('price')).toBe(price);
    expect(await save()).toBeTruthy();
    expect(stored(line())).toMatchObject({ product: 4, price });
  },
);

test('the price of a line is asked for if the server has none for its product', async () => {
  const { lines, choose, save } = await open_sale();
  server.world.db.get('product', 4)!.price = null;
  phone.network(false);
  const line = lines.addRecord({ values: { note: 'Mine', quantity: 1 } }) as Record;
  await choose({ product: product(4) }, line);
  expect(line.validate()).toBe(true);
  phone.network(true);
  expect(await save()).toBeFalsy();
  expect(line._errors).toEqual({ price: 'required' });
});

test.each([
  ['on its way', 3],
  ['refused', 0],
])(
  'a line can be changed with a network while the product that was corrected without one is %s',
  async (_state, quantity) => {
    const { line, choose, save } = await open_sale();
    phone.network(false);
    // The server takes no line of 0 pieces.
    await choose({ product: product(4), quantity });
    expect(await save()).toBeTruthy();
    const slow = server.world.faults.hold('/data/on_change');
    onTestFinished(() => slow.release());
    phone.network(true);
    await slow.ready;
    if (!quantity) {
      slow.release();
      await vi.waitFor(() => expect(phone.connection.notifications.dialog_queue).toHaveLength(1), patience);
    }
    const again = await open_sale();
    again.line().set_value('quantity', 5);
    expect(await again.save()).toBeTruthy();
    slow.release();
    await all_sent();
    expect(stored(line())).toMatchObject({ product: 4, quantity: 5, price: price_of(4) });
  },
);

test('the total of a sale waits for the price of a line that was saved without a network', async () => {
  const model = server.world.db.model('sale')!;
  const { on_change } = model;
  const answers = vi.spyOn(model, 'on_change').mockImplementation((values, changed, ...others) => ({
    ...on_change!(values, changed, ...others),
    ...(changed.includes('lines') && { comment: 'Proposed' }),
  }));
  onTestFinished(() => answers.mockRestore());
  const { lines, choose, save } = await open_sale();
  const sale = () => active(lines.parent as Screen);
  const add = (id: number) =>
    choose({ product: product(id), quantity: 10 }, lines.addRecord({ values: { note: 'Mine' } }) as Record);
  phone.network(false);
  await add(3);
  expect(await save()).toBeTruthy();
  await add(4);
  type(lines.parent as Screen, 'comment', 'Typed');
  const slow = server.world.faults.hold('*/_bulk_docs', 'request');
  phone.network(true);
  await slow.ready;
  await vi.waitFor(() => expect(sale().get_value('total')).toBeTruthy(), patience);
  await sale().answered();
  expect(sale().is_outdated('total')).toBe(true);
  slow.release();
  const sum = () =>
    lines
      .getRecords()
      .reduce((all, row) => all + Number(row.get_value('quantity')) * Number(row.get_value('price')), 0);
  await vi.waitFor(() => {
    expect(sale().is_outdated('total')).toBe(false);
    expect(sale().get_value('total')).toBeCloseTo(sum());
  }, patience);
  expect(sale().get_value('comment')).toBe('Typed');
});

test('the total of a sale is empty, and not "loading...", while the user keeps a line that the server has refused', async () => {
  const { choose, save } = await open_sale();
  phone.network(false);
  await choose({ product: product(4), quantity: 0 });
  expect(await save()).toBeTruthy();
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  const [question] = dialog_queue;
  await question!.callbackWrapper(question!.actions.find(({ name }) => name === 'Keep')!.callback);
  const sale = active((await open_sale()).lines.parent as Screen);
  expect([sale.get_value('total'), sale.is_outdated('total')]).toEqual([undefined, false]);
});

test('a free product that was entered without a network costs nothing', async () => {
  server.world.db.get('product', 4)!.price = 0;
  phone.network(false);
  const line = { id: -1, product: 4, quantity: 2, note: 'Mine' };
  await phone.connection.dispatch('POST', '/data/save', {
    model: 'sale',
    values: { 1: { id: 1, lines: [line] } },
  });
  phone.network(true);
  await vi.waitFor(() => expect(made()).toMatchObject([{ price: 0 }]), patience);
});

test.each([[null], [false], [0], ['']])(
  'a sale that is entered without a network is created if the server answers %j for the contact that a customer lacks',
  async nothing => {
    const { db } = server.world;
    const answers = vi
      .spyOn(db.model('sale')!, 'on_change')
      .mockImplementation(
        (_values, changed) => (changed.includes('party') ? { contact: nothing } : {}) as never,
      );
    onTestFinished(() => answers.mockRestore());
    const count = db.all('sale').length;
    phone.network(false);
    const form = await open_form([]);
    await until(() => active(form));
    type(form, 'party', { id: 3, rec_name: 'Customer' });
    type(form, 'date', '2026-03-10');
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    phone.network(true);
    await vi.waitFor(() => expect(db.all('sale').length).toBe(count + 1), 20_000);
  },
);

test('a date that is corrected without a network costs a sale no address, however quickly the device has learned', async () => {
  const { db } = server.world;
  const model = db.model('sale')!;
  const { defaults } = model;
  // New sales are for the customer of the counter.
  const of_counter = vi
    .spyOn(model, 'defaults')
    .mockImplementation(call => ({ ...defaults!(call), party: 2 }));
  onTestFinished(() => of_counter.mockRestore());
  const slow = server.world.faults.hold('/data/on_change');
  const created = await open_form([]);
  await slow.ready;
  type(created, 'date', '2026-03-08');
  slow.release();
  await active(created).answered();

  const { id, address } = db.all('sale').find(sale => sale.state === 'draft' && sale.address)!;
  const form = await open_form([['id', '=', id]]);
  phone.network(false);
  type(form, 'date', '2026-03-07');
  await active(form).answered();
  expect(active(form).get_value('address')).toBe(address);
});

test('17 m stay 17 m when their product is corrected without a network, although the server fills in an empty quantity', async () => {
  const model = server.world.db.model('sale.line')!;
  const { on_change } = model;
  const answers = vi.spyOn(model, 'on_change').mockImplementation((values, changed, ...others) => ({
    ...on_change!(values, changed, ...others),
    ...(changed.includes('product') && !values.quantity && { quantity: 1 }),
  }));
  onTestFinished(() => answers.mockRestore());
  const { lines, choose } = await open_sale(2);
  const begun = lines.addRecord({ values: { note: 'Mine' } }) as Record;
  await choose({ product: product(3) }, begun);
  expect(begun.get_value('quantity')).toBe(1);

  server.world.db.get('sale.line', 1)!.quantity = 17;
  const rope = await open_sale();
  phone.network(false);
  await rope.choose({ product: product(4) });
  expect(rope.line().get_value('quantity')).toBe(17);
  expect(await rope.save()).toBeTruthy();
  phone.network(true);
  await all_sent();
  expect(stored(rope.line())).toMatchObject({ product: 4, quantity: 17, price: price_of(4) });
});

test('a line that awaits its price is still complete after a restart without a network', async () => {
  const { lines, choose } = await open_sale();
  phone.network(false);
  const line = lines.addRecord({ values: { note: 'Mine', quantity: 2 } }) as Record;
  await choose({ product: product(4) }, line);
  const kept = JSON.parse(JSON.stringify(keep_record(line)));
  const again = lines.addRecord({ values: { ...kept.values } }) as Record;
  take_kept(again, kept);
  expect([again.awaits('price'), again.validate()]).toEqual([true, true]);
});

/** Where the product of a line is corrected without a network. Returns the save that follows with one. */
type Correction = (sale: Awaited<ReturnType<typeof open_sale>>) => Promise<() => Promise<unknown>>;
const corrections: [place: string, correct: Correction][] = [
  [
    'in its form',
    async ({ choose, line, lines, save }) => {
      lines.openMemberForm(line());
      await until(() => lines.open_screens[1]?.active_record, 'the form of the line');
      const form = lines.open_screens[1]!;
      await choose({ product: product(4) }, active(form));
      lines.confirmForm([active(form)], form.id, () => lines.return_to_list());
      return save;
    },
  ],
  [
    'before a restart',
    async ({ choose, line }) => {
      await choose({ product: product(4) });
      const kept = JSON.parse(JSON.stringify(keep_record(line())));
      phone.network(true);
      const again = await open_sale();
      take_kept(again.line(), kept);
      return again.save;
    },
  ],
  [
    'for the second time',
    async ({ choose, save }) => {
      await choose({ product: product(6) });
      await save();
      const again = await open_sale();
      await again.choose({ product: product(4) });
      return again.save;
    },
  ],
];
test.each(corrections)(
  'a line keeps its discount if its product is corrected without a network %s, and only other products bring one',
  async (_place, correct) => {
    const model = server.world.db.model('sale.line')!;
    const { on_change } = model;
    const answers = vi.spyOn(model, 'on_change').mockImplementation((values, changed, ...others) => ({
      ...on_change!(values, changed, ...others),
      ...(changed.includes('product') && values.product === 3 && { discount: 15 }),
    }));
    onTestFinished(() => answers.mockRestore());
    await (await open_sale(2)).choose({ product: product(3) });
    server.world.db.get('sale.line', 1)!.discount = 10;
    const sale = await open_sale();
    phone.network(false);
    const save = await correct(sale);
    phone.network(true);
    // The first press may still meet a question from the time without a network.
    expect((await save()) || (await save())).toBeTruthy();
    await all_sent();
    expect(server.world.db.get('sale.line', 1)).toMatchObject({
      product: 4,
      price: price_of(4),
      discount: 10,
    });
  },
);
