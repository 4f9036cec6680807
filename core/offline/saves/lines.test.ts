import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { unnamed } from '../../../devserver/other-ways/transactions';
import { type DevServer, start_server } from '../../../devserver/server';
import { is } from '../../../devserver/views/build';
import '../..';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Record } from '../../records/record/record';
import type { RecordValues, StoredRow } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import type { OfflineArgs } from '../../session/services';
import { snack_texts } from '../../session/testing';
import { change_delays } from '../../testing';
import { lose_answer, Phone, with_short_pauses } from '../testing';

let server: DevServer;
let phone: Phone;
const patience = 60_000;
with_short_pauses();

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  phone = new Phone(server.url);
});
afterEach(async () => {
  await phone.close_app().catch(() => {});
  await server.close();
});

/** Signs in, waits until everything needed offline is on the device, and leaves the network. */
async function go_out(email = 'eva@example.com') {
  await phone.get_ready(email);
  phone.network(false);
}
async function restart() {
  await phone.close_app().catch(() => {});
  await phone.open_app();
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
}
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

const seen = ({ product, quantity, note }: RecordValues) => [product, quantity, note].join();
/** The lines that the server has: their product, quantity and note. */
const on_server = (sale: number) =>
  server.world.db
    .all('sale.line')
    .filter(line => line.sale === sale)
    .map(seen)
    .sort();
/** The three lines with which the first sale begins. */
const first = ['13,5,', '3,1,', '8,2,'];

/** Waits for a refusal and presses "Correct". Returns the id of the record that opens. */
async function to_correct(): Promise<number> {
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  const opened = vi.fn();
  phone.connection.linkOpener = opened;
  await dialog_queue[0].callbackWrapper(dialog_queue[0].actions[0].callback);
  await vi.waitFor(() => expect(opened).toHaveBeenCalled());
  return Number(/-?\d+/.exec(opened.mock.calls[0][0].split('?')[1])![0]);
}

/** Answers the question whether the server has a record whose save got no answer. */
async function say_it_is_this_one() {
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue[0]?.message).toContain('Is it this one?'), patience);
  await dialog_queue[0].callbackWrapper(dialog_queue[0].actions.at(-1)!.callback);
}

async function open_sale(id?: number, has_lines = !!id, more?: Partial<ViewDefinition>) {
  const group = new ScreenGroup(phone.connection);
  phone.connection.main_screen_group = group;
  const view = { ...((await phone.connection.ensureRouteDefinition(21)) as ViewDefinition), ...more };
  const screen = group.addScreen(view, false, id ? { current_search: [['id', '=', id]] } : {}) as Screen;
  await vi.waitFor(() => expect(screen.active_record && screen.default_save_action).toBeTruthy());
  const sale = () => screen.active_record as Record;
  const field = () => sale().get_field('lines') as One2ManyField;
  field().initialize(sale());
  await vi.waitFor(() => expect(field().list_screen).toMatchObject({ initialized: true }));
  const rows = () => field().getRecords();
  if (has_lines) await vi.waitFor(() => expect(rows()).not.toEqual([]));
  return {
    screen,
    sale,
    shown: () =>
      rows()
        .map(row => seen({ ...row._values }))
        .sort(),
    ids: () => rows().map(row => row.id),
    line: (note: string) => rows().find(row => row.get_value('note') === note)!,
    add: (note: string, quantity = 2) =>
      field().addRecord({ values: { product: 3, quantity, price: 5, note } }),
    remove: (row: Record) =>
      field()
        .list_screen!.actions.find(({ type }) => type === 'delete_record')!
        .execute([row], false, true),
    save: () => screen.default_save_action!.execute([sale()]),
  };
}

/** Adds lines to the first sale without a network, and holds back the first request of this kind when it returns. */
async function hold_lines(path: string, ...notes: string[]) {
  await go_out();
  const form = await open_sale(1);
  for (const note of notes) form.add(note);
  await form.save();
  const { ready, release } = server.world.faults.hold({ path }, 'request');
  phone.network(true);
  await ready;
  return { form, release };
}

test.each([
  ['', 'eva@example.com', false],
  [' on a server that keeps only the ids of done work', 'rita@example.com', false],
  [' on a server that changes and adds lines', 'eva@example.com', true],
])('lines saved offline stay complete, and arrive once%s', async (_case, email, reworks) => {
  await go_out(email);
  const form = await open_sale(1);
  form.line('').set_value('note', 'Ring twice');
  form.add('New');
  form.add('Other', 4);
  await form.save();
  const expected = ['13,5,', '3,1,Ring twice', '3,2,New', '3,4,Other', '8,2,'];
  expect([form.shown(), snack_texts(phone.connection)]).toEqual([expected, ['Saved']]);
  server.world.reworks_lines = reworks;
  phone.network(true);
  await all_sent();
  await vi.waitFor(() => expect(form.ids().every(id => id > 0)).toBe(true));
  await vi.waitFor(() => expect(form.shown()).toEqual(on_server(1)));
  expect(on_server(1)).toEqual(reworks ? [...expected, '14,1,Delivery'].sort() : expected);
  const total = server.world.db.value('sale', server.world.db.get('sale', 1)!, 'total');
  await vi.waitFor(() => expect(Number(form.sale().get_value('total'))).toBe(total));
  phone.network(false);
  expect((await open_sale(1)).shown()).toEqual(on_server(1));
});

test('new lines are changed and deleted offline, also after a restart', async () => {
  await go_out();
  let form = await open_sale(1);
  form.add('Wrong');
  form.add('Kept');
  await form.save();
  form.sale().set_value('comment', 'Second save');
  await form.save();
  await restart();
  form = await open_sale(1);
  await form.remove(form.line('Wrong'));
  form.line('Kept').set_value('quantity', 7);
  await form.save();
  const expected = [...first, '3,7,Kept'].sort();
  expect(form.shown()).toEqual(expected);
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual(expected);
  expect(server.world.db.get('sale', 1)).toMatchObject({ comment: 'Second save' });
});

