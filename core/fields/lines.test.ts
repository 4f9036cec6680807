import { expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { connection, hold_answer, open_view, server, settled, until, with_server } from '../screens/testing';
import { snack_texts } from '../session/testing';
import { ask_before_leaving, has_edits } from '../session/unsaved-work';
import { createField } from './create-field';
import type { One2ManyField } from './one2many/one2many';

with_server();

const sale_form = 21;
const lines_of = (form: Screen) => form.get_field_by_name('lines') as One2ManyField;
const quantities = (field: One2ManyField) => field.getRecords().map(row => row.get_value('quantity'));
const stored = (sale: number) => server.world.db.all('sale.line').filter((line: any) => line.sale === sale);

/** The list as the form's widget sets it up for the record that it shows. */
async function shown_lines(form: Screen): Promise<One2ManyField> {
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.initialized && field.list_screen.actions.length, 'the list of lines');
  await settled(field.list_screen!);
  return field;
}

async function new_sale(): Promise<Screen> {
  const form = await open_view(connection, sale_form, { current_search: [] });
  const record = form.active_record as Record;
  await until(() => record.get_value('date'), 'the defaults');
  form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, record);
  return form;
}

/** Fills in a line's form and confirms it, as its save button does. */
async function add_line(field: One2ManyField, product: number, quantity: string) {
  const member = field.openFormView() as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  const of = (name: string) => member.get_field_by_name(name)!;
  of('product').set_value({ id: product, rec_name: 'Product' }, row);
  of('product').custom_on_change({ value: product, record: row });
  await until(() => Number(row.get_value('price')) > 0, 'the price');
  of('quantity').set_value(quantity, row);
  expect(await member.default_save_action!.execute([row])).toBeTruthy();
  expect(field.list_screen!.current_modals).toEqual([]);
}

test('an order and its lines are created in one save, edited and saved again', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  for (const [product, quantity] of [
    [1, '2'],
    [2, '3'],
    [3, '4'],
  ] as const)
    await add_line(field, product, quantity);
  expect(quantities(field)).toEqual([2, 3, 4]);
  expect(form.is_dirty).toBe(true);

  const sales = server.world.db.all('sale').length;
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(server.world.db.all('sale')).toHaveLength(sales + 1);
  const id = (form.active_record as Record).id;
  expect(id).toBeGreaterThan(0);
  expect(stored(id).map((line: any) => line.quantity)).toEqual([2, 3, 4]);
  expect(form.is_dirty).toBe(false);

  await shown_lines(form);
  expect(quantities(field)).toEqual([2, 3, 4]);
  const [, second] = field.getRecords();
  field.list_screen!.get_field_by_name('quantity')!.set_value('30', second!);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(id).map((line: any) => line.quantity)).toEqual([2, 30, 4]);
});

test('a slow line changes what follows from it, and nothing that was typed meanwhile', async () => {
  const { sale, form, field } = await open_draft();
  const record = form.active_record as Record;
  const needs_answer = form.needs_server_on_change.bind(form);
  form.needs_server_on_change = name => name === 'lines' || needs_answer(name);
  const model = server.world.db.model('sale')!;
  const { on_change } = model;
  // The salesperson follows from every change, and the lines propose a comment.
  model.on_change = (_values, changed) => ({
    salesperson: changed.includes('lines') ? 3 : 2,
    ...(changed.includes('lines') && { comment: 'proposed' }),
  });
  try {
    const type = (screen: Screen, row: Record, name: string, value: any) => {
      screen.get_field_by_name(name)!.set_value(value, row);
      screen.get_field_by_name(name)!.custom_on_change({ value, record: row });
    };
    const answer = hold_answer('/data/on_change');
    type(field.list_screen!, field.getRecords()[0]!, 'product', { id: 3, rec_name: 'Product' });
    await answer.done();
    type(form, record, 'comment', 'typed');
    type(form, record, 'party', { id: 2, rec_name: 'Customer' });
    await until(() => record.get_value('salesperson') === 2, 'the answer about the customer');
    const saving = form.save_active_record({ with_childs: true });
    answer.arrive();
    expect(await saving).toBeTruthy();
    expect(server.world.db.get('sale', sale.id)).toMatchObject({ comment: 'typed', salesperson: 3 });
  } finally {
    model.on_change = on_change;
  }
});

