import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { models } from '../../../../devserver/data/models';
import { users } from '../../../../devserver/data/users';
import { type DevServer, start_server } from '../../../../devserver/server';
import '../../..';
import type { RecordValues, StoredRow } from '../../../records/types';
import type { Doubt } from '../../../session/connection/requests';
import type { PendingTransaction } from '../../documents';
import { Phone, with_short_pauses } from '../../testing';

let server: DevServer;
let phone: Phone;
/** The values of each save that the server has tried, with a refusal as "!". */
let tried: string[];
const patience = 60_000;
with_short_pauses();

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  phone = new Phone(server.url);
  tried = [];
});
afterEach(async () => {
  await phone.close_app();
  await server.close();
});

async function go_out(email = 'eva@example.com') {
  await phone.get_ready(email);
  phone.network(false);
  const { id } = users.find(user => user.email === email)!;
  const database = (server.sync as any).databases.get(id);
  const put = database.put.bind(database);
  // The server takes its time for each save.
  database.put = async (done: PendingTransaction) => {
    const { id: _, ...values }: RecordValues = Object.values(done.args?.values ?? {})[0] ?? {};
    tried.push(
      `${done.error ? '!' : ''}${Object.values(values).map(value => (Array.isArray(value) ? 'lines' : value))}`,
    );
    await new Promise(resolve => setTimeout(resolve, 30));
    return put(done);
  };
}
async function save(model: string, values: StoredRow): Promise<StoredRow> {
  const args = { model, values: { [values.id]: values } };
  const answer = (await phone.connection.dispatch('POST', '/data/save', args)) as { [id: string]: StoredRow };
  return answer[values.id]!;
}
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
const questions = () => phone.connection.notifications.dialog_queue.map(({ message }) => message);
const is_asked = () => vi.waitFor(() => expect(questions()).toHaveLength(1), patience);
const sale = () => server.world.db.get('sale', 1)!;

test('records are read after one plan, however many answers arrive at once', async () => {
  await go_out();
  const { store } = phone;
  await store.exclusively(async () => {});
  const planned = vi.spyOn(store.uploads, 'go_on');
  const runs = Array.from({ length: 9 }, () => store.getDoneTransactions());
  await phone.connection.dispatch('GET', '/data/get', {
    view_id: 50,
    model: 'movement',
    search: [],
    order: [],
  });
  expect(planned).toHaveBeenCalledTimes(1);
  await Promise.allSettled(runs);
});

test('the server gets each step of a record by itself, in order', async () => {
  await go_out();
  const { id } = await save('movement', { id: -1, reference: 'planned' });
  for (const reference of ['started', 'done']) await save('movement', { id, reference });
  phone.network(true);
  await all_sent();
  expect(tried).toEqual(['planned', 'started', 'done']);
});

