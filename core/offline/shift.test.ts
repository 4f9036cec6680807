import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { theme } from '../../devserver/api/theme';
import { users } from '../../devserver/data/users';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { SearchState, ViewDefinition } from '../screens/types';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { Theme } from '../session/theme/theme';
import { sign_out } from '../session/unsaved-work';
import { quiet } from '../testing';
import { throttled } from './sync/remote';
import { lose_answer, Phone, with_short_pauses } from './testing';
import { unsent_files } from './unsent-files';

let server: DevServer;
let phone: Phone;
const phones: Phone[] = [];
const patience = 60_000;
with_short_pauses();

beforeEach(async () => {
  server = await start_server({ today: '2026-03-10' });
  const { db } = server.world;
  for (const { id } of db.all('movement')) if (id > 40) db.remove('movement', id);
  phone = await another_phone();
});
afterEach(async () => {
  for (const each of phones.splice(0)) await each.close_app();
  await server.close();
});

async function another_phone(email = 'eva@example.com') {
  const made = new Phone(server.url);
  phones.push(made);
  await made.get_ready(email);
  return made;
}

const named = (reference: string) =>
  server.world.db.all('movement').filter(row => row.reference === reference);
const save = ({ connection }: Phone, values: { id: number; [name: string]: unknown }): Promise<any> =>
  connection.dispatch('POST', '/data/save', { values: { [values.id]: values }, model: 'movement' });
const read = (id: number): Promise<any> =>
  phone.connection.dispatch('GET', '/data/get', {
    view_id: 50,
    model: 'movement',
    search: [['id', '=', id]],
  });
const all_sent = ({ store }: Phone) =>
  vi.waitFor(() => expect(store.pending_transaction_qty).toBe(0), patience);
const messages = () => phone.connection.notifications.dialog_queue.map(({ message }) => message);

/** Holds a change of company back until the returned function is called. */
function hold_change() {
  let end = () => {};
  phone.gate = new Promise<void>(resolve => {
    end = resolve;
  });
  return end;
}

async function press(text: string, name: string) {
  const { dialog_queue } = phone.connection.notifications;
  const dialog = await vi.waitFor(() => {
    const found = dialog_queue.find(({ message }) => message.includes(text));
    expect(found).toBeTruthy();
    return found!;
  }, patience);
  const action = dialog.actions.find(each => each.name === name)!;
  await dialog.callbackWrapper(action.callback);
}

async function open_view(id: number, search: SearchState['current_search'] = []): Promise<Screen> {
  const group = phone.connection.main_screen_group || new ScreenGroup(phone.connection);
  const view = (await phone.connection.ensureRouteDefinition(id)) as ViewDefinition;
  const screen = group.addScreen(view, false, { current_search: search }) as Screen;
  await vi.waitFor(() => expect(screen.initialized && !screen.data.loading).toBe(true));
  return screen;
}
const shown = ({ active_record }: Screen) => active_record as Record;

test('after a shift without network, the server has each record once', async () => {
  phone.network(false);
  const made = (await save(phone, { id: -1, reference: 'MADE', quantity: 1 }))[-1];
  const dropped = (await save(phone, { id: -1, reference: 'DROPPED', quantity: 1 }))[-1];
  await save(phone, { id: 1, remark: 'Damp' });
  await save(phone, { id: 2, reference: '', date: '2026-03-09', direction: 'out', checked: true });

  // A record made offline can be opened from its list, changed and deleted.
  const form = await open_view(51, [['id', '=', made.id]]);
  expect([shown(form).id, shown(form).get_value('reference')]).toEqual([made.id, 'MADE']);
  shown(form).set_value('quantity', 5);
  await form.default_save_action!.execute([shown(form)]);
  const list = await open_view(50);
  const row = (id: number) => list.data.get_record_by_id(id)!;
  const remove = list.actions.find(({ type }) => type === 'delete_record')!;
  await remove.execute([row(dropped.id)]);
  const asked = messages();
  // The form defines no title for its records, so the question calls this one by its reference.
  const remove_shown = form.actions.find(({ type }) => type === 'delete_record')!;
  await remove_shown.execute([shown(form)]);
  expect([...asked, ...messages()]).toEqual([
    expect.stringContaining('<b>DROPPED</b>'),
    expect.stringContaining('<b>MADE</b>'),
  ]);
  phone.connection.notifications.dialog_queue.splice(0);
  await remove.execute([row(dropped.id)], false, true);
  expect(row(dropped.id)).toBe(undefined);
  // A record that the server has is only deleted online, and the user is told so.
  await remove.execute([row(3)], false, true);
  expect(row(3)).toBeTruthy();
  const check = list.actions.find(({ name }) => name === 'check')!;
  await check.execute([row(1)]);
  const told = expect.stringContaining('this needs the network');
  expect(snack_texts(phone.connection)).toEqual(['Saved', told, told]);

  // The network returns and an action is pressed at once. It must not overtake the earlier saves.
  phone.network(true);
  await check.execute([row(made.id)]);
  expect(named('MADE')).toMatchObject([{ quantity: 5, checked: true }]);
  expect(server.world.db.get('movement', 1)).toMatchObject({ remark: 'Damp' });
  expect(named('DROPPED')).toEqual([]);
  await vi.waitFor(() => expect(form.current_search).toEqual([['id', '=', named('MADE')[0]!.id]]), patience);

  // The refusal is told in the words of the form, and the form opens with what was typed.
  const opened = vi.fn();
  phone.connection.linkOpener = opened;
  await press('reference is required', 'Correct');
  expect(messages()).toEqual([]);
  await vi.waitFor(() => expect(opened).toHaveBeenCalledWith(expect.stringContaining('id==;2')));
  const [waiting] = await phone.store.waiting_records();
  expect(waiting).toMatchObject({ error: 'reference is required', kind: 'Stock movements' });
  const refused = await open_view(51, [['id', '=', 2]]);
  expect(shown(refused).get_value('direction')).toBe('out');
  shown(refused).set_value('reference', 'FIXED');
  await refused.default_save_action!.execute([shown(refused)]);
  await all_sent(phone);
  expect(named('FIXED')).toMatchObject([{ id: 2, date: '2026-03-09', direction: 'out', checked: true }]);
});