test('who stays in a form while "Save" of the question still runs is not led out of it', async () => {
  const { field } = await open_draft();
  const { member, choose } = await open_line(field, field.getRecords()[0]);
  server.world.faults.add({ path: '/data/on_change', delay: 50, times: 1 });
  choose(2);
  const leave = vi.fn();
  ask_before_leaving(member, leave);
  const dialog = connection.notifications.dialog_queue.at(-1)!;
  const [save, , cancel] = dialog.actions;
  const saving = dialog.callbackWrapper(save!.callback);
  await dialog.callbackWrapper(cancel!.callback);
  await saving;
  expect(leave).not.toHaveBeenCalled();
});

test.each(['its "Save"', '"Save" of the question'])(
  'a line that is given up while %s waits for an answer does not go into its list',
  async how => {
    const { form, field } = await open_draft();
    const before = field.getRecords().length;
    const { member, choose, save } = await open_line(field);
    server.world.faults.add({ path: '/data/on_change', delay: 100, times: 1 });
    choose(2);
    const saving = how.startsWith('its') ? save() : member.save_before_reload();
    ask_before_leaving(member, () => {
      member._on_modal_close!();
      field.return_to_list();
    });
    const question = connection.notifications.dialog_queue.at(-1)!;
    await question.callbackWrapper(question.actions.find(({ name }) => name === 'Discard')!.callback);
    await saving;
    expect([field.getRecords().length, form.is_dirty]).toEqual([before, false]);
  },
);

test('a line that is deleted takes its open form along', async () => {
  const { form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const { type } = await open_line(field, line);
  type('quantity', '8');
  expect(await field.deleteRecords([line], true)).toBeTruthy();
  expect([form.is_dirty, field.list_screen!.current_modals]).toEqual([false, []]);
});

test('a line whose form is left before the server has answered gets its price all the same', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const field = await shown_lines(form);
  const [line] = field.getRecords();
  const member = field.openMemberForm(line) as Screen;
  await until(() => member.active_record && member.initialized, 'the form of the line');
  const row = member.active_record as Record;
  const product = member.get_field_by_name('product')!;
  product.set_value({ id: 15, rec_name: 'Product' }, row);
  product.custom_on_change({ value: 15, record: row });
  field.openMemberForm();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  const { price } = server.world.db.get('product', 15)!;
  expect(server.world.db.get('sale.line', line!.id)).toMatchObject({ product: 15, price });
});

/** A draft with two lines or more, open for somebody. */
async function open_draft() {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 1)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  return { sale, form, field: await shown_lines(form) };
}

const price_of = (product: number): number => server.world.db.get('product', product)!.price;

/** Opens a line's form, of a new line without one, and types into it as a person does. */
async function open_line(field: One2ManyField, line?: Record) {
  const member = field.openMemberForm(line) as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  const type = (name: string, value: unknown) => {
    member.get_field_by_name(name)!.set_value(value, row);
    member.get_field_by_name(name)!.custom_on_change({ value, record: row });
  };
  const choose = (product: number) => type('product', { id: product, rec_name: 'Product' });
  const save = () => member.default_save_action!.execute([row]);
  return { member, row, type, choose, save };
}

test('an agreed price is stored that was typed before the list price came', async () => {
  const { sale, form, field } = await open_draft();
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const { type, choose, save } = await open_line(field);
  choose(2);
  type('price', '80,25');
  expect(await save()).toBeTruthy();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).at(-1)).toMatchObject({ product: 2, price: 80.25 });
});

test('a line that is left by "Save" before the answer has the price of its last product', async () => {
  const { sale, form, field } = await open_draft();
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const add = await open_line(field);
  add.type('price', '80,25');
  add.choose(2);
  const leave = async ({ member }: typeof add) => {
    ask_before_leaving(member, () => field.return_to_list());
    await connection.notifications.dialog_queue.at(-1)!.actions[0]!.callback!();
  };
  await leave(add);
  const [line] = field.getRecords().slice(-1);
  expect([line!.id < 0, line!.get_value('price')]).toEqual([true, price_of(2)]);

  // Another product, and opened again at once.
  const again = await open_line(field, line);
  again.choose(3);
  field.flush_open_form();
  const third = await open_line(field, line);
  third.type('quantity', '9');
  await leave(third);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).at(-1)).toMatchObject({ product: 3, quantity: 9, price: price_of(3) });
});

