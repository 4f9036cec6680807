/*
 * Drives the list of lines inside a sale form against a test server, and checks that the client's
 * rows and the stored rows end up as the user left them. A typical test opens an order, binds and
 * loads its list, edits rows in the list or in a line form, saves through the order's form and
 * then reads the server's tables directly. Timing is the main subject: a held, delayed or dropped
 * request stays open while the test types, discards, deletes or saves, and releasing it shows
 * which value wins. Edits in a line form reach the order in two stages, first into the row of the
 * list and then, with the order's save, into the database. The tests share `connection` and
 * `server`, so the helpers wait for start-up requests to finish before a test adds its faults.
 */
import { expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import { snack_texts } from '../session/testing';
import { ask_before_leaving, has_edits } from '../session/unsaved-work';
import { quiet } from '../testing';
import { createField } from './create-field';
import type { One2ManyField } from './one2many/one2many';

with_server();

/**
 * The view id that `open_view` gets for the order's form. With an empty search the form starts a
 * new order, while a search on an id opens a stored one.
 */
const sale_form = 21;
const lines_of = (form: Screen) => form.get_field_by_name('lines') as One2ManyField;
/**
 * Reads what the list holds at this moment, in row order and with unsaved rows and edits, so it
 * can differ from `stored` until the order is saved.
 */
const quantities = (field: One2ManyField) => field.getRecords().map(row => row.get_value('quantity'));
/**
 * Reads the server's table past the client. Each call filters again, so a result taken before a
 * save can't serve to check it. Tests take index 0 for the first line and the last index for the
 * newest.
 */
const stored = (sale: number) => server.world.db.all('sale.line').filter((line: any) => line.sale === sale);

/** Sets up the list of lines as the form's widget does. */
async function shown_lines(form: Screen): Promise<One2ManyField> {
  // The order of the waits matters: `initialize` binds the field to the order, the list screen
  // appears some time later, and `settled` needs that screen to exist. Returning earlier would
  // hand out a list without rows.
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.initialized && field.list_screen.actions.length, 'the list of lines');
  await settled(field.list_screen!);
  return field;
}

async function new_sale(): Promise<Screen> {
  const form = await open_view(connection, sale_form, { current_search: [] });
  const record = form.active_record as Record;
  // The date comes with the default values, so its presence tells that they have arrived. The
  // party is set after that, so the defaults can't interfere with it.
  await until(() => record.get_value('date'), 'the defaults');
  form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, record);
  return form;
}

/** Fills in the form of a new line and presses its save button. */
async function add_line(field: One2ManyField, product: number, quantity: string) {
  const member = field.openFormView() as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  // The row is taken from the form once and used for every later step, which keeps the edits on
  // this line even if the form's active record changes.
  const row = member.active_record as Record;
  // A quantity that is still undefined means that the default values are on their way. Typing
  // starts after they have arrived, so none of them can land on top of a typed value.
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  const of = (name: string) => member.get_field_by_name(name)!;
  of('product').set_value({ id: product, rec_name: 'Product' }, row);
  // `set_value` puts the product into the row, and `custom_on_change` then lets the form react to
  // it, which brings the price. The next line waits for that price, so callers get a finished line
  // with no product question still open.
  of('product').custom_on_change({ value: product, record: row });
  await until(() => Number(row.get_value('price')) > 0, 'the price');
  of('quantity').set_value(quantity, row);
  // This confirms the line into the list of the order. Nothing is stored for a new line until the
  // order itself is saved, and the empty modal list shows that the line form has closed.
  expect(await member.default_save_action!.execute([row])).toBeTruthy();
  expect(field.list_screen!.current_modals).toEqual([]);
}

test('creates an order with its lines in one save, then saves an edited line', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  // The lines are added one after the other, because `add_line` opens a form and expects no modal
  // to be left at its end. The awaited loop also fixes the row order that the checks below rely
  // on.
  for (const [product, quantity] of [
    [1, '2'],
    [2, '3'],
    [3, '4'],
  ] as const)
    await add_line(field, product, quantity);
  expect(quantities(field)).toEqual([2, 3, 4]);
  expect(form.is_dirty).toBe(true);

  // The number of orders is taken before the save, so the check for exactly one more order would
  // notice a save that creates the order again for its lines.
  const sales = server.world.db.all('sale').length;
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(server.world.db.all('sale')).toHaveLength(sales + 1);
  // Read after the save, since an unsaved record has a temporary negative id. A positive one shows
  // that the record has taken over the id from the server.
  const id = (form.active_record as Record).id;
  expect(id).toBeGreaterThan(0);
  expect(stored(id).map((line: any) => line.quantity)).toEqual([2, 3, 4]);
  expect(form.is_dirty).toBe(false);

  await shown_lines(form);
  expect(quantities(field)).toEqual([2, 3, 4]);
  const [, second] = field.getRecords();
  // The edit is typed as the text '30' directly in the list, without a line form. The stored
  // quantities go from [2, 3, 4] to [2, 30, 4], which shows that the text was turned into a number
  // and that the neighbours were left alone.
  field.list_screen!.get_field_by_name('quantity')!.set_value('30', second!);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(id).map((line: any) => line.quantity)).toEqual([2, 30, 4]);
});

test('a late answer to a changed line does not overwrite what the user typed into the order meanwhile', async () => {
  const { sale, form, field } = await open_draft();
  const record = form.active_record as Record;
  // The original method is bound before it is replaced on the next line. Without `bind` it would
  // lose its `this`, and a call through `form` inside the replacement would run into itself.
  const needs_answer = form.needs_server_on_change.bind(form);
  form.needs_server_on_change = name => name === 'lines' || needs_answer(name);
  const model = server.world.db.model('sale')!;
  // The hook is kept so that the `finally` block can put it back, even when an expectation in
  // between throws.
  const { on_change } = model;
  // Every change sets the salesperson, and a changed line also proposes a comment.
  model.on_change = (_values, changed) => ({
    salesperson: changed.includes('lines') ? 3 : 2,
    ...(changed.includes('lines') && { comment: 'proposed' }),
  });
  try {
    const type = (screen: Screen, row: Record, name: string, value: any) => {
      screen.get_field_by_name(name)!.set_value(value, row);
      screen.get_field_by_name(name)!.custom_on_change({ value, record: row });
    };
    // The hold has to exist before the product is changed, because it catches the next on-change
    // request. Waiting for `ready` then proves that this request is under way before the user
    // types into the order.
    const answer = server.world.faults.hold('/data/on_change');
    type(field.list_screen!, field.getRecords()[0]!, 'product', { id: 3, rec_name: 'Product' });
    await answer.ready;
    type(form, record, 'comment', 'typed');
    type(form, record, 'party', { id: 2, rec_name: 'Customer' });
    // The change of the customer is answered with salesperson 2 while the first request is still
    // held. That makes the held answer the older question but the later arrival.
    await until(() => record.get_value('salesperson') === 2, 'the answer about the customer');
    // The save starts while an answer is still missing and must wait for it. Awaiting it here
    // would block the test, since the answer is released on the next line.
    const saving = form.save_active_record({ with_childs: true });
    answer.release();
    expect(await saving).toBeTruthy();
    // Two rules meet here: 'typed' stays although the answer about the lines proposes a comment,
    // because the user typed there meanwhile, whereas salesperson 3 replaces 2, because no one
    // typed into that field.
    expect(server.world.db.get('sale', sale.id)).toMatchObject({ comment: 'typed', salesperson: 3 });
  } finally {
    model.on_change = on_change;
  }
});

