import { expect, onTestFinished, test, vi } from 'vitest';
import { createField } from '../fields/create-field';
import type { DateField } from '../fields/date';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Record } from '../records/record/record';
import { new_sale, sale_form } from '../records/record/testing';
import { add_screen } from '../session/open-screens/add-screen';
import { snack_texts } from '../session/testing';
import { quiet } from '../testing';
import type { FormScreen } from './form';
import { reload_parent } from './screen/after-work';
import type { Screen } from './screen/screen';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';
import type { SearchState } from './types';

type Json = any;

with_server();

const saves = () => server.world.requests.filter(({ path }) => path === '/data/save').length;
const shown = (form: Screen) => form.active_record as Record;
const specimen_form = 81;
const party = () => server.world.db.all('party')[0]!;
const open_party = (id = party().id) =>
  open_view<FormScreen>(connection, 11, { current_search: [['id', '=', id]] });
const type = (form: Screen, name: string, value: Json) =>
  form.get_field_by_name(name)!.set_value(value, shown(form));
const choose = (name: string) => {
  const dialog = connection.notifications.dialog_queue.at(-1)!;
  return dialog.actions.find(choice => choice.name === name)!.callback!();
};

test('two simultaneous saves share one request', async () => {
  const form = await open_party();
  expect(await form.save_active_record()).toBe(true);
  expect(saves()).toBe(0);
  type(form, 'phone', '555');
  const [first, second] = await Promise.all([form.save_active_record(), form.save_active_record()]);
  expect([saves(), second]).toEqual([1, first]);
  expect([party().phone, form.has_pending_changes()]).toEqual(['555', false]);
});

test("a reload that the user didn't ask for keeps unsaved edits", async () => {
  const form = await open_party();
  type(form, 'phone', '555');
  Object.assign(party(), { phone: 'changed by a colleague', email: 'new@example.com' });
  await form.reload_after_workflow();
  expect([shown(form).get_value('phone'), shown(form).get_value('email')]).toEqual([
    '555',
    'new@example.com',
  ]);
  expect(Object.keys(shown(form)._changed)).toEqual(['phone']);

  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const { id } = list.data.records[3]!;
  const row = () => list.get_record_by_id(id)!;
  row().set_value('phone', '777');
  server.world.db.get('party', id)!.code = 'C-77';
  const answer = server.world.faults.hold('/data/get');
  const reading = list.reload_after_workflow();
  await answer.ready;
  row().set_value('name', 'Typed since');
  answer.release();
  await reading;
  await settled(list);
  expect([row().get_value('phone'), row()._changed, row().get_value('code')]).toEqual([
    '777',
    { phone: true, name: true },
    'C-77',
  ]);
});

test('a form that the user comes back to shows what colleagues have changed, and keeps what was typed', async () => {
  const form = await open_party();
  type(form, 'phone', '555');
  Object.assign(party(), { phone: 'changed by a colleague', email: 'new@example.com' });
  form.catch_up();
  await until(() => shown(form).get_value('email') === 'new@example.com');
  expect([shown(form).get_value('phone'), shown(form)._changed]).toEqual(['555', { phone: true }]);
  expect(snack_texts(connection)).toEqual([]);
});

test('an appointment that a colleague moves past the typed end gets the end that they have stored', async () => {
  const times = { start: '2026-03-12 09:00:00', end: '2026-03-12 10:00:00' };
  const task = server.world.db.insert('task', { company: 1, title: 'Fitting', state: 'open', ...times });
  const form = await open_view<FormScreen>(connection, 41, { current_search: [['id', '=', task.id]] });
  const end = form.get_field_by_name('end') as DateField;
  end.choose('2026-03-12 10:30:00', shown(form));
  const moved = { start: '2026-03-13 14:00:00', end: '2026-03-13 15:00:00' };
  Object.assign(task, moved);
  form.catch_up();
  await until(() => shown(form).get_value('start') === moved.start);
  // The widget asks for the limit whenever the record changes.
  end.get_min_value(shown(form));
  expect(shown(form).get_value('end')).toBe(moved.end);
  expect(await form.save_active_record()).toBeTruthy();
  expect(task).toMatchObject(moved);
});