test('a line does not go into its list at the price of another product', async () => {
  const { field } = await open_draft();
  const before = field.getRecords().length;
  const { choose, save, row } = await open_line(field);
  await row.answered();
  server.world.faults.add({ path: '/data/on_change', drop: 'before', delay: 20, times: 1 });
  choose(2);
  expect([await save(), field.getRecords().length]).toEqual([false, before]);
  expect(snack_texts(connection).join()).toContain("Can't reach the server");
  expect(await save()).toBeTruthy();
  expect(row.get_value('price')).toBe(price_of(2));
});

test('what was typed into a line and given up does not come back with a late answer', async () => {
  const { field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const price = line.get_value('price');
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const { member, choose } = await open_line(field, line);
  choose(2);
  field.flush_open_form();
  member._on_modal_close!();
  field.return_to_list();
  await line.answered();
  expect([line.get_value('price'), line._changed]).toEqual([price, {}]);
});

test.each([
  ['', false],
  [' while its line asks once more', true],
])('a product that was chosen in vain and given up%s asks for no price any more', async (_case, asks) => {
  const { field } = await open_draft();
  await add_line(field, 1, '2');
  const line = field.getRecords().at(-1)!;
  field.list_screen!.get_field_by_name('price')!.set_value('115', line);
  server.world.faults.add({ path: '/data/on_change', drop: 'before' });
  const { member, choose } = await open_line(field, line);
  choose(2);
  await until(() => (member.active_record as Record).work.unanswered?.size, 'the question in vain');
  field.flush_open_form();
  server.world.faults.clear();
  const answer = hold_answer('/data/on_change');
  if (asks) line.ask_again();
  member._on_modal_close!();
  field.return_to_list();
  answer.arrive();
  line.ask_again();
  await line.answered();
  expect([line.get_value('product'), line.get_value('price')]).toEqual([1, 115]);
});

test('a line whose form is given up gets the price of the product that was chosen in the list before', async () => {
  const { field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const product = field.list_screen!.get_field_by_name('product')!;
  const answer = hold_answer('/data/on_change');
  product.set_value({ id: 15, rec_name: 'Product' }, line);
  product.custom_on_change({ value: 15, record: line });
  await answer.done();
  const { member, type } = await open_line(field, line);
  type('quantity', '9');
  field.flush_open_form();
  member._on_modal_close!();
  field.return_to_list();
  answer.arrive();
  const { price } = server.world.db.get('product', 15)!;
  await until(() => line.get_value('price') === price, 'its price');
});

/** Presses "Discard & refresh", and goes on before the server has answered. */
async function discard(form: Screen) {
  await form.request_reload();
  const { dialog_queue } = connection.notifications;
  void dialog_queue.at(-1)!.actions.find(({ name }) => name === 'Discard & refresh')!.callback!();
  await Promise.resolve();
}

test('what is typed while the discarded lines are read again stays, and nothing else is saved', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  const before = stored(sale.id).map((line: any) => line.quantity);
  for (const row of [first, second]) row.set_value('quantity', 77);
  server.world.faults.add({ path: '/data/get', delay: 80 });
  await discard(form);
  const { type, save } = await open_line(field, second);
  type('quantity', '8');
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(await save()).toBeTruthy();
  expect(await form.default_save_action!.execute([form.active_record as Record])).toBeTruthy();
  expect(stored(sale.id).map((line: any) => line.quantity)).toEqual([before[0], 8, ...before.slice(2)]);
});

test('a new line waits for its defaults before it is checked', async () => {
  const { field } = await open_draft();
  const before = field.getRecords().length;
  server.world.faults.add({ path: '/view/default_values', delay: 60 });
  const member = field.openMemberForm() as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  member.get_field_by_name('product')!.set_value({ id: 2, rec_name: 'Product' }, row);
  member.get_field_by_name('price')!.set_value('5', row);
  expect(await member.default_save_action!.execute([row])).toBeTruthy();
  expect(field.getRecords()[before]!.get_value('quantity')).toBe(1);
});

test('what is given up while a save takes it along is changed back', async () => {
  const { sale, form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const quantity = line.get_value('quantity');
  const { member, type } = await open_line(field, line);
  type('quantity', '77');
  server.world.faults.add({ path: '/data/save', delay: 300, times: 1 });
  const saving = form.save_active_record({ with_childs: true });
  await until(() => server.world.requests.some(({ path }) => path === '/data/save'), 'the request');
  member._on_modal_close!();
  field.return_to_list();
  await saving;
  expect(stored(sale.id)[0]!.quantity).toBe(77);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id)[0]!.quantity).toBe(quantity);
});