test('pressing "Cancel" while "Save" is still running keeps the form open', async () => {
  const { field } = await open_draft();
  const { member, choose } = await open_line(field, field.getRecords()[0]);
  // One request is slowed by 50 ms, the one that the chosen product sets off. It keeps the "Save"
  // of the question busy long enough for "Cancel" to be pressed.
  server.world.faults.add({ path: '/data/on_change', delay: 50, times: 1 });
  choose(2);
  const leave = vi.fn();
  ask_before_leaving(member, leave);
  const dialog = connection.notifications.dialog_queue.at(-1)!;
  // The actions are taken by position: the first saves and the third cancels. The skipped one in
  // the middle discards.
  const [save, , cancel] = dialog.actions;
  // The promise is kept and not awaited, so that "Cancel" runs while the save is in progress.
  // Awaiting it afterwards makes sure that the finished save had its chance to call `leave`.
  const saving = dialog.callbackWrapper(save!.callback);
  await dialog.callbackWrapper(cancel!.callback);
  await saving;
  expect(leave).not.toHaveBeenCalled();
});

test.each(['its "Save"', '"Save" of the question'])(
  'does not add a discarded line to the list while %s waits for an answer',
  async how => {
    const { form, field } = await open_draft();
    const before = field.getRecords().length;
    const { member, choose, save } = await open_line(field);
    server.world.faults.add({ path: '/data/on_change', delay: 100, times: 1 });
    choose(2);
    // Both ways of saving wait for the answer about product 2: the form's own action, and the
    // method that saves before a reload. The save is left pending so that the discard overtakes
    // it.
    const saving = how.startsWith('its') ? save() : member.save_before_reload();
    // This callback is what leaving means for a line form: `_on_modal_close` takes back the edit,
    // and `return_to_list` then shows the list again. Many tests below repeat this pair in the
    // same order.
    ask_before_leaving(member, () => {
      member._on_modal_close!();
      field.return_to_list();
    });
    const question = connection.notifications.dialog_queue.at(-1)!;
    await question.callbackWrapper(question.actions.find(({ name }) => name === 'Discard')!.callback);
    // The checks come after the overtaken save has ended. Before that, a line that it wrongly adds
    // might not be in the list yet.
    await saving;
    expect([field.getRecords().length, form.is_dirty]).toEqual([before, false]);
  },
);

test('deleting a line closes its open form and leaves nothing to save', async () => {
  const { form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const { type } = await open_line(field, line);
  // The edit makes the order dirty before the line goes. If the deletion removed the row but kept
  // this edit, the order would still count as unsaved.
  type('quantity', '8');
  expect(await field.deleteRecords([line], true)).toBeTruthy();
  expect([form.is_dirty, field.list_screen!.current_modals]).toEqual([false, []]);
});

test('a line gets the price of its new product even if its form closes before the server answers', async () => {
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
  // Opening a form for a new line takes the place of the first form before the answer about
  // product 15 has been awaited. The price must therefore reach the row of the list without the
  // form that asked for it.
  field.openMemberForm();
  // The save of the order has to wait for the open question of the line; otherwise product 15
  // would be stored with the price of the former product.
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  const { price } = server.world.db.get('product', 15)!;
  expect(server.world.db.get('sale.line', line!.id)).toMatchObject({ product: 15, price });
});

/** Opens a draft order with at least two lines. */
async function open_draft() {
  // At least two stored lines are required because many tests take apart a first and a second row.
  // Without such an order `find` gives undefined, and reading `sale.id` below throws.
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 1)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const field = await shown_lines(form);
  // The count is the last request of loading the list. Once it has been answered, a fault or hold
  // that a test adds next meets a request of the test itself and not one left over from opening
  // the form.
  await until(() => field.list_screen!.data.is_counted, 'the last request');
  return { sale, form, field };
}

const price_of = (product: number): number => server.world.db.get('product', product)!.price;

/** Opens the form of a line, or of a new one, and returns functions that type into it like a user. */
async function open_line(field: One2ManyField, line?: Record) {
  const member = field.openMemberForm(line) as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  // `type`, `choose` and `save` all keep using this row. If the form later steps to another line,
  // they still edit and confirm the one they were made for.
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  // Sets the value and reports the change, as a user's input would. Tests that want an edit
  // without a question to the server call `set_value` alone.
  const type = (name: string, value: unknown) => {
    member.get_field_by_name(name)!.set_value(value, row);
    member.get_field_by_name(name)!.custom_on_change({ value, record: row });
  };
  const choose = (product: number) => type('product', { id: product, rec_name: 'Product' });
  const save = () => member.default_save_action!.execute([row]);
  return { member, row, type, choose, save };
}

test('keeps the typed price when the product answer arrives late', async () => {
  const { sale, form, field } = await open_draft();
  // There is no `times` here, so the delay applies to each on-change request of this test,
  // including those that the save itself may cause.
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const { type, choose, save } = await open_line(field);
  choose(2);
  // The price is typed after the product was chosen but before the answer about it arrives. The
  // later input of the user must win, and the text '80,25' with a decimal comma must be stored as
  // the number 80.25.
  type('price', '80,25');
  expect(await save()).toBeTruthy();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).at(-1)).toMatchObject({ product: 2, price: 80.25 });
});

test('a line saved before the server answers gets the price of the product chosen last', async () => {
  const { sale, form, field } = await open_draft();
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const add = await open_line(field);
  // The order is the reverse of the test above: the price is typed first and the product chosen
  // after it. Now the product is the user's last word, so its price replaces 80.25.
  add.type('price', '80,25');
  add.choose(2);
  const leave = async ({ member }: typeof add) => {
    ask_before_leaving(member, () => field.return_to_list());
    // The first action of the question is "Save". Awaiting its callback waits for the delayed
    // price too, so the row in the list is complete when `leave` returns.
    await connection.notifications.dialog_queue.at(-1)!.actions[0]!.callback!();
  };
  await leave(add);
  const [line] = field.getRecords().slice(-1);
  // The negative id shows that the line is confirmed into the list but not stored yet, and it
  // already has the price of product 2.
  expect([line!.id < 0, line!.get_value('price')]).toEqual([true, price_of(2)]);

  // Choose another product, then open the line again at once.
  const again = await open_line(field, line);
  again.choose(3);
  // Writes product 3 into the row of the list while its price is still unknown. The form opened
  // next starts from that row, so the open question has to pass from one form to the other for the
  // price to arrive.
  field.flush_open_form();
  const third = await open_line(field, line);
  third.type('quantity', '9');
  await leave(third);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  // All three values come from different moments: product 3 from the second form, quantity 9 from
  // the third, and the price from an answer that was asked for in the second and arrived later.
  expect(stored(sale.id).at(-1)).toMatchObject({ product: 3, quantity: 9, price: price_of(3) });
});

test('does not confirm a new line while the price of its product is unknown', async () => {
  const { field } = await open_draft();
  const before = field.getRecords().length;
  const { choose, save, row } = await open_line(field);
  // Questions that the new line asked on opening have to be answered first. The fault below works
  // once, and a leftover request would use it up instead of the one about the product.
  await row.answered();
  server.world.faults.add({ path: '/data/on_change', drop: 'before', delay: 20, times: 1 });
  choose(2);
  // The failed question makes the save return false and leaves the row count unchanged, so a line
  // without a known price doesn't enter the list.
  expect([await save(), field.getRecords().length]).toEqual([false, before]);
  expect(snack_texts(connection).join()).toContain("Can't reach the server");
  // The fault is used up by now. The product isn't chosen again, so the price can only come from
  // the save repeating the question that failed.
  expect(await save()).toBeTruthy();
  expect(row.get_value('price')).toBe(price_of(2));
});