test('a new sale takes its lines along, and goes on with the ids of the server', async () => {
  // The state is read-only in the form, but the list doesn't say so.
  for (const field of server.world.designs.edit(20).fields)
    if (field.name === 'state_') field.readonly = false;
  await go_out();
  const form = await open_sale();
  form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  await form.save();
  // Only the server fills in the state, and the list shows open sales.
  const open = { view_id: 20, model: 'sale', search: [['state_', '=', 'draft']], order: [] };
  const listed = (await phone.connection.dispatch('GET', '/data/get', open)) as StoredRow[];
  expect(listed.map(({ id }) => id)).toContain(form.sale().id);
  form.line('New').set_value('quantity', 7);
  form.add('Later');
  await form.save();
  phone.network(true);
  await all_sent();
  await vi.waitFor(() => expect([form.sale().id, ...form.ids()].every(id => id > 0)).toBe(true));
  expect(on_server(form.sale().id)).toEqual(['3,2,Later', '3,7,New']);
  form.line('New').set_value('quantity', 8);
  await form.save();
  expect(on_server(form.sale().id)).toEqual(['3,2,Later', '3,8,New']);
});

test('a photo reaches the line of a new sale that was changed meanwhile, though the server names no sales', async () => {
  unnamed.add('sale');
  onTestFinished(() => void unnamed.delete('sale'));
  await go_out('rita@example.com');
  const form = await open_sale(undefined, false);
  form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  await form.save();
  form.sale().set_value('date', '2026-12-24');
  await form.save();
  form.line('New').set_value('note', 'x'.repeat(300_000));
  await form.save();
  phone.network(true);
  await all_sent();
  const { id } = server.world.db.all('sale').find(({ date }) => date === '2026-12-24')!;
  expect(on_server(id)).toEqual([`3,2,${'x'.repeat(300_000)}`]);
});

test('a new line gets the name that its list gives it, although that was not opened since the start', async () => {
  await go_out();
  await restart();
  const { rec_name } = await save_values('sale.line', line({ sale: 1, product: 3 }));
  expect(rec_name).toBe(server.world.db.get('product', 3)!.name);
});

test('lines of an online save are there offline, though their first read failed', async () => {
  await phone.get_ready();
  server.world.reworks_lines = true;
  const read = server.world.faults.hold({ path: '/data/get', drop: 'before' }, 'request');
  await save_values('sale', { id: 1, lines: [line({ product: 3 })] });
  await read.ready;
  read.release();
  const on_device = async () => {
    const asked: OfflineArgs = { view_id: 22, model: 'sale.line', search: [['sale', '=', 1]], order: [] };
    const rows = await phone.store.pool.get('sale.line').get_data(asked);
    return (rows as StoredRow[]).map(seen).sort();
  };
  await vi.waitFor(async () => expect(await on_device()).toEqual(on_server(1)), patience);
});

test('a line that the server may have already can be changed', async () => {
  const { form, release } = await hold_lines('*/_bulk_docs', 'New');
  phone.network(false);
  form.line('').set_value('note', 'Ring twice');
  await form.save();
  form.line('New').set_value('quantity', 7);
  await form.save();
  expect(snack_texts(phone.connection).at(-1)).toBe('Saved');
  release();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual(['13,5,', '3,1,Ring twice', '3,7,New', '8,2,']);
  await vi.waitFor(() => expect(form.shown()).toEqual(on_server(1)));
});

test('a new line that is made equal to the next one while both are on their way stays the first one', async () => {
  const { form, release } = await hold_lines('*/_bulk_docs', 'Red', 'Blue');
  phone.network(false);
  form.line('Red').set_value('note', 'Blue');
  await form.save();
  release();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,Blue', '3,2,Blue'].sort());
});

/** A colleague adds a line to the first sale. */
const by_colleague = (note: string) =>
  server.world.db.insert('sale.line', { sale: 1, product: 3, quantity: 2, price: 5, discount: 0, note });

test.each([
  ['a similar one', 'eva@example.com', false],
  ['a similar one on a server that keeps only the ids of done work', 'rita@example.com', false],
  ['one that the device has read and the form has not', 'eva@example.com', true],
])('a new line is corrected beside that of a colleague: %s', async (_case, email, is_read) => {
  await phone.get_ready(email);
  const form = await open_sale(1);
  by_colleague('Theirs');
  if (is_read) await phone.store.populateModels();
  phone.network(false);
  form.add('Wrong');
  await form.save();
  form.line('Wrong').set_value('note', 'Right');
  await form.save();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,Right', '3,2,Theirs'].sort());
});

test('a line that an older version of the app has sent is corrected beside that of a colleague', async () => {
  const { form, release } = await hold_lines('*/_bulk_docs', 'Wrong');
  const { pending } = phone.store;
  const [save] = pending.own;
  await pending.write(save, { ...pending.note_of(save)!, sent: undefined });
  by_colleague('Theirs');
  phone.network(false);
  form.line('Wrong').set_value('note', 'Right');
  await form.save();
  release();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,Right', '3,2,Theirs'].sort());
});

test('a line is corrected beside one of a colleague that differs only in its photo', async () => {
  const [theirs, own] = ['Theirs', 'Own'].map(mark => mark.padEnd(20_000, 'x')) as [string, string];
  const { form, release } = await hold_lines('*/_bulk_docs', own);
  by_colleague(theirs);
  phone.network(false);
  form.line(own).set_value('quantity', 7);
  await form.save();
  release();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, `3,2,${theirs}`, `3,7,${own}`].sort());
});

test('a line is corrected beside that of a colleague if the network goes before its id is known', async () => {
  await phone.get_ready();
  const form = await open_sale(1);
  server.world.reworks_lines = true;
  by_colleague('Theirs');
  const { ready, release } = server.world.faults.hold({ path: '/data/save' });
  form.add('Wrong');
  const saving = form.save();
  await ready;
  // The server doesn't have this one yet, but an equal one of the colleague.
  form.add('Theirs');
  release();
  await saving;
  phone.network(false);
  form.line('Wrong').set_value('note', 'Right');
  await form.save();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '14,1,Delivery', '3,2,Right', '3,2,Theirs', '3,2,Theirs'].sort());
});

test('a line is stored once beside that of a colleague if the network goes before its form knows its id', async () => {
  await phone.get_ready();
  const form = await open_sale(1);
  by_colleague('Theirs');
  await phone.store.populateModels();
  form.add('First');
  await form.save();
  phone.network(false);
  // The device knows which line the server has created, but the form doesn't.
  await phone.store.exclusively(async () => {});
  form.add('Second');
  await form.save();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,First', '3,2,Second', '3,2,Theirs'].sort());
});