test('a save that waits leaves out the line that is opened meanwhile, until its own "Save"', async () => {
  const { sale, form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const { quantity } = stored(sale.id)[0]!;
  const count = stored(sale.id).length;
  server.world.faults.add({ path: '/data/on_change', delay: 300, times: 1 });
  const record = form.active_record as Record;
  form.get_field_by_name('party')!.set_value({ id: 2, rec_name: 'Customer' }, record);
  form.get_field_by_name('party')!.custom_on_change({ value: 2, record });
  const saving = form.default_save_action!.execute([record]);
  const { member, type } = await open_line(field, line);
  type('quantity', '77');
  expect(form.is_dirty).toBe(true);
  expect(await saving).toBeTruthy();
  expect(stored(sale.id)[0]!.quantity).toBe(quantity);
  // Still to be saved, or to be given up.
  expect(form.is_dirty).toBe(true);
  member._on_modal_close!();
  field.return_to_list();
  expect([form.is_dirty, line.get_value('quantity'), stored(sale.id).length]).toEqual([
    false,
    quantity,
    count,
  ]);
});

test('a button that waits for a save leaves out the line that is opened meanwhile', async () => {
  const { sale, form, field } = await open_draft();
  const { quantity } = stored(sale.id)[0]!;
  const record = form.active_record as Record;
  const comment = form.get_field_by_name('comment')!;
  await add_line(field, 1, '2');
  server.world.faults.add({ path: '/data/save', drop: 'before', delay: 300, times: 1 });
  const saves = [1, 2].map(() => form.default_save_action!.execute([record]));
  await until(() => server.world.requests.some(({ path }) => path === '/data/save'), 'the request');
  comment.set_value('typed since', record);
  const marking = form.run_method('mark_urgent', record);
  const { type } = await open_line(field, field.getRecords()[0]);
  type('quantity', '77');
  expect(await Promise.all(saves)).toEqual([false, false]);
  expect(await marking).toBeTruthy();
  expect([stored(sale.id)[0]!.quantity, server.world.db.get('sale', sale.id)!.comment]).toEqual([
    quantity,
    'typed since',
  ]);
});

test('what is given up in a line goes also when the list was read again meanwhile', async () => {
  const { form, field } = await open_draft();
  const record = form.active_record as Record;
  const quantity = field.getRecords()[0]!.get_value('quantity');
  server.world.faults.add({ path: '/data/get', delay: 300 });
  void field.reload(record);
  const { member, type } = await open_line(field, field.getRecords()[0]);
  type('quantity', '77');
  expect(form.is_dirty).toBe(true);
  await settled(field.list_screen!);
  member._on_modal_close!();
  field.return_to_list();
  expect([form.is_dirty, field.getRecords()[0]!.get_value('quantity')]).toEqual([false, quantity]);
});

test.each(['in the list', 'in its form', 'before the form showed another order'])(
  'a line that was edited %s takes nothing away from what a colleague has changed',
  async where => {
    const { sale, form, field } = await open_draft();
    const [first, second] = field.getRecords() as [Record, Record];
    const of_colleague = { quantity: 91, discount: 9 };
    Object.assign(server.world.db.get('sale.line', second.id)!, of_colleague);
    Object.assign(server.world.db.get('sale.line', first.id)!, { discount: 9 });

    if (where === 'in its form') {
      const member = field.openMemberForm(first) as Screen;
      await until(() => member.active_record && member.default_save_action, 'the form of the line');
      member.get_field_by_name('quantity')!.set_value('77', member.active_record as Record);
      await member.default_save_action!.execute([member.active_record as Record]);
    } else {
      field.list_screen!.get_field_by_name('quantity')!.set_value('77', first);
    }
    if (where.startsWith('before')) {
      const one = form.active_record as Record;
      form.set_active_record(form.data.addRecord());
      await shown_lines(form);
      form.set_active_record(one);
      await shown_lines(form);
    }
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    expect(stored(sale.id).find(({ id }: any) => id === first.id)).toMatchObject({
      quantity: 77,
      discount: 9,
    });
    expect(stored(sale.id).find(({ id }: any) => id === second.id)).toMatchObject(of_colleague);
  },
);

test('rows that the server proposes show in the list, and only what they change is saved', async () => {
  const { sale, form, field } = await open_draft();
  const record = form.active_record as Record;
  const [first, second] = field.getRecords() as [Record, Record];
  Object.assign(server.world.db.get('sale.line', first.id)!, { discount: 9 });
  const rows = (field.get_value() as any[]).map(row => ({ ...row, price: 3 }));
  const added = { product: 1, quantity: 4, price: 5 };
  server.world.faults.add({
    path: '/data/on_change',
    body: { lines: [...rows, added] },
    delay: 50,
    times: 1,
  });
  const asked = record.server_on_change(['lines']);
  field.list_screen!.get_field_by_name('price')!.set_value('8', second);
  await asked;
  expect(field.getRecords().map(row => row.get_value('price'))).toEqual([
    3,
    8,
    ...rows.slice(2).map(() => 3),
    5,
  ]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).find(({ id }: any) => id === first.id)).toMatchObject({ price: 3, discount: 9 });
  expect(stored(sale.id)).toHaveLength(rows.length + 1);
});