test('a late answer does not bring back the discarded edit of a line', async () => {
  const { field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const price = line.get_value('price');
  server.world.faults.add({ path: '/data/on_change', delay: 60 });
  const { member, choose } = await open_line(field, line);
  choose(2);
  // The flush copies product 2 into the row of the list, so closing the form has something to take
  // back there. Without it the row would be unchanged and the test would prove little.
  field.flush_open_form();
  member._on_modal_close!();
  field.return_to_list();
  // Waits until the delayed answer about product 2 has come in. The row must then still have its
  // old price and an empty `_changed`, so that the answer creates no new edit out of a discarded
  // one.
  await line.answered();
  expect([line.get_value('price'), line._changed]).toEqual([price, {}]);
});

test.each([
  ['', false],
  [' while the line sends another request', true],
])('does not ask for the price of a discarded product%s', async (_case, asks) => {
  const { field } = await open_draft();
  await add_line(field, 1, '2');
  const line = field.getRecords().at(-1)!;
  // 115 is set by hand and reported to no one. If a question about a product were answered after
  // the discard, that product's price would replace it and be noticed.
  field.list_screen!.get_field_by_name('price')!.set_value('115', line);
  server.world.faults.add({ path: '/data/on_change', drop: 'before' });
  const { member, choose } = await open_line(field, line);
  choose(2);
  // A dropped request leaves its question in `unanswered`, to be asked again later. The test needs
  // it there before the flush, since this pending question is what must disappear with the
  // discard.
  await until(() => (member.active_record as Record).work.unanswered?.size, 'the question in vain');
  field.flush_open_form();
  server.world.faults.clear();
  const answer = server.world.faults.hold('/data/on_change');
  // In the second case the line repeats its question before the discard, so the request is already
  // under way and its answer arrives for a product that the line no longer has. In the first case
  // nothing is under way.
  if (asks) line.ask_again();
  member._on_modal_close!();
  field.return_to_list();
  answer.release();
  // After the discard the line is told once more to ask what is unanswered. The question about
  // product 2 must be gone by then, so the row keeps product 1 and the price 115.
  line.ask_again();
  await line.answered();
  expect([line.get_value('product'), line.get_value('price')]).toEqual([1, 115]);
});

test('a line gets the price of a product chosen in the list, even if its form is discarded meanwhile', async () => {
  const { field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const product = field.list_screen!.get_field_by_name('product')!;
  const answer = server.world.faults.hold('/data/on_change');
  // Here the product is chosen in the list itself, before the form is opened. It therefore belongs
  // to the state that the form returns to on a discard, unlike the product in the tests above.
  product.set_value({ id: 15, rec_name: 'Product' }, line);
  product.custom_on_change({ value: 15, record: line });
  await answer.ready;
  const { member, type } = await open_line(field, line);
  // The form changes nothing but the quantity. Discarding it takes back the 9, while the question
  // about product 15 was asked by the list and has to survive.
  type('quantity', '9');
  field.flush_open_form();
  member._on_modal_close!();
  field.return_to_list();
  answer.release();
  const { price } = server.world.db.get('product', 15)!;
  await until(() => line.get_value('price') === price, 'its price');
});

/** Presses "Discard & refresh" without waiting for the server. */
async function discard(form: Screen) {
  await form.request_reload();
  const { dialog_queue } = connection.notifications;
  // The callback isn't awaited, because it would finish only after reads that the caller is
  // holding back. The single microtask on the next line lets it get started before the caller goes
  // on.
  void dialog_queue.at(-1)!.actions.find(({ name }) => name === 'Discard & refresh')!.callback!();
  await Promise.resolve();
}

test('keeps what is typed while discarded lines are being reloaded, and saves nothing else', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  const before = stored(sale.id).map((line: any) => line.quantity);
  // Both rows are changed, but the user later edits the second one alone. If a 77 turns up in the
  // database, a discarded value has been saved.
  for (const row of [first, second]) row.set_value('quantity', 77);
  // Both the order and its lines are read again.
  const reads = [1, 2].map(() => server.world.faults.hold('/data/get'));
  await discard(form);
  const { type, save } = await open_line(field, second);
  // Typed after the discard but before the fresh values arrive. The reload must clear the old 77
  // and yet keep this 8.
  type('quantity', '8');
  for (const read of reads) read.release();
  await Promise.all([settled(form), settled(field.list_screen!)]);
  expect(await save()).toBeTruthy();
  expect(await form.default_save_action!.execute([form.active_record as Record])).toBeTruthy();
  // With stored quantities of 2, 5 and 4, for instance, the result has to be 2, 8 and 4: the first
  // line is back at its stored value and the second has what was typed after the discard.
  expect(stored(sale.id).map((line: any) => line.quantity)).toEqual([before[0], 8, ...before.slice(2)]);
});

test('a new line waits for its default values before it is checked', async () => {
  const { field } = await open_draft();
  const before = field.getRecords().length;
  server.world.faults.add({ path: '/view/default_values', delay: 60 });
  // `open_line` can't be used here, because it waits for the default values. This test has to type
  // and save while they are still missing.
  const member = field.openMemberForm() as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  member.get_field_by_name('product')!.set_value({ id: 2, rec_name: 'Product' }, row);
  member.get_field_by_name('price')!.set_value('5', row);
  expect(await member.default_save_action!.execute([row])).toBeTruthy();
  // The new row comes after the existing ones, so its index equals the old length: with 3 lines it
  // is at index 3. Nobody typed its quantity, so the 1 shows that the save waited for the
  // defaults.
  expect(field.getRecords()[before]!.get_value('quantity')).toBe(1);
});

test('an edit that is discarded during a save is undone by the next save', async () => {
  const { sale, form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const quantity = line.get_value('quantity');
  const { member, type } = await open_line(field, line);
  type('quantity', '77');
  const save = server.world.faults.hold('/data/save');
  const saving = form.save_active_record({ with_childs: true });
  // From here on the request with quantity 77 has left the client. The discard that follows can
  // change the row on the client but no longer what this save stores.
  await save.ready;
  member._on_modal_close!();
  field.return_to_list();
  save.release();
  await saving;
  // The first save has stored the 77 as sent. The client has to notice that its row now differs
  // from the database, so that the second save writes the former quantity back.
  expect(stored(sale.id)[0]!.quantity).toBe(77);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id)[0]!.quantity).toBe(quantity);
});

test('a save that is already waiting leaves out a line that is opened and edited meanwhile', async () => {
  const { sale, form, field } = await open_draft();
  const [line] = field.getRecords() as [Record];
  const { quantity } = stored(sale.id)[0]!;
  const count = stored(sale.id).length;
  // The held answer about the customer keeps the save of the order waiting. That gap lets the line
  // be opened and edited after "Save" was pressed.
  const on_change = server.world.faults.hold('/data/on_change');
  const record = form.active_record as Record;
  form.get_field_by_name('party')!.set_value({ id: 2, rec_name: 'Customer' }, record);
  form.get_field_by_name('party')!.custom_on_change({ value: 2, record });
  const saving = form.default_save_action!.execute([record]);
  const { member, type } = await open_line(field, line);
  type('quantity', '77');
  expect(form.is_dirty).toBe(true);
  on_change.release();
  expect(await saving).toBeTruthy();
  // The save covers what the order contained when it was pressed. The 77 came later and sits in an
  // open form, so the stored quantity is unchanged and the order stays dirty.
  expect(stored(sale.id)[0]!.quantity).toBe(quantity);
  // The edit of the line is still open: the user can save or discard it.
  expect(form.is_dirty).toBe(true);
  member._on_modal_close!();
  field.return_to_list();
  // After the discard the order is clean, the row is back at its former quantity, and no extra
  // line was stored by the way.
  expect([form.is_dirty, line.get_value('quantity'), stored(sale.id).length]).toEqual([
    false,
    quantity,
    count,
  ]);
});

test('a button that waits for a save leaves out a line that is opened and edited meanwhile', async () => {
  const { sale, form, field } = await open_draft();
  const { quantity } = stored(sale.id)[0]!;
  const record = form.active_record as Record;
  const comment = form.get_field_by_name('comment')!;
  await add_line(field, 1, '2');
  // The save request is first held and then lost before it reaches the server, so both presses of
  // "Save" below end in false and the added line is still unsaved when the method gets its turn.
  const lost = server.world.faults.hold({ path: '/data/save', drop: 'before' });
  const saves = [1, 2].map(() => form.default_save_action!.execute([record]));
  await lost.ready;
  comment.set_value('typed since', record);
  // The method needs a saved order, so it waits behind the failed saves and then saves again
  // itself. The comment was typed before the button was pressed, the edit of the line after it.
  const marking = form.run_method('mark_urgent', record);
  const { type } = await open_line(field, field.getRecords()[0]);
  type('quantity', '77');
  lost.release();
  expect(await Promise.all(saves)).toEqual([false, false]);
  expect(await marking).toBeTruthy();
  // The save made for the method includes 'typed since' but not the 77. What decides is whether an
  // edit was there when the button was pressed, not when the request finally goes out.
  expect([stored(sale.id)[0]!.quantity, server.world.db.get('sale', sale.id)!.comment]).toEqual([
    quantity,
    'typed since',
  ]);
});