test('a delivery that a colleague moves past the typed one gets the price that belongs to its own day', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const answers = vi.spyOn(server.world.db.model('sale')!, 'on_change');
  answers.mockImplementation(({ delivery }) => ({ comment: `Price on ${delivery}` }));
  onTestFinished(() => answers.mockRestore());
  const form = await open_view<FormScreen>(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const delivery = form.get_field_by_name('delivery') as DateField;
  delivery.on_change_method = true;
  delivery.choose('2026-03-20 10:00:00', shown(form));
  await shown(form).answered();
  expect(shown(form).get_value('comment')).toBe('Price on 2026-03-20 10:00:00');
  const moved = { date: '2026-04-01', delivery: '2026-04-02 10:00:00' };
  Object.assign(sale, moved, { comment: 'Price on 2026-04-02 10:00:00' });
  form.catch_up();
  await until(() => shown(form).get_value('date') === moved.date);
  delivery.get_min_value(shown(form));
  expect(await form.save_active_record()).toBeTruthy();
  expect(sale.comment).toBe(`Price on ${sale.delivery}`);
});

test('the defaults of a new record follow the day until the user types', async () => {
  const form = await open_view(connection, sale_form);
  await until(() => shown(form).get_value('date'), 'the defaults');
  const { db } = server.world;
  const date = () => shown(form).get_value('date');
  const come_back = async (today: string) => {
    Object.assign(db, { today });
    form.catch_up();
    await quiet(server);
  };
  // Such as the day that was chosen in a calendar, or a value that "Save" has kept from the record before.
  shown(form).take_values({ comment: 'Kept', priority: 'urgent' });
  expect(date()).toBe('2026-03-10');
  await come_back('2026-03-11');
  expect([date(), shown(form).get_value('comment'), shown(form).get_value('priority')]).toEqual([
    '2026-03-11',
    'Kept',
    'urgent',
  ]);
  type(form, 'comment', 'Typed');
  await come_back('2026-03-12');
  expect(date()).toBe('2026-03-11');
});

test('a new record that was begun after a failed load keeps what was typed when the user comes back', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 1]] });
  server.world.faults.add({ path: '/data/get', drop: 'before', times: 1 });
  await form.do_search({ current_search: [['id', '=', 2]] }).catch(() => {});
  await form.do_search({ current_search: [] });
  type(form, 'comment', 'Typed');
  form.catch_up();
  await quiet(server);
  expect(shown(form).get_value('comment')).toBe('Typed');
});

test('a new record with the values of a script keeps them when the user comes back', async () => {
  const form = await open_view(connection, sale_form);
  form.new_record({ date: '2026-01-01' });
  await quiet(server);
  form.catch_up();
  await quiet(server);
  expect(shown(form).get_value('date')).toBe('2026-01-01');
});

test('a record created in a dialog appears in the list below', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 40);
  const form = (await list._modal_action(41).execute([])) as FormScreen;
  await until(() => form.default_save_action && form.active_record && shown(form).get_value('state'));
  type(form, 'title', 'New');
  expect(await form.default_save_action!.execute()).toBeTruthy();
  await until(() => list.get_record_by_id(shown(form).id), 'the new row');
});

test('a record changed in a dialog is so in the list below, also if that mixes models', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 43);
  const task = list.data.records.find(row => row.get_value('real_model') === 'task')!;
  const form = (await list._modal_action(41).execute([])) as FormScreen;
  await until(() => form.default_save_action && form.active_record && shown(form).get_value('state'));
  await form.do_search({ current_search: [['id', '=', task.get_value('real_id')]] });
  type(form, 'title', 'Changed');
  expect(await form.default_save_action!.execute()).toBeTruthy();
  await until(() => list.data.records.some(row => row.get_value('name') === 'Changed'), 'the changed row');
});

test('refreshing asks whether to save or discard unsaved changes', async () => {
  const form = await open_party();
  await form.request_reload();
  expect(connection.notifications.dialog_queue).toHaveLength(0);

  type(form, 'phone', '555');
  party().email = 'new@example.com';
  await form.request_reload();
  await choose('Save & refresh');
  expect([party().phone, shown(form).get_value('email'), form.is_dirty]).toEqual([
    '555',
    'new@example.com',
    false,
  ]);

  type(form, 'phone', 'a slip');
  await form.request_reload();
  await choose('Discard & refresh');
  expect([shown(form).get_value('phone'), form.is_dirty]).toEqual(['555', false]);
});

test('discarding a new record starts another one', async () => {
  const form = await open_view<FormScreen>(connection, 11);
  const first = shown(form);
  type(form, 'phone', 'a slip');
  await form.request_reload();
  await choose('Discard & refresh');
  expect([shown(form) === first, shown(form).id, shown(form).get_value('phone')]).toEqual([
    false,
    -1,
    undefined,
  ]);
});

