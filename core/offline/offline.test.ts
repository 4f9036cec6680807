import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import { compile_script } from '../expr/scripts';
import type { Clause } from '../expr/types';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { ViewDefinition } from '../screens/types';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { ask_before_leaving } from '../session/unsaved-work';
import { change_delays } from '../testing';
import { read_document } from './documents';
import { denied } from './saves/outbox';
import { lose_answer, Phone, with_short_pauses } from './testing';

let server: DevServer;
let phone: Phone;
const eva = 5;
const patience = 60_000;
with_short_pauses();

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  const { db } = server.world;
  for (const { id } of db.all('movement')) if (id > 120) db.remove('movement', id);
  phone = new Phone(server.url);
});
afterEach(async () => {
  await phone.close_app();
  await server.close();
});

const movement = (id: number) => server.world.db.get('movement', id)!;
const named = (reference: string) =>
  server.world.db.all('movement').filter(row => row.reference === reference);
const get = (args: object): Promise<any> =>
  phone.connection.dispatch('GET', '/data/get', { view_id: 50, model: 'movement', order: [], ...args });
const read = (...search: unknown[]) => get({ search });
const save = (values: { id: number; [name: string]: unknown }): Promise<any> =>
  phone.connection.dispatch('POST', '/data/save', { values: { [values.id]: values }, model: 'movement' });
const remove = (id: number) =>
  phone.connection.dispatch('POST', '/data/delete', { ids: [id], view: 50 }) as Promise<unknown>;
const saves = () => server.world.requests.filter(({ path }) => path === '/data/save').length;

const ready = (email?: string) => phone.get_ready(email);
const all_sent = () => vi.waitFor(() => expect(phone.store.pending_transaction_qty).toBe(0), patience);

test('offline work survives a restart and reaches the server once and in order', async () => {
  await ready();
  phone.network(false);
  await save({ id: 1, remark: 'one' });
  await save({ id: 1, remark: 'two' });
  const [made, other] = [
    (await save({ id: -1, reference: 'NEW-1', quantity: 3, date: '2026-03-10', product: 1 }))['-1'],
    (await save({ id: -1, reference: 'NEW-2', quantity: 4 }))['-1'],
  ];
  expect(made.id).not.toBe(other.id);
  expect(made['product.']).toMatchObject({ id: 1, rec_name: expect.any(String) });
  await save({ id: made.id, quantity: 5 });

  await phone.close_app();
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0));
  expect(phone.connection.offline_mode).toBe(true);
  expect((await read(['id', '=', 1]))[0].remark).toBe('two');
  expect(await read(['reference', 'like', 'NEW%'])).toHaveLength(2);
  expect(phone.store.pending_transaction_qty).toBe(5);
  expect(await phone.connection.ensureRouteDefinition(51)).toMatchObject({ type: 'form' });
  expect(named('NEW-1')).toEqual([]);

  phone.network(true);
  await all_sent();
  expect(movement(1).remark).toBe('two');
  expect([...named('NEW-1'), ...named('NEW-2')]).toMatchObject([{ quantity: 5 }, { quantity: 4 }]);
  await vi.waitFor(async () => {
    expect(await server.sync.documents(eva, 'pending_transactions:')).toEqual([]);
  }, patience);

  phone.network(false);
  const ids = (await read(['reference', 'like', 'NEW%'])).map((row: any) => row.id);
  expect(ids.toSorted()).toEqual([...named('NEW-1'), ...named('NEW-2')].map(({ id }) => id));
});

test('sends the photos of a day in several requests, because gateways refuse large ones', async () => {
  await ready();
  phone.network(false);
  const data = 'x'.repeat(300_000);
  for (const id of [1, 2]) await save({ id, photo: { name: 'box.png', data } });
  for (const id of [3, 4]) await save({ id, remark: 'small' });
  const sent = vi.spyOn(globalThis, 'fetch');
  onTestFinished(() => sent.mockRestore());
  phone.network(true);
  await all_sent();
  const bodies = sent.mock.calls.flatMap(([address, init]) =>
    String(address).endsWith('/_bulk_docs') ? String(init!.body) : [],
  );
  const saves = bodies.map(body => JSON.parse(body).docs.filter((doc: any) => doc.status === 'new').length);
  expect(saves.slice(0, 2)).toEqual([3, 1]);
});

test('a photo that waits is seen in its form, but kept only in the save that sends it', async () => {
  await ready();
  phone.network(false);
  const data = 'x'.repeat(50_000);
  const photo = { id: -1, name: 'leak.jpg', type: 'image/jpeg', data, data_changed: true };
  expect(await save({ id: 1, photo })).toMatchObject({ 1: { photo } });
  expect(await save({ id: 1, remark: 'later' })).toMatchObject({ 1: { photo, remark: 'later' } });
  await phone.close_app();
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0));
  const open_form = () => get({ view_id: 51, search: [['id', '=', 1]] });
  expect(await open_form()).toMatchObject([{ photo, remark: 'later' }]);
  const stored = await phone.store.records.allDocs({ include_docs: true });
  const listed = await read(['id', '=', 1]);
  expect(listed).toMatchObject([{ photo: { name: 'leak.jpg' } }]);
  expect(JSON.stringify([stored, listed])).not.toContain('xxx');

  const upload = server.world.faults.hold({ path: '/sync/*' });
  phone.network(true);
  expect(await open_form()).toMatchObject([{ photo }]);
  upload.release();
  await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
  expect(movement(1)).toMatchObject({ photo: { data }, remark: 'later' });
  phone.network(false);
  expect(await open_form()).toMatchObject([{ photo: { name: 'leak.jpg', data_changed: false } }]);
});