test('discarding the edits of a line also works after the list was reloaded', async () => {
  const { form, field } = await open_draft();
  const record = form.active_record as Record;
  const quantity = field.getRecords()[0]!.get_value('quantity');
  const read = server.world.faults.hold('/data/get');
  void field.reload(record);
  // The line form is opened while the read is held, so it starts from the row as it was before the
  // reload. The fresh rows arrive under the open form afterwards.
  await read.ready;
  const { member, type } = await open_line(field, field.getRecords()[0]);
  type('quantity', '77');
  expect(form.is_dirty).toBe(true);
  read.release();
  await settled(field.list_screen!);
  member._on_modal_close!();
  field.return_to_list();
  // The row is looked up again instead of being kept from before, so the check concerns the row
  // that the list shows after its reload.
  expect([form.is_dirty, field.getRecords()[0]!.get_value('quantity')]).toEqual([false, quantity]);
});

test.each(['in the list', 'in its form', 'before the form showed another order'])(
  'saving a line edited %s keeps the changes that a colleague has made',
  async where => {
    const { sale, form, field } = await open_draft();
    const [first, second] = field.getRecords() as [Record, Record];
    // The stored rows are changed directly, after the client has loaded them. The client still
    // holds the old values, and a save that sent whole rows would write those back over the
    // colleague's.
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
    // In the third case the edit is made in the list, and the form then shows a new order and
    // returns. The unsaved edit must survive this without turning the untouched values of the row
    // into changes.
    if (where.startsWith('before')) {
      const one = form.active_record as Record;
      form.set_active_record(form.data.addRecord());
      await shown_lines(form);
      form.set_active_record(one);
      await shown_lines(form);
    }
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    // Quantity 77 comes from the user and discount 9 from the colleague. Both can be there only if
    // the save sent the quantity without the old discount.
    expect(stored(sale.id).find(({ id }: any) => id === first.id)).toMatchObject({
      quantity: 77,
      discount: 9,
    });
    // The second line wasn't edited at all, so both values of the colleague must be intact.
    expect(stored(sale.id).find(({ id }: any) => id === second.id)).toMatchObject(of_colleague);
  },
);

test('shows rows that the server proposes, and saves only the values that they change', async () => {
  const { sale, form, field } = await open_draft();
  const record = form.active_record as Record;
  const [first, second] = field.getRecords() as [Record, Record];
  Object.assign(server.world.db.get('sale.line', first.id)!, { discount: 9 });
  // The answer repeats the values of the existing rows with price 3, while `added` has no id and
  // therefore becomes a new row. The repeated values also include the outdated discount of the
  // first row.
  const rows = (field.get_value() as any[]).map(row => ({ ...row, price: 3 }));
  const added = { product: 1, quantity: 4, price: 5 };
  server.world.faults.add({
    path: '/data/on_change',
    body: { lines: [...rows, added] },
    delay: 50,
    times: 1,
  });
  const asked = record.server_on_change(['lines']);
  // The user types 8 during the 50 ms in which the answer is on its way, so the proposed 3 must
  // not replace it.
  field.list_screen!.get_field_by_name('price')!.set_value('8', second);
  await asked;
  // With three stored lines the prices are 3, 8, 3 and 5: proposed, typed, proposed, and the added
  // row at the end.
  expect(field.getRecords().map(row => row.get_value('price'))).toEqual([
    3,
    8,
    ...rows.slice(2).map(() => 3),
    5,
  ]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  // The stored discount 9 shows that a proposed row isn't saved as a whole. The price differs from
  // what the client knew and is sent, while the repeated discount doesn't count as a change.
  expect(stored(sale.id).find(({ id }: any) => id === first.id)).toMatchObject({ price: 3, discount: 9 });
  expect(stored(sale.id)).toHaveLength(rows.length + 1);
});

test('stored lines stay in sight when a template fills the list, and count in the total', async () => {
  const { form, field } = await open_draft();
  const record = form.active_record as Record;
  const before = field.getRecords();
  const needs_answer = form.needs_server_on_change.bind(form);
  form.needs_server_on_change = name => name === 'lines' || needs_answer(name);
  const model = server.world.db.model('sale')!;
  const { on_change } = model;
  // The model reports how many lines it was sent, which makes visible whether the client asks with
  // the stored lines included or with the new one alone.
  model.on_change = ({ lines }) => ({ reason: `${lines.length} lines` });
  const of_template = { lines: [{ product: 1, quantity: 4, price: 5 }], reason: '1 line' };
  // The first answer comes from this fault and plays the template: one line without an id and a
  // total that counts nothing else. Later requests reach the model's hook above.
  server.world.faults.add({ path: '/data/on_change', body: of_template, times: 1 });
  try {
    await record.server_on_change(['comment']);
    // Taking over the template's line changes the list, so a second question follows by itself.
    // With three stored lines the reason goes from '1 line' to '4 lines'.
    await until(() => record.get_value('reason') === `${before.length + 1} lines`, 'the total of all lines');
    expect(field.getRecords()).toEqual([...before, expect.anything()]);
  } finally {
    model.on_change = on_change;
  }
});

test('a total of unsaved lines stays when the order is read again, until the lines are discarded', async () => {
  const { form, field } = await open_draft();
  const record = form.active_record as Record;
  const stored_total = record.get_value('reason');
  field.addRecord({ values: { product: 1, quantity: 4, price: 5 } });
  server.world.faults.add({ path: '/data/on_change', body: { reason: 'of all lines' }, times: 1 });
  // A read-only field gets its value from answers of the server and not from typing, which is how
  // a total behaves. The reload below has to treat it as belonging to the unsaved line.
  form.get_field_by_name('reason')!.readonly = true;
  await record.server_on_change(['lines']);
  // With `keep_changes` the unsaved line stays, so the total that includes it must stay as well.
  // The second reload, without the option, drops the line and brings back the stored total.
  await record.reload_values({ keep_changes: true });
  expect(record.get_value('reason')).toBe('of all lines');
  await record.reload_values();
  expect(record.get_value('reason')).toBe(stored_total);
});

test('lines that the server has filled in are no unsaved work before the user edits something', async () => {
  const defaults = [{ date: '2026-01-05', lines: [{ product: 1, quantity: 4, price: 5 }] }];
  server.world.faults.add({ path: '/view/default_values', body: defaults, times: 1 });
  const form = await open_view(connection, sale_form, { current_search: [] });
  await until(() => (form.active_record as Record).get_value('date'), 'the defaults');
  const field = await shown_lines(form);
  await until(() => field.getRecords().length, 'the line');
  // The line is in the list although the user has typed nothing, so `has_edits` is false and
  // leaving the form would lose no work of the user. The first typed quantity turns it to true.
  expect([quantities(field), has_edits(form)]).toEqual([[4], false]);
  field.list_screen!.get_field_by_name('quantity')!.set_value('5', field.getRecords()[0]!);
  expect(has_edits(form)).toBe(true);
  form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, form.active_record as Record);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  // Matching an array also compares its length, so this proves that the proposed line was stored
  // exactly once, with the edited quantity.
  expect(stored((form.active_record as Record).id)).toMatchObject([{ product: 1, quantity: 5, price: 5 }]);
  expect(has_edits(form)).toBe(false);
});