test('a discarded record disappears everywhere, and the next one can be saved', async () => {
  phone.network(false);
  const made = (await save(phone, { id: -1, quantity: 3 }))[-1];
  await save(phone, { id: 2, reference: '', remark: 'typed' });
  const list = await open_view(50, [['id', 'in', [made.id, 2]]]);
  const form = await open_view(51, [['id', '=', made.id]]);
  const listed = (id: number) => list.data.get_record_by_id(id);
  expect([shown(form).id, !!listed(made.id), listed(2)!.get_value('reference')]).toEqual([made.id, true, '']);

  phone.network(true);
  await press('Quantity: 3', 'Discard');
  await press('Remark: typed', 'Discard');
  await vi.waitFor(() => expect(listed(2)!.get_value('reference')).toBe('M-00002'), patience);
  expect([listed(made.id), phone.store.pending.own]).toEqual([undefined, []]);
  expect([shown(form).id, shown(form).get_value('quantity')]).not.toContain(made.id);
  shown(form).set_values({ reference: 'NEXT', quantity: 4 });
  await form.default_save_action!.execute([shown(form)]);
  await vi.waitFor(() => expect(named('NEXT')).toMatchObject([{ quantity: 4 }]), patience);
});

test('a correction sends all that was saved since the refused value', async () => {
  phone.network(false);
  await save(phone, { id: 2, reference: '', remark: 'first' });
  await save(phone, { id: 2, quantity: 7 });
  phone.network(true);
  await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
  phone.network(false);
  await save(phone, { id: 2, reference: 'FIXED' });
  phone.network(true);
  await all_sent(phone);
  expect(named('FIXED')).toMatchObject([{ id: 2, remark: 'first', quantity: 7 }]);
});

const refuse_offline = async (values: object) => {
  phone.network(false);
  await change_task(values);
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.refusals.count).toBe(1), patience);
};
const change_task = (values: object) =>
  phone.connection.dispatch('POST', '/data/save', { values: { 1: { id: 1, ...values } }, model: 'task' });
/** Presses "Finish" on the task in its list. */
async function finish_task() {
  const list = await open_view(40, [['id', '=', 1]]);
  const finish = list.actions.find(({ name }) => name === 'finish')!;
  return finish.execute([list.data.get_record_by_id(1)!]);
}

test('an action runs on a record as soon as its refused change is corrected', async () => {
  const task = server.world.db.get('task', 1)!;
  await refuse_offline({ end: '2000-01-01 08:00:00', description: 'typed' });
  const finishing = finish_task();
  await press('Go on without this?', '< Back');
  await finishing;
  expect(task.state).toBe('open');
  await change_task({ end: task.end });
  await finish_task();
  expect(task).toMatchObject({ state: 'done', description: 'typed' });
});

test('an action leaves out a refused change only if the user says so, and the server gets it afterwards', async () => {
  const { db } = server.world;
  const task = db.get('task', 1)!;
  const check = vi.spyOn(db.model('task')!, 'check').mockImplementation(({ state, description }) => {
    return state === 'open' && description === 'typed' ? { description: 'Finish it first' } : {};
  });
  onTestFinished(() => check.mockRestore());
  await refuse_offline({ description: 'typed' });
  await press('Finish it first', 'Keep');
  for (const answer of ['< Back', 'Go on']) {
    const finishing = finish_task();
    await press('Description: typed\n\nGo on without this?', answer);
    expect(task.state).toBe('open');
    await finishing;
    expect(messages()).toEqual([]);
  }
  expect(task.state).toBe('done');
  await all_sent(phone);
  expect(task.description).toBe('typed');
});

test('a refused change is sent again only after the form of a workflow step was answered', async () => {
  const { db } = server.world;
  const sale = db.all('sale').find(({ state }) => state === 'draft')!;
  const check = vi.spyOn(db.model('sale')!, 'check').mockImplementation(({ state, comment }) => {
    return state === 'draft' && comment === 'typed' ? { comment: 'Not in drafts' } : {};
  });
  onTestFinished(() => check.mockRestore());
  phone.network(false);
  const values = { [sale.id]: { id: sale.id, comment: 'typed' } };
  await phone.connection.dispatch('POST', '/data/save', { values, model: 'sale' });
  phone.network(true);
  await press('Not in drafts', 'Keep');
  const form = await open_view(21, [['id', '=', sale.id]]);
  const step = (screen: Screen, at: string) =>
    (screen.workflow && screen.workflow.buttons.find(({ name }) => name === at)!.custom_action) as any;
  const cancelling = step(form, 'cancel').execute([shown(form)]);
  await press('Go on without this?', 'Go on');
  await cancelling;
  const reason = await vi.waitFor(() => {
    const [asked] = form.current_modals;
    expect(asked?.active_record && asked.initialized).toBeTruthy();
    return asked!;
  }, patience);
  expect([messages(), phone.store.refusals.count]).toEqual([[], 1]);
  shown(reason).set_value('reason', 'Too late');
  const [answer] = reason.workflow ? reason.workflow.buttons : [];
  await (answer!.custom_action as any).execute([]);
  await all_sent(phone);
  expect(sale).toMatchObject({ state: 'cancelled', comment: 'typed' });
});