test('a photo that is too large for the server holds up nothing else, and can be replaced', async () => {
  await ready();
  phone.network(false);
  const large = 'x'.repeat(600_000);
  await save({ id: 1, remark: large, quantity: 5 });
  const [made] = Object.values<any>(await save({ id: -1, reference: 'NEW-1', remark: large }));
  const [wrong] = Object.values<any>(await save({ id: -1, reference: 'NEW-2', remark: large }));
  await save({ id: 2, remark: 'small' });
  const send = fetch;
  let limit = 500_000;
  const sent = vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
    const is_refused = String(address).endsWith('/_bulk_docs') && String(init!.body).length > limit;
    return is_refused ? Promise.resolve(Response.json({}, { status: 413 })) : send(address, init);
  });
  onTestFinished(() => sent.mockRestore());
  phone.network(true);
  await vi.waitFor(() => expect(movement(2).remark).toBe('small'), patience);
  await vi.waitFor(() => expect(phone.store.pending_transaction_qty).toBe(3), patience);
  const errors = async () => (await phone.store.waiting_records()).map(({ error }) => error);
  await vi.waitFor(async () => expect(await errors()).toEqual([denied, denied, denied]), patience);
  expect(await remove(wrong.id)).toEqual({ result: null });
  await save({ id: made.id, remark: 'smaller' });
  await vi.waitFor(() => expect(named('NEW-1')).toMatchObject([{ remark: 'smaller' }]), patience);
  await save({ id: 1, quantity: 7 });
  await vi.waitFor(() => expect(movement(1).quantity).toBe(7), patience);

  limit = Number.POSITIVE_INFINITY;
  await phone.connection.reSync();
  await all_sent();
  expect(movement(1)).toMatchObject({ remark: large, quantity: 7 });
});

test('small saves reach a server that takes them only one by one', async () => {
  await ready();
  phone.network(false);
  for (const id of [1, 2, 3]) await save({ id, remark: 'x'.repeat(5000) });
  const send = fetch;
  const sent = vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
    const is_refused = String(address).endsWith('/_bulk_docs') && String(init!.body).length > 8000;
    return is_refused ? Promise.resolve(Response.json({}, { status: 413 })) : send(address, init);
  });
  onTestFinished(() => sent.mockRestore());
  phone.network(true);
  await all_sent();
  expect(snack_texts(phone.connection)).toEqual([]);
});

test('sends waiting work again after the server has lost it', async () => {
  // The server receives work, but carries it out only after the loss.
  vi.spyOn(server.sync as any, 'follow').mockReturnValueOnce(undefined);
  await ready();
  const at_server = async () => (await server.sync.documents(eva, 'pending_transactions:')).length;
  phone.network(false);
  await save({ id: 1, remark: 'one' });
  phone.network(true);
  await vi.waitFor(async () => expect(await at_server()).toBe(1), patience);
  await server.sync.reset();
  await save({ id: 1, remark: 'two' });
  await save({ id: 2, remark: 'other' });
  await vi.waitFor(() => expect(movement(2).remark).toBe('other'), patience);

  phone.network(false);
  phone.network(true);
  await all_sent();
  expect(movement(1).remark).toBe('two');
});

test.each([
  ['a save does', 'typed'],
  ['a photo does', 'photo'.repeat(200_000)],
])(
  'when the network returns, %s not wait for a request that got lost in the former one',
  async (_, remark) => {
    await ready();
    phone.network(false);
    await save({ id: 1, remark });
    const lost = server.world.faults.hold('*/_bulk_docs', 'request');
    phone.network(true);
    await lost.ready;
    phone.network(false);
    phone.network(true);
    await vi.waitFor(() => expect(movement(1).remark === remark).toBe(true));
    lost.release();
    await all_sent();
  },
);

test('a save is kept on the device also when counting the waiting saves fails', async () => {
  await ready();
  phone.network(false);
  const { views } = phone.store;
  const query = views.query.bind(views);
  vi.spyOn(views, 'query').mockImplementation(async name => {
    if (name.startsWith('pending_transactions')) throw new RangeError('The script has no room for this');
    return query(name);
  });
  expect(await save({ id: 1, remark: 'one' })).toMatchObject({ 1: { remark: 'one' } });
  expect([phone.store.pending_transaction_qty, snack_texts(phone.connection)]).toEqual([1, []]);
});

test('an interrupted first synchronisation does not count, and is continued once', async () => {
  const structure = server.world.faults.hold('/sync/*');
  await phone.sign_in('eva@example.com');
  await vi.waitFor(() => expect(phone.store.status.records).toBe('synced'), patience);
  phone.network(false);
  structure.release();
  expect(phone.store.last_sync).toBeUndefined();
  phone.network(true);
  phone.network(false);
  phone.network(true);
  const follow = vi.spyOn(phone.store, 'start_structure_sync');
  await vi.waitFor(() => expect(phone.store.last_sync).toMatch(/GMT/), patience);
  expect(follow).toHaveBeenCalledTimes(1);
});