test.each(['reload_parent', 'reload_root_screen', 'reinitialize'] as const)(
  'a record that was just created is still shown after %s',
  async way => {
    const sales = () => server.world.db.all('sale').length;
    const before = sales();
    const form = await new_sale();
    await form.default_save_action!.executeCreateUpdate([shown(form)]);
    const { id } = shown(form);
    const child = { parent: form } as Json;
    if (way === 'reinitialize') await form.reinitialize();
    else if (way === 'reload_parent') await reload_parent(child);
    else await form.reload_root_screen();
    await form.running_setup;
    await settled(form);
    expect(shown(form).id).toBe(id);
    type(form, 'comment', 'Typed since');
    await form.save_active_record();
    expect(sales()).toBe(before + 1);
  },
);

test('moves the focus out of a record when another one is shown', async () => {
  const form = await open_party();
  const phone = form.get_field_by_name('phone')!;
  phone.set_focus(true);
  phone.set_value('555', shown(form));
  await form.save_active_record();
  await form.reload_after_workflow();
  expect(phone.focused).toBe(true);
  await form.do_search({ current_search: [['id', '=', server.world.db.all('party')[1]!.id]] });
  expect(phone.focused).toBe(false);
});

test('removes the extra fields of a record when another one is shown', async () => {
  const [first, second] = server.world.db.all('party').map(({ id }) => id);
  const form = await open_party(first);
  const questions = createField({ id: 900, name: 'questions', type: 'dynamic_one2many' }, form);
  form.extend_fields([questions]);
  const dispatch = connection.dispatch.bind(connection);
  vi.spyOn(connection, 'dispatch').mockImplementation((...request) => {
    const [, path, args] = request as Json;
    if (path !== '/view/extended_fields') return dispatch(...request);
    return Promise.resolve(
      args.record === second
        ? { 900: [{ id: 901, name: 'age', type: 'integer', external_label: true }] }
        : {},
    );
  });
  const has_age = () => form.fields.some(({ name }) => name.startsWith('age'));
  const show = (id: number) => form.do_search({ current_search: [['id', '=', id]] });
  await show(second!);
  await until(has_age, 'the fields of the second record');
  await show(first!);
  expect(has_age()).toBe(false);
});

test('loads the extra fields of a record after a failure, and keeps them when the view is reloaded', async () => {
  server.world.faults.add({ path: '/view/extended_fields', status: 503, times: 1 });
  const form = await open_view<FormScreen>(connection, specimen_form, { current_search: [['id', '=', 2]] });
  // Two fields, and the label of the second.
  const extra = () => form.fields.filter(({ name }) => name.startsWith('extra_')).length;
  expect(extra()).toBe(0);
  // Any response tells the app that the server can be reached again.
  const poll = setInterval(() => void connection.dispatch('GET', '/notifications/unread-count'), 100);
  await until(() => extra() === 3, 'the fields of the record');
  clearInterval(poll);

  const { fields } = form;
  await form.reinitialize();
  await until(() => form.fields !== fields && extra() === 3, 'the fields of the record again');
});

test('reads the extra fields of a record again when it is opened again', async () => {
  const search: SearchState = { current_search: [['id', '=', 2]] };
  const form = await open_view<FormScreen>(connection, specimen_form, search);
  const has_extra = () => form.fields.some(({ name }) => name === 'extra_1');
  await until(has_extra, 'the fields of the record');
  server.world.faults.add({ path: '/view/extended_fields', body: {} });
  add_screen(form.group, form.view, { search });
  await until(() => !has_extra(), 'the change of the server');
});

test("changing a value removes the server's error about it", async () => {
  const form = await open_party();
  const [, other] = server.world.db.all('party');
  type(form, 'code', other!.code);
  type(form, 'phone', '555');
  expect(await form.save_active_record()).toBe(false);
  expect(shown(form)._errors).toMatchObject({ code: expect.any(String) });
  type(form, 'phone', '556');
  expect(shown(form)._errors).toMatchObject({ code: expect.any(String) });
  type(form, 'code', 'Q-77');
  expect(shown(form)._errors).toEqual({});
});

test('refreshing without a connection reports the failure and keeps what is shown', async () => {
  const form = await open_party();
  type(form, 'phone', 'a slip');
  await form.request_reload();
  server.world.faults.add({ path: '/data/get', drop: true });
  expect(await choose('Discard & refresh')).toBe(true);
  expect(shown(form).get_value('phone')).toBe('a slip');
  expect(connection.notifications.snack_queue.map(({ level }) => level)).toEqual(['error']);
});