test.each(['in the list', 'in its form'])(
  'a line that is deleted %s is gone, counted, and told to its order',
  async where => {
    const { form, field } = await open_draft();
    const told: string[][] = [];
    form.needs_server_on_change = name => name === 'lines';
    (form.active_record as Record).server_on_change = async names => void told.push(names);
    const [first, ...others] = field.getRecords() as Record[];
    const list = field.list_screen!;
    list.data.count = others.length + 1;
    let screen = list;
    if (where === 'in its form') {
      screen = field.openMemberForm(first) as Screen;
      await until(() => screen.active_record && screen.actions.length, 'the form of the line');
    }
    const remove = new Action({ id: 1, name: 'delete', type: 'delete_record' }, screen);
    expect(await remove.execute([screen === list ? first! : (screen.active_record as Record)])).toBeTruthy();
    expect(server.world.db.get('sale.line', first!.id)).toBeUndefined();
    expect([field.getRecords(), list.current_modals, told]).toEqual([others, [], [['lines']]]);
    expect(list.data.count).toBe(others.length);
  },
);

test('a stored line goes at once, which is said before; then there is nothing to save', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  const list = field.list_screen!;
  expect(await (list.delete_action as Action).execute([first])).toBe(false);
  const [dialog] = connection.notifications.dialog_queue;
  expect(dialog!.message).toContain(`<b>${first.get_value('rec_name')}</b>`);
  expect(dialog!.message).toContain('at once');
  const total = (form.active_record as Record).get_value('total');
  await dialog!.actions.at(-1)!.callback!();
  await until(() => !field.getRecords().includes(first), 'the line to go');
  expect([has_edits(form), stored(sale.id).some((line: any) => line.id === first.id)]).toEqual([
    false,
    false,
  ]);
  await until(() => (form.active_record as Record).get_value('total') !== total, 'the new total');

  // A line that was added and taken away again leaves nothing to save either; an edited one does.
  const remove = (row: Record) => (list.delete_action as Action).execute([row], false, true);
  await remove(field.addRecord({ values: { quantity: 1 } }));
  expect(has_edits(form)).toBe(false);
  list.get_field_by_name('quantity')!.set_value('7', second);
  await remove(field.addRecord({ values: { quantity: 1 } }));
  expect(has_edits(form)).toBe(true);
});