test.each([
  ['the upload breaks off', { path: '*/_bulk_docs', drop: 'before' }],
  ['the answer to the upload is lost', { path: '*/_bulk_docs', drop: 'after' }],
  ['the comparison with the server breaks off', { path: '*/_revs_diff', drop: 'after' }],
  ['the download of the result breaks off', { path: '*/_bulk_get', drop: 'before' }],
  ['the progress can not be read', { path: '*/_local/*', drop: 'after' }],
  ['the changed records can not be read', { path: '/data/get', status: 500 }],
] as const)('loses and doubles nothing when %s', async (_case, fault) => {
  await ready();
  phone.network(false);
  await save({ id: 1, remark: 'typed' });
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  await save({ id: made.id, quantity: 4 });
  server.world.faults.add({ ...fault, times: 2 });
  phone.network(true);
  await all_sent();
  await vi.waitFor(() => expect(server.world.faults.list()).toEqual([]), patience);
  expect(movement(1).remark).toBe('typed');
  expect(named('NEW')).toMatchObject([{ quantity: 4 }]);
  expect((await phone.store.pool.get('movement').stored(['movement:1'])).get('movement:1')).toMatchObject({
    remark: 'typed',
  });
});

test('a write does not overtake an earlier one that waits, and a refused one stays on the device', async () => {
  await ready();
  phone.network(false);
  await save({ id: 1, remark: 'older', quantity: 7 });
  await save({ id: 2, reference: '' });
  server.world.faults.add({ path: '/sync/*', drop: 'before' });
  phone.network(true);
  server.world.requests.length = 0;
  expect(await save({ id: 1, remark: 'newer' })).toMatchObject({ 1: { remark: 'newer', quantity: 7 } });
  expect(saves()).toBe(0);
  await save({ id: 3, remark: 'at once' });
  expect([saves(), movement(3).remark]).toEqual([1, 'at once']);

  server.world.faults.clear();
  await vi.waitFor(() => expect(phone.store.pending_transaction_qty).toBe(1), patience);
  expect(movement(1)).toMatchObject({ remark: 'newer', quantity: 7 });
  expect(movement(2).reference).toBe('M-00002');
  await phone.store.resync();
  phone.network(false);
  expect(await read(['id', 'in', [1, 2, 3]])).toMatchObject([
    { remark: 'newer' },
    { reference: '' },
    { remark: 'at once' },
  ]);
  expect(phone.store.pending_transaction_qty).toBe(1);
  const [kept] = await server.sync.documents(eva, 'pending_transactions:');
  expect(JSON.stringify(kept)).not.toContain(phone.connection.token);
});

test('tells the user what the server refused, and the next save corrects it', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, quantity: 3, remark: 'first' }))['-1'];
  await save({ id: made.id, remark: 'second' });
  await save({ id: 2, reference: '', remark: 'third' });
  await save({ id: 2, quantity: 9, remark: 'fourth' });
  phone.network(true);
  const told = () => phone.connection.notifications.dialog_queue.map(({ message }) => message).join();
  await vi.waitFor(() => expect(told()).toMatch(/reference is required\nQuantity: 3/), patience);
  const page = async (offset: number) =>
    (await get({ search: [], limit: 5, offset })).map((row: any) => row.id);
  expect([await page(0), await page(5)]).toEqual([
    [made.id, 1, 2, 3, 4, 5],
    [6, 7, 8, 9, 10],
  ]);
  const [question] = phone.connection.notifications.dialog_queue;
  await question!.callbackWrapper(question!.actions.find(({ name }) => name === 'Keep')!.callback);
  // "Discard" would not give up the later quantity.
  const first = /M-00002: reference is required\nReference: -\nRemark: fourth$/;
  await vi.waitFor(() => expect(told()).toMatch(first), patience);

  await save({ id: made.id, reference: 'MADE', remark: 'last' });
  await vi.waitFor(() => expect(named('MADE')).toMatchObject([{ quantity: 3, remark: 'last' }]), patience);
  phone.network(false);
  await save({ id: 2, reference: 'FIXED' });
  phone.network(true);
  await all_sent();
  expect(movement(2)).toMatchObject({ reference: 'FIXED', quantity: 9, remark: 'fourth' });
  expect(named('MADE')).toMatchObject([{ quantity: 3, remark: 'last' }]);
});

test('asks about a refused save only if the later ones of its record have not corrected it', async () => {
  await ready();
  phone.network(false);
  await save({ id: 2, reference: '' });
  await save({ id: 2, reference: 'FIXED' });
  await save({ id: 3, reference: '', remark: 'older' });
  await save({ id: 3, remark: 'newer' });
  const { store } = phone;
  phone.network(true);
  await vi.waitFor(() => expect(store.pending.own).toHaveLength(1), patience);
  const told = () => phone.connection.notifications.dialog_queue.map(({ message }) => message);
  await vi.waitFor(() => expect(told()).toEqual([expect.stringContaining('newer')]), patience);
  expect(movement(2).reference).toBe('FIXED');
  expect([store.waiting_state('movement', 2), store.waiting_state('movement', 3)]).toEqual([
    undefined,
    'refused',
  ]);
  expect(await store.has_sent({ model: 'movement', ids: [2, 3] })).toBe(true);
  for (const online of [true, false]) {
    phone.network(online);
    expect(await read(['id', 'in', [2, 3]])).toMatchObject([
      { reference: 'FIXED' },
      { reference: '', remark: 'newer' },
    ]);
  }
});