test('a line whose save got lost does not replace one that another form of the sale has saved', async () => {
  await phone.get_ready();
  const form = await open_sale(1);
  const { faults } = server.world;
  // Neither the form nor the device can read what is saved now.
  faults.add({ path: '/data/get', drop: 'before' });
  await save_values('sale', { id: 1, lines: [line({ product: 3, quantity: 2, price: 5, note: 'Morning' })] });
  await phone.store.exclusively(async () => {});
  faults.clear();
  faults.add({ path: '/data/save', drop: 'before', times: 1 });
  form.add('Evening');
  await form.save();
  phone.network(false);
  await form.save();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,Evening', '3,2,Morning'].sort());
});

test('with a network, a change of a new line that is on its way waits for the answer of the server', async () => {
  const { form, release } = await hold_lines('*/_bulk_docs', 'New');
  form.line('New').set_value('quantity', 7);
  const saving = form.save();
  release();
  await saving;
  expect(snack_texts(phone.connection).at(-1)).toBe('Saved');
  await all_sent();
  expect(on_server(1)).toContain('3,7,New');
});

test('shows the latest value of a line while the device learns that the server has created it', async () => {
  const { form, release } = await hold_lines('*/_bulk_get', 'New');
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
  form.line('New').set_value('quantity', 7);
  await form.save();
  expect((await open_sale(1)).shown()).toContain('3,7,New');
  release();
  await all_sent();
  expect(on_server(1)).toContain('3,7,New');
});

test('a second new line is not taken for the first one while the device learns the id of that', async () => {
  const { form, release } = await hold_lines('*/_bulk_get', 'New');
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
  await phone.store.pool.catch_up();
  form.add('Second');
  await form.save();
  form.line('Second').set_value('quantity', 7);
  await form.save();
  release();
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,New', '3,7,Second'].sort());
});

test('a new line is not taken for a similar one that was added with a network while it waited', async () => {
  const { release } = await hold_lines('*/_bulk_docs', 'New');
  const { pending } = phone.store;
  const [waiting] = pending.own.flatMap(each => pending.note_of(each)!.made);
  const { id } = await save_values('sale.line', line({ sale: 1, product: 3 }));
  release();
  await all_sent();
  expect(pending.created.get(waiting!)).toBe(id + 1);
});

test('a network that returns for a moment locks no new line', async () => {
  const { form, release } = await hold_lines('*/_changes', 'New');
  phone.network(false);
  form.line('New').set_value('quantity', 7);
  await form.save();
  expect(snack_texts(phone.connection).at(-1)).toBe('Saved');
  release();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,7,New'].sort());
});

/** Saves values of a record as a form does, and gives the saved row. */
async function save_values(model: string, values: StoredRow) {
  const args = { model, values: { [values.id]: values } };
  const answer = (await phone.connection.dispatch('POST', '/data/save', args)) as { [id: string]: StoredRow };
  return answer[values.id];
}
const line = (more: object) => ({ id: -5, quantity: 2, price: 5, note: 'New', ...more });

test('a new sale and a new product that name each other arrive', async () => {
  await go_out();
  const sale = await save_values('sale', {
    id: -1,
    party: 1,
    date: '2026-03-10',
    lines: [line({ product: 3 })],
  });
  const product = await save_values('product', { id: -1, name: 'New', code: 'NEW', price: sale.id });
  const lines = [
    { id: (sale.lines as number[])[0], quantity: 7 },
    line({ product: product.id, note: 'Own' }),
  ];
  await save_values('sale', { id: sale.id, comment: 'Both', lines });
  phone.network(true);
  await all_sent();
  const { id, price } = server.world.db.all('product').find(({ code }) => code === 'NEW')!;
  expect(server.world.db.get('sale', price)).toMatchObject({ comment: 'Both' });
  expect(on_server(price)).toEqual(['3,7,New', `${id},2,Own`]);
});

test('a line can get a product that was made after it, and the latest comment stays', async () => {
  await go_out();
  await save_values('sale', { id: 1, comment: 'Older', lines: [line({ product: 3 })] });
  await save_values('sale', { id: 1, comment: 'Newer' });
  const product = await save_values('product', { id: -1, name: 'New', code: 'NEW', price: 1 });
  const [made] = (await open_sale(1)).ids().filter(id => id < 0);
  await save_values('sale', { id: 1, lines: [{ id: made, product: product.id }] });
  phone.network(true);
  await all_sent();
  const { id } = server.world.db.all('product').find(({ code }) => code === 'NEW')!;
  expect(on_server(1)).toContain(`${id},2,New`);
  expect(server.world.db.get('sale', 1)!.comment).toBe('Newer');
});

test('a new line for a company that the user has left is sent, too', async () => {
  await go_out('rita@example.com');
  await save_values('sale', { id: 1, lines: [line({ product: 3 })] });
  const upload = server.world.faults.hold({ path: '*/_changes' }, 'request');
  phone.network(true);
  await upload.ready;
  const { user_context } = phone.connection;
  await (user_context && user_context.updateUserContext({ portal_company: 2 }));
  upload.release();
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
});

test('a correction reaches the server together with the new lines of its record', async () => {
  await go_out();
  await save_values('sale', { id: 1, delivery: '2020-01-01 10:00:00', lines: [line({ product: 3 })] });
  phone.network(true);
  const again = await open_sale(await to_correct());
  again.sale().set_value('delivery', '2026-12-01 10:00:00');
  const { db, requests } = server.world;
  requests.splice(0);
  await again.save();
  await all_sent();
  expect([db.get('sale', 1)!.delivery, on_server(1)]).toEqual([
    '2026-12-01 10:00:00',
    [...first, '3,2,New'].sort(),
  ]);
  expect(requests.filter(({ path }) => path === '/data/save')).toEqual([]);
});

test('the lines of a new sale that is deleted offline leave the device with it', async () => {
  await go_out();
  const sale = await save_values('sale', {
    id: -1,
    party: 1,
    date: '2026-03-10',
    lines: [line({ product: 3 })],
  });
  await phone.connection.dispatch('POST', '/data/delete', { ids: [sale.id], view: 20 });
  const asked = { view_id: 22, model: 'sale.line', search: [['note', '=', 'New']], order: [] };
  expect(await phone.connection.dispatch('GET', '/data/get', asked)).toEqual([]);
  await restart();
  expect(await phone.connection.dispatch('GET', '/data/get', asked)).toEqual([]);
});