test('a method that is run from the form of a new line saves the line with its order', async () => {
  const { sale, form, field } = await open_draft();
  const before = stored(sale.id).length;
  const member = field.openMemberForm() as Screen;
  await until(() => member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  row.set_values({ product: 1, quantity: 6, price: 2 });
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  expect(await member.run_method('check_stock', row)).toBeTruthy();
  expect(stored(sale.id)).toHaveLength(before + 1);
  const created = stored(sale.id).at(-1)!;
  expect([created.quantity, row.id, form.is_dirty]).toEqual([6, created.id, false]);
});

test('"Save" pressed twice on a new line while the server answers its edit adds the line once', async () => {
  const { form, field } = await open_draft();
  const before = field.getRecords().length;
  const member = field.openMemberForm() as Screen;
  await until(() => member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  server.world.faults.add({ path: '/data/on_change', delay: 80, times: 1 });
  row.set_values({ product: 1 });
  void row.server_on_change(['product']);
  const press = () => (member.default_save_action as Action).execute();
  await Promise.all([press(), press()]);
  expect([field.getRecords().length, form.is_dirty]).toEqual([before + 1, true]);
});

test('what the server has against a line stands in its form', async () => {
  const { form, field } = await open_draft();
  const [first] = field.getRecords();
  field.list_screen!.get_field_by_name('quantity')!.set_value('-1', first!);
  expect(await form.save_active_record({ with_childs: true })).toBe(false);
  const member = field.openMemberForm(first) as Screen;
  await until(() => member.active_record, 'the form of the line');
  expect((member.active_record as Record)._errors).toEqual({ quantity: 'At least 1' });
});

test('a line that a colleague has deleted leaves the list, and the others can be saved', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  field.list_screen!.get_field_by_name('quantity')!.set_value('77', second);
  server.world.db.remove('sale.line', first.id);
  expect(await form.save_active_record({ with_childs: true })).toBe(false);
  const { data } = field.list_screen!;
  const { count } = data;
  await until(() => !field.getRecords().includes(first), 'the line to go');
  expect(data.count).toBe(Math.max(0, count - 1));
  expect(snack_texts(connection).join()).toMatch(/Deleted meanwhile from "Lines": .+ still there/);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).find(({ id }: any) => id === second.id)!.quantity).toBe(77);
});

test('the lines of two new orders in a row stay apart', async () => {
  const first = await new_sale();
  const field = await shown_lines(first);
  await add_line(field, 1, '5');
  const one = first.active_record as Record;

  first.data.clearRecords();
  const other = first.data.addRecord();
  first.set_active_record(other);
  expect(other.id).toBe(one.id);
  expect(Object.keys(other.get_changed_childs_records())).toEqual([]);
  // The form draws its fields for the other record, which has the same id.
  field.get_state_attrs(other);
  await until(() => field.is_bound_to(other), 'the list of the other order');
  expect(quantities(field)).toEqual([]);
});

test('on a dashboard the next order begins without the lines of the one before', async () => {
  const form = await new_sale();
  form.set_context({ board_tile: true });
  const made: number[] = [];
  for (const quantity of ['3', '4']) {
    const record = form.active_record as Record;
    await until(() => record.get_value('date'), 'the defaults');
    form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, record);
    const field = await shown_lines(form);
    expect(quantities(field)).toEqual([]);
    await add_line(field, 1, quantity);
    expect(await form.default_save_action!.execute()).toBeTruthy();
    made.push(server.world.db.all('sale').at(-1)!.id);
  }
  expect(made.map(id => stored(id).map((line: any) => line.quantity))).toEqual([[3], [4]]);
});