test('correcting the refused field also sends the other fields of that save', async () => {
  await ready();
  phone.network(false);
  await save({ id: 2, reference: '', remark: 'typed', quantity: 7 });
  await save({ id: 3, reference: '', remark: 'typed', quantity: 7 });
  await save({ id: 3, reference: 'LATER', quantity: 8 });
  phone.network(true);
  const { store } = phone;
  await vi.waitFor(() => expect(store.waiting_state('movement', 2)).toBe('refused'), patience);
  const [refused] = store.pending.transactions_of('movement:2');
  phone.network(false);
  await save({ id: 2, reference: 'FIXED' });
  const { dialog_queue } = phone.connection.notifications;
  dialog_queue.splice(0);
  // The question was on its way.
  await store.refusals.ask_about(refused!);
  expect(dialog_queue).toEqual([]);
  phone.network(true);
  await vi.waitFor(() => expect(store.pending.own).toEqual([]), patience);
  expect([movement(2), movement(3)]).toMatchObject([
    { reference: 'FIXED', remark: 'typed', quantity: 7 },
    { reference: 'LATER', remark: 'typed', quantity: 8 },
  ]);
});

test('discards a refused save together with all that builds on it', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, quantity: 3 }))['-1'];
  await save({ id: made.id, remark: 'second' });
  await save({ id: 2, reference: '' });
  await save({ id: 3, remark: 'good' });
  phone.network(true);
  const { notifications } = phone.connection;
  await vi.waitFor(async () => {
    for (const dialog of notifications.dialog_queue)
      await dialog.callbackWrapper(dialog.actions.at(-1)!.callback);
    expect(phone.store.pending_transaction_qty).toBe(0);
  }, patience);
  expect([notifications.dialog_queue.length, movement(3).remark]).toEqual([0, 'good']);
  phone.network(false);
  expect(await read(['id', 'in', [made.id, 2]])).toMatchObject([{ id: 2, reference: 'M-00002' }]);
});

test.each([
  ['a refusal', { status: 400, error: 'Not now' }],
  ['a server error', { status: 500 }],
  ['an object in place of a list', { body: {} }],
  ['a broken connection', { drop: 'before' }],
] as const)('keeps the copies when loading them ends with %s', async (_case, fault) => {
  await ready();
  server.world.faults.add({ path: '/data/get', ...fault });
  await phone.store.populateModels().catch(() => {});
  server.world.faults.clear();
  phone.network(false);
  expect(await read()).toHaveLength(120);
});

test('an open form on a record made offline continues with the record of the server', async () => {
  await ready();
  phone.network(false);
  const { connection } = phone;
  const group = new ScreenGroup(connection);
  const definition = await connection.ensureRouteDefinition(51);
  const screen = group.addScreen(definition as ViewDefinition) as Screen;
  await vi.waitFor(() => expect(screen.active_record).toBeTruthy());
  const record = () => screen.active_record as Record;
  record().set_values({ reference: 'OPEN', quantity: 1 });
  await record().server_on_change(['quantity']);
  expect(snack_texts(connection)).toEqual([]);
  await screen.default_save_action!.execute([record()]);
  expect(record().id).toBeLessThan(0);
  record().set_values({ remark: 'typed since' });

  phone.network(true);
  await vi.waitFor(() => expect(record().id).toBe(named('OPEN')[0]!.id), patience);
  await screen.default_save_action!.execute([record()]);
  await vi.waitFor(() => expect(named('OPEN')).toMatchObject([{ quantity: 1, remark: 'typed since' }]));
});

test.each([
  ['names the record', 51, { reference: 'OPEN', quantity: 1 }, { remark: 'typed since' }],
  [
    'does not name it',
    41,
    { title: 'OPEN', state: 'open', start: '2026-03-10 08:00:00' },
    { description: 'typed since' },
  ],
])(
  'an open form finds its created record on a server that keeps only the ids of done work, and %s',
  async (_case, view, values, later) => {
    await ready('rita@example.com');
    phone.network(false);
    const { connection } = phone;
    const definition = (await connection.ensureRouteDefinition(view)) as ViewDefinition;
    const screen = new ScreenGroup(connection).addScreen(definition) as Screen;
    await vi.waitFor(() => expect(screen.active_record).toBeTruthy());
    const record = () => screen.active_record as Record;
    record().set_values(values);
    await screen.default_save_action!.execute([record()]);
    expect(record().id).toBeLessThan(-1);

    phone.network(true);
    await vi.waitFor(() => expect(record().id).toBeGreaterThan(0), patience);
    record().set_values(later);
    await screen.default_save_action!.execute([record()]);
    const made = server.world.db
      .all(definition.model!)
      .filter(row => [row.reference, row.title].includes('OPEN'));
    expect(made).toMatchObject([{ ...values, ...later }]);
    phone.network(false);
    const search = { view_id: view, model: definition.model, search: [['id', '=', made[0]!.id]] };
    expect(await connection.dispatch('GET', '/data/get', search)).toMatchObject([later]);
  },
);