test('a list reads all records that were changed offline with one request', async () => {
  const list = await open_view(50);
  await vi.waitFor(() => expect(list.data.is_counted).toBe(true), patience);
  const ids = [1, 2, 3, 4, 5];
  const { db, requests } = server.world;
  for (const id of ids) db.get('movement', id)!.quantity = 999;
  requests.splice(0);
  phone.store.on_sent(await phone.store.copies(ids.map(id => `movement:${id}`)));
  const quantities = () => ids.map(id => list.data.get_record_by_id(id)!.get_value('quantity'));
  await vi.waitFor(() => expect(quantities()).toEqual([999, 999, 999, 999, 999]), patience);
  expect(requests.filter(({ path }) => path === '/data/get')).toHaveLength(1);
});

test('a record that a colleague has deleted leaves the device with the discarded change', async () => {
  phone.network(false);
  await save(phone, { id: 2, remark: 'typed' });
  server.world.db.remove('movement', 2);
  phone.network(true);
  await press('Remark: typed', 'Discard');
  phone.network(false);
  await vi.waitFor(async () => expect(await read(2)).toEqual([]), patience);
});

test('says which other records are discarded with a refused one, also when more have been added since', async () => {
  phone.network(false);
  const values = { [-1]: { id: -1, name: 'Hat', price: -1 } };
  const answer = await phone.connection.dispatch('POST', '/data/save', { model: 'product', values });
  const product = (answer as any)[-1].id;
  await save(phone, { id: -1, product, reference: 'FIRST' });
  phone.network(true);
  await vi.waitFor(
    () => expect(messages().join()).toMatch(/"Discard" also .*: Stock movements: FIRST$/),
    patience,
  );
  phone.network(false);
  await save(phone, { id: -1, product, reference: 'SECOND' });
  await press('never below 0', 'Discard');
  expect(phone.store.pending.own).toHaveLength(3);
  await press('SECOND', 'Discard');
  expect([messages(), phone.store.pending.own]).toEqual([[], []]);
});

test('a change that was discarded offline gives way to the values of the server once it answers', async () => {
  phone.network(false);
  await save(phone, { id: 2, reference: '', remark: 'refused', quantity: 77 });
  phone.network(true);
  await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
  phone.network(false);
  const form = await open_view(51, [['id', '=', 2]]);
  expect(shown(form).get_value('quantity')).toBe(77);
  shown(form).set_value('remark', 'typed since');
  await press('Remark: refused', 'Discard');
  phone.network(true);
  const { quantity } = server.world.db.get('movement', 2)!;
  await vi.waitFor(() => expect(shown(form).get_value('quantity')).toBe(quantity), patience);
  expect(shown(form).get_value('remark')).toBe('typed since');
  phone.network(false);
  const search = { view_id: 50, model: 'movement', search: [['id', '=', 2]] };
  expect(await phone.connection.dispatch('GET', '/data/get', search)).toMatchObject([{ quantity }]);
});

test('finds a created record that the server does not name, even if it was loaded with its list before', async () => {
  phone = await another_phone('rita@example.com');
  phone.network(false);
  const form = await open_view(41);
  shown(form).set_values({ title: 'OPEN', state: 'open', start: '2026-03-10 08:00:00' });
  await form.default_save_action!.execute([shown(form)]);
  const made = () => server.world.db.all('task').filter(({ title }) => title === 'OPEN');
  const done = server.world.faults.hold('*/_bulk_get');
  phone.network(true);
  await vi.waitFor(() => expect(made()).toHaveLength(1), patience);
  await phone.store.pool.get('task').loadRecords();
  expect(phone.store.pending.own).toHaveLength(1);
  done.release();
  await vi.waitFor(() => expect(shown(form).id).toBe(made()[0]!.id), patience);
});

test('a new record stays open with the values of the server after a later change was discarded', async () => {
  phone.network(false);
  const form = await open_view(51);
  shown(form).set_values({ reference: 'MADE', quantity: 3 });
  await form.default_save_action!.execute([shown(form)]);
  await save(phone, { id: shown(form).id, reference: '', quantity: 8 });
  phone.network(true);
  await press('reference is required', 'Discard');
  await vi.waitFor(() => expect(shown(form).id).toBe(named('MADE')[0]!.id), patience);
  await vi.waitFor(() => expect(shown(form).get_value('quantity')).toBe(3), patience);
});