test('a line whose form is left without saving it is as before, though the order was asked for changes', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  await add_line(field, 1, '5');
  const [line] = field.getRecords();
  // As its close button does.
  const leave = (member: Screen) => {
    member._on_modal_close?.();
    member.group.removeScreen(member.view.custom_id || member.id);
  };
  for (const row of [undefined, line]) {
    const member = field.openFormView(row) as Screen;
    await until(() => member.default_save_action && member.active_record, 'a line form');
    for (const typed of ['7', '8']) {
      member.get_field_by_name('quantity')!.set_value(typed, member.active_record as Record);
      expect(form.active_record && form.active_record.get_changed_childs_records()).toHaveProperty('lines');
    }
    expect(quantities(field)).toEqual(row ? [8] : [5, 8]);
    leave(member);
    expect(quantities(field)).toEqual([5]);
  }
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored((form.active_record as Record).id).map((each: any) => each.quantity)).toEqual([5]);
});

test('unsaved lines wait for their order while the form shows another one', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  await add_line(field, 1, '5');
  const one = form.active_record as Record;
  const other = form.data.addRecord();
  form.set_active_record(other);
  await shown_lines(form);
  expect([quantities(field), other._changed.lines]).toEqual([[], undefined]);
  form.set_active_record(one);
  await shown_lines(form);
  expect([quantities(field), one.get_value('lines')]).toEqual([[5], undefined]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored((form.active_record as Record).id).map((line: any) => line.quantity)).toEqual([5]);
});

test('an order whose view of the lines is not known does not take those of the former order', async () => {
  const form = await new_sale();
  const { attributes } = lines_of(form);
  const by_record = createField(
    { ...attributes, widget_context: { target_view_expr: 'line_view' } },
    form,
  ) as One2ManyField;
  form.fields = form.fields.map(field => (field.name === 'lines' ? by_record : field));
  const one = form.active_record as Record;
  one.store({ line_view: attributes.display_view!.id });
  by_record.initialize(one);
  await until(() => by_record.list_screen?.fields.length, 'the list of lines');
  by_record.addRecord({ values: { quantity: 5 } });
  const other = form.data.addRecord({ values: { id: 1 } });
  by_record.initialize(other);
  expect(by_record.getRecords()).toEqual([]);
  expect(other.get_changed_childs_records()).toEqual({});
  expect(one.get_value('lines')).toMatchObject([{ quantity: 5 }]);
});

test('lines whose view the server failed to describe come once it answers', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
  const { attributes } = lines_of(form);
  const field = createField(
    { ...attributes, widget_context: { target_view_expr: 'line_view' } },
    form,
  ) as One2ManyField;
  const record = form.active_record as Record;
  record.store({ line_view: attributes.display_view!.id });
  server.world.faults.add({ path: '/view/definition', status: 500, times: 1 });
  field.initialize(record);
  await until(() => !server.world.faults.list().length, 'the failure');
  await form.do_search();
  await until(() => field.getRecords().length, 'the lines');
});

test('a line is edited in the place of the list, and stepping goes from one to the next', async () => {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 1)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const field = await shown_lines(form);
  declare_environment('node');
  const [first, second] = field.getRecords();
  const member = field.openMemberForm(first) as Screen;
  await until(() => member.active_record && member.default_save_action, 'the form of the line');
  expect([field.active_screen, (member.active_record as Record).id]).toEqual([member, first!.id]);
  field.flush_open_form();
  expect([form.is_dirty, first!._changed]).toEqual([false, {}]);

  // Saving the order takes along what is still open in the form.
  member.get_field_by_name('quantity')!.set_value('77', member.active_record as Record);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(server.world.db.get('sale.line', first!.id)!.quantity).toBe(77);
  expect(stored(sale.id)).toHaveLength(field.getRecords().length);

  // The list has been read again since; the form goes on with the same line.
  await field.reload(form.active_record as Record);
  member.get_field_by_name('quantity')!.set_value('78', member.active_record as Record);
  await form.save_active_record({ with_childs: true });
  expect(server.world.db.get('sale.line', first!.id)!.quantity).toBe(78);

  field.flip_to(member, field.get_flip_session(), 'next');
  expect((member.active_record as Record).id).toBe(second!.id);
  field.return_to_list();
  expect(field.active_screen).toBe(field.list_screen);
});