/** Gives the lines of sales a list of their own. */
function add_tasks_to_lines() {
  const { fields } = server.world.db.model('sale.line')!;
  fields.tasks = { type: 'one2many', description: 'Tasks', target: 'task', back: 'sale' };
  onTestFinished(() => {
    delete fields.tasks;
  });
  const domain = "[['sale', '=', {id}]]";
  server.world.designs.edit(23).fields.push({ id: 999, name: 'tasks', type: 'one2many', domain });
}

test('the rows of a new line that is deleted offline leave the device with it', async () => {
  add_tasks_to_lines();
  await go_out();
  const tasks = [{ id: -6, title: 'Call' }];
  await save_values('sale', { id: 1, lines: [line({ product: 3, tasks })] });
  const asked = { view_id: 40, model: 'task', search: [['title', '=', 'Call']], order: [] };
  expect(await phone.connection.dispatch('GET', '/data/get', asked)).toHaveLength(1);
  const [id] = (await open_sale(1)).ids().filter(id => id < 0);
  await phone.connection.dispatch('POST', '/data/delete', { ids: [id], view: 22 });
  expect(await phone.connection.dispatch('GET', '/data/get', asked)).toEqual([]);
});

test('a new line that the server has is deleted there, though the server keeps only the id of its save', async () => {
  await go_out('rita@example.com');
  const form = await open_sale(1);
  form.add('New');
  await form.save();
  server.world.faults.add({ path: '/data/get', status: 500 });
  phone.network(true);
  const statuses = async () => (await phone.store.outbox.documents()).map(({ status }) => status);
  await vi.waitFor(async () => expect(await statuses()).toEqual(['stored']), patience);
  form.line('New').set_value('quantity', 7);
  await form.save();
  phone.network(false);
  await form.remove(form.line('New'));
  expect(snack_texts(phone.connection).at(-1)).toContain('The server may already have this.');
  server.world.faults.clear();
  phone.network(true);
  await form.remove(form.line('New'));
  expect(on_server(1)).toEqual(first);
});

test('similar rows get their ids in the order of their saves, though a restarted app reads all results at once', async () => {
  add_tasks_to_lines();
  await go_out();
  const made: number[] = [];
  const asked = { view_id: 40, model: 'task', search: [['title', '=', 'Call']], order: [] };
  for (let save = 0; save < 5; save++) {
    const with_task = {
      id: 1,
      tasks: [{ id: -6, title: 'Call', state: 'open', start: '2026-03-10 08:00:00' }],
    };
    await (save % 2
      ? save_values('sale.line', with_task)
      : save_values('sale', { id: 1, lines: [with_task] }));
    const tasks = (await phone.connection.dispatch('GET', '/data/get', asked)) as StoredRow[];
    made.push(...tasks.map(({ id }) => id).filter(id => !made.includes(id)));
  }
  server.world.faults.add({ path: '/data/get', status: 500 });
  phone.network(true);
  const stored = () => server.world.db.all('task').filter(({ title }) => title === 'Call');
  await vi.waitFor(() => expect(stored()).toHaveLength(5), patience);
  await restart();
  await save_values('sale', { id: 1, comment: 'Later' });
  server.world.faults.clear();
  await all_sent();
  expect(made.map(id => phone.store.pending.created.get(id))).toEqual(stored().map(({ id }) => id));
});

test('with a network, a change does not overtake one of the same row that was made two forms below', async () => {
  add_tasks_to_lines();
  const task = server.world.db.insert('task', {
    title: 'Call',
    state: 'open',
    start: '2026-03-10 08:00:00',
    sale: 1,
  });
  await go_out();
  await save_values('task', { id: task.id, title: 'Older' });
  const upload = server.world.faults.hold({ path: '*/_bulk_docs' }, 'request');
  phone.network(true);
  await upload.ready;
  await save_values('sale', { id: 1, lines: [{ id: 1, tasks: [{ id: task.id, title: 'Latest' }] }] });
  upload.release();
  await all_sent();
  expect(server.world.db.get('task', task.id)!.title).toBe('Latest');
});

test('a new sale is not deleted as long as other offline work names its line', async () => {
  await go_out();
  const lines = [line({ product: 3 })];
  const sale = await save_values('sale', { id: -1, party: 1, date: '2026-03-10', lines });
  await save_values('task', { id: -1, title: 'Call', sale: (sale.lines as number[])[0] });
  expect(await phone.connection.dispatch('POST', '/data/delete', { ids: [sale.id], view: 20 })).toBe(false);
});

test('a line is not discarded with a refused product that it no longer has', async () => {
  await go_out();
  const product = await save_values('product', { id: -1, name: '', code: 'NEW' });
  await save_values('sale', { id: 1, lines: [line({ product: product.id })] });
  const [row] = (await open_sale(1)).ids().filter(id => id < 0);
  await save_values('sale', { id: 1, lines: [{ id: row, product: 3 }] });
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  await dialog_queue[0].callbackWrapper(dialog_queue[0].actions.at(-1)!.callback);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,New'].sort());
});

test('a refused line can be corrected, and is not lost by other saves', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('New', 0);
  form.sale().set_value('comment', 'With it');
  await form.save();
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(
    () => expect(dialog_queue).toMatchObject([{ message: expect.stringContaining('At least 1') }]),
    patience,
  );
  const other = await open_sale(1);
  expect(other.shown()).toEqual([...first, '3,0,New'].sort());
  other.line('').set_value('note', 'Ring twice');
  const [asked] = dialog_queue;
  await other.save();
  await vi.waitFor(() => expect(dialog_queue).not.toContain(asked), patience);
  const again = await open_sale(await to_correct());
  again.line('New').set_value('quantity', 4);
  await again.save();
  await all_sent();
  expect(on_server(1)).toEqual(['13,5,', '3,1,Ring twice', '3,4,New', '8,2,']);
  expect(server.world.db.get('sale', 1)).toMatchObject({ comment: 'With it' });
});