test('a new record whose later change was refused is there once, and can be corrected there', async () => {
  phone.network(false);
  const made = (await save(phone, { id: -1, reference: 'MADE', quantity: 4321 }))[-1];
  await save(phone, { id: made.id, reference: '', remark: 'typed' });
  phone.network(true);
  await press('reference is required', 'Keep');
  await vi.waitFor(() => expect(phone.store.pending.own).toHaveLength(1), patience);
  const [{ id }] = named('MADE') as [{ id: number }];
  phone.network(false);
  const search = { view_id: 50, model: 'movement', search: [['quantity', '=', 4321]] };
  const found = await phone.connection.dispatch('GET', '/data/get', search);
  expect(found).toMatchObject([{ id, reference: '', remark: 'typed' }]);
  phone.network(true);
  await save(phone, { id, reference: 'FIXED' });
  await all_sent(phone);
  expect(named('FIXED')).toMatchObject([{ id, quantity: 4321, remark: 'typed' }]);
});

test('the question about a refused new record also names what was typed there later', async () => {
  phone.network(false);
  const made = (await save(phone, { id: -1, reference: '', quantity: 4321 }))[-1];
  await save(phone, { id: made.id, remark: 'typed later' });
  phone.network(true);
  await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
  expect(messages()[0]).toMatch(/Quantity: 4.?321\n(.*\n)*Remark: typed later/);
});

test('asks about one refusal after the other, and about none while one is being corrected', async () => {
  phone.network(false);
  for (const id of [1, 2, 3]) await save(phone, { id, reference: '', remark: `typed ${id}` });
  phone.network(true);
  const { refusals } = phone.store;
  await vi.waitFor(() => expect([refusals.count, messages().length]).toEqual([3, 1]), patience);
  await press('typed 1', 'Keep');
  await press('typed 2', 'Correct');
  expect(messages()).toEqual([]);
  await save(phone, { id: 2, reference: 'FIXED' });
  await press('typed 3', 'Discard');
  await vi.waitFor(() => expect(refusals.count).toBe(1), patience);
});

test('asks the next question when the user has left the form that "Correct" has opened', async () => {
  phone.network(false);
  for (const id of [1, 2]) await save(phone, { id, reference: '', remark: `typed ${id}` });
  phone.network(true);
  const form = new Promise<Screen>(resolve => {
    phone.connection.linkOpener = () => resolve(open_view(51, [['id', '=', 1]]));
  });
  await press('typed 1', 'Correct');
  const { group } = await form;
  await phone.store.getDoneTransactions();
  expect(messages()).toEqual([]);
  group.active_screen = await open_view(50);
  await vi.waitFor(() => expect(messages()).toEqual([expect.stringContaining('typed 2')]), patience);
  // The first one was not corrected, so the user has yet to decide.
  await press('typed 2', 'Keep');
  await vi.waitFor(() => expect(messages()).toEqual([expect.stringContaining('typed 1')]), patience);
});

test('asks the next question if a refused save is over before its form opens', async () => {
  phone.network(false);
  for (const id of [1, 2]) await save(phone, { id, reference: '', remark: `typed ${id}` });
  phone.network(true);
  const asks = () => expect(messages()).toEqual([expect.stringContaining('typed 1')]);
  await vi.waitFor(asks, patience);
  const { fields_handler } = phone.store;
  const form_of_save = fields_handler.form_of_save.bind(fields_handler);
  vi.spyOn(fields_handler, 'form_of_save').mockImplementationOnce(async args => {
    await save(phone, { id: 1, reference: 'FIXED' });
    return form_of_save(args);
  });
  await press('typed 1', 'Correct');
  await vi.waitFor(() => expect(messages()).toEqual([expect.stringContaining('typed 2')]), patience);
});

test('a question is over once the save is discarded, also if the result of another one can not be read', async () => {
  phone.network(false);
  const args = { values: { 1: { id: 1, name: 'Typed' } }, model: 'product' };
  await phone.connection.dispatch('POST', '/data/save', args);
  await save(phone, { id: 1, reference: '' });
  vi.spyOn(phone.store.pool.get('product'), 'fetch').mockRejectedValue(new Error('No access'));
  phone.network(true);
  await press('reference is required', 'Discard');
  expect(messages()).toEqual([]);
});

test('a refused save that is pressed twice is asked about once', async () => {
  phone.network(false);
  await save(phone, { id: 1, reference: '' });
  phone.network(true);
  await press('reference is required', 'Keep');
  const shown = vi.spyOn(phone.connection.notifications, 'addDialog');
  const [refused] = await phone.store.waiting_records();
  refused!.open();
  refused!.open();
  await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
  await quiet(server);
  expect(shown).toHaveBeenCalledOnce();
});

test('records that can not be read do not hold up work on others', async () => {
  phone.network(false);
  const args = { values: { 1: { id: 1, name: 'Typed' } }, model: 'product' };
  await phone.connection.dispatch('POST', '/data/save', args);
  await save(phone, { id: 1, remark: 'typed' });
  vi.spyOn(phone.store.pool.get('product'), 'fetch').mockRejectedValue(new Error('No access'));
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.pending.own).toHaveLength(1), patience);
  expect(phone.store.pending.waiting.has('product:1')).toBe(true);
});

test('a copy with a refused change still gets the other values of the server', async () => {
  phone.network(false);
  await save(phone, { id: 2, reference: '' });
  phone.network(true);
  await press('reference is required', 'Keep');
  await save(phone, { id: 2, remark: 'since' });
  server.world.db.get('movement', 2)!.quantity = 123;
  await phone.store.populateModels();
  phone.network(false);
  expect(await read(2)).toMatchObject([{ reference: '', quantity: 123, remark: 'since' }]);
});