test('refreshing saves edited lines, and other reloads keep them', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view<FormScreen>(connection, 21, { current_search: [['id', '=', sale.id]] });
  const lines = form.get_field_by_name('lines') as Json;
  lines.initialize(shown(form));
  await until(() => lines.screen && lines.screen.initialized && lines.screen.data.records.length);
  await settled(lines.screen);
  const [line] = lines.screen.data.records;
  const quantity = line.get_value('quantity');
  line.set_value('quantity', quantity + 1);

  await form.reload_after_workflow();
  await settled(lines.screen);
  expect(lines.screen.data.records[0].get_value('quantity')).toBe(quantity + 1);
  await form.request_reload();
  await choose('Save & refresh');
  expect(server.world.db.get('sale.line', line.id)!.quantity).toBe(quantity + 1);
  expect(form.is_dirty).toBe(false);
});

test('passes a report to the host, and tells the user if it failed', async () => {
  const form = await open_view<FormScreen>(connection, 21, { current_search: [['id', '=', 1]] });
  const files: Json[] = [];
  form.set_file_handler((...file) => files.push(file));
  const print = form.actions.find(({ type }) => type === 'report')!;
  await print.execute();
  expect(files).toEqual([[expect.objectContaining({ mimetype: 'application/pdf' })]]);
  server.world.faults.add({ path: '/actions/report', drop: true });
  await print.execute();
  expect(files).toHaveLength(1);
  expect(snack_texts(connection)).toContain("Can't reach the server. Check your connection and try again.");
});

test('a list that failed to load tries again without repeating the message', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  await until(() => list.data.records.length && !list.data.loading, 'the rows');
  server.world.faults.add({ path: '/data/get', drop: true });
  list.do_search().catch(() => undefined);
  await until(() => snack_texts(connection).join().includes("Can't reach the server"), 'the first failure');
  connection.notifications.snack_queue.length = 0;
  const reads = () => server.world.requests.filter(({ path }) => path === '/data/get').length;
  const before = reads();
  connection.recovery.read_now();
  await until(() => reads() > before && !list.data.loading, 'the next failure');
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(snack_texts(connection)).toEqual([]);
  server.world.faults.clear();
  connection.recovery.read_now();
  await until(() => !list.data.load_failure, 'the rows');
});

test('loads what a workflow step has changed, including lines, when the server answers again', async () => {
  const form = await open_view<FormScreen>(connection, 21, { current_search: [['id', '=', 2]] });
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(shown(form));
  await until(() => lines.getRecords().length, 'the lines');
  await settled(lines.list_screen!);
  const { id } = lines.getRecords()[0]!;
  server.world.faults.add({ path: '/data/get', drop: true });
  server.world.db.get('sale', 2)!.comment = 'By the step';
  server.world.db.get('sale.line', id)!.note = 'By the step, too';
  await form.reload_workflow_result();
  await settled(lines.list_screen!);
  server.world.faults.clear();
  connection.recovery.read_now();
  await until(() => shown(form).get_value('comment') === 'By the step', 'the record');
  await until(() => lines.getRecords()[0]!.get_value('note') === 'By the step, too', 'the line');
});

test.each([
  ['list', 10],
  ['form', 11],
])('a %s that failed to load is loaded again without losing what the user types', async (_what, view) => {
  const { id } = party();
  const screen = await open_view(connection, view, view === 11 ? { current_search: [['id', '=', id]] } : {});
  await until(() => screen.get_record_by_id(id) && !screen.data.loading, 'the record');
  server.world.faults.add({ path: '/data/get', drop: true });
  screen.do_search().catch(() => {});
  await until(() => screen.data.load_failure, 'the failure');
  server.world.faults.clear();
  const value = (name: string) => screen.get_record_by_id(id)!.get_value(name);
  screen.get_record_by_id(id)!.set_value('phone', '555');
  party().code = 'Q-77';
  connection.recovery.read_now();
  await until(() => value('code') === 'Q-77', 'the new values');
  expect([value('phone'), screen.is_dirty]).toEqual(['555', true]);
});