test.each([
  ['a sale without other lines', 1],
  ['a new sale', undefined],
])('shows the refused line of %s when it is corrected, and stores it once', async (_case, id) => {
  for (const line of [1, 2, 3]) server.world.db.remove('sale.line', line);
  await go_out();
  const form = await open_sale(id, false);
  if (!id) form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New', 0);
  await form.save();
  phone.network(true);
  const again = await open_sale(await to_correct());
  expect(again.shown()).toEqual(['3,0,New']);
  again.line('New').set_value('quantity', 4);
  await again.save();
  await all_sent();
  expect(server.world.db.all('sale.line').filter(({ note }) => note === 'New')).toMatchObject([
    { quantity: 4 },
  ]);
});

test.each([
  ['stored', 1],
  ['new', undefined],
])(
  'a %s sale that is read-only once it is finished can be corrected when that was refused',
  async (_case, id) => {
    const rule = { view_states: is('comment', 'Finished') };
    await go_out();
    const form = await open_sale(id, !!id, rule);
    if (!id) form.sale().set_values({ party: 1, date: '2026-03-10' });
    form.add('New', 0);
    form.sale().set_value('comment', 'Finished');
    await form.save();
    expect(form.screen.readonly).toBe(true);
    phone.network(true);
    const refused = await to_correct();
    for (const change of [() => {}, () => phone.network(false), restart]) {
      await change();
      const again = await open_sale(refused, true, rule);
      expect([again.sale().get_value('comment'), again.screen.readonly]).toEqual(['Finished', false]);
    }
  },
);

test('a refused save is sent again when it is saved without an edit', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('New');
  await form.save();
  const sale = server.world.db.get('sale', 1)!;
  const { state } = sale;
  sale.state = 'done';
  phone.network(true);
  const refused = await to_correct();
  phone.network(false);
  sale.state = state;
  await (await open_sale(refused)).save();
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,New'].sort());
});

test('a refused save is sent again after a later one that the server takes', async () => {
  await go_out();
  const form = await open_sale(1);
  form.sale().set_value('comment', 'Refused');
  await form.save();
  const sale = server.world.db.get('sale', 1)!;
  const { state } = sale;
  sale.state = 'done';
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.waiting_state('sale', 1)).toBe('refused'), patience);
  sale.state = state;
  const again = await open_sale(1);
  expect(again.sale().get_value('comment')).toBe('Refused');
  again.sale().set_value('date', '2026-03-11');
  await again.save();
  await all_sent();
  expect(server.world.db.get('sale', 1)).toMatchObject({ comment: 'Refused', date: '2026-03-11' });
});

test.each(['stored', 'new'])(
  'a new line of a %s sale can be given to another one in its own list',
  async kind => {
    await go_out();
    const form = await open_sale(kind === 'stored' ? 1 : undefined);
    if (kind === 'new') form.sale().set_values({ party: 1, date: '2026-03-10' });
    form.add('Moved');
    await form.save();
    const { id } = form.line('Moved');
    await save_values('sale.line', { id, sale: 2 });
    await save_values('sale.line', { id, quantity: 7 });
    phone.network(true);
    await all_sent();
    expect(on_server(2)).toContain('3,7,Moved');
    expect(server.world.db.all('sale.line').filter(({ note }) => note === 'Moved')).toHaveLength(1);
  },
);

test('a line that was refused in both its sale and its own list can be corrected', async () => {
  await go_out();
  await save_values('sale.line', { id: 1, quantity: 0 });
  await save_values('sale', { id: 1, delivery: '2020-01-01 10:00:00' });
  phone.network(true);
  const are_refused = (count: number) =>
    vi.waitFor(
      () => expect([phone.store.refusals.count, phone.store.plan.moving.size]).toEqual([count, 0]),
      patience,
    );
  await are_refused(2);
  await save_values('sale', { id: 1, lines: [{ id: 1, quantity: 0 }] });
  await are_refused(2);
  await save_values('sale.line', { id: 1, quantity: 7 });
  await save_values('sale', { id: 1, delivery: '2026-12-01 10:00:00' });
  await all_sent();
  expect(server.world.db.get('sale.line', 1)!.quantity).toBe(7);
});

test('a line that was refused within its sale can be corrected in its own list', async () => {
  await go_out();
  await save_values('sale', { id: 1, comment: 'With it', lines: [{ id: 1, quantity: 0, note: 'Typed' }] });
  phone.network(true);
  expect(await to_correct()).toBe(1);
  await save_values('sale.line', { id: 1, quantity: 7 });
  await all_sent();
  expect(server.world.db.get('sale.line', 1)).toMatchObject({ quantity: 7, note: 'Typed' });
  expect(server.world.db.get('sale', 1)!.comment).toBe('With it');
});

test('asks about a refused sale again after its line with the same id was corrected in its own list', async () => {
  await go_out();
  const delivery = '2020-01-01 10:00:00';
  await save_values('sale', { id: 1, delivery, note: 'Own', lines: [{ id: 1, quantity: 0, note: 'Typed' }] });
  phone.network(true);
  await to_correct();
  await save_values('sale.line', { id: 1, quantity: 7, note: 'Corrected' });
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  expect(server.world.db.get('sale.line', 1)).toMatchObject({ quantity: 7, note: 'Corrected' });
});

test.each([false, true])(
  'a line that was refused in its own list can be corrected in its sale (online: %s)',
  async online => {
    await go_out();
    await save_values('sale.line', { id: 1, quantity: 0, note: 'Typed' });
    phone.network(true);
    expect(await to_correct()).toBe(1);
    phone.network(online);
    const form = await open_sale(1);
    form.line('Typed').set_value('quantity', 7);
    await form.save();
    phone.network(true);
    await all_sent();
    expect(server.world.db.get('sale.line', 1)).toMatchObject({ quantity: 7, note: 'Typed' });
    await vi.waitFor(() => expect(form.line('Typed').get_value('quantity')).toBe(7));
  },
);

test.each([
  ['made in its own list and changed in its sale', 'sale.line', 'sale'],
  ['made in its sale and changed in its own list', 'sale', 'sale.line'],
])('a new line arrives that was %s, also after a refusal', async (_case, made_in, changed_in) => {
  await go_out();
  const save = (model: string, values: StoredRow) =>
    save_values(model, model === 'sale' ? { id: 1, lines: [values] } : values);
  await save(made_in, line({ sale: 1, product: 3, quantity: 0 }));
  const [id] = (await open_sale(1)).ids().filter(id => id < 0) as [number];
  await save(changed_in, { id, note: 'Changed' });
  phone.network(true);
  await to_correct();
  await save(changed_in, { id, quantity: 7 });
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,7,Changed'].sort());
});