test('a visit is not closed without its refused lines, and one question covers both', async () => {
  await go_out();
  await save('sale', { id: 1, lines: [{ id: -5, product: 3, quantity: 0, price: 5, note: 'New' }] });
  await save('sale', { id: 1, comment: 'Closed' });
  await save('sale', { id: 1, priority: 'urgent' });
  phone.network(true);
  await is_asked();
  expect(tried).toEqual(['!lines', '!lines,Closed,urgent']);
  expect(questions()[0]).toMatch(/At least 1\nLines: \n• Decaf coffee 250 g \(.*Quantity: 0/);
  expect(sale()).not.toMatchObject({ comment: 'Closed' });

  const search = [['note', '=', 'New']];
  const asked = { view_id: 22, model: 'sale.line', search, order: [] };
  const [line] = (await phone.connection.dispatch('GET', '/data/get', asked)) as StoredRow[];
  await save('sale', { id: 1, lines: [{ id: line!.id, quantity: 2 }] });
  await all_sent();
  expect(sale()).toMatchObject({ comment: 'Closed', priority: 'urgent' });
  expect(server.world.db.all('sale.line').filter(({ note }) => note === 'New')).toMatchObject([
    { quantity: 2 },
  ]);
});

test('changes of new records that are alike reach the right ones, though the server does not name them', async () => {
  await go_out('rita@example.com');
  const values = { title: 'Alike', state: 'open', start: '2026-03-10 08:00:00' };
  for (const description of ['one', 'two']) {
    const { id } = await save('task', { id: -1, ...values });
    await save('task', { id, description: 'typed' });
    await save('task', { id, description });
  }
  phone.network(true);
  await all_sent();
  const made = server.world.db.all('task').filter(({ title }) => title === 'Alike');
  expect(made.map(({ description }) => description)).toEqual(['one', 'two']);
});

test('later saves for a company that the user has left are sent, too', async () => {
  await go_out('rita@example.com');
  for (const remark of ['one', 'two', 'three']) await save('movement', { id: 1, remark });
  const upload = server.world.faults.hold({ path: '*/_changes' }, 'request');
  phone.network(true);
  await upload.ready;
  const { user_context } = phone.connection;
  await (user_context && user_context.updateUserContext({ portal_company: 2 }));
  upload.release();
  await vi.waitFor(() => expect(server.world.db.get('movement', 1)!.remark).toBe('three'), patience);
});

test('work of an older version, which sent all saves at once, arrives once', async () => {
  await go_out();
  const { id } = await save('movement', { id: -1, reference: 'OLD', quantity: 1 });
  for (const quantity of [2, 3]) await save('movement', { id, quantity });
  const lines = [{ id: -5, product: 3, quantity: 2, price: 5, note: 'New' }];
  for (const comment of ['one', 'two']) await save('sale', { id: 1, comment, lines });
  const { store } = phone;
  const all = await Promise.all(store.pending.own.map(id => store.outbox.read(id)));
  await store.structure.bulkDocs(all.map(each => ({ ...each, awaits: undefined }) as PendingTransaction));
  await phone.close_app();
  await phone.open_app();
  phone.network(true);
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
  await all_sent();
  const { db } = server.world;
  expect(db.all('movement').filter(({ reference }) => reference === 'OLD')).toMatchObject([{ quantity: 3 }]);
  expect(sale().comment).toBe('two');
  expect(db.all('sale.line').filter(({ note }) => note === 'New')).toHaveLength(2);
});

test.each([
  ['in a list of its own', ['sale', 'sale', 'sale.line']],
  ['within its record', ['sale.line', 'sale.line', 'sale']],
])('the last change of a line counts, also if it was saved %s', async (_, models) => {
  await go_out();
  const { id } = server.world.db.all('sale.line').find(line => line.sale === 1)!;
  for (const [at, model] of models.entries()) {
    const line = { id, quantity: 71 + at };
    await save(model, model === 'sale' ? { id: 1, lines: [line] } : line);
  }
  phone.network(true);
  await all_sent();
  expect(server.world.db.get('sale.line', id)!.quantity).toBe(73);
});

test.each([
  ['in a list of its own', ['sale', 'sale.line']],
  ['within its record', ['sale.line', 'sale']],
])(
  'nobody is asked about a wrong line that was corrected %s before the server has seen it',
  async (_, models) => {
    await go_out();
    for (const [at, model] of models.entries()) {
      const line = { id: 1, quantity: 7 * at };
      await save(model, model === 'sale' ? { id: 1, comment: 'With it', lines: [line] } : line);
    }
    phone.network(true);
    await all_sent();
    expect([server.world.db.get('sale.line', 1)!.quantity, sale().comment]).toEqual([7, 'With it']);
    expect(questions()).toEqual([]);
  },
);

test('a workflow step waits as long as the earlier saves of its record arrive one after another', async () => {
  await go_out();
  for (const remark of ['one', 'two', 'three']) await save('movement', { id: 2, remark });
  phone.network(true);
  let end_waiting = () => {};
  vi.mocked(setTimeout).mockImplementationOnce(work => {
    end_waiting = work;
    return 0 as unknown as NodeJS.Timeout;
  });
  const is_sent = phone.store.has_sent({ model: 'movement', ids: [2] });
  await vi.waitFor(() => expect(phone.store.pending.own.length).toBeLessThan(3), patience);
  end_waiting();
  expect(await is_sent).toBe(true);
});

test.each([false, true])(
  'a record reaches the server after the earlier saves of those that refer to it (online: %s)',
  async online => {
    await go_out();
    const { product } = server.world.db.get('movement', 2)!;
    for (const remark of ['arrived', 'delivered']) await save('movement', { id: 2, remark });
    phone.network(online);
    await save('product', { id: product, name: 'Closed' });
    phone.network(true);
    await all_sent();
    expect(tried).toEqual(['arrived', 'delivered', 'Closed']);
  },
);

test.each([
  ['new', 'without'],
  ['new', 'with'],
  ['known', 'without'],
])(
  'a product is ticked though a refused %s movement names it, also if saved %s network',
  async (kind, network) => {
    await go_out();
    const { product } = server.world.db.get('movement', 2)!;
    Object.assign(server.world.db.get('product', product)!, { active: false });
    await save('movement', {
      id: kind === 'new' ? -1 : 2,
      reference: '',
      quantity: 1,
      ...(kind === 'new' && { product }),
    });
    const close = () => save('product', { id: product, active: true });
    if (network === 'without') await close();
    phone.network(true);
    await is_asked();
    if (network === 'with') {
      await close();
      // The server may accept the movement now, so it is sent again. Until it is refused again, there is no question.
      await vi.waitFor(() => expect(tried.filter(each => each.startsWith('!'))).toHaveLength(2), patience);
    }
    await vi.waitFor(() => expect(server.world.db.get('product', product)!.active).toBe(true), patience);
    // Other work on the product doesn't begin, and the question stays.
    expect(await phone.store.may_begin({ model: 'product', ids: [product], is_whole: true })).toBe(false);
    await vi.waitFor(() => expect(questions()[0]).toContain('reference is required'), patience);
  },
);

test('a photo on a weak line holds up no other saves', async () => {
  await go_out();
  await save('movement', { id: 1, remark: 'x'.repeat(600_000) });
  for (const remark of ['one', 'two']) await save('movement', { id: 2, remark });
  const send = fetch;
  let arrive = () => {};
  const arriving = new Promise<void>(resolve => {
    arrive = resolve;
  });
  const sent = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
    if (String(init?.body ?? '').length > 600_000) await arriving;
    return send(address, init);
  });
  onTestFinished(() => sent.mockRestore());
  phone.network(true);
  await vi.waitFor(() => expect(server.world.db.get('movement', 2)!.remark).toBe('two'), patience);
  expect(phone.store.pending.waiting.has('movement:1')).toBe(true);
  arrive();
  await all_sent();
});