test('shows a value that was saved a moment ago, even if the device is slow', async () => {
  await ready();
  const { records } = phone.store;
  const write = records.bulkDocs.bind(records);
  vi.spyOn(records, 'bulkDocs').mockImplementation(async documents => {
    await new Promise(resolve => setTimeout(resolve, 300));
    return write(documents);
  });
  await save({ id: 1, remark: 'typed' });
  phone.network(false);
  expect(await read(['id', '=', 1])).toMatchObject([{ remark: 'typed' }]);
});

test('a save that runs while the app learns the id of its new record goes to that record', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  const model = phone.store.pool.get('movement');
  const write = model.write.bind(model);
  const late = new Promise<any>(resolve => {
    vi.spyOn(model, 'write').mockImplementationOnce(async documents => {
      resolve(save({ id: made.id, quantity: 4 }));
      await new Promise(done => setTimeout(done, 300));
      return write(documents);
    });
  });
  phone.network(true);
  const saved = Object.values(await late);
  expect(saved).toMatchObject([{ id: named('NEW')[0]!.id, quantity: 4 }]);
  await all_sent();
  expect(named('NEW')).toMatchObject([{ quantity: 4 }]);
});

test.each([
  ['can not be read yet', { drop: true }],
  ['is being read', { delay: 500 }],
])('a record made offline is also deleted on the server when its data there %s', async (_when, fault) => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  // The app reads the record by its id. It also looks for other new records.
  const asked = () =>
    server.world.requests.filter(({ query }) => decodeURIComponent(query).includes('["id","in"')).length;
  const before = asked();
  server.world.faults.add({ path: '/data/get', ...fault });
  phone.network(true);
  await vi.waitFor(() => expect([named('NEW').length, asked() > before]).toEqual([1, true]), patience);
  phone.network(false);
  expect(await remove(made.id)).toEqual({ result: null });
  server.world.faults.clear();
  await new Promise(resolve => setTimeout(resolve, 1000));
  phone.network(true);
  await vi.waitFor(() => expect(named('NEW')).toEqual([]), patience);
  phone.network(false);
  expect(await read(['reference', '=', 'NEW'])).toEqual([]);
});

test('a record that was deleted offline stays hidden until the server has answered its deletion', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  server.world.faults.add({ path: '/data/get', drop: true });
  phone.network(true);
  const is_done = async () => (await phone.store.views.query('pending_transactions/done_ids')).length;
  await vi.waitFor(async () => expect(await is_done()).toBe(1), patience);
  phone.network(false);
  expect(await remove(made.id)).toEqual({ result: null });
  server.world.faults.clear();
  const lost = server.world.faults.hold({ path: '/data/delete', drop: 'after' }, 'request');
  phone.network(true);
  await lost.ready;
  const copy = `movement:${named('NEW')[0]!.id}`;
  await vi.waitFor(async () => expect(await phone.store.copies([copy])).toHaveLength(1), patience);
  phone.network(false);
  expect(await read(['reference', '=', 'NEW'])).toEqual([]);

  lost.release();
  await vi.waitFor(() => expect(named('NEW')).toEqual([]), patience);
  phone.network(true);
  await vi.waitFor(async () => expect(await is_done()).toBe(0), patience);
  phone.network(false);
  expect(await read(['reference', '=', 'NEW'])).toEqual([]);
});

test('says that a record must be deleted again if the server had already created it under an unknown id', async () => {
  await ready('rita@example.com');
  phone.network(false);
  const values = { '-1': { id: -1, title: 'NEW', state: 'open', start: '2026-03-10 08:00:00' } };
  const { '-1': made }: any = await phone.connection.dispatch('POST', '/data/save', {
    model: 'task',
    values,
  });
  server.world.faults.add({ path: '*/_changes', drop: true });
  phone.network(true);
  const is_there = () => server.world.db.all('task').some(({ title }) => title === 'NEW');
  await vi.waitFor(() => expect(is_there()).toBe(true), patience);
  phone.network(false);
  server.world.faults.clear();
  const args = { ids: [made.id], view: 40 };
  expect(await phone.connection.dispatch('POST', '/data/delete', args)).toEqual({ result: null });
  phone.network(true);
  await vi.waitFor(
    () => expect(snack_texts(phone.connection).at(-1)).toMatch(/^The server already had "NEW"/),
    patience,
  );
});

test('knows which saves the server has carried out, whatever word it has for that', async () => {
  await ready('rita@example.com');
  phone.network(false);
  const { '-1': made }: any = await save({ id: -1, reference: 'NEW', quantity: 1 });
  // The device learns that the save is done, but can't read the record again.
  server.world.faults.add({ path: '/data/get', drop: true });
  phone.network(true);
  await vi.waitFor(() => expect(named('NEW')).toHaveLength(1), patience);
  await vi.waitFor(async () => expect(await phone.store.waiting_records()).toEqual([]), patience);
  phone.network(false);
  expect(await remove(made.id)).toEqual({ result: null });
  server.world.faults.clear();
  phone.network(true);
  await vi.waitFor(() => expect(named('NEW')).toEqual([]), patience);
});