test('new lines keep their order when the first one is corrected', async () => {
  await go_out();
  const form = await open_sale();
  form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('First');
  form.add('Second');
  await form.save();
  form.line('First').set_value('quantity', 7);
  await form.save();
  phone.network(true);
  await all_sent();
  const notes = server.world.db.all('sale.line').map(({ note }) => note);
  expect(notes.slice(-2)).toEqual(['First', 'Second']);
});

test('the device keeps the corrected value of a line that was refused in its own list', async () => {
  await go_out();
  await save_values('sale.line', { id: 1, quantity: 0 });
  phone.network(true);
  await to_correct();
  await save_values('sale', { id: 1, lines: [{ id: 1, quantity: 7 }] });
  await all_sent();
  expect(await phone.store.copies(['sale.line:1'])).toMatchObject([{ quantity: 7 }]);
});

test('without its refused line, a save is sent again', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('Wrong', 0);
  form.add('Right');
  await form.save();
  phone.network(true);
  const again = await open_sale(await to_correct());
  await again.remove(again.line('Wrong'));
  await all_sent();
  expect(on_server(1)).toEqual([...first, '3,2,Right'].sort());
});

test('the rest of a save arrives when its refused line is deleted on the server', async () => {
  await go_out();
  await save_values('sale', { id: 1, comment: 'Typed', lines: [{ id: 1, quantity: 0, note: 'Wrong' }] });
  phone.network(true);
  const form = await open_sale(await to_correct());
  await form.remove(form.line('Wrong'));
  await all_sent();
  expect([server.world.db.get('sale', 1)!.comment, on_server(1).length]).toEqual(['Typed', 2]);
});

test('a discarded save takes its new lines off the list', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('New', 0);
  await form.save();
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  await dialog_queue[0].callbackWrapper(dialog_queue[0].actions.at(-1)!.callback);
  await all_sent();
  await vi.waitFor(() => expect(form.shown()).toEqual(first));
  phone.network(false);
  expect((await open_sale(1)).shown()).toEqual(first);
});

test.each([
  ['the server has answered its save', false],
  ['the server has answered the save of a new sale', false, true],
  ['it was found after a lost answer', true],
])('a new line stays in sight if the network goes right after %s', async (_case, is_lost, is_new = false) => {
  await go_out();
  phone.network(true);
  const form = await open_sale(is_new ? undefined : 1);
  if (is_new) form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  if (is_lost) {
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    await form.save();
    await phone.connection.checkConnection();
  }
  const { faults } = server.world;
  const answer = faults.hold(is_lost ? '/data/get' : '/data/save');
  const saving = form.save();
  await answer.ready;
  faults.add({ path: '*', drop: 'before' });
  answer.release();
  await saving;
  phone.network(false);
  await form.save();
  const expected = is_new ? ['3,2,New'] : [...first, '3,2,New'].sort();
  await vi.waitFor(() => expect(form.shown()).toEqual(expected));
  expect((await open_sale(form.sale().id)).shown()).toEqual(expected);
});

test('a line that a colleague deletes meanwhile does not hold up the others', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('New');
  for (const _ of first) form.line('').set_value('note', 'Changed');
  await form.save();
  server.world.db.remove('sale.line', 2);
  server.world.db.insert('sale.line', { sale: 1, product: 5, quantity: 9, price: 1, note: 'By a colleague' });
  phone.network(true);
  await all_sent();
  expect(on_server(1)).toEqual(['13,5,Changed', '3,1,Changed', '3,2,New', '5,9,By a colleague']);
  expect(snack_texts(phone.connection)).toContainEqual(expect.stringMatching('Deleted meanwhile'));
  await vi.waitFor(() => expect(form.shown()).toEqual(on_server(1)));
});

test('a change of a new line does not bring it back if a colleague has deleted it at once', async () => {
  const { form, release } = await hold_lines('*/_bulk_get', 'New');
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
  form.line('New').set_value('quantity', 7);
  await form.save();
  const { db } = server.world;
  db.remove('sale.line', db.all('sale.line').find(({ note }) => note === 'New')!.id);
  release();
  await all_sent();
  expect(on_server(1)).toEqual(first);
  expect(snack_texts(phone.connection)).toContainEqual(expect.stringMatching('Deleted meanwhile'));
});

test.each([
  ['tells that a save was refused after its deleted lines were taken out', false],
  ['names what was typed in a sale and its lines if a colleague deletes all of it', true],
])('%s', async (_case, is_gone) => {
  await go_out();
  const lines = [{ id: 1, note: 'Ring twice' }];
  await save_values('sale', { id: 1, date: '', comment: 'Typed', lines });
  for (const id of [1, 2, 3]) server.world.db.remove('sale.line', id);
  if (is_gone) server.world.db.remove('sale', 1);
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue[0]?.message).toContain('Typed'), patience);
  const has = (text: string) => snack_texts(phone.connection).some(each => each.startsWith(text));
  const names_line = dialog_queue[0]!.message.includes('Ring twice');
  expect([names_line, has('Deleted meanwhile')]).toEqual([is_gone, !is_gone]);
  // The form doesn't open.
  change_delays(delay => (delay === 10_000 ? 500 : delay));
  await to_correct();
  await vi.waitFor(() => expect(dialog_queue[0]?.message).toContain('Typed'), patience);
});

test('a save is discarded without what was saved after it, also if a deleted line was taken out before', async () => {
  await go_out();
  await save_values('sale', { id: 1, date: '', lines: [{ id: 1, note: 'Ring twice' }] });
  await save_values('sale', { id: 1, comment: 'Later' });
  server.world.db.remove('sale.line', 1);
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  expect(snack_texts(phone.connection)).toContainEqual(expect.stringMatching('Deleted meanwhile'));
  await dialog_queue[0].callbackWrapper(dialog_queue[0].actions.at(-1)!.callback);
  await all_sent();
  expect(server.world.db.get('sale', 1)).toMatchObject({ comment: 'Later' });
});