test('a list that a template has filled before it was shown also has the stored lines', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const body = { lines: [{ product: 1, quantity: 4, price: 5 }] };
  server.world.faults.add({ path: '/data/on_change', body, times: 1 });
  // The template's line arrives before the list has been set up. The field has to keep it and add
  // the stored lines once they load, instead of taking the list for complete.
  await (form.active_record as Record).server_on_change(['comment']);
  const field = await shown_lines(form);
  await until(() => field.getRecords().length > 1, 'the stored lines');
  const ids = stored(sale.id).map(({ id }) => id);
  // Stored lines come first and the proposed one last. Its id isn't known in advance, so any
  // number is accepted.
  expect(field.getRecords().map(({ id }) => id)).toEqual([...ids, expect.any(Number)]);
});

test.each(['in the list', 'in its form'])(
  'deleting a line %s removes it, updates the count and informs the order',
  async where => {
    const { form, field } = await open_draft();
    const told: string[][] = [];
    form.needs_server_on_change = name => name === 'lines';
    // The order's question is replaced by a recorder that keeps the names it was asked with. No
    // request goes out, and the check below can tell one notice from two.
    (form.active_record as Record).server_on_change = async names => void told.push(names);
    const [first, ...others] = field.getRecords() as Record[];
    const list = field.list_screen!;
    // The count is set by hand so that it is known to match the rows. It must drop by one with the
    // deletion, without being read from the server again.
    list.data.count = others.length + 1;
    let screen = list;
    if (where === 'in its form') {
      screen = field.openMemberForm(first) as Screen;
      await until(() => screen.active_record && screen.actions.length, 'the form of the line');
    }
    // The action is built for the screen that shows the line, the list or the line form, and so
    // gets the record of that same screen. Deleting from the form must also close it.
    const remove = new Action({ id: 1, name: 'delete', type: 'delete_record' }, screen);
    expect(await remove.execute([screen === list ? first! : (screen.active_record as Record)])).toBeTruthy();
    expect(server.world.db.get('sale.line', first!.id)).toBeUndefined();
    // `[['lines']]` means that the order was informed once and about the lines alone, whichever
    // screen the deletion came from.
    expect([field.getRecords(), list.current_modals, told]).toEqual([others, [], [['lines']]]);
    expect(list.data.count).toBe(others.length);
  },
);

test.each<[string, (field: One2ManyField, form: Screen, next: Record) => Promise<{ member: Screen }>]>([
  [
    'opened in a new form',
    async (field, _form, next) => {
      field.return_to_list();
      return open_line(field, next);
    },
  ],
  [
    'reached by a step',
    async (field, form, next) => {
      // The step keeps the same form and puts the next line into it, whereas the other case closes
      // the form and opens a new one. In both, the form in use when the deletion ends no longer
      // shows the deleted line.
      field.flip_to(form, field.get_flip_session(), 'next');
      await until(() => form.active_record && form.active_record.id === next.id, 'the next line');
      return { member: form };
    },
  ],
])('a slow deletion in the form of a line leaves the line alone that was %s since', async (_case, go_on) => {
  const { field } = await open_draft();
  const [first, next] = field.getRecords() as [Record, Record];
  const { member: form } = await open_line(field, first);
  const answer = server.world.faults.hold('/data/delete');
  const remove = new Action({ id: 1, name: 'delete', type: 'delete_record' }, form);
  const deletion = remove.execute([form.active_record as Record]);
  await answer.ready;
  const { member } = await go_on(field, form, next);
  // The note is typed while the deletion is still unanswered. If the end of the deletion closed or
  // reset the current form, this text would be lost.
  member.get_field_by_name('note')!.set_value('Typed', member.active_record as Record);
  answer.release();
  expect(await deletion).toBeTruthy();
  expect([member.is_open, field.getRecords().includes(first), field.getRecords()[0]]).toEqual([
    true,
    false,
    next,
  ]);
  // The flush moves the note from the open form into the row of the list, which shows that the
  // form is still connected to the second line.
  field.flush_open_form();
  expect(next.get_value('note')).toBe('Typed');
});

test('deleting a stored line asks first, happens at once and leaves nothing to save', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  const list = field.list_screen!;
  // The first press only puts a question into the queue and returns false. The deletion starts
  // with the last action of that dialog.
  expect(await (list.delete_action as Action).execute([first])).toBe(false);
  const [dialog] = connection.notifications.dialog_queue;
  expect(dialog!.message).toContain(`<b>${first.get_value('rec_name')}</b>`);
  expect(dialog!.message).toContain('at once');
  const total = (form.active_record as Record).get_value('total');
  await dialog!.actions.at(-1)!.callback!();
  await until(() => !field.getRecords().includes(first), 'the line to go');
  // The deletion of a stored line is done at once and not left to the order's save, so the row is
  // gone from the database while the order has no edits.
  expect([has_edits(form), stored(sale.id).some((line: any) => line.id === first.id)]).toEqual([
    false,
    false,
  ]);
  await until(() => (form.active_record as Record).get_value('total') !== total, 'the new total');

  // Adding a line and deleting it again leaves nothing to save. An edited line does.
  const remove = (row: Record) => (list.delete_action as Action).execute([row], false, true);
  // The row was never stored, so adding and removing it cancel out. After the quantity of the
  // second line is edited, the same steps must not clear that edit along with the row.
  await remove(field.addRecord({ values: { quantity: 1 } }));
  expect(has_edits(form)).toBe(false);
  list.get_field_by_name('quantity')!.set_value('7', second);
  await remove(field.addRecord({ values: { quantity: 1 } }));
  expect(has_edits(form)).toBe(true);
});