test('what a former company refused can be read and discarded', async () => {
  phone.network(false);
  await save(phone, { id: 2, reference: '', remark: 'From the shift' });
  phone.network(true);
  await press('reference is required', 'Keep');
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [2];
  try {
    const context = phone.connection.user_context;
    await (context && context.updateUserContext({ portal_company: 2 }));
    await vi.waitFor(() => expect(phone.store.status.records).toBe('synced'), patience);
    await phone.store.getDoneTransactions();
    const [refused] = await phone.store.waiting_records();
    expect([refused!.elsewhere, phone.store.refusals.count]).toEqual([true, 1]);
    phone.connection.notifications.dialog_queue.splice(0);
    refused!.open();
    await vi.waitFor(() => expect(messages()).toEqual([expect.stringContaining('From the shift')]), patience);
    expect(phone.connection.notifications.dialog_queue[0]!.actions.map(({ name }) => name)).toEqual([
      'Keep',
      'Discard',
    ]);
    await press('From the shift', 'Discard');
    await vi.waitFor(() => expect(phone.store.refusals.count).toBe(0), patience);
    expect(await phone.store.waiting_records()).toEqual([]);
  } finally {
    eva.companies = companies;
  }
});

test('a save that comes while its record is being read again is kept', async () => {
  phone.network(false);
  await save(phone, { id: -1, reference: 'MADE', quantity: 1 });
  const model = phone.store.pool.get('movement');
  const fetch = model.fetch.bind(model);
  vi.spyOn(model, 'fetch').mockImplementationOnce(async ids => {
    const rows = await fetch(ids);
    await save(phone, { id: named('MADE')[0]!.id, remark: 'since' });
    return rows;
  });
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
  phone.network(false);
  expect(await read(named('MADE')[0]!.id)).toMatchObject([{ remark: 'since' }]);
});

test('finishes work on records that the user no longer has offline', async () => {
  phone.network(false);
  await save(phone, { id: 1, remark: 'typed' });
  await save(phone, { id: -1, reference: 'MADE', quantity: 1 });
  phone.store.pool.initialize([{ model: 'product', view: 30 }]);
  phone.network(true);
  await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
  expect([named('MADE').length, server.world.db.get('movement', 1)!.remark]).toEqual([1, 'typed']);
});

test('an action that needs the network leaves no empty save behind', async () => {
  phone.network(false);
  const list = await open_view(50, [['id', 'in', [1, 2]]]);
  await list.actions.find(({ name }) => name === 'check')!.execute([list.data.get_record_by_id(1)!]);
  expect(snack_texts(phone.connection)).toEqual([expect.stringContaining('this needs the network')]);
  expect(phone.store.pending_transaction_qty).toBe(0);
});

test('pickers offer the same records offline, and those made offline', async () => {
  const { connection } = phone;
  const form = await open_view(51);
  const { id } = form.get_field_by_name('product')!;
  const names = async () => {
    const options: any = await connection.dispatch('GET', '/field/field_options', { id, search: [] });
    return options.map(({ rec_name }: any) => rec_name).sort();
  };
  const online = await names();
  phone.network(false);
  const args = { values: { '-1': { id: -1, name: 'Oat bran', code: 'OAT', price: 3 } }, model: 'product' };
  await connection.dispatch('POST', '/data/save', args);
  expect(await names()).toEqual([...online, 'Oat bran'].sort());
  const sync = server.world.faults.hold({ path: '/sync/*' });
  phone.network(true);
  expect(await names()).toEqual([...online, 'Oat bran'].sort());

  // The network goes again before the device learns that the server has stored the product.
  server.world.faults.add({ path: '*/_changes', drop: 'before' });
  sync.release();
  const stored = () => server.world.db.all('product').some(({ name }) => name === 'Oat bran');
  await vi.waitFor(() => expect(stored()).toBe(true), patience);
  await phone.store.pool.catch_up();
  phone.network(false);
  expect(await names()).toEqual([...online, 'Oat bran'].sort());
});

test('links that are chosen or filled in offline have names', async () => {
  const { connection } = phone;
  const form = await open_view(51);
  Object.assign(server.world.db.get('movement', 1)!, { others: [1] });
  await read(1);
  phone.network(false);
  await save(phone, { id: 1, others: [2, 3] });
  const [{ 'others.': others }] = await read(1);
  const names = [2, 3].map(id => server.world.db.get('product', id)!.name);
  expect(others.map(({ rec_name }: any) => rec_name)).toEqual(names);

  const { id } = form.get_field_by_name('product')!;
  expect(await connection.dispatch('GET', '/field/get_option_values', { ids: 2, id, view_id: 51 })).toEqual([
    expect.objectContaining({ id: 2, rec_name: names[0] }),
  ]);
});