test('does not report a record as deleted that the server has created under an unknown id', async () => {
  await ready('rita@example.com');
  phone.network(false);
  const values = { '-1': { id: -1, title: 'NEW', state: 'open', start: '2026-03-10 08:00:00' } };
  const { '-1': made }: any = await phone.connection.dispatch('POST', '/data/save', {
    model: 'task',
    values,
  });
  server.world.faults.add({ path: '/data/get', drop: true });
  phone.network(true);
  const is_done = async () => (await phone.store.views.query('pending_transactions/done_ids')).length;
  await vi.waitFor(async () => expect(await is_done()).toBe(1), patience);
  phone.network(false);
  const args = { ids: [made.id], view: 40 };
  expect(await phone.connection.dispatch('POST', '/data/delete', args)).toBe(false);
  expect(snack_texts(phone.connection).at(-1)).toMatch(/^This record has reached the server/);
});

test('a record made offline is also deleted on the server when a later change to it was refused', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  await save({ id: made.id, reference: '' });
  phone.network(true);
  await vi.waitFor(() => expect([named('NEW').length, phone.store.refusals.count]).toEqual([1, 1]), patience);
  expect(await remove(made.id)).toEqual({ result: null });
  await vi.waitFor(() => expect(named('NEW')).toEqual([]), patience);
});

test('an offline deletion fails when the server turns out to have just created the record', async () => {
  await ready();
  phone.network(false);
  const made = (await save({ id: -1, reference: 'NEW', quantity: 3 }))['-1'];
  const model = phone.store.pool.get('movement');
  const write = model.write.bind(model);
  const deleted = new Promise(resolve => {
    vi.spyOn(model, 'write').mockImplementationOnce(async documents => {
      phone.network(false);
      resolve(remove(made.id));
      await new Promise(done => setTimeout(done, 300));
      return write(documents);
    });
  });
  phone.network(true);
  expect(await deleted).toEqual({ error: 'retry' });
  expect(await read(['reference', '=', 'NEW'])).toMatchObject([{ id: named('NEW')[0]!.id }]);
});

test('records made offline stay on the device until the menu can be read', async () => {
  await ready();
  phone.network(false);
  await save({ id: -1, reference: 'NEW', quantity: 3 });
  await phone.close_app();
  phone.connected = true;
  server.world.faults.add({ path: '/user/menu', status: 500 });
  await phone.open_app();
  // Each further try opens the store anew, and the test would look at a closed one.
  const retry = vi.spyOn(phone.connection, 'retry_opening').mockResolvedValue(false);
  await vi.waitFor(() => expect(named('NEW')).toHaveLength(1), patience);
  await vi.waitFor(() => expect(phone.store.getDoneTransactions()).rejects.toThrow('menu'), patience);
  expect(phone.store.pending.waiting.size).toBe(1);
  server.world.faults.clear();
  retry.mockRestore();
  await phone.connection.retry_opening();
  await vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);
  phone.network(false);
  expect(await read(['reference', '=', 'NEW'])).toMatchObject([{ id: named('NEW')[0]!.id }]);
});

test('tells the user about a lasting refusal to synchronise, and continues once the server allows it', async () => {
  await ready();
  server.world.faults.add({ path: '/sync/*', status: 401, error: 'unauthorized' });
  phone.network(false);
  await save({ id: 1, remark: 'typed' });
  change_delays(delay => delay / 20);
  phone.network(true);
  // The user is told after eight seconds. They pass at once.
  const { now } = performance;
  let passed = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + passed);
  onTestFinished(() => void vi.restoreAllMocks());
  await vi.waitFor(() => {
    passed += 1000;
    expect(phone.store.is_shut_out).toBe(true);
  });
  expect(snack_texts(phone.connection)).toEqual([expect.stringContaining("doesn't let this device")]);
  server.world.faults.clear();
  await vi.waitFor(() => expect(movement(1).remark).toBe('typed'));
  await vi.waitFor(() => expect(phone.store.is_shut_out).toBe(false));
});

test('a new record whose answer got lost stays on the device until the server was searched for it', async () => {
  await ready();
  const screen = new ScreenGroup(phone.connection).addScreen(
    (await phone.connection.ensureRouteDefinition(51)) as ViewDefinition,
  ) as Screen;
  await vi.waitFor(() => expect(screen.active_record).toBeTruthy());
  const record = () => screen.active_record as Record;
  await vi.waitFor(() => expect(record().get_value('direction')).toBe('in'));
  record().set_values({ reference: 'LOST', quantity: 1 });
  await lose_answer(server, () => screen.default_save_action!.execute([record()]));
  expect([phone.connection.offline_mode, phone.store.pending_transaction_qty]).toEqual([true, 1]);
  expect(record().id).toBeLessThan(0);
  // Deleting it here would leave it on the server.
  expect(await remove(Number(record().id))).toBe(false);
  record().set_values({ remark: 'typed since' });
  await screen.default_save_action!.execute([record()]);

  server.world.faults.clear();
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue[0]?.message).toContain('"LOST". Is it this one?'), patience);
  await dialog_queue[0]!.callbackWrapper(dialog_queue[0]!.actions.at(-1)!.callback);
  await all_sent();
  expect(named('LOST')).toMatchObject([{ quantity: 1, remark: 'typed since' }]);
  await vi.waitFor(() => expect(record().id).toBe(named('LOST')[0]!.id), patience);
});