test('running a method from the form of a new line saves the line together with its order', async () => {
  const { sale, form, field } = await open_draft();
  const before = stored(sale.id).length;
  const member = field.openMemberForm() as Screen;
  await until(() => member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  // Sets the values on the record without reporting a change, so no question about the product is
  // open and the price 2 stays as given.
  row.set_values({ product: 1, quantity: 6, price: 2 });
  // The wildcard path answers whichever method is called with an empty body, so the test depends
  // on the saving before the call and not on what the method does.
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  expect(await member.run_method('check_stock', row)).toBeTruthy();
  expect(stored(sale.id)).toHaveLength(before + 1);
  const created = stored(sale.id).at(-1)!;
  // The record in the form has taken over the id of the stored line. With the order clean as well,
  // a later save has no reason to create the line a second time.
  expect([created.quantity, row.id, form.is_dirty]).toEqual([6, created.id, false]);
});

test('a method in the form of a new line waits for its price, and the order is worked out with the line', async () => {
  const { sale, form, field } = await open_draft();
  server.world.db.model('sale')!.on_change = ({ lines }) => ({ comment: `${lines.length} lines` });
  const count = field.getRecords().length;
  const order = form.active_record as Record;
  const { party } = sale;
  // Without a party the method can't go ahead, since the order has to be stored before it. The run
  // ends in false, but the order has been worked out with the new line by then.
  order.set_values({ party: null });
  const first = await open_line(field);
  first.choose(2);
  expect(await first.member.run_method('check_stock', first.row)).toBe(false);
  expect(order.get_value('comment')).toBe(`${count + 1} lines`);
  first.member._on_modal_close?.();
  field.return_to_list();
  // Closing the form takes the unsaved line away again, so the order asks anew and its comment
  // falls back, for example from '4 lines' to '3 lines'.
  await order.answered();
  expect(order.get_value('comment')).toBe(`${count} lines`);

  order.set_values({ party });
  const second = await open_line(field);
  second.choose(2);
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  expect(await second.member.run_method('check_stock', second.row)).toBeTruthy();
  expect(stored(sale.id).at(-1)).toMatchObject({ product: 2, price: price_of(2) });
  // The comment is read from the database this time: the order was stored with the value that was
  // worked out with the new line, not with the one from before.
  expect(server.world.db.get('sale', sale.id)!.comment).toBe(`${count + 1} lines`);
});

test.each(['a method of its list', 'a dialog'])(
  'the order gets its new total after %s has changed a line',
  async way => {
    const { form, field } = await open_draft();
    const list = field.list_screen!;
    const [line] = field.getRecords();
    // Changes the stored line behind the client's back to 1 × 1000 without a discount. The total
    // then has to reach at least 1000, which the client can learn only by asking again.
    const raise = () => {
      Object.assign(server.world.db.get('sale.line', line!.id)!, { quantity: 1, price: 1000, discount: 0 });
    };
    if (way === 'a dialog') {
      const link = {
        id: 910,
        name: 'change',
        type: 'link',
        target_view: 25,
        modal: true,
        inline_loading: true,
      };
      await new Action(link, list).execute([line!]);
      await until(() => list.current_modals[0]?.active_record, 'the dialog');
      const [dialog] = list.current_modals as [Screen];
      (dialog.active_record as Record).set_value('reason', 'Dearer');
      raise();
      server.world.faults.add({ path: '/actions/custom_action', body: { done: true }, times: 1 });
      const send = { id: 911, name: 'send', type: 'custom_method', custom_method_op: 'POST' };
      // The dialog sends its request and then closes with a reload. The reload concerns the list,
      // and the order above it has to follow with its total.
      expect(await new Action({ ...send, post_action: 'close_reload' }, dialog).execute()).toBeTruthy();
    } else {
      server.world.db.model('sale.line')!.methods = { raise };
      expect(await list.run_method('raise', line!)).toBeTruthy();
    }
    await until(() => Number((form.active_record as Record).get_value('total')) >= 1000, 'the new total');
  },
);

test('a method of a line waits for the total without a line that was just deleted', async () => {
  const { sale, form, field } = await open_draft();
  server.world.db.model('sale')!.on_change = ({ lines }) => ({ comment: `${lines.length} lines` });
  const [deleted, line, ...others] = field.getRecords();
  const total = server.world.faults.hold('/data/on_change');
  expect(await field.deleteRecords([deleted!], true)).toBeTruthy();
  // The order's question after the deletion is now on its way and held. The method is started in
  // this gap and must not run with a total that still includes the deleted line.
  await total.ready;
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  const running = field.list_screen!.run_method('check_stock', line!);
  await settled(field.list_screen!);
  total.release();
  expect(await running).toBeTruthy();
  // With three lines at first, one is deleted and '2 lines' must be stored. `others` leaves out
  // both the deleted line and the one the method runs on, hence the added one.
  expect(server.world.db.get('sale', sale.id)!.comment).toBe(`${others.length + 1} lines`);
  expect(form.is_dirty).toBe(false);
});

test('a method that is told about a line of a new order leaves the stored lines that the server has proposed', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  const proposed = server.world.db.all('sale.line').slice(0, 2);
  // The rows are existing ones with ids of their own, offered to an order that isn't stored yet.
  // Reading the list again for this order would not find them, so the action must leave them in
  // place.
  field.take_rows(proposed as RecordValues[]);
  const [row] = field.getRecords();
  server.world.faults.add({ path: '/actions/custom_action', body: { done: true }, times: 1 });
  const tell = { name: 'tell', type: 'custom_method', custom_method_op: 'POST' };
  expect(await new Action(tell, field.list_screen!).execute([row!])).toBeTruthy();
  await quiet(server);
  expect(field.getRecords().map(({ id }) => id)).toEqual(proposed.map(({ id }) => id));
});

test('the list shows the line that a button in the form of another one has added, although its answer got lost', async () => {
  const { sale, field } = await open_draft();
  const [line] = field.getRecords();
  const member = field.openMemberForm(line) as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'a line form');
  // With `drop: 'after'` the server handles the request but its answer is lost. The client sees a
  // failure and can't tell whether the method had an effect, so it has to read the list again.
  const split = server.world.faults.hold({ path: '/actions/classmethod', drop: 'after' });
  const running = new Action({ type: 'classmethod', key_fields: 'ids' }, member).execute();
  await split.ready;
  // The id is taken off so that the copy is stored as a new line. Quantity 77 makes it
  // recognisable in the list.
  const { id: _, ...values } = server.world.db.get('sale.line', line!.id)!;
  server.world.db.insert('sale.line', { ...values, quantity: 77 });
  split.release();
  expect(await running).toBe(false);
  await until(() => quantities(field).includes(77), 'the new line');
  expect(quantities(field)).toHaveLength(stored(sale.id).length);
});

test('pressing "Save" twice on a new line adds it only once', async () => {
  const { form, field } = await open_draft();
  const before = field.getRecords().length;
  const member = field.openMemberForm() as Screen;
  await until(() => member.default_save_action && member.active_record, 'a line form');
  const row = member.active_record as Record;
  await until(() => row.get_value('quantity') !== undefined, 'the defaults of a line');
  server.world.faults.add({ path: '/data/on_change', delay: 80, times: 1 });
  row.set_values({ product: 1 });
  // Left running on purpose: the question takes 80 ms, so both presses of "Save" have to wait for
  // it and then finish at nearly the same moment.
  void row.server_on_change(['product']);
  const press = () => (member.default_save_action as Action).execute();
  await Promise.all([press(), press()]);
  // One line was added, not two. The order is still dirty, since confirming a line doesn't store
  // it.
  expect([field.getRecords().length, form.is_dirty]).toEqual([before + 1, true]);
});

test("shows the server's error for a line in the form of that line", async () => {
  const { form, field } = await open_draft();
  const [first] = field.getRecords();
  field.list_screen!.get_field_by_name('quantity')!.set_value('-1', first!);
  expect(await form.save_active_record({ with_childs: true })).toBe(false);
  // The form is opened after the failed save, so the message has to be kept with the row and
  // handed to the form, which then shows it at the quantity.
  const member = field.openMemberForm(first) as Screen;
  await until(() => member.active_record, 'the form of the line');
  expect((member.active_record as Record)._errors).toEqual({ quantity: 'At least 1' });
});

test('removes a line that a colleague has deleted, so that the others can be saved', async () => {
  const { sale, form, field } = await open_draft();
  const [first, second] = field.getRecords() as [Record, Record];
  field.list_screen!.get_field_by_name('quantity')!.set_value('77', second);
  server.world.db.remove('sale.line', first.id);
  // The first save fails because it runs into the missing line. It has to lead to the removal of
  // that row, so that a second save can go through.
  expect(await form.save_active_record({ with_childs: true })).toBe(false);
  const { data } = field.list_screen!;
  const { count } = data;
  await until(() => !field.getRecords().includes(first), 'the line to go');
  expect(data.count).toBe(Math.max(0, count - 1));
  expect(snack_texts(connection).join()).toMatch(/Deleted meanwhile from "Lines": .+ still there/);
  const rows = field.getRecords().map(row => row.get_all_values());
  // The expected total is worked out from the rows that are left, for example 77 × 10 + 2 × 5 =
  // 780. The comparison allows 0.01 because sums of decimals may differ by a rounding error.
  const left = rows.reduce((sum, { quantity, price }) => sum + Number(quantity) * Number(price), 0);
  const total = () => Number((form.active_record as Record).get_value('total'));
  await until(() => Math.abs(total() - left) < 0.01, 'the total without the deleted line');
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(sale.id).find(({ id }: any) => id === second.id)!.quantity).toBe(77);
});

test('a second new order does not show the lines of the first one', async () => {
  const first = await new_sale();
  const field = await shown_lines(first);
  await add_line(field, 1, '5');
  const one = first.active_record as Record;

  first.data.clearRecords();
  const other = first.data.addRecord();
  first.set_active_record(other);
  // After the records were cleared, the new order gets the same temporary id as the former one.
  // The list must therefore tell orders apart by the record itself, as an id would bring back the
  // old line.
  expect(other.id).toBe(one.id);
  expect(Object.keys(other.get_changed_childs_records())).toEqual([]);
  // Drawing the form binds the list to the new order, although both orders have the same id.
  field.get_state_attrs(other);
  await until(() => field.is_bound_to(other), 'the list of the other order');
  expect(quantities(field)).toEqual([]);
});