test('an app started offline works for the company of its last run, and loads the rest when the network is back', async () => {
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [1, 2];
  try {
    const context = () => phone.connection.user_context || undefined;
    await context()!.updateUserContext({ portal_company: 2 });
    // Some servers answer only what has changed.
    server.world.faults.add({ path: '/user/context/update', body: { lang: 'en' }, times: 1 });
    await context()!.updateUserContext({ lang: 'en' });
    await vi.waitFor(() => expect(phone.store.status.records).toBe('synced'), patience);
    await phone.store.populateModels();
    await phone.close_app();
    phone.connected = false;
    await phone.open_app();
    const look = new Theme(phone.connection);
    look.start();
    await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
    await vi.waitFor(() => expect(context()!.initialized).toBe(true), patience);
    await vi.waitFor(() => expect(look.values.primary).toBe(theme.primary));
    look.dispose();
    await save(phone, { id: -1, reference: 'SECOND', quantity: 1 });
    phone.network(true);
    await vi.waitFor(() => expect(named('SECOND')).toMatchObject([{ company: 2 }]), patience);
    // The company is also known when the form of the user context can't be loaded.
    await phone.close_app();
    server.world.faults.add({ path: '/user/context_view', drop: 'before' });
    await phone.open_app();
    await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
    expect(context()!.initialized).toBe(false);
    await save(phone, { id: -1, reference: 'THIRD', quantity: 1 });
    expect(named('THIRD')).toMatchObject([{ company: 2 }]);
    phone.network(false);
    await vi.waitFor(() => expect(context()!.initialized).toBe(true));
  } finally {
    eva.companies = companies;
  }
});

test('tells a refusal with labels and with values as users write them', async () => {
  phone.network(false);
  await save(phone, { id: 2, reference: '', date: '2026-03-09', direction: 'out', checked: true });
  phone.network(true);
  await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
  const date = phone.connection.locale.format_date('2026-03-09');
  expect(messages()[0]).toMatch(new RegExp(`Date: ${date}\nDirection: Out\nChecked: Yes$`));
});

test('a value that the device has no copy of is unknown, not empty', async () => {
  const task = server.world.db.all('task').find(row => row.description) ?? server.world.db.all('task')[0]!;
  task.description = 'Kept';
  phone.network(false);
  const form = await open_view(41, [['id', '=', task.id]]);
  const field = form.get_field_by_name('description')!;
  Object.assign(field, { required: true });
  expect([field.is_unread(shown(form)), field.get_state_attrs(shown(form))]).toEqual([
    true,
    expect.objectContaining({ readonly: true, required: false }),
  ]);
  expect(shown(form).get_values()).not.toHaveProperty('description');
  shown(form).set_value('title', 'Changed');
  await form.default_save_action!.execute([shown(form)]);
  expect(field.is_unread(shown(form))).toBe(true);
  phone.network(true);
  await all_sent(phone);
  expect(server.world.db.get('task', task.id)).toMatchObject({ title: 'Changed', description: 'Kept' });

  // When the network is back, the open form loads the rest.
  await vi.waitFor(() => expect(field.is_unread(shown(form))).toBe(false), patience);
  expect(shown(form).get_value('description')).toBe('Kept');
  const copy = `task:${task.id}`;
  await vi.waitFor(async () => expect((await phone.store.copies([copy]))[0]?.description).toBe('Kept'));
  phone.network(false);
  await form.do_search({ current_search: [['id', '=', task.id]] });
  expect(shown(form).get_value('description')).toBe('Kept');
  // A few copies have this value, which tells nothing about the others. So the search is refused.
  const search = [['description', '=', 'Kept']];
  expect(await phone.connection.dispatch('GET', '/data/get', { view_id: 40, model: 'task', search })).toBe(
    false,
  );
});

test('rows that are read from the server show the changes that still wait', async () => {
  phone.network(false);
  await save(phone, { id: 1, remark: 'typed' });
  server.world.faults.add({ path: '/sync/*', drop: 'before' });
  server.world.db.get('movement', 1)!.quantity = 77;
  phone.network(true);
  const search = { view_id: 50, model: 'movement', search: [['id', 'in', [1, 2]]] };
  const rows = (await phone.connection.dispatch('GET', '/data/get', search)) as { id: number }[];
  expect(rows.find(({ id }) => id === 1)).toMatchObject({ remark: 'typed', quantity: 77 });
});

test('two devices of one user clear away only their own work', async () => {
  const other = await another_phone();
  for (const [at, each] of [phone, other].entries()) {
    each.network(false);
    await save(each, { id: -1, reference: `DEVICE-${at}`, quantity: 1 });
    await save(each, { id: at + 1, remark: `by ${at}` });
  }
  other.network(true);
  await all_sent(other);
  phone.network(true);
  await all_sent(phone);
  for (const [at, each] of [phone, other].entries()) {
    expect(named(`DEVICE-${at}`)).toHaveLength(1);
    await vi.waitFor(() => expect(each.store.pending.waiting.size).toBe(0), patience);
    await each.store.populateModels();
    each.network(false);
    const rows = (await each.connection.dispatch('GET', '/data/get', {
      view_id: 50,
      model: 'movement',
      search: [['reference', 'like', 'DEVICE%']],
    })) as { id: number }[];
    expect(rows.map(({ id }) => id).sort()).toEqual(
      [...named('DEVICE-0'), ...named('DEVICE-1')].map(({ id }) => id).sort(),
    );
  }
});

test('the question about a refused save shows what was typed on the other device', async () => {
  const other = await another_phone();
  other.network(false);
  await save(other, { id: 2, reference: '', product: 3, quantity: 777 });
  other.network(true);
  const refused = () => phone.store.outbox.all().then(all => all.find(({ error }) => error));
  const { _id } = await vi.waitFor(async () => (await refused()) ?? Promise.reject(new Error()), patience);
  await phone.store.refusals.ask_about(_id);
  expect(messages()).toEqual([expect.stringMatching(/Product: Decaf coffee 250 g\nQuantity: 777/)]);
});