test('a record whose answer got lost is sent although the network returns while it is saved again', async () => {
  await ready();
  phone.network(false);
  phone.connected = true;
  const args = { values: { [-1]: { id: -1, reference: 'LOST', quantity: 1 } }, model: 'movement' };
  const doubt = { search: [['reference', '=', 'LOST'] satisfies Clause] };
  await phone.connection.dispatch('POST', '/data/save', args, false, false, false, false, { doubt });
  await vi.waitFor(() => expect(named('LOST')).toHaveLength(1), patience);
});

test('discarded changes are not kept on the device when the network fails during the save', async () => {
  await ready();
  const view = (await phone.connection.ensureRouteDefinition(51)) as ViewDefinition;
  const screen = new ScreenGroup(phone.connection).addScreen(view, false, {
    current_search: [['id', '=', 1]],
  }) as Screen;
  await vi.waitFor(() => expect(screen.active_record && screen.default_save_action).toBeTruthy());
  const record = screen.active_record as Record;
  record.set_values({ remark: 'saved' });
  const lost = server.world.faults.hold({ path: '/data/save', drop: 'after' });
  server.world.faults.add({ path: '*', drop: 'before' });
  const saving = screen.default_save_action!.execute([record]);
  await lost.ready;
  record.set_values({ remark: 'given up' });
  ask_before_leaving(screen, () => {});
  await phone.connection.notifications.dialog_queue[0]!.actions.find(({ name }) => name === 'Discard')!
    .callback!();
  lost.release();
  await saving;
  expect([phone.connection.offline_mode, phone.store.pending_transaction_qty]).toEqual([true, 0]);
});

test('list rows in the answer to a save are not taken for copies of records', async () => {
  await ready();
  const before = movement(2).quantity;
  const answer = { 1: { ...movement(1), remark: 'saved' }, 2: { id: 2, quantity: 999 } };
  server.world.faults.add({ path: '/data/save', body: answer, times: 1 });
  await save({ id: 1, remark: 'saved' });
  phone.network(false);
  await vi.waitFor(async () => expect((await read(['id', '=', 1]))[0].remark).toBe('saved'));
  expect((await read(['id', '=', 2]))[0].quantity).toBe(before);
});

test('a record that the server refuses to delete stays on the device', async () => {
  await ready();
  server.world.faults.add({ path: '/data/delete', body: { result: 'It was counted' }, times: 1 });
  await remove(1);
  await remove(2);
  phone.network(false);
  await vi.waitFor(async () => expect(await read(['id', '=', 2])).toEqual([]));
  expect(await read(['id', '=', 1])).toHaveLength(1);
});

test('a load brings the records of the server, except for changes that wait on the device', async () => {
  await ready();
  phone.network(false);
  await save({ id: 2, remark: 'typed' });
  server.world.faults.add({ path: '/sync/*', drop: 'before' });
  Object.assign(movement(1), { remark: 'changed' });
  Object.assign(movement(2), { remark: 'changed' });
  for (const id of [2, 3]) server.world.db.remove('movement', id);
  phone.network(true);
  await phone.store.populateModels();
  phone.network(false);
  const rows = await get({ search: [['id', '<', 5]], order: [['id', 'ASC']] });
  expect(rows.map((row: any) => [row.id, row.remark])).toEqual([
    [1, 'changed'],
    [2, 'typed'],
    [4, movement(4).remark],
  ]);
});

test('users who share a phone see only their own work, and signing out keeps what was not sent', async () => {
  await ready();
  phone.network(false);
  await save({ id: 1, remark: 'by Eva' });
  phone.network(true);
  server.world.faults.add({ path: '/sync/*', drop: 'before' });
  phone.connection.logout();
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  expect(phone.store).toBe(undefined);
  server.world.faults.clear();

  await ready('tom@example.com');
  phone.network(false);
  expect(phone.store.pending_transaction_qty).toBe(0);
  expect((await read(['id', '=', 1]))[0].remark).not.toBe('by Eva');
  phone.network(true);
  phone.connection.logout();
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  expect(movement(1).remark).not.toBe('by Eva');

  await phone.sign_in('eva@example.com');
  await vi.waitFor(() => expect(movement(1).remark).toBe('by Eva'), patience);
  await all_sent();
});

test('a script that changes the answer about its user does not make the next start run as another user', async () => {
  await ready();
  const script = compile_script(
    `const ask = () => connection.dispatch('GET', '/user/context', { environment: 'native' }, false, true);
     return ask().then(context => { context.id = 1; return ask(); })`,
    ['connection'],
  );
  await script.run(phone.connection);
  await vi.waitFor(async () => {
    const { answer } = await read_document<{ _id: string; answer?: { id: number } }>(
      phone.store.structure,
      'answers:/app/v1/user/context',
    );
    expect(answer?.id).toBe(1);
  });
  await phone.close_app();
  phone.connected = false;
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0));
  const user = () => phone.connection.user_context && phone.connection.user_context.base_values.id;
  expect(user()).toBe(eva);
  await phone.connection.resetUserContext();
  expect(user()).toBe(eva);
  await save({ id: 1, remark: 'one' });
  expect(await phone.store.outbox.all()).toMatchObject([{ user: eva }]);
});