test('on a dashboard, the next order starts without the lines of the former one', async () => {
  const form = await new_sale();
  form.set_context({ board_tile: true });
  const made: number[] = [];
  for (const quantity of ['3', '4']) {
    // The active record is read anew in each round, because the form moves on to a fresh order
    // after a save on the dashboard.
    const record = form.active_record as Record;
    await until(() => record.get_value('date'), 'the defaults');
    form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, record);
    const field = await shown_lines(form);
    expect(quantities(field)).toEqual([]);
    await add_line(field, 1, quantity);
    expect(await form.default_save_action!.execute()).toBeTruthy();
    made.push(server.world.db.all('sale').at(-1)!.id);
  }
  // The second order has the quantity 4 alone. A result of [3, 4] there would mean that the list
  // had carried over the line of the first order.
  expect(made.map(id => stored(id).map((line: any) => line.quantity))).toEqual([[3], [4]]);
});

test('closing the form of a line without saving restores the line, even after an on-change request', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  await add_line(field, 1, '5');
  const [line] = field.getRecords();
  // Does what the form's close button does.
  const leave = (member: Screen) => {
    member._on_modal_close?.();
    member.group.removeScreen(member.view.custom_id || member.id);
  };
  // The first round opens a form for a new line and the second one for the existing line. A
  // discard removes the row in the first case and restores its former values in the second.
  for (const row of [undefined, line]) {
    const member = field.openFormView(row) as Screen;
    await until(() => member.default_save_action && member.active_record, 'a line form');
    for (const typed of ['7', '8']) {
      member.get_field_by_name('quantity')!.set_value(typed, member.active_record as Record);
      // Asking the order for its changed children, as an on-change request does, takes the open
      // form's edit into account. Doing this after each input checks that the state to return to
      // isn't replaced by a half-typed one.
      expect(form.active_record && form.active_record.get_changed_childs_records()).toHaveProperty('lines');
    }
    expect(quantities(field)).toEqual(row ? [8] : [5, 8]);
    leave(member);
    expect(quantities(field)).toEqual([5]);
  }
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored((form.active_record as Record).id).map((each: any) => each.quantity)).toEqual([5]);
});

test('keeps unsaved lines while the form shows another order', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  await add_line(field, 1, '5');
  const one = form.active_record as Record;
  const other = form.data.addRecord();
  form.set_active_record(other);
  await shown_lines(form);
  // The other order shows no lines and has no change for `lines` either. An empty list noted as a
  // change there could otherwise be saved with it.
  expect([quantities(field), other._changed.lines]).toEqual([[], undefined]);
  form.set_active_record(one);
  await shown_lines(form);
  // The unsaved line is back in the list, while the order's own value for `lines` is undefined:
  // once the list shows them, the rows live there and are not held a second time in the record.
  expect([quantities(field), one.get_value('lines')]).toEqual([[5], undefined]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored((form.active_record as Record).id).map((line: any) => line.quantity)).toEqual([5]);
});

test('an order whose list of lines has no view yet does not take the lines of the former order', async () => {
  const form = await new_sale();
  const { attributes } = lines_of(form);
  // With `target_view_expr` the view of the list comes from the order's own value `line_view`. An
  // order without that value has no list screen to bind to.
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
  // The second order has no `line_view`, so binding the field to it can't switch the list. The
  // field must then report no rows instead of those of the list that is still around.
  const other = form.data.addRecord({ values: { id: 1 } });
  by_record.initialize(other);
  expect(by_record.getRecords()).toEqual([]);
  expect(other.get_changed_childs_records()).toEqual({});
  // The rows of the first order are kept as its value, so they aren't lost while the field belongs
  // to the other order.
  expect(one.get_value('lines')).toMatchObject([{ quantity: 5 }]);
});

test('loads the lines after the server first failed to describe their view', async () => {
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
  // The fault works once and leaves the list when it has been used, so an empty list shows that
  // the request for the view has met it.
  await until(() => !server.world.faults.list().length, 'the failure');
  // Reading the order again gives the field its second chance to get the view, this time with an
  // answer.
  await form.do_search();
  await until(() => field.getRecords().length, 'the lines');
});

test('edits a line in place of the list, and steps from one line to the next', async () => {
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
  // Flushing a form in which nothing was typed must leave no change behind, or merely opening a
  // line would make the order dirty.
  field.flush_open_form();
  expect([form.is_dirty, first!._changed]).toEqual([false, {}]);

  // Saving the order includes what was typed into the open form.
  member.get_field_by_name('quantity')!.set_value('77', member.active_record as Record);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(server.world.db.get('sale.line', first!.id)!.quantity).toBe(77);
  expect(stored(sale.id)).toHaveLength(field.getRecords().length);

  // After the list was reloaded, the form still edits the same line.
  await field.reload(form.active_record as Record);
  // The form was opened before the reload, yet its edit still has to reach the row that the list
  // holds now.
  member.get_field_by_name('quantity')!.set_value('78', member.active_record as Record);
  await form.save_active_record({ with_childs: true });
  expect(server.world.db.get('sale.line', first!.id)!.quantity).toBe(78);

  field.flip_to(member, field.get_flip_session(), 'next');
  expect((member.active_record as Record).id).toBe(second!.id);
  field.return_to_list();
  expect(field.active_screen).toBe(field.list_screen);
});

test('stepping from an edited line to the next one asks whether to save or discard', async () => {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 2)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const field = await shown_lines(form);
  const before = quantities(field);
  const member = field.openFormView(field.getRecords()[0]) as Screen;
  // Linked navigation is switched on here, so `request_flip` steps through the lines of the list.
  // With an edit in the form it asks first.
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
  // 71 was saved into the list and 72 was discarded, so the second row has its former quantity.
  // The check also fails if a step had written an edit to the neighbouring row.
  expect(quantities(field)).toEqual([71, ...before.slice(1)]);
  expect(field.list_screen!.current_modals).toEqual([member]);
});

test("the order's total is not computed from a new line alone while the other lines failed to load", async () => {
  const sale = server.world.db
    .all('sale')
    .find(({ id, state }) => state === 'draft' && stored(id).length > 1)!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', sale.id]] });
  const total = () => (form.active_record as Record).get_value('total');
  const before = total();
  // Without `times` every read fails until the faults are cleared. `shown_lines` isn't used,
  // because the test needs the failed state and not a loaded list.
  server.world.faults.add({ path: '/data/get', status: 500 });
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.data.load_failure, 'the failure');
  await add_line(field, 1, '2');
  await (form.active_record as Record).answered();
  // The new line is known but the stored ones are not. A total of this one line would look like a
  // real value, so the old total stays until the others have been read.
  expect(total()).toBe(before);
  server.world.faults.clear();
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  // Once reads work again, the save brings the lines together, and the total grows by the added
  // line.
  expect(total()).toBeGreaterThan(Number(before));
});

test('a line confirmed while the list is loading again stays in the list', async () => {
  const { id } = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', id]] });
  const count = stored(id).length;
  server.world.faults.add({ path: '/data/get', status: 500 });
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.data.load_failure, 'the failure');
  const { choose, row, save } = await open_line(field);
  choose(2);
  // The question about product 2 must be done before the list is read again, so that confirming
  // the line later depends on nothing but that read.
  await row.answered();
  server.world.faults.clear();
  const read = server.world.faults.hold('/data/get');
  connection.recovery.read_now();
  await read.ready;
  // The line enters the list while the read is on its way. The rows that arrive afterwards don't
  // contain it, so taking them over as the complete list would drop it.
  expect(await save()).toBeTruthy();
  read.release();
  await until(() => field.getRecords().length > 1, 'the other lines');
  // One more than the stored count means that the new line was neither lost nor added twice, and
  // the same number must hold in the database after the save.
  expect(field.getRecords()).toHaveLength(count + 1);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect(stored(id)).toHaveLength(count + 1);
});