test('a record whose answer got lost is searched for in the company it was made for', async () => {
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [1, 2];
  try {
    const { connection } = phone;
    const context = connection.user_context || undefined;
    await vi.waitFor(() => expect(context!.initialized).toBe(true));
    const form = await open_view(51);
    await vi.waitFor(() => expect(form.default_save_action).toBeTruthy(), patience);
    shown(form).set_values({ reference: 'LOST', quantity: 1 });
    await lose_answer(server, () => form.default_save_action!.execute([shown(form)]));
    expect([connection.offline_mode, phone.store.pending_transaction_qty]).toEqual([true, 1]);
    await expect(phone.store.getDoneTransactions()).rejects.toThrow('could not be asked');
    server.world.faults.clear();
    // The user switches to the other company before the server was searched, and the answer arrives during the switch.
    const change = connection.dispatch.bind(connection);
    let change_ends = hold_change();
    vi.spyOn(connection, 'dispatch').mockImplementation(async (type, path, args, ...more) => {
      const is_search = path === '/data/get' && JSON.stringify(args).includes('LOST');
      if (is_search && context) await context.updateUserContext({ portal_company: 2 });
      return change(type, path, args, ...more).finally(() => is_search && setTimeout(change_ends, 100));
    });
    phone.network(true);
    await vi.waitFor(() => expect(context!.portal_company).toBe(2), patience);
    await phone.store.populateModels();
    await phone.store.getDoneTransactions();
    expect([named('LOST').length, messages()]).toEqual([1, []]);
    vi.restoreAllMocks();
    await context!.updateUserContext({ portal_company: 1 });
    await vi.waitFor(() => expect(phone.store.pending.own).toHaveLength(1), patience);
    await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
    // An answer that is given while the company changes doesn't count, and the question is asked again.
    change_ends = hold_change();
    await context!.updateUserContext({ portal_company: 2 });
    setTimeout(change_ends, 100);
    await press('"LOST". Is it this one?', "Yes, that's it");
    await context!.updateUserContext({ portal_company: 1 });
    await press('"LOST". Is it this one?', "Yes, that's it");
    await all_sent(phone);
    expect(named('LOST')).toHaveLength(1);
  } finally {
    vi.restoreAllMocks();
    eva.companies = companies;
  }
});

test('keeps copies and waiting work apart by company', async () => {
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [1, 2];
  try {
    const count = () =>
      phone.connection.dispatch('GET', '/data/get', {
        view_id: 30,
        model: 'product',
        search: [],
        count: true,
      });
    phone.network(false);
    const first = await count();
    await save(phone, { id: 1, remark: 'for the first' });
    await save(phone, { id: -1, reference: 'FIRST', quantity: 1 });
    server.world.faults.add({ path: '/sync/*', drop: 'before' });
    phone.network(true);
    const context = phone.connection.user_context;
    if (!context) throw new Error('No context');
    await context.updateUserContext({ portal_company: 2 });
    await vi.waitFor(() => expect(phone.store.status.records).toBe('synced'), patience);
    await phone.store.populateModels();
    const online = await count();
    phone.network(false);
    expect([await count(), online === first]).toEqual([online, false]);
    expect(await phone.store.waiting_records()).toMatchObject([{ elsewhere: true }, { elsewhere: true }]);
    await save(phone, { id: -1, reference: 'SECOND', quantity: 1 });
    // An app that is started offline also knows the user's company.
    await phone.close_app();
    await phone.open_app();
    await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
    await vi.waitFor(async () => expect(await count()).toBe(online), patience);
    expect((await phone.store.waiting_records()).map(({ elsewhere }) => elsewhere)).toEqual([
      false,
      true,
      true,
    ]);
    server.world.faults.clear();
    phone.network(true);
    await vi.waitFor(() => expect(named('SECOND')).toHaveLength(1), patience);
    const restarted = phone.connection.user_context;
    await (restarted && restarted.updateUserContext({ portal_company: 1 }));
    await all_sent(phone);
    await vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);
    expect(server.world.db.get('movement', 1)!.remark).toBe('for the first');
    expect([named('FIRST').length, named('SECOND').length]).toEqual([1, 1]);
  } finally {
    eva.companies = companies;
  }
});

test.each([
  ['lost', { drop: 'before' as const }],
  ['refused by a server that is busy', { status: 503 }],
])(
  'loads a menu again that was %s at a change of company, so that corrections count there',
  async (_case, fault) => {
    phone = await another_phone('rita@example.com');
    const { connection, store } = phone;
    const work_for = async (company: number) => {
      const context = connection.user_context || undefined;
      await vi.waitFor(() => expect(context!.initialized).toBe(true), patience);
      shown(context!.screen as Screen).set_value('portal_company', company);
      await vi.waitFor(() => expect([context!.company, connection.loading]).toEqual([`${company}`, false]));
    };
    phone.network(false);
    await save(phone, { id: 2, reference: '' });
    phone.network(true);
    await vi.waitFor(() => expect(messages()).toHaveLength(1), patience);
    await work_for(2);
    expect(connection.offlineAvailable(50)).toBe(false);
    server.world.faults.add({ path: '/user/menu', times: 1, ...fault });
    await work_for(1);
    await vi.waitFor(() => expect(connection.offlineAvailable(50)).toBe(true), patience);
    await save(phone, { id: 2, reference: 'FIXED' });
    await vi.waitFor(() => expect(store.pending.own).toEqual([]), patience);
  },
);