async function press(name: string) {
  const [dialog] = phone.connection.notifications.dialog_queue;
  await dialog!.callbackWrapper(dialog!.actions.find(each => each.name === name)!.callback);
}

test('a refused value is discarded without the notes that were saved after it', async () => {
  await go_out();
  await save('movement', { id: 2, reference: '', quantity: 7 });
  await save('movement', { id: 2, remark: 'Left at the door' });
  phone.network(true);
  await is_asked();
  expect(questions()[0]).toMatch(/Reference: -\nQuantity: 7$/);
  await press('Discard');
  await all_sent();
  expect(server.world.db.get('movement', 2)).toMatchObject({
    reference: 'M-00002',
    remark: 'Left at the door',
  });
});

test('a discarded choice does not arrive with a later save of the same field', async () => {
  const model = models.get('sale')!;
  const { check } = model;
  model.check = ({ comment }) => (comment === 'bad' ? { comment: 'Not so' } : {});
  onTestFinished(() => {
    model.check = check;
  });
  await go_out();
  await save('sale', { id: 1, comment: 'bad', priority: 'low' });
  await save('sale', { id: 1, priority: 'urgent' });
  phone.network(true);
  await is_asked();
  expect(questions()[0]).toContain('Urgent');
  await press('Discard');
  await all_sent();
  expect(sale()).toMatchObject({ priority: 'normal' });
});

test('what names a refused record waits for it, and other values go on', async () => {
  await go_out();
  const { id: product } = await save('product', { id: -1, name: 'Hat', code: 'HAT', price: -1 });
  await save('movement', { id: 2, product });
  await save('movement', { id: 2, remark: 'Later' });
  phone.network(true);
  await is_asked();
  await press('Keep');
  await vi.waitFor(() => expect(server.world.db.get('movement', 2)!.remark).toBe('Later'), patience);
  await save('product', { id: product, price: 3 });
  await all_sent();
  const { id } = server.world.db.all('product').find(({ name }) => name === 'Hat')!;
  expect(server.world.db.get('movement', 2)).toMatchObject({ product: id, remark: 'Later' });
});

test('a line that is corrected in its own list arrives before its sale is closed', async () => {
  await go_out();
  const { id } = server.world.db.all('sale.line').find(line => line.sale === 1)!;
  await save('sale', { id: 1, comment: 'Closed', lines: [{ id, quantity: 0 }] });
  phone.network(true);
  await is_asked();
  await save('sale.line', { id, quantity: 7 });
  await all_sent();
  expect(tried).toEqual(['!Closed,lines', '7', 'Closed']);
});

test('a refused change of a record that was made offline before names its new product by the id of the server', async () => {
  await go_out();
  const { id } = await save('movement', { id: -1, reference: 'Made' });
  phone.network(true);
  await all_sent();
  phone.network(false);
  const { created } = phone.store.pending;
  const product = await save('product', { id: -1, name: 'Hat', code: 'HAT', price: 3 });
  await save('movement', { id: created.get(id)!, product: product.id, reference: '' });
  phone.network(true);
  await is_asked();
  await vi.waitFor(() => expect(created.has(product.id)).toBe(true), patience);
  const [copy] = await phone.store.copies([`movement:${created.get(id)}`]);
  expect(copy!.product).toBe(created.get(product.id));
});

test('a missing value can be added although another record already refers to the refused one', async () => {
  await go_out();
  const { id: product } = await save('product', { id: -1, name: 'Hat', price: 1 });
  await save('movement', { id: 2, product });
  phone.network(true);
  await is_asked();
  await save('product', { id: product, code: 'HAT' });
  await all_sent();
  const { id } = server.world.db.all('product').find(({ code }) => code === 'HAT')!;
  expect(server.world.db.get('movement', 2)!.product).toBe(id);
});