test('new records and lines are shown once, also while only the server knows that they are stored', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('New');
  await form.save();
  const made = await open_sale();
  made.sale().set_values({ party: 1, date: '2027-03-10' });
  made.add('In its sale');
  await made.save();
  await save_values('sale.line', line({ sale: made.sale().id, product: 3, note: 'In its own list' }));
  const search = [['date', '=', '2027-03-10']];
  const get = { view_id: 20, model: 'sale', order: [], search };
  const get_lines = { view_id: 22, model: 'sale.line', order: [], search: [['note', 'like', 'In its %']] };
  const expect_once = async () => {
    expect((await open_sale(1)).shown()).toEqual([...first, '3,2,New'].sort());
    const sales = (await phone.connection.dispatch('GET', '/data/get', get)) as StoredRow[];
    expect(sales).toMatchObject([{ party: 1 }]);
    const lines = ['3,2,In its own list', '3,2,In its sale'];
    expect((await open_sale(sales[0]!.id)).shown()).toEqual(lines);
    const listed = (await phone.connection.dispatch('GET', '/data/get', get_lines)) as StoredRow[];
    expect(listed.map(seen).sort()).toEqual(lines);
  };
  const sync = server.world.faults.hold({ path: '/sync/*' });
  phone.network(true);
  await expect_once();
  server.world.faults.add({ path: '*/_changes', drop: 'before' });
  sync.release();
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
  await vi.waitFor(() => expect(server.world.db.all('sale').at(-1)!.date).toBe('2027-03-10'), patience);
  for (const connected of [true, false]) {
    phone.network(connected);
    await expect_once();
  }
});

test('a new line is shown once if the device learns its id while the list is being read', async () => {
  const { release } = await hold_lines('*/_bulk_get', 'New');
  await vi.waitFor(() => expect(on_server(1)).toContain('3,2,New'), patience);
  const model = phone.store.pool.get('sale.line');
  const read = model.get_data.bind(model);
  vi.spyOn(model, 'get_data').mockImplementationOnce(async args => {
    const rows = await read(args);
    release();
    await all_sent();
    return rows;
  });
  const get = { view_id: 22, model: 'sale.line', order: [], search: [['note', '=', 'New']] };
  expect(await phone.connection.dispatch('GET', '/data/get', get)).toHaveLength(1);
});

test('a list shows new records beside similar ones of colleagues', async () => {
  await go_out();
  const product = await save_values('product', { id: -1, name: 'New', code: 'NEW' });
  const values = { date: '2027-03-10', direction: 'in', quantity: 2 };
  const made = await save_values('movement', { id: -1, product: product.id, ...values });
  const sync = server.world.faults.hold({ path: '/sync/*' });
  phone.network(true);
  const { id } = server.world.db.insert('movement', { company: 1, product: 3, ...values });
  const get = { view_id: 50, model: 'movement', order: [], search: [['date', '=', '2027-03-10']] };
  expect(await phone.connection.dispatch('GET', '/data/get', get)).toMatchObject([{ id: made.id }, { id }]);
  sync.release();
});

test.each([
  ['a stored sale', 1],
  ['a new sale', undefined],
])('a line of %s is not stored twice if the network fails during its save', async (_case, id) => {
  await go_out();
  phone.network(true);
  const form = await open_sale(id);
  if (!id) form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  await lose_answer(server, () => form.save());
  expect(phone.connection.offline_mode).toBe(true);
  const lines = id ? [...first, '3,2,New'].sort() : ['3,2,New'];
  expect([snack_texts(phone.connection).at(-1), form.shown()]).toEqual(['Saved', lines]);
  form.sale().set_value('comment', 'Later');
  await form.save();
  expect([snack_texts(phone.connection).at(-1), form.shown()]).toEqual(['Saved', lines]);
  server.world.faults.clear();
  phone.network(true);
  if (!id) await say_it_is_this_one();
  await all_sent();
  await form.save();
  const { db } = server.world;
  expect(db.all('sale.line').filter(({ note }) => note === 'New')).toHaveLength(1);
  expect(db.all('sale').filter(({ comment }) => comment === 'Later')).toHaveLength(1);
  await vi.waitFor(() => expect(form.shown()).toEqual(on_server(form.sale().id)));
});

test.each([false, true])(
  'what was added to a new sale since its answer got lost is sent, too (restarted: %s)',
  async restarted => {
    await go_out();
    phone.network(true);
    const form = await open_sale();
    form.sale().set_values({ party: 1, date: '2026-03-10', comment: 'Sent' });
    form.add('First');
    form.add('Second');
    server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
    await form.save();
    phone.network(false);
    form.sale().set_value('comment', 'Changed');
    form.line('Second').set_value('quantity', 7);
    form.add('Third');
    await form.save();
    if (restarted) await restart();
    phone.network(true);
    await say_it_is_this_one();
    await all_sent();
    const [sale, ...others] = server.world.db.all('sale').filter(({ comment }) => comment === 'Changed');
    expect([others, on_server(sale!.id)]).toEqual([[], ['3,2,First', '3,2,Third', '3,7,Second']]);
    if (!restarted) await vi.waitFor(() => expect(form.shown()).toEqual(on_server(sale!.id)));
  },
);

test.each([
  ['a stored sale', 1],
  ['a new sale', undefined],
])('a line of %s is stored once if the device has read it since its answer got lost', async (_case, id) => {
  await go_out();
  phone.network(true);
  const form = await open_sale(id);
  if (!id) form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await form.save();
  await phone.store.populateModels();
  phone.network(false);
  form.line('New').set_value('quantity', 7);
  await form.save();
  phone.network(true);
  if (!id) await say_it_is_this_one();
  await all_sent();
  expect(server.world.db.all('sale.line').filter(({ note }) => note === 'New')).toMatchObject([
    { quantity: 7 },
  ]);
});

test('a price that is corrected by less than half a cent arrives after a lost answer', async () => {
  await go_out();
  phone.network(true);
  const form = await open_sale();
  form.sale().set_values({ party: 1, date: '2026-03-10' });
  form.add('New');
  form.line('New').set_value('price', 0.012);
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await form.save();
  phone.network(false);
  form.line('New').set_value('price', 0.015);
  await form.save();
  phone.network(true);
  await say_it_is_this_one();
  await all_sent();
  expect(server.world.db.all('sale.line').filter(({ note }) => note === 'New')).toMatchObject([
    { price: 0.015 },
  ]);
});