test('the form of a line steps to the next one, and keeps or drops what was typed', async () => {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 2)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const field = await shown_lines(form);
  const before = quantities(field);
  const member = field.openFormView(field.getRecords()[0]) as Screen;
  member.view_group_info = { id: 1, linked_navigation: true };
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  const type = (text: string) =>
    member.get_field_by_name('quantity')!.set_value(text, member.active_record as Record);
  const answer = async (name: string) => {
    const dialog = connection.notifications.dialog_queue.at(-1)!;
    await dialog.actions.find((choice: any) => choice.name === name)!.callback!();
  };
  type('71');
  member.request_flip('next');
  await answer('Save');
  expect((member.active_record as Record).id).toBe(field.getRecords()[1]!.id);
  type('72');
  member.request_flip('next');
  await answer('Discard');
  expect((member.active_record as Record).id).toBe(field.getRecords()[2]!.id);
  expect(quantities(field)).toEqual([71, ...before.slice(1)]);
  expect(field.list_screen!.current_modals).toEqual([member]);
});

test('a line that is added while the others could not be read is not taken for the whole order', async () => {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 1)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const total = () => (form.active_record as Record).get_value('total');
  const before = total();
  server.world.faults.add({ path: '/data/get', status: 500 });
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.data.load_failure, 'the failure');
  await add_line(field, 1, '2');
  await (form.active_record as Record).answered();
  expect(total()).toBe(before);
  server.world.faults.clear();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(total()).toBeGreaterThan(Number(before));
});

test('a line that is confirmed while a list that had failed reads itself stays in it', async () => {
  const { id } = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', id]] });
  const count = stored(id).length;
  server.world.faults.add({ path: '/data/get', status: 500 });
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.data.load_failure, 'the failure');
  const { choose, row, save } = await open_line(field);
  choose(2);
  await row.answered();
  server.world.faults.clear();
  server.world.faults.add({ path: '/data/get', delay: 150, times: 1 });
  connection.recovery.read_now();
  await until(() => field.list_screen!.data.loading, 'the list to read itself');
  expect(await save()).toBeTruthy();
  await until(() => field.getRecords().length > 1, 'the other lines');
  expect(field.getRecords()).toHaveLength(count + 1);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(id)).toHaveLength(count + 1);
});

test('lines that are not on the device come once there is a network', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
  connection.setOfflineMode(true);
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  expect(field.list_screen).toBeUndefined();
  connection.setOfflineMode(false);
  await until(() => field.getRecords().length, 'the lines');
});

test.each(['of the lines in sight', 'of lines that are not on the device'])(
  'without network a press on "New line" %s says why nothing opens',
  async place => {
    const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
    const field = place.includes('not') ? lines_of(form) : await shown_lines(form);
    connection.setOfflineMode(true);
    field.initialize(form.active_record as Record);
    expect(snack_texts(connection)).toEqual([]);
    expect(field.openFormView()).toBe(false);
    expect(snack_texts(connection).join()).toContain('You are offline');
  },
);

test('without network a press on a line whose form is another view says why nothing opens', async () => {
  const field = await shown_lines(
    await open_view(connection, sale_form, { current_search: [['id', '=', 2]] }),
  );
  field.view_form = undefined;
  field.list_screen!.view_group_info = { id: 1, default_open_view: 51 };
  server.world.faults.add({ path: '/view/definition', drop: 'before' });
  field.openMemberForm(field.getRecords()[0]);
  await until(() => snack_texts(connection).join().includes("Can't reach the server"), 'the notice');
});

test('a new line that is deleted while a save of its order still waits does not stay on the server', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
  const field = await shown_lines(form);
  const order = form.active_record as Record;
  const count = stored(2).length;
  order.set_value('priority', 'urgent');
  const answer = hold_answer('/data/save');
  const first = form.save_active_record();
  await answer.done();
  const line = field.addRecord({ values: { product: 1, quantity: 71, price: 3 } });
  order.note_coming('late', new Promise(resolve => setTimeout(resolve)));
  const second = form.save_active_record({ with_childs: true });
  const deletion = field.deleteRecords([line], true);
  await order.answered();
  setTimeout(answer.arrive, 50);
  await Promise.all([first, second, deletion]);
  expect(stored(2)).toHaveLength(count);
});