test('a refused product gets the unit that it lacks, and the movement that names it follows', async () => {
  const model = models.get('product')!;
  const { check } = model;
  model.check = ({ unit }) => (unit === 'pallet' ? {} : { unit: 'Only pallets' });
  onTestFinished(() => {
    model.check = check;
  });
  await go_out();
  const { id: product } = await save('product', { id: -1, name: 'Hat', code: 'HAT', price: 3 });
  await save('movement', { id: 2, product, remark: 'Came' });
  await save('product', { id: product, active: true });
  phone.network(true);
  await is_asked();
  expect(tried).toEqual(['!Hat,HAT,3', '!Hat,HAT,3,true']);
  await save('product', { id: product, unit: 'pallet' });
  await all_sent();
  const { id } = server.world.db.all('product').find(({ code }) => code === 'HAT')!;
  expect(tried.slice(2)).toEqual(['Hat,HAT,3,true,pallet', `${id},Came`]);
});

test('a record whose save got no answer holds up no others if the server can not search for it', async () => {
  await go_out();
  server.world.faults.add({ path: '/data/get', drop: 'before' });
  const doubt: Doubt = { search: [['reference', '=', 'LOST']] };
  const args = { model: 'movement', values: { [-1]: { id: -1, reference: 'LOST', quantity: 1 } } };
  await phone.store.dispatch({ type: 'POST', path: '/app/v1/data/save', args, doubt });
  await save('movement', { id: 2, reference: '' });
  phone.network(true);
  await is_asked();
  expect(questions()[0]).toContain('reference is required');
});

test('what is left of a save without its discarded product belongs to its record, and arrives', async () => {
  await go_out();
  const { id: product } = await save('product', { id: -1, name: 'Hat', code: 'HAT', price: -1 });
  const made = await save('movement', { id: -1, reference: 'MADE', quantity: 1 });
  await save('movement', { id: made.id, product, remark: 'Typed' });
  phone.network(true);
  await is_asked();
  const { created } = phone.store.pending;
  await vi.waitFor(() => expect(created.has(made.id)).toBe(true), patience);
  phone.network(false);
  await press('Discard');
  const id = created.get(made.id)!;
  expect(phone.store.waiting_state('movement', id)).toBe('waiting');
  phone.network(true);
  await all_sent();
  expect(server.world.db.get('movement', id)!.remark).toBe('Typed');
});

test('a record can be deleted although one of its saves waits for a refused product', async () => {
  await go_out();
  const { id: product } = await save('product', { id: -1, name: 'Hat', code: 'HAT', price: -1 });
  await save('movement', { id: 2, product });
  phone.network(true);
  await is_asked();
  const about = { model: 'movement', ids: [2] };
  expect(await phone.store.may_begin(about)).toBe(true);
  await phone.connection.dispatch('POST', '/data/delete', { ids: [2], view: 50 });
  await vi.waitFor(() => expect(phone.store.pending.waiting).toEqual(new Set([`product:${product}`])));
});

test('each step that follows a correction reaches the server by itself', async () => {
  await go_out();
  await save('movement', { id: 2, reference: '' });
  phone.network(true);
  await is_asked();
  phone.network(false);
  tried = [];
  for (const reference of ['planned', 'started', 'done']) await save('movement', { id: 2, reference });
  phone.network(true);
  await all_sent();
  expect(tried).toEqual(['planned', 'started', 'done']);
});

test('a line that is changed without a network keeps its value when the answer to an earlier save arrives', async () => {
  await go_out();
  phone.network(true);
  const { id } = server.world.db.all('sale.line').find(line => line.sale === 1)!;
  const slow = server.world.faults.hold({ path: '/data/save' });
  const first = save('sale', { id: 1, lines: [{ id, quantity: 5 }] }).catch(() => {});
  await slow.ready;
  phone.network(false);
  await save('sale.line', { id, quantity: 9 });
  slow.release();
  await first;
  await phone.store.exclusively(async () => {});
  phone.network(true);
  await all_sent();
  expect(server.world.db.get('sale.line', id)!.quantity).toBe(9);
});

test('the question about a refused record stays while others arrive that name the same product', async () => {
  await go_out();
  const { product } = server.world.db.get('movement', 2)!;
  await save('movement', { id: -1, reference: '', quantity: 1, product });
  phone.network(true);
  await is_asked();
  const [question] = phone.connection.notifications.dialog_queue;
  phone.network(false);
  await save('movement', { id: -1, reference: 'NEXT', quantity: 1, product });
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.pending.own).toHaveLength(1), patience);
  expect(phone.connection.notifications.dialog_queue).toEqual([question]);
  expect(tried).toHaveLength(2);
});