test('a save right after returning to a company does not overtake the work that waits there', async () => {
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [1, 2];
  try {
    phone.network(false);
    await save(phone, { id: 1, remark: 'older' });
    server.world.faults.add({ path: '/sync/*', drop: 'before' });
    phone.network(true);
    const context = phone.connection.user_context || undefined;
    await context!.updateUserContext({ portal_company: 2 });
    await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
    await context!.updateUserContext({ portal_company: 1 });
    await save(phone, { id: 1, remark: 'newer' });
    server.world.faults.clear();
    await vi.waitFor(() => expect(phone.store.pending.own).toEqual([]), patience);
    await all_sent(phone);
    expect(server.world.db.get('movement', 1)!.remark).toBe('newer');
  } finally {
    eva.companies = companies;
  }
});

test('an answer that arrives after a change of company is not kept among the records of the new one', async () => {
  const eva = users.find(({ id }) => id === 5)!;
  const { companies } = eva;
  eva.companies = [1, 2];
  onTestFinished(() => void Object.assign(eva, { companies }));
  const held = server.world.faults.hold('/data/save');
  const saving = save(phone, { id: 1, remark: 'typed' });
  await held.ready;
  const context = phone.connection.user_context;
  await (context && context.updateUserContext({ portal_company: 2 }));
  await phone.store.following_company;
  held.release();
  await saving;
  expect(await phone.store.exclusively(() => phone.store.copies(['movement:1']))).toEqual([]);
});

test.each([[[null]], [[{}]]])('keeps the copies when the list is answered with %j', async body => {
  server.world.faults.add({ path: '/data/get', body });
  await phone.store.populateModels().catch(() => {});
  server.world.faults.clear();
  expect(await phone.store.pool.get('movement').getCurrentDocs()).toHaveLength(40);
});

test('sends an equal request for changes at most once a second', async () => {
  const request = vi.fn(async () => new Response('{}'));
  const ask = throttled(request);
  vi.useFakeTimers();
  try {
    const asked = (async () => {
      for (const since of [1, 1, 2]) await ask(`http://x/sync/y/_changes?feed=longpoll&since=${since}`);
    })();
    await vi.advanceTimersByTimeAsync(900);
    expect(request).toHaveBeenCalledTimes(1);
    await vi.advanceTimersByTimeAsync(100);
    expect(request).toHaveBeenCalledTimes(3);
    await asked;
  } finally {
    vi.useRealTimers();
  }
});

test('signing out says what happens to waiting work, and tells the next user that there is some', async () => {
  phone.network(false);
  await save(phone, { id: 1, remark: 'mine' });
  sign_out(phone.connection);
  expect(messages()).toEqual([
    expect.stringMatching(/: 1\. They stay on this device.*signing in again needs the network/),
  ]);
  server.world.faults.add({ path: '/sync/*', drop: 'before' });
  phone.network(true);
  await press('stay on this device', 'Sign out');
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  server.world.faults.clear();
  await phone.sign_in('tom@example.com');
  expect([phone.store.others_wait, phone.store.pending_transaction_qty]).toEqual([true, 0]);
  expect(snack_texts(phone.connection).join()).toContain('somebody else waits');
});

test.each([
  ['with an offline store', 'rita@example.com', 51, 1],
  ['without one', 'luis@example.com', 21, 1],
])('a photo that was put aside %s is sent once, also after a restart', async (_case, email, view, record) => {
  const person = new Phone(server.url);
  phones.push(person);
  phone = person;
  await phone.sign_in(email);
  phone.network(false);
  const { connection } = phone;
  const aside = () => unsent_files(phone.connection).files;
  const stored = () => server.world.db.all('attachment').filter(({ filename }) => filename === 'damage.jpg');
  await unsent_files(connection).add({
    name: 'damage.jpg',
    path: `/attachment/add/${view}/${record}`,
    body: {
      view,
      related_field: false,
      name: 'damage.jpg',
      type: 'image/jpeg',
      data: 'data:image/jpeg;base64,AAAA',
    },
    list_path: `/attachment/list/${view}/[${record}]`,
    is_lost: false,
  });
  // The session and the app end before the photo could be sent.
  server.world.faults.add({ path: '/attachment/*', status: 503 });
  phone.network(true);
  phone.connection.logout();
  await vi.waitFor(() => expect(phone.connection.status).toBe(false));
  await phone.close_app();
  await phone.open_app();
  await phone.sign_in(email);
  await vi.waitFor(() => expect(aside()).toHaveLength(1), patience);
  server.world.faults.clear();

  // A photo that the server refuses also stays, until the user gives it up.
  server.world.faults.add({ path: '/attachment/add/*', status: 400, error: 'Not now', times: 1 });
  await vi.waitFor(
    () => expect(messages().join()).toMatch(/refused the file damage\.jpg\..*Not now/),
    patience,
  );
  await phone.close_app();
  server.world.faults.add({ path: '/attachment/add/*', drop: 'after', times: 1 });
  await phone.open_app();
  // Only where the server tells nothing but file names, the user has to say whether the photo is there.
  if (view === 51) await press('may have reached the server', "No, it's there");
  await vi.waitFor(() => expect([stored().length, aside().length]).toEqual([1, 0]), patience);
});