test('a late answer does not reach the next user of the phone', async () => {
  await ready();
  const held = server.world.faults.hold('/data/save', 'request');
  const late = save({ id: 1, remark: 'by Eva' });
  phone.connection.logout();
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  const before = movement(1).remark;
  await ready('tom@example.com');
  expect(movement(1).remark).toBe(before);
  held.release();
  await late;
  phone.network(false);
  expect((await read(['id', '=', 1]))[0].remark).toBe(before);
});

test('lists are the same offline as from the server', async () => {
  await ready();
  const requests = [
    { search: [['quantity', '>', 20]], order: [['quantity', 'DESC']], limit: 7, offset: 3 },
    { search: [['quantity', '<=', 20]], count: true },
    { search: [['product', '=', 2]] },
    { search: [['product', '!=', 2]] },
    { search: [['product', 'in', [1, 2]]] },
    { search: [['product', 'not in', [1, 2]]] },
    { search: [['product', 'ilike', '%a%']], order: [['product', 'ASC']] },
    { search: [['reference', 'like', 'M-0001%']] },
    {
      search: [
        'OR',
        ['id', '=', 3],
        [
          ['quantity', '>', 10],
          ['direction', '=', 'in'],
        ],
      ],
    },
    { search: [['checked', '=', '0']], custom_filter: "[['direction','=','out']]" },
    {
      search: [
        ['date', '>=', '2026-03-05'],
        ['date', '<', '2026-03-08'],
      ],
    },
    { search: [], base_domain: "[['direction', '=', 'in']]", base_domain_search: '[["quantity",">",5]]' },
    { search: [], search_text: 'm-0001 in' },
    { search: [], group_by: ['direction'], order: [['direction', 'ASC']] },
    { search: [], group_by: ['date'], limit: 2 },
    { search: [['direction', '=', 'in']], group_by: ['direction', 'product'], current_grouping: 'direction' },
  ];
  const answers = async () => {
    const all = [];
    for (const request of requests) {
      const rows = await get(request);
      all.push(
        rows.map
          ? rows.map(({ id, _childs_domain, _group_count }: any) =>
              _childs_domain ? [_childs_domain, _group_count] : id,
            )
          : rows,
      );
    }
    return all;
  };
  const online = await answers();
  server.world.requests.length = 0;
  phone.network(false);
  expect(await answers()).toEqual(online);
  expect(server.world.requests.filter(({ path }) => path === '/data/get')).toEqual([]);

  expect(await read(['quantity', 'child_of', 3])).toBe(false);
  expect(await read(['nowhere', '=', 3])).toBe(false);
  expect(await read(['constructor', '=', 3])).toBe(false);
  expect(await get({ search: [], custom_filter: "[['date','<','today']]" })).toBe(false);
  expect(snack_texts(phone.connection)).toEqual([
    'You are offline: "child_of" can\'t be used in a search now.',
    'You are offline: "nowhere" can\'t be used in a search now.',
    'You are offline: "constructor" can\'t be used in a search now.',
    'You are offline: "today" can\'t be used in a search now.',
  ]);
});

test('goes offline in a network that leads nowhere, and finds the server again', async () => {
  await ready();
  await phone.close_app();
  server.world.faults.add({ path: '*', drop: 'before' });
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0));
  expect(phone.connection.user_context && phone.connection.user_context.base_values.id).toBe(eva);
  expect(await phone.connection.ensureRouteDefinition(51)).toMatchObject({ type: 'form' });
  expect(await read()).toHaveLength(120);
  expect([phone.connected, phone.connection.offline_mode]).toEqual([true, true]);
  expect(snack_texts(phone.connection)).toEqual([expect.stringContaining("server can't be reached")]);
  await save({ id: 1, remark: 'typed' });
  server.world.faults.clear();
  await vi.waitFor(() => expect(movement(1).remark).toBe('typed'), patience);
  await vi.waitFor(() => expect(phone.connection.offline_mode).toBe(false), patience);
});

test('notices that the server is gone even after the clock was set back by an hour', async () => {
  await ready();
  const { connection } = phone;
  const now = Date.now.bind(Date);
  server.world.faults.add({ path: '/data/get', drop: 'before', times: 1 });
  await read().catch(() => {});
  expect(connection.offline_mode).toBe(false);
  vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000);
  server.world.faults.add({ path: '*', drop: 'before' });
  await vi.waitFor(
    async () => {
      await read().catch(() => {});
      expect(connection.offline_mode).toBe(true);
    },
    { timeout: 8000, interval: 500 },
  );
  vi.restoreAllMocks();
});

test('a user who signs out before the store is open can sign in again', async () => {
  let open = () => {};
  phone.gate = new Promise<void>(done => {
    open = done;
  });
  const first = phone.sign_in('eva@example.com');
  await vi.waitFor(() => expect(phone.store).toBeTruthy());
  phone.connection.logout();
  open();
  await first;
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  await ready();
});

test('a device without a working database still opens a session', async () => {
  phone.is_broken = true;
  await phone.sign_in('eva@example.com');
  expect(phone.connection.routes.length).toBeGreaterThan(0);
  expect(phone.store).toBe(undefined);
  expect(snack_texts(phone.connection)).toEqual([expect.stringContaining("can't keep your work")]);
});