const reads = ['reload_data', 'do_search'] as const;
test.each(
  reads.flatMap(older => [...reads, 'save_active_record' as const].map(way => [older, way] as const)),
)('a slow response of %s does not overwrite the result of a later %s', async (older, way) => {
  const form = await open_party();
  const answer = server.world.faults.hold('/data/get');
  const reading = form[older]();
  await answer.ready;
  party().email = 'new@example.com';
  type(form, 'phone', '555');
  await form[way]();
  type(form, 'phone', '556');
  answer.release();
  await reading;
  await until(() => shown(form).get_value('email') === 'new@example.com', 'the latest values');
  expect(shown(form).get_value('phone')).toBe('556');
});

test('a changed view definition sets up the screen again, unless the type of view has changed', async () => {
  // A list that is presented as a spreadsheet still has the type "list".
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  list.type = 'spreadsheet';
  const replaced = vi.spyOn(connection, 'replaceRoute');
  const { data } = list;
  const definition = (await connection.ensureRouteDefinition(10)) as Json;
  const anew = vi.spyOn(list, 'loadDefinition').mockResolvedValue({ ...definition, title: 'Renamed' });
  await list.reinitialize();
  await settled(list);
  expect([list.title, list.data === data, replaced.mock.calls]).toEqual(['Renamed', false, []]);

  const as_form = { ...definition, type: 'form' };
  anew.mockResolvedValue(as_form);
  await list.reinitialize();
  expect([list.title, replaced.mock.calls]).toEqual(['Renamed', [[as_form]]]);
});

test.each([
  ['are kept', false],
  ['are discarded by a reset', true],
])('when a form is set up again, unsaved edits %s', async (_case, discard) => {
  const form = await open_view(connection, 21, { current_search: [['id', '=', 2]] });
  const lines = () => form.get_field_by_name('lines') as One2ManyField;
  const show_lines = async () => {
    lines().initialize(form.active_record as Record);
    await until(() => lines().list_screen?.initialized && lines().getRecords().length, 'the lines');
    await settled(lines().list_screen!);
  };
  await show_lines();
  form.view = { ...form.view, custom_id: 'own' };
  (form.active_record as Record).set_value('comment', 'Typed');
  lines().getRecords()[0]!.set_value('note', 'Typed too');

  const former = form.active_record;
  await form.reinitialize({ discard });
  await until(() => form.active_record && form.active_record !== former && !form.carried_edits.length);
  await settled(form);
  await show_lines();
  const typed = [
    form.active_record && form.active_record.get_value('comment'),
    lines().getRecords()[0]!.get_value('note'),
  ];
  expect([typed.includes('Typed'), typed.includes('Typed too'), form.is_dirty]).toEqual(
    Array(3).fill(!discard),
  );
  expect(form.view.custom_id).toBe('own');
});

test.each([
  ['of a list', 10, 0],
  ['of a form whose record fails to load', 11, 1],
])('unsaved edits %s are kept when the screen is set up again', async (_case, view, lost_reads) => {
  const { id } = party();
  const screen = await open_view<Screen>(
    connection,
    view,
    view === 11 ? { current_search: [['id', '=', id]] } : {},
  );
  const row = () => screen.get_record_by_id(id);
  row()!.set_value('phone', '555');
  const former = screen.data;
  if (lost_reads) server.world.faults.add({ path: '/data/get', drop: true, times: lost_reads });
  await screen.reinitialize();
  await until(() => screen.data !== former);
  await screen.running_setup?.catch(() => {});
  await settled(screen);
  expect([row()?.get_value('phone'), screen.is_dirty]).toEqual(['555', true]);
});

test('the form of a line stays open when its view is set up again and the record fails to load', async () => {
  const form = await open_view(connection, 21, { current_search: [['id', '=', 2]] });
  const { fields } = form;
  const read = server.world.faults.hold({ path: '/data/get', drop: 'before' }, 'request');
  await form.reinitialize();
  await until(() => form.fields !== fields, 'the new fields');
  await read.ready;
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(form.active_record as Record);
  await until(() => lines.getRecords().length, 'the lines');
  const line = lines.openMemberForm(lines.getRecords()[0]) as Screen;
  await until(() => line.active_record, 'the form of the line');
  read.release();
  await until(() => form.data.load_failure, 'the failure');
  await quiet(server);
  expect(line.is_open).toBe(true);
});

test('saves all edited rows of a list before it is refreshed', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const rows = list.data.records.slice(0, 2);
  for (const row of rows) row.set_value('phone', '555');
  await list.request_reload();
  await choose('Save & refresh');
  expect(rows.map(({ id }) => server.world.db.all('party').find(each => each.id === id)!.phone)).toEqual([
    '555',
    '555',
  ]);
});