test('the latest value stays although a change of a record waits that was found after a lost answer', async () => {
  await go_out();
  phone.network(true);
  const form = await open_sale();
  form.sale().set_values({ party: 1, date: '2026-03-10', comment: 'Sent' });
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await form.save();
  phone.network(false);
  form.sale().set_value('comment', 'Changed');
  await form.save();
  const upload = server.world.faults.hold({ path: '*/_bulk_docs' }, 'request');
  phone.network(true);
  await say_it_is_this_one();
  await upload.ready;
  await vi.waitFor(() => expect(form.sale().id).toBeGreaterThan(0), patience);
  form.sale().set_value('comment', 'Latest');
  await form.save();
  upload.release();
  await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
  expect(server.world.db.get('sale', form.sale().id)!.comment).toBe('Latest');
});

test('new lines are stored once after a lost answer, also if one is deleted before the network returns', async () => {
  await go_out();
  phone.network(true);
  const form = await open_sale(1);
  form.add('First');
  form.add('Second');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await form.save();
  phone.network(false);
  await form.remove(form.line('First'));
  phone.network(true);
  form.line('Second').set_value('quantity', 7);
  await form.save();
  expect(on_server(1)).toEqual([...first, '3,2,First', '3,7,Second'].sort());
  await vi.waitFor(() => expect(form.shown()).toEqual(on_server(1)));
});

test('refuses to save lines that the server does not offer offline, and keeps what was typed', async () => {
  await go_out();
  delete phone.store.pool.models['sale.line'];
  const answer = await phone.connection.dispatch('POST', '/data/save', {
    model: 'sale',
    values: { 1: { id: 1, lines: [{ id: 1, note: 'Typed' }] } },
  });
  expect([answer, phone.store.pending.own]).toEqual([false, []]);
  expect(snack_texts(phone.connection)).toEqual([expect.stringContaining('"Lines" can only be changed')]);
});

test.each([
  ['another record', 'task', { id: -1, title: 'Call', sale: 0 }, 'sale', 'description'],
  ['its own record', 'sale', { id: 1, comment: 'Call', contact: 0 }, 'contact', 'reason'],
])('%s can name a new line before the server has it', async (_case, model, values, name, other) => {
  await go_out();
  const form = await open_sale(1);
  form.add('New');
  await form.save();
  const line = form.line('New').id;
  // The server checks links, and the development server has none to lines. So another record gets the line's id.
  const { db } = server.world;
  const next = Math.max(...db.all('sale.line').map(row => row.id)) + 1;
  while (db.insert(name, { party: 1, company: 1 }).id < next);
  const save = async (changes: { id: number; [name: string]: unknown }) => {
    const args = { model, values: { [changes.id]: changes } };
    const answer = (await phone.connection.dispatch('POST', '/data/save', args)) as {
      [id: string]: StoredRow;
    };
    expect(snack_texts(phone.connection)).toEqual(['Saved']);
    return answer[changes.id]!.id;
  };
  const id = await save({ ...values, [name]: line });
  await save({ id, [other]: 'Later' });
  await restart();
  phone.network(true);
  await all_sent();
  const stored = db.all('sale.line').find(({ note }) => note === 'New')!;
  const [named, ...others] = db.all(model).filter(row => row[name] === stored.id);
  expect([named, others]).toMatchObject([{ [other]: 'Later' }, []]);
  expect(Object.values(named!)).toContain('Call');
});

test('tells a refusal although a later save of the record waits for its new line', async () => {
  await go_out();
  const form = await open_sale(1);
  form.add('Wrong', 0);
  await form.save();
  const values = { 1: { id: 1, contact: form.line('Wrong').id } };
  await phone.connection.dispatch('POST', '/data/save', { model: 'sale', values });
  phone.network(true);
  expect(await to_correct()).toBe(1);
});

test('keeps the answer to an online save whose lines the server does not offer offline', async () => {
  await go_out();
  delete phone.store.pool.models['sale.line'];
  const original_args = { model: 'sale', values: { 1: { id: 1, lines: [{ id: 1, note: 'Typed' }] } } };
  const res = { 1: { id: 1, comment: 'Saved' } };
  await phone.store.mirrorAction({ type: 'POST', path: '/app/v1/data/save', original_args, res });
  expect(await phone.store.copies(['sale:1'])).toMatchObject([{ comment: 'Saved' }]);
});

test.each([0, 1, 2, 3, 4, 5, 6, 7, 8, 9])(
  'lines reported as saved arrive once when the app ends at write %i',
  async at => {
    await go_out();
    const save = async (...lines: object[]) => {
      const args = { model: 'sale', values: { 1: { id: 1, lines } } };
      const answer = await phone.connection.dispatch('POST', '/data/save', args).catch(() => undefined);
      return !phone.has_ended && answer;
    };
    phone.end_after(at);
    const is_made = await save({ id: 1 }, { id: -5, product: 3, quantity: 2, price: 5, note: 'New' });
    const search = [['note', '=', 'New']];
    const asked = { view_id: 22, model: 'sale.line', search, order: [] };
    const [made] = (await phone.connection.dispatch('GET', '/data/get', asked)) as StoredRow[];
    const is_changed = is_made && (await save({ id: 1 }, { id: made.id, quantity: 7 }));
    await restart();
    phone.network(true);
    await all_sent();
    const found = on_server(1).filter(line => line.endsWith('New'));
    if (is_changed) expect(found).toEqual(['3,7,New']);
    else if (is_made) expect(['3,2,New', '3,7,New']).toContain(found.join(';'));
    else expect(found.length).toBeLessThanOrEqual(1);
  },
);

test('two phones of one user add lines to the same sale', async () => {
  const phones = [phone, new Phone(server.url)];
  const add = async (device: Phone, note: string) => {
    const values = { 1: { id: 1, lines: [{ id: -5, product: 3, quantity: 2, price: 5, note }] } };
    expect(await device.connection.dispatch('POST', '/data/save', { model: 'sale', values })).toBeTruthy();
  };
  for (const device of phones) {
    phone = device;
    await go_out();
    await add(device, `By phone ${phones.indexOf(device) + 1}`);
  }
  for (const device of phones) device.network(true);
  for (const { store } of phones) await vi.waitFor(() => expect(store.pending.own).toEqual([]), patience);
  const expected = [...first, '3,2,By phone 1', '3,2,By phone 2'].sort();
  expect(on_server(1)).toEqual(expected);
  for (const device of phones) {
    await device.store.populateModels();
    device.network(false);
    phone = device;
    expect((await open_sale(1)).shown()).toEqual(expected);
  }
  await phones[0].close_app();
});