test('loads lines that are not on the device when the connection is back', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
  connection.setOfflineMode(true);
  const field = lines_of(form);
  field.initialize(form.active_record as Record);
  // Offline the view of the lines can't be fetched, so there is no list screen yet. The field is
  // initialized just once here, so it must remember to load when the connection returns.
  expect(field.list_screen).toBeUndefined();
  connection.setOfflineMode(false);
  await until(() => field.getRecords().length, 'the lines');
});

test.each(['the lines are shown', 'the lines are not on the device'])(
  'pressing "New line" while offline explains why no form opens: %s',
  async place => {
    const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
    const field = place.includes('not') ? lines_of(form) : await shown_lines(form);
    connection.setOfflineMode(true);
    field.initialize(form.active_record as Record);
    // Binding the list while offline stays silent. The message belongs to the press on "New line",
    // where the user expects a form.
    expect(snack_texts(connection)).toEqual([]);
    expect(field.openFormView()).toBe(false);
    expect(snack_texts(connection).join()).toContain('You are offline');
  },
);

test('opening a line while the server is unreachable explains why no form opens', async () => {
  const field = await shown_lines(
    await open_view(connection, sale_form, { current_search: [['id', '=', 2]] }),
  );
  // Without a known form the field has to fetch view 51, and that request is the one that fails. A
  // form that is already there would open without asking the server.
  field.view_form = undefined;
  field.list_screen!.view_group_info = { id: 1, default_open_view: 51 };
  server.world.faults.add({ path: '/view/definition', drop: 'before' });
  field.openMemberForm(field.getRecords()[0]);
  await until(() => snack_texts(connection).join().includes("Can't reach the server"), 'the notice');
});

test('a new line that is deleted while a save is waiting does not stay on the server', async () => {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', 2]] });
  const field = await shown_lines(form);
  const order = form.active_record as Record;
  const count = stored(2).length;
  // This change gives the first save something to send. It is held, so the second save has to line
  // up behind it.
  order.set_value('priority', 'urgent');
  const answer = server.world.faults.hold('/data/save');
  const first = form.save_active_record();
  await answer.ready;
  const line = field.addRecord({ values: { product: 1, quantity: 71, price: 3 } });
  // Registers a promise that the order has to wait for, which resolves on a later turn of the
  // event loop. The second save is thus still waiting when the deletion is requested.
  order.note_coming('late', new Promise(resolve => setTimeout(resolve)));
  const second = form.save_active_record({ with_childs: true });
  // The line has no stored row yet, but the waiting save may already have it in its plans. The
  // deletion must take it out of that save, or it would be created after the user removed it.
  const deletion = field.deleteRecords([line], true);
  await order.answered();
  answer.release();
  await Promise.all([first, second, deletion]);
  expect(stored(2)).toHaveLength(count);
});

test('a save that is pressed during a slow deletion does not create the new line that was deleted with a stored one', async () => {
  const { sale, form, field } = await open_draft();
  const [first, ...others] = field.getRecords() as [Record, ...Record[]];
  await add_line(field, 1, '71');
  const line = field.getRecords().at(-1)!;
  const answer = server.world.faults.hold({ path: '/data/delete' }, 'request');
  // A stored and an unsaved line are deleted together. The unsaved one needs no request, but it
  // must count as deleted while the request for the other is still held.
  const deletion = field.deleteRecords([first, line], true);
  await answer.ready;
  expect(await form.default_save_action!.execute([form.active_record as Record])).toBeTruthy();
  answer.release();
  await deletion;
  expect(stored(sale.id).map(({ id }: any) => id)).toEqual(others.map(({ id }) => id));
  expect(field.getRecords()).toHaveLength(others.length);
});

/**
 * Makes the form ask the server about changed lines. It answers with these values for each of them. The first answer is
 * held back.
 */
function ask_about_lines(form: Screen, field: One2ManyField, answer: object) {
  const needs_answer = form.needs_server_on_change.bind(form);
  form.needs_server_on_change = name => name === 'lines' || needs_answer(name);
  // The ids are taken when this is called. The answer thus keeps naming rows that are deleted, or
  // that get a stored id, before it arrives.
  const lines = field.getRecords().map(({ id }) => ({ id, ...answer }));
  const fault = { path: '/data/on_change', body: { lines } };
  // The hold is placed before the plain fault, so the first request is held and later ones get the
  // same values without waiting. The caller releases the first through the returned handle.
  const first = server.world.faults.hold(fault);
  server.world.faults.add(fault);
  return first;
}

test('a line that is deleted while the server is asked about the lines stays deleted', async () => {
  const { sale, form, field } = await open_draft();
  const answer = ask_about_lines(form, field, { discount: 7 });
  const [first, second] = field.getRecords() as [Record, Record];
  const asked = (form.active_record as Record).server_on_change(['lines']);
  await answer.ready;
  // From here on the deletion asks no further question about the lines, so discount 7 on the
  // second line can come only from the held answer.
  form.needs_server_on_change = () => false;
  expect(await field.deleteRecords([first], true)).toBeTruthy();
  answer.release();
  await asked;
  // The answer still names the deleted line. That part has to be ignored, while the second line
  // takes its discount.
  expect([field.getRecords().length, second.get_value('discount')]).toEqual([stored(sale.id).length, 7]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
});

test('a line that is edited during the save of its order gets the price that the server works out for it', async () => {
  const form = await new_sale();
  const field = await shown_lines(form);
  await add_line(field, 1, '2');
  const [line] = field.getRecords() as [Record];
  const saved = server.world.faults.hold('/data/save');
  const saving = form.save_active_record({ with_childs: true });
  await saved.ready;
  // Called while the first save is unanswered, so the prepared answer names the line by its
  // temporary id. The line gets its stored id before that answer arrives, and the price still has
  // to find it.
  const worked_out = ask_about_lines(form, field, { price: 70 });
  const quantity = field.list_screen!.get_field_by_name('quantity')!;
  quantity.set_value('7', line);
  quantity.custom_on_change({ value: 7, record: line });
  await worked_out.ready;
  saved.release();
  expect(await saving).toBeTruthy();
  // The second save waits for the price of 70 because the question is still open. It then stores
  // the quantity typed during the first save together with that price.
  const again = form.save_active_record({ with_childs: true });
  worked_out.release();
  expect(await again).toBeTruthy();
  expect(stored((form.active_record as Record).id)).toMatchObject([{ quantity: 7, price: 70 }]);
});

test.each(['late', 'only after a failure'])(
  'the price of a new product includes the discount of the line, even if that is read %s',
  async when => {
    const columns = server.world.designs.edit(22).fields;
    // Takes the discount out of the columns of the list, so the rows come without it and it has to
    // be read when the form opens. The splice relies on the column being there.
    columns.splice(
      columns.findIndex(({ name }) => name === 'discount'),
      1,
    );
    const { sale, form, field } = await open_draft();
    const [line] = field.getRecords() as [Record];
    server.world.db.get('sale.line', line.id)!.discount = 50;
    const model = server.world.db.model('sale.line')!;
    const { on_change } = model;
    // The price depends on the discount: 100 − 50 gives 50, whereas a question sent without a
    // discount falls back to 0 and gives 100. The stored price thus tells whether the discount was
    // known when the server was asked.
    model.on_change = ({ discount = 0 }) => ({ price: 100 - discount });
    try {
      const answer = server.world.faults.hold({ path: '/data/get', drop: when !== 'late' });
      const { row, choose, save } = await open_line(field, line);
      // The product is chosen while the discount is still unread. Its price can't be final before
      // that value arrives, however late that is.
      choose(2);
      answer.release();
      if (when !== 'late') {
        // In the second case the read was lost. A further request to the server succeeds here, and
        // the missing discount is expected to be read after it, before the line is saved.
        await field.list_screen!.data.getRecordsCount();
        await until(() => row.get_value('discount'), 'the discount');
      }
      expect(await save()).toBeTruthy();
      expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
      expect(stored(sale.id)[0]).toMatchObject({ product: 2, price: 50, discount: 50 });
    } finally {
      model.on_change = on_change;
    }
  },
);
