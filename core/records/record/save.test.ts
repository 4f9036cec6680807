/*
 * Saves records from forms and lists against the simulated server while something else happens:
 * typing, a reload, a discard, another save or a lost answer. The common path is to hold or spoil
 * a request through `server.world.faults`, act in between, release the answer, and compare what
 * the screen shows, what `_changed` still marks and what the server has stored. A hold must be set
 * before its request is sent, and awaiting `ready` makes sure that the overlap happens. Reloads
 * and answers can put new record objects on the screen, so many tests call `active(form)` or
 * `row()` again after each step.
 */
import { expect, test, vi } from 'vitest';
import { compile_change_script } from '../../fields/field/change';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { tell_failure } from '../../session/requests/failures';
import { ask_before_leaving } from '../../session/unsaved-work';
import { Action } from '../action/action';
import { maybe_update_navigation_session } from '../action/links';
import { map_new_records } from './replacing';
import {
  a_draft,
  active,
  messages,
  new_sale,
  open_sale,
  sale_form,
  sale_list,
  sales,
  stored,
  type,
} from './testing';

type Json = any;

with_server();

test('a save works although an earlier on-change answer was lost and another script is still running', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  // One script has already ended with false, and the other needs 100 ms more. The save must not
  // take that false for its own result.
  active(form).note_coming('scripts', Promise.resolve(false));
  active(form).note_coming('scripts', new Promise(resolve => setTimeout(resolve, 100)));
  active(form).set_value('comment', 'Typed');
  // Lets one turn of the event loop pass, so that the false has been dealt with before the save
  // starts while the timer is still pending.
  await new Promise(resolve => setTimeout(resolve));
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored(id).comment).toBe('Typed');
});

test('two quick presses create one record', async () => {
  const form = await new_sale();
  const before = sales().length;
  const save = form.default_save_action!;
  const record = active(form);
  // Both presses start before either has an answer. `toBe` compares objects, so the second press
  // must get the result of the first run and not an equal one of its own.
  const [first, second]: Json[] = await Promise.all([save.execute([record]), save.execute([record])]);
  expect(first[0]).toBe(second[0]);
  // A press with the record object from before the save creates no other one, either.
  await save.execute([record]);
  // Three presses, one new sale. The old object has to lead to the stored record, or the last
  // press would create another one.
  expect(sales()).toHaveLength(before + 1);
  expect(active(form).id).toBe(first[0].id);
});

test.each(['comment', 'lines'])(
  'pressing "Save" again during a save also saves what was typed since: %s',
  async name => {
    const form = await open_sale(a_draft().id);
    const { id } = active(form);
    const lines = form.get_field_by_name('lines') as One2ManyField;
    lines.initialize(active(form));
    await until(() => lines.getRecords().length, 'the lines');
    // With 'lines', the edit is made on a row of the embedded list and not on the sale. The check
    // for unsent edits has to count both kinds.
    const type = (value: number) =>
      name === 'lines'
        ? lines.getRecords()[0].set_value('quantity', value)
        : form.get_field_by_name(name)!.set_value(`text ${value}`, active(form));
    const held = server.world.faults.hold('/data/save');
    type(71);
    const first = form.save_active_record({ with_childs: true });
    await held.ready;
    // The request with 71 has already left, so a press that merely joined the first run would
    // report success without saving 72.
    type(72);
    // Two more presses cause only one more save.
    const again = [1, 2].map(() => form.save_active_record({ with_childs: true }));
    held.release();
    expect(await first).toBeTruthy();
    for (const saved of await Promise.all(again)) expect(saved).toBeTruthy();
    const at_server = server.world.db.children('sale', stored(id), 'lines')[0].quantity;
    expect(name === 'lines' ? at_server : stored(id).comment).toBe(name === 'lines' ? 72 : 'text 72');
    // The first request carries 71 and the second 72. The third press finds the second run still
    // waiting to send, and joins it because that run will take the current values anyway.
    expect(server.world.requests.filter(({ path }) => path === '/data/save')).toHaveLength(2);
    expect(form.is_dirty).toBe(false);
  },
);

test.each(['form, list', 'form, form, list', 'list, form, form, list'])(
  'when two screens save the same record, the last press wins: %s',
  async order => {
    const { id } = a_draft();
    const screens: { [name: string]: Screen } = {
      form: await open_sale(id),
      list: await open_view(connection, sale_list, { current_search: [['id', '=', id]] }),
    };
    // Only the first save is slow. Without a queue the later ones would overtake it, and its older
    // value would be stored last.
    server.world.faults.add({ path: '/data/save', delay: 100, times: 1 });
    const saves = order.split(', ').map((name, at) => {
      const screen = screens[name]!;
      const record = screen.data.get_record_by_id(id)!;
      // Each press writes its own position, so for 'form, form, list' the values are 1, 2 and 3,
      // and 3 must be stored at the end.
      record.set_values({ salesperson: at + 1 });
      return screen.default_save_action!.execute([record]);
    });
    await Promise.all(saves);
    expect(stored(id).salesperson).toBe(saves.length);
    // Neither screen may still show unsaved edits, although each has its own object of the record.
    expect(Object.values(screens).map(({ data }) => data.records[0]!._changed)).toEqual([{}, {}]);
  },
);

test('keeps what was typed during a save, still unsaved', async () => {
  const form = await new_sale();
  const save = server.world.faults.hold('/data/save');
  const comment = form.get_field_by_name('comment')!;
  comment.set_value('sent', active(form));
  // The record is sent with 'sent'. The second text is typed after `ready`, so it can't be part of
  // this request.
  const saving = form.default_save_action!.executeCreateUpdate([active(form)]);
  await save.ready;
  comment.set_value('typed later', active(form));
  save.release();
  await saving;
  // A positive id shows that the answer has arrived and the record is stored. The later text must
  // survive that replacement and stay marked as changed.
  expect(active(form).id).toBeGreaterThan(0);
  expect([active(form).get_value('comment'), Object.keys(active(form)._changed)]).toEqual([
    'typed later',
    ['comment'],
  ]);
  expect(stored(active(form).id).comment).toBe('sent');
});

test('keeps what was typed during the save of a new record when the form opens on the saved one', async () => {
  const form = await new_sale();
  connection.setRouter({ routes: connection.routes, navigate: false });
  // Navigation is turned into a search on the same form, so opening the saved record really
  // reloads it here and could wipe out what was typed.
  form.navigate = (_name: string, search: Json) => void form.do_search(search);
  const save = server.world.faults.hold('/data/save');
  const saving = form.default_save_action!.execute([active(form)]);
  await save.ready;
  form.get_field_by_name('comment')!.set_value('typed later', active(form));
  save.release();
  await saving;
  await settled(form);
  // The edit is still marked, so a later save will send it.
  expect([active(form).get_value('comment'), active(form)._changed]).toEqual([
    'typed later',
    { comment: true },
  ]);
  // Without new edits, the form opens on the saved record.
  await form.default_save_action!.execute([active(form)]);
  await settled(form);
  // The search for the id is the trace of the form having opened on the saved record.
  expect([form.current_search, form.is_dirty]).toEqual([[['id', '=', active(form).id]], false]);
});

test('a slow save shows that it is running, and does not leave the record that was opened meanwhile', async () => {
  const [first, second] = server.world.db.all('sale').map(({ id }) => id);
  const form = await open_sale(first);
  connection.setRouter({ routes: connection.routes, navigate: false });
  const navigate = vi.fn();
  form.navigate = navigate as Json;
  form.get_field_by_name('comment')!.set_value('slow', active(form));
  const save = server.world.faults.hold('/data/save');
  const saving = form.default_save_action!.execute([active(form)]);
  // The save is still held, so the form has to show that it is busy before any answer.
  await until(() => form.processing);
  // The user moves on to another record while the first one is being saved.
  await form.do_search({ current_search: [['id', '=', second]] });
  save.release();
  await saving;
  expect(active(form).id).toBe(second);
  // The answer belongs to a record that is no longer shown, so it must not trigger navigation. The
  // save itself still counts, as the stored comment shows.
  expect(navigate).not.toHaveBeenCalled();
  expect(stored(first).comment).toBe('slow');
});

test('a reload during a save keeps both the saved values and what was typed since', async () => {
  const form = await open_sale(a_draft().id);
  const comment = form.get_field_by_name('comment')!;
  comment.set_value('saved', active(form));
  const save = server.world.faults.hold('/data/save');
  const saving = form.default_save_action!.executeCreateUpdate([active(form)]);
  await save.ready;
  // The reload puts a new object of the record on the form while the save of the former one is
  // under way.
  await form.do_search(form.search_state);
  form.get_field_by_name('priority')!.set_value('low', active(form));
  save.release();
  await saving;
  // The answer must update the one record on the form and not add a second one beside it.
  expect(form.data.records).toEqual([active(form)]);
  expect([active(form).get_value('comment'), active(form).get_value('priority')]).toEqual(['saved', 'low']);
  // Only the priority was typed after the request left. The comment came back with the answer and
  // is no longer an edit.
  expect(active(form)._changed).toEqual({ priority: true });
});

// Each kind of screen runs twice, because an edit made before the read and one made after it can
// be lost in different ways when the old rows arrive.
test.each([
  ['a list', 'before'],
  ['a list', 'after'],
  ['a list that others reload', 'before'],
  ['a list that others reload', 'after'],
  ['a form', 'before'],
  ['a form', 'after'],
])(
  '%s whose rows were read before a save and arrive after it keeps an edit made %s the read',
  async (kind, when) => {
    const { id } = a_draft();
    const screen =
      kind === 'a form' ? await open_sale(id) : await open_view<SpreadsheetScreen>(connection, sale_list);
    // Looks the row up again at each call, because the reads and saves in this test can replace
    // its object.
    const row = () => screen.data.get_record_by_id(id)!;
    const edit = () => row().set_value('priority', 'urgent');
    if (when === 'before') edit();
    const rows = server.world.faults.hold('/data/get');
    // The third argument of the choice is the kind of reading: `reload_after_workflow` for a list
    // that others reload, a plain search otherwise.
    const reading = kind.endsWith('reload')
      ? screen.reload_after_workflow()
      : screen.do_search(screen.search_state);
    await rows.ready;
    if (when === 'after') edit();
    expect(await row().save()).toBeTruthy();
    // This edit comes after the save and is not part of it, so it must still be unsaved when the
    // old rows arrive.
    row().set_value('salesperson', 2);
    // Changes the server's data directly, as a colleague's save would, without this client taking
    // part.
    stored(id).party = 3;
    rows.release();
    await reading;
    await until(() => !screen.data.loading, 'the rows');
    // 'urgent' was saved and must not fall back to the value from before the save. The salesperson
    // is the only edit left.
    expect([row().get_value('priority'), row().get_value('salesperson'), row()._changed]).toEqual([
      'urgent',
      2,
      { salesperson: true },
    ]);
    // Changes of colleagues arrive, too.
    await until(() => row().get_value('party') === 3, 'the row of now');
  },
);

test.each(['Discard', 'Discard, next and back', 'Discard & refresh'])(
  'the answer to a save does not bring back edits that were discarded by "%s"',
  async choice => {
    const { id } = a_draft();
    const list = await open_view<SpreadsheetScreen>(connection, sale_list);
    maybe_update_navigation_session(list, sale_form, false);
    // Only 'Discard & refresh' is tried on the list. The other two choices are made on a form.
    const screen = choice === 'Discard & refresh' ? list : await open_sale(id);
    const row = () => screen.data.get_record_by_id(id)!;
    row().set_value('priority', 'urgent');
    const save = server.world.faults.hold('/data/save');
    const saving = row().save();
    await save.ready;
    // The request already carries 'urgent', so 'low' is an edit on top of the running save, and it
    // is the one that gets discarded.
    row().set_value('priority', 'low');
    if (screen === list) await screen.request_reload();
    else if (choice === 'Discard') ask_before_leaving(screen, () => {});
    else screen.request_flip('next');
    const [question] = connection.notifications.dialog_queue;
    // For 'Discard, next and back' the part before the comma is the name of the button, and the
    // rest is done by the test.
    await question!.actions.find(({ name }) => name === choice.split(',')[0])!.callback!();
    if (choice.includes('next')) await until(() => !row(), 'the next record');
    if (screen !== list) await screen.do_search({ current_search: [['id', '=', id]] });
    await settled(screen);
    row().set_value('salesperson', 2);
    save.release();
    expect(await saving).toBeTruthy();
    // 'urgent' stays because it was sent before the discard, 'low' is gone, and the edit made
    // after reopening is still unsaved.
    expect([row().get_value('priority'), row()._changed]).toEqual(['urgent', { salesperson: true }]);
  },
);

test('what was typed into a reloaded record while the save of the former one waited is still unsaved', async () => {
  const form = await open_sale(a_draft().id);
  // The save waits for the answer to this edit, which leaves time for the reload below.
  const answer = server.world.faults.hold('/data/on_change');
  type(form, 'party', { id: 3, rec_name: 'Customer' });
  await answer.ready;
  const saving = form.save_active_record();
  await form.do_search(form.search_state);
  await settled(form);
  // Typed into the new object, while the waiting save was started for the former one.
  active(form).set_value('comment', 'typed before it left');
  answer.release();
  expect(await saving).toBeTruthy();
  // The answer to the save must neither overwrite the comment nor mark it as saved, since it was
  // not sent.
  expect([active(form).get_value('comment'), active(form)._changed]).toEqual([
    'typed before it left',
    { comment: true },
  ]);
});

test('a save asks for no confirmation if its edits were discarded while it waited', async () => {
  const form = await open_sale(a_draft().id);
  form.default_save_action!.requires_confirmation = true;
  const answer = server.world.faults.hold('/data/on_change');
  type(form, 'party', { id: 3, rec_name: 'Customer' });
  await answer.ready;
  // Nothing is asked yet, because the save first waits for the on-change answer. The confirmation
  // would come only after that.
  const saving = form.default_save_action!.execute();
  ask_before_leaving(form, () => {});
  const [question] = connection.notifications.dialog_queue;
  await question!.callbackWrapper(question!.actions.find(({ name }) => name === 'Discard')!.callback);
  answer.release();
  // With the edits gone there is nothing to confirm: the press ends with false and no dialog is
  // left in the queue.
  expect([await saving, connection.notifications.dialog_queue]).toEqual([false, []]);
});

test('an edit that was discarded during its save does not come back when the save is refused', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  // The method stays unanswered during the whole failed save, so its answer arrives last and could
  // carry the old edit back.
  const method = server.world.faults.hold('/actions/method/mark_urgent');
  const running = form.run_method('mark_urgent', active(form));
  await method.ready;
  active(form).set_value('comment', 'given up');
  // The refusal is held, so the user can discard the edit before the answer arrives.
  const save = server.world.faults.hold({ path: '/data/save', error: 'Refused' });
  const saving = active(form).save();
  await save.ready;
  ask_before_leaving(form, () => {});
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Discard')!.callback!();
  await form.do_search({ current_search: [['id', '=', id]] });
  await settled(form);
  save.release();
  expect(await saving).toBe(false);
  method.release();
  await running;
  // The comment may be null or undefined after the discard, and `|| ''` treats both as empty.
  expect([active(form).get_value('comment') || '', form.is_dirty]).toEqual(['', false]);
});

test.each(['edited', 'added'])(
  'a line that was %s during a reload of the lines is saved with its record',
  async how => {
    const form = await open_sale(a_draft().id);
    const lines = form.get_field_by_name('lines') as One2ManyField;
    lines.initialize(active(form));
    // The hold below must catch the reload of the lines. An earlier request that was still open
    // could be caught in its place.
    await until(() => lines.list_screen?.data.is_counted, 'the last request for the lines');
    const rows = server.world.faults.hold('/data/get');
    const reading = lines.reload(active(form));
    await rows.ready;
    if (how === 'edited') lines.getRecords()[0].set_value('quantity', 71);
    else lines.addRecord({ values: { product: 1, quantity: 71, price: 3 } });
    const save = server.world.faults.hold('/data/save');
    const saving = form.default_save_action!.executeCreateUpdate([active(form)]);
    await save.ready;
    // The old rows arrive while the save is under way. They must not remove the line with quantity
    // 71 or its edit before the save has been answered.
    rows.release();
    await reading;
    await until(() => !lines.list_screen!.data.loading, 'the rows');
    save.release();
    expect(await saving).toBeTruthy();
    // Looks for the quantity and not for a position, because the line may be an edited one or an
    // added one.
    expect(lines.getRecords().some(row => row.get_value('quantity') === 71)).toBe(true);
    expect(form.is_dirty).toBe(false);
  },
);

test('a record that was created while the list was reloading stays in the list', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  // The list is read before the party exists, and its rows arrive after the party has been saved.
  const rows = server.world.faults.hold('/data/get');
  const reading = list.do_search(list.search_state);
  await rows.ready;
  const record = list.data.addRecord({ index: 0 });
  record.set_values({ name: 'New in town', code: 'N-1', kind: 'customer' });
  expect(await record.save()).toBeTruthy();
  // Takes the id from the server's data, since the record had no stored id when it was added.
  const { id } = server.world.db.all('party').find(({ name }) => name === 'New in town')!;
  rows.release();
  await reading;
  await settled(list);
  expect(list.data.get_record_by_id(id)?.get_value('name')).toBe('New in town');
  // The new row must be in the list exactly once: one that was lost or doubled would change the
  // count.
  expect(list.data.records.length).toBe(21);
});

test.each([false, true])(
  'the late answer of a method does not replace what was saved meanwhile; another method answered first: %s',
  async is_twice => {
    const form = await open_sale(a_draft().id);
    const type = (text: string) => form.get_field_by_name('comment')!.set_value(text, active(form));
    // This hold catches a single request. The second call of the method in the `is_twice` case
    // gets its answer while the first one is still waiting.
    const method = server.world.faults.hold('/actions/method/*');
    const running = form.run_method('mark_urgent', [active(form)]);
    await method.ready;
    if (is_twice) {
      const save = server.world.faults.hold('/data/save');
      const other = form.run_method('mark_urgent', [active(form)]);
      // The second call saves before it runs its method. Holding that save lets 'typed first' come
      // in between, so there is an edit newer than both calls.
      await save.ready;
      type('typed first');
      save.release();
      await other;
    }
    type('typed');
    expect(await form.save_active_record()).toBeTruthy();
    method.release();
    await running;
    const shown = () => ['comment', 'priority'].map(name => active(form).get_value(name));
    // The comment comes from the last save, and the priority from the late answer. That answer is
    // older than the save but still brings what the method changed.
    expect([...shown(), form.is_dirty]).toEqual(['typed', 'urgent', false]);
  },
);

test('a new record keeps showing its lines when they can not be reloaded after the save', async () => {
  const form = await new_sale();
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.list_screen?.initialized, 'the list of lines');
  lines.addRecord({ values: { product: 1, quantity: 2, price: 3 } });
  // The creation succeeds, and the next read is lost.
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  await form.default_save_action!.executeCreateUpdate([active(form)]);
  await until(() => lines.list_screen!.data.load_failure);
  // The line keeps its quantity and has a stored id, so the answer to the save was applied to it
  // although the list could not be read again.
  expect(lines.getRecords().map(row => [row.id > 0, row.get_value('quantity')])).toEqual([[true, 2]]);
});

test('reports a save as done although the record can not be reloaded afterwards', async () => {
  const form = await open_sale(a_draft().id);
  form.get_field_by_name('comment')!.set_value('saved', active(form));
  // Without `times` the fault isn't limited to one request, so a second try at reading would fail
  // as well.
  server.world.faults.add({ path: '/data/get', drop: true });
  expect(await form.save_active_record()).toBeTruthy();
  // The save itself was done, so the user must see 'Saved' and a form without unsaved changes,
  // whatever happens to the reading afterwards.
  expect([messages().includes('Saved'), form.is_dirty]).toEqual([true, false]);
});

test('a save without a connection keeps what was typed and reports the failure until it succeeds', async () => {
  const form = await new_sale();
  form.get_field_by_name('comment')!.set_value('typed', active(form));
  // `drop: true` loses the first request, and the second save goes through normally.
  server.world.faults.add({ path: '/data/save', drop: true, times: 1 });
  const before = sales().length;
  expect(await form.default_save_action!.execute([active(form)])).toBe(false);
  expect(messages()).toEqual([expect.stringMatching(/Your changes are kept/)]);
  // After the failure the form is no longer busy, the text is still there and no sale has been
  // created.
  expect([form.processing, active(form).get_value('comment'), sales().length]).toEqual([
    false,
    'typed',
    before,
  ]);

  // A doubt about other work stays.
  tell_failure(form, 'uncertain');
  expect(await form.default_save_action!.execute([active(form)])).toBeTruthy();
  expect([sales().length, stored(active(form).id).comment]).toEqual([before + 1, 'typed']);
  // The success removes the message of its own failed try, but not the doubt about other work, and
  // adds its own message after it.
  expect(messages()).toEqual([expect.stringMatching(/may have done this/), 'Saved']);
});

test('a refusal disappears when the same record is saved, also without a message', async () => {
  // Without its success message the save has nothing to show, so the refusal has to disappear for
  // the success itself and not because a new message replaces it.
  delete server.world.designs.edit(sale_form).actions.find(({ name }) => name === 'save')!
    .show_success_message;
  const { faults } = server.world;
  const customer = await open_view(connection, 11, { current_search: [['id', '=', 1]] });
  const forms = [await open_sale(a_draft().id), customer];
  const save = (form: Screen) => form.default_save_action!.execute([active(form)]);
  for (const [place, form] of forms.entries()) {
    // The first form is a sale and is edited in 'comment', the second a customer and is edited in
    // 'notes'. Both refusals are then on display at once.
    type(form, place ? 'notes' : 'comment', 'Wrong');
    faults.add({ path: '/data/save', error: `Refusal ${place}`, times: 1 });
    expect(await save(form)).toBe(false);
  }
  expect(messages()).toEqual(['Refusal 0', 'Refusal 1']);
  type(forms[0]!, 'comment', 'Right');
  expect(await save(forms[0]!)).toBeTruthy();
  // Only the refusal of the saved sale is gone. The customer has not been saved since, so its
  // refusal still holds.
  expect(messages()).toEqual(['Refusal 1']);
});

test('a refusal stays when a record is saved whose own refusal came after it', async () => {
  const { faults } = server.world;
  const sale = await open_sale(a_draft().id);
  const customer = await open_view(connection, 11, { current_search: [['id', '=', 1]] });
  const save = (form: Screen) => form.default_save_action!.execute([active(form)]);
  type(sale, 'comment', 'Wrong');
  type(customer, 'notes', 'Wrong');
  // The sale is sent first but refused last, so its message stands behind the customer's.
  const slow = faults.hold({ path: '/data/save', error: 'Sale refused' });
  const saving = save(sale);
  await slow.ready;
  faults.add({ path: '/data/save', error: 'Customer refused', times: 1 });
  expect(await save(customer)).toBe(false);
  slow.release();
  expect(await saving).toBe(false);
  expect(messages()).toEqual(['Customer refused', 'Sale refused']);
  expect(await save(sale)).toBeTruthy();
  // Clearing must go by record. Dropping everything up to the sale's own message would also remove
  // the customer's refusal.
  expect(messages()).toEqual(['Customer refused', 'Saved']);
});

// `drop` tells whether the request is lost before the server has done the work or the answer is
// lost after it. `created` is the number of sales that must exist in the end.
test.each([
  ['had not created it', 'before', '', 1],
  ['had created it', 'after', "Yes, that's it", 1],
  ['has one just like it', 'after', 'No, save a new one', 2],
] as const)('a save whose answer was lost: the server %s', async (_case, drop, choice, created) => {
  const form = await new_sale();
  const before = sales().length;
  const record = active(form);
  const comment = form.get_field_by_name('comment')!;
  comment.set_value('sent', record);
  server.world.faults.add({ path: '/data/save', drop, times: 1 });
  const save = form.default_save_action!;
  // The client can't tell the two cases apart at this point, so the first press reports a failure
  // in each.
  expect(await save.execute([record])).toBe(false);

  comment.set_value('typed later', record);
  // If nothing was created, the second press simply creates the sale. Otherwise it ends with
  // false, because the user is asked first.
  expect(Boolean(await save.execute([record]))).toBe(!choice);
  if (choice) {
    // While the question is open, no second sale is stored and the form keeps the unsaved record.
    expect([sales().length, active(form)]).toEqual([before + 1, record]);
    const [dialog] = connection.notifications.dialog_queue;
    dialog!.actions.find(({ name }) => name === choice)!.callback!();
    await until(() => active(form).id > 0, 'the saved record');
  }
  // Whichever way the sale was created, the text typed after the lost request has to reach the
  // server as well.
  await until(() => stored(active(form).id)?.comment === 'typed later', 'what was typed since');
  expect([sales().length, active(form).get_value('comment')]).toEqual([before + created, 'typed later']);
});

test('after a lost answer, the pressed method runs once the user has recognised the record', async () => {
  const form = await new_sale();
  const before = sales().length;
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  // The first try loses its answer after the server has created the sale. The second finds that
  // sale and asks, so it returns false, too.
  for (const _try of [1, 2]) expect(await form.run_method('mark_urgent', active(form))).toBe(false);
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
  // The method was pressed but could not run before the record was known. The answer to the
  // question has to carry it on without another press.
  await until(() => active(form).get_value('priority') === 'urgent', 'the work of the method');
  expect([sales().length, stored(active(form).id).priority]).toEqual([before + 1, 'urgent']);
});

test('finds the record of a creation without an answer, even after a colleague has changed it', async () => {
  const form = await new_sale();
  const before = sales().length;
  form.get_field_by_name('comment')!.set_value('typed', active(form));
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  const save = form.default_save_action!;
  await save.execute([active(form)]);
  // Changes the sale that was just created, so it no longer equals what the client has sent.
  Object.assign(sales().at(-1)!, { salesperson: 2, priority: 'urgent' });
  expect(await save.execute([active(form)])).toBe(false);
  // Takes the last button of the question. It must accept the found record, because no second sale
  // is counted below.
  await connection.notifications.dialog_queue[0]!.actions.at(-1)!.callback!();
  await until(() => active(form).id > 0, 'the saved record');
  // The values of the colleague must survive: the form shows them, and the save doesn't write the
  // old ones over them.
  expect([sales().length, active(form).get_value('salesperson'), stored(active(form).id).priority]).toEqual([
    before + 1,
    2,
    'urgent',
  ]);
});

test('finds the record of a creation without an answer, even if a grouped list is open', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  // With `group_by` the list holds groups, and the search for the lost record has to cope with
  // that.
  await list.do_search({ current_search: [], group_by: ['state'] });
  await settled(list);
  const form = await new_sale();
  const before = sales().length;
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  for (const _try of [1, 2]) expect(await form.default_save_action!.execute([active(form)])).toBe(false);
  // The first try creates the sale and the second only asks, so there are one sale and one
  // question.
  expect([sales().length, connection.notifications.dialog_queue.length]).toEqual([before + 1, 1]);
});

test('does not take a new record for the one created before it with the same text', async () => {
  await open_view<SpreadsheetScreen>(connection, sale_list);
  const before = sales().length;
  // The two sales have the same comment and differ in the customer. Only the second one loses its
  // request, and before the server has done anything.
  for (const party of [1, 2]) {
    const form = await new_sale();
    form.get_field_by_name('party')!.set_value({ id: party, rec_name: 'Customer' }, active(form));
    form.get_field_by_name('comment')!.set_value('Urgent', active(form));
    if (party === 2) {
      server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
      expect(await form.default_save_action!.execute([active(form)])).toBe(false);
    }
    // This must create the sale at once. Taking the first sale for it would leave one customer
    // without a record.
    expect(await form.default_save_action!.execute([active(form)])).toBeTruthy();
    // Takes the form away before the next one is opened, so that each pass works on a screen of
    // its own.
    form.group.removeScreen(form.id);
  }
  expect(sales().slice(before)).toMatchObject([{ party: 1 }, { party: 2 }]);
});

test('does not take a new record for an older one with the same text', async () => {
  // `a_draft()` gives a row of the server's own data, so this turns an existing sale into a near
  // twin of the new one.
  Object.assign(a_draft(), { comment: 'Urgent', date: '2026-03-02' });
  const before = sales().length;
  const form = await new_sale();
  form.get_field_by_name('comment')!.set_value('Urgent', active(form));
  server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
  expect(await form.default_save_action!.execute([active(form)])).toBe(false);
  expect(await form.default_save_action!.execute([active(form)])).toBeTruthy();
  // The older sale must not be taken for the lost one, so the second press creates exactly one
  // more.
  expect(sales()).toHaveLength(before + 1);
});

test.each(['refused', 'answered late and refused', 'lost'])(
  'the answer of a button keeps a comment whose save was %s',
  async how => {
    const form = await open_sale(a_draft().id);
    const { id } = active(form);
    const answer = server.world.faults.hold('/actions/method/*');
    const marking = form.run_method('mark_urgent', active(form));
    await answer.ready;
    form.get_field_by_name('comment')!.set_value('typed', active(form));
    // The refusal names the field under the id of the record, so that the error can be put on the
    // right one.
    const body = { error: 'Closed', invalid_fields: { [id]: { comment: 'closed' } } };
    const fault = how === 'lost' ? { drop: 'before' as const } : { status: 400, body };
    // In this case the button is answered first, and the save is refused only afterwards. In the
    // other two the save has already failed when the button's answer arrives.
    const is_late = how === 'answered late and refused';
    const save = server.world.faults.hold({ path: '/data/save', ...fault });
    const saving = form.save_active_record();
    await save.ready;
    if (!is_late) {
      save.release();
      expect(await saving).toBeFalsy();
    }
    answer.release();
    await marking;
    // Does nothing new if the save was released above, and awaiting `saving` again gives the same
    // result.
    save.release();
    await saving;
    const { priority } = active(form)._values;
    // The priority comes from the button's answer. The comment is still an unsaved edit, because
    // its save has failed.
    expect([priority, active(form).get_value('comment'), form.is_dirty]).toEqual(['urgent', 'typed', true]);
    // The late refusal must mark the comment on the record as it is shown now, after the button's
    // answer.
    if (is_late) expect(active(form)._errors).toEqual({ comment: 'closed' });
    expect(await form.save_active_record()).toBeTruthy();
    expect(stored(id).comment).toBe('typed');
  },
);

test.each(['before', 'after'])(
  'stores a new line once although its save got no answer and a button was answered %s that failure',
  async when => {
    const form = await open_sale(a_draft().id);
    const { id } = active(form);
    const lines = form.get_field_by_name('lines') as One2ManyField;
    lines.initialize(active(form));
    await until(() => lines.getRecords().length, 'the lines');
    const button = server.world.faults.hold('/actions/method/*');
    const marking = form.run_method('mark_urgent', active(form));
    await button.ready;
    lines.addRecord({ values: { product: 1, quantity: 71, price: 3 } });
    // The server stores the line, but the client gets no answer and can't know that.
    const save = server.world.faults.hold({ path: '/data/save', drop: 'after' });
    const saving = form.save_active_record({ with_childs: true });
    await save.ready;
    // For 'after', the save fails before the button is answered. For 'before', the button's answer
    // arrives while the save is still open.
    if (when === 'after') {
      save.release();
      expect(await saving).toBeFalsy();
    }
    button.release();
    await marking;
    save.release();
    expect(await saving).toBeFalsy();
    // Sends the record once more. The line must be recognised as the one already stored and not
    // added again.
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    // The quantity 71 marks the added line, so a second copy would show up in this count.
    const added = server.world.db.children('sale', stored(id), 'lines').filter(line => line.quantity === 71);
    expect(added).toHaveLength(1);
  },
);

test.each(['the same', 'another'])(
  'after a lost answer, does not take a record that was shown before for the new one: %s text',
  async comment => {
    const first = await new_sale();
    first.get_field_by_name('comment')!.set_value('the same', active(first));
    await first.default_save_action!.execute([active(first)]);
    first.group.removeScreen(first.id);
    // The list shows the first sale, so the client has already seen it and can rule it out when it
    // searches for the lost one.
    await open_view<SpreadsheetScreen>(connection, sale_list);
    const before = sales().length;

    const form = await new_sale();
    form.get_field_by_name('comment')!.set_value(comment, active(form));
    server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
    expect(await form.default_save_action!.execute([active(form)])).toBe(false);
    // The request never reached the server's data, so the second press must create the sale
    // without asking, whether or not the text is that of the first one.
    expect(await form.default_save_action!.execute([active(form)])).toBeTruthy();
    expect([sales().length, stored(active(form).id).comment]).toEqual([before + 1, comment]);
  },
);

test.each([
  ['answered', {}],
  ['done without an answer', { drop: 'after' as const }],
])(
  'a new record is stored once if its save is %s after the server has ended the session',
  async (_case, fault) => {
    const form = await new_sale();
    const before = sales().length;
    const is_answered = !('drop' in fault);
    form.get_field_by_name('comment')!.set_value('sent', active(form));
    const save = server.world.faults.hold({ path: '/data/save', ...fault });
    const saving = form.default_save_action!.execute([active(form)]);
    await save.ready;
    // The session ends while the save is on its way. Its answer, or the loss of it, arrives when
    // nobody is signed in.
    connection.logout(true);
    save.release();
    await saving;
    // With an answer, the record gets its id and is clean. Without one, it stays new and its edits
    // stay unsaved.
    expect([active(form).id > 0, form.is_dirty]).toEqual([is_answered, !is_answered]);

    await connection.login({ email: 'ana@example.com', password: 'demo' });
    form.get_field_by_name('comment')!.set_value('typed later', active(form));
    // After a lost answer, the app asks the user whether this is the record.
    expect(Boolean(await form.default_save_action!.execute([active(form)]))).toBe(is_answered);
    // The sale is created once in both cases. `+!is_answered` gives 1 question after the lost
    // answer and 0 otherwise.
    expect([sales().length, connection.notifications.dialog_queue.length]).toEqual([
      before + 1,
      +!is_answered,
    ]);
  },
);

test('an empty record as the answer to a save leaves the form as it is', async () => {
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  const party = active(form).get_value('party');
  form.get_field_by_name('comment')!.set_value('sent', active(form));
  // The answer names the record but holds none of its values. Missing values must not be taken for
  // emptied ones.
  server.world.faults.add({ path: '/data/save', body: { [id]: {} }, times: 1 });
  expect(await form.default_save_action!.executeCreateUpdate([active(form)])).toBeTruthy();
  expect([active(form).get_value('party'), active(form).get_value('comment')]).toEqual([party, 'sent']);

  // For a new record, an empty answer counts as none, because it lacks the id.
  form.group.removeScreen(form.id);
  const created = await new_sale();
  server.world.faults.add({ path: '/data/save', body: { '-1': {} }, times: 1 });
  // The record is keyed by -1, so nothing in the answer says under which id it was stored. The
  // save can't be reported as done.
  expect(await created.default_save_action!.execute([active(created)])).toBe(false);
  expect(active(created).get_value('party')).toBe(1);
});

test('finds the saved record in an answer that starts with the rows of its lists', async () => {
  const form = await new_sale();
  const before = sales().length;
  // Taken before the spy replaces it, so the mock can still send the real request. `call` restores
  // the `this` that is lost by the destructuring.
  const { dispatch } = connection;
  vi.spyOn(connection, 'dispatch').mockImplementation(async (type, path, ...more) => {
    const answer = await dispatch.call(connection, type, path, ...more);
    // The row with id 1 is not the sale. JavaScript lists integer keys in ascending order, so it
    // comes before the larger id of the new sale, and taking the first row would be wrong.
    return path === '/data/save' ? { 1: { id: 1, quantity: 3 }, ...(answer as Json) } : answer;
  });
  expect(await form.save_active_record()).toBeTruthy();
  expect(sales()).toHaveLength(before + 1);
  // Compares with the id of the sale that was created last, so the form can't have taken the id 1
  // of the extra row.
  expect(active(form).id).toBe(sales().at(-1)!.id);
});

test('an answer with only the changed values leaves the other values on the form', async () => {
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  const party = active(form).get_value('party');
  const discount = form.actions.find(({ name }) => name === 'apply_discount')!;
  discount.post_action = undefined; // Nothing else reads the record again.
  // The answer omits a value that the server has emptied.
  Object.assign(stored(id), { priority: 'urgent', salesperson: null });
  const body = [{ [id]: { id, priority: 'urgent' } }];
  server.world.faults.add({ path: '/actions/classmethod', body, times: 1 });
  expect(await discount.execute([active(form)])).toBeTruthy();
  // The priority is taken from the answer at once, and the customer, which the answer leaves out,
  // stays.
  expect([active(form).get_value('priority'), active(form).get_value('party')]).toEqual(['urgent', party]);
  // An omitted value may also have been emptied. Only a new read can tell, so this waits for it.
  await until(() => active(form).get_value('salesperson') === null, 'the record as the server has it');
});

test('an answer without files, references and keys leaves them on the form', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  const names = ['file', 'picture', 'references', 'measures'];
  const shown = () => names.map(name => form.get_field_by_name(name)!.get_string_value(active(form)));
  const before = shown();
  // With this fault, no reload can bring the values back.
  server.world.faults.add({ path: '/data/get', status: 500 });
  // Applies the answer directly, without an action or a save around it. It holds nothing but the
  // id and the name.
  map_new_records(form, [active(form)], [{ 1: { id: 1, name: 'Renamed' } }]);
  expect([active(form).get_value('name'), ...shown()]).toEqual(['Renamed', ...before]);
  // If one of the fields had been empty from the start, keeping it would prove nothing.
  expect(before).not.toContain('');
});

test('a reloaded record loses the values that the server now omits', async () => {
  const { id } = a_draft();
  Object.assign(stored(id), { comment: 'old', state: 'done' });
  const form = await open_sale(id);
  // First makes sure that the old comment is shown and that the sale is read-only in the state
  // 'done', so the change below is visible.
  expect([active(form).get_value('comment'), active(form)._readonly]).toEqual(['old', true]);

  Object.assign(stored(id), { comment: null, state: 'draft', party: 2 });
  const { dispatch } = connection;
  vi.spyOn(connection, 'dispatch').mockImplementation(async (type, path, ...more) => {
    const answer: Json = await dispatch.call(connection, type, path, ...more);
    if (path !== '/data/get' || !Array.isArray(answer)) return answer;
    // Leaves out the emptied comment and the 'party.' entry from each row. In a full read, unlike
    // in the answer to an action, a missing value means that there is none.
    return answer.map(({ comment: _, 'party.': __, ...row }) => row);
  });
  await form.reload_data();
  // A missing comment may read as undefined, and `?? null` treats it like null.
  expect([active(form).get_value('comment') ?? null, active(form)._readonly]).toEqual([null, false]);
  const party = form.get_field_by_name('party')!;
  // The name of the new customer is not in the rows, so it has to be fetched separately. Showing
  // the old name would be wrong.
  await until(() => party.get_string_value(active(form)), 'the name of the customer');
  expect(party.get_string_value(active(form))).toBe(server.world.db.get('party', 2)!.name);
});

test('after `record.save()`, the record has its id and no unsaved changes', async () => {
  const form = await new_sale();
  const before = sales().length;
  const record = active(form);
  // `record.save()` resolves to an object whose values are the saved records, here a single one.
  expect(Object.values((await record.save()) as object)).toMatchObject([{ party: 1 }]);
  expect([active(form).id > 0, active(form)._changed, form.is_dirty]).toEqual([true, {}, false]);
  // Uses the object from before the save on purpose. It must count as the stored record, so no
  // second sale is created.
  await record.save();
  expect(sales()).toHaveLength(before + 1);
});

test('a script that has saved a record can change it and save it again', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  // The script keeps one `record` object through three saves. Each round reads back the text of
  // the last one, so the comment grows from 'one' to 'one, two' to 'one, two, three'.
  const custom_frontend_function = `return (async () => {
    const [record] = records;
    for (const word of ['one', 'two', 'three']) {
      record.set_value('comment', word === 'one' ? word : record.get_value('comment') + ', ' + word);
      await record.save();
    }
  })()`;
  const definition = { id: 900, name: 'counts', type: 'custom_frontend_method', custom_frontend_function };
  await new Action(definition, form).execute();
  expect([stored(id).comment, form.is_dirty]).toEqual(['one, two, three', false]);
});

test('a script that has saved a record reads what was filled in and typed since', async () => {
  const form = await new_sale();
  // After its save the script waits until the test sets `is_typed`. Then it reads the comment and
  // the number through the object that it got at the start.
  const custom_frontend_function = `return (async () => {
    const [record] = records;
    await record.save();
    while (!record.screen.is_typed) await new Promise(done => setTimeout(done));
    record.set_value('comment', record.get_value('comment') + ', ' + record.get_value('number'));
  })()`;
  const definition = { id: 900, name: 'notes', type: 'custom_frontend_method', custom_frontend_function };
  const run = new Action(definition, form).execute();
  await until(() => active(form).id > 0, 'the save');
  type(form, 'comment', 'Ring twice');
  // Set only after the text has been typed, because the script goes on as soon as it sees the
  // flag.
  Object.assign(form, { is_typed: true });
  await run;
  const { number } = stored(active(form).id);
  // `expect.any(String)` makes sure that there is a number at all. Otherwise both sides could read
  // 'undefined' and still match.
  expect([number, active(form).get_value('comment')]).toEqual([expect.any(String), `Ring twice, ${number}`]);
});

test('what the user has typed stays if a script shows what the server has of a record', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  type(form, 'comment', 'Ring twice');
  // The failed save leaves the comment as an edit that has been sent but not stored.
  server.world.faults.add({ path: '/data/save', status: 500, times: 1 });
  expect(await active(form).save()).toBeFalsy();
  // Hands over the server's state of the same record, with another comment. The user's text must
  // win over it and stay unsaved.
  const custom_frontend_function = `return action.replaceRecord(records[0], { id: ${id}, comment: 'Former' })`;
  const definition = { id: 900, name: 'show', type: 'custom_frontend_method', custom_frontend_function };
  await new Action(definition, form).execute();
  expect([active(form).get_value('comment'), form.is_dirty]).toEqual(['Ring twice', true]);
});

test('a remark on a record is not written on the copy that took its place', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  const record = active(form);
  // A row with the same values but an id of its own. The comment is emptied so that a text written
  // there by mistake would show.
  const copy = server.world.db.insert('sale', { ...stored(id), id: undefined, comment: null });
  map_new_records(form, [record], [{ [id]: copy }]);
  expect(active(form).id).toBe(copy.id);
  // Written on the old object after the form has moved on to the copy. The two ids are different
  // records, so the text must not be passed on.
  record.set_value('comment', 'Copied');
  expect([active(form).get_value('comment'), form.is_dirty]).toEqual([null, false]);
});

test('a change script that saves first does not replace what the user typed before that save', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  const salesperson = form.get_field_by_name('salesperson')!;
  compile_change_script(
    salesperson,
    `return record.save().then(() => {
      record.set_values({ comment: 'by the script', priority: 'urgent' });
      return record.save();
    })`,
  );
  type(form, 'salesperson', { id: 2 });
  // Typed right after the script has started, before its first save is over. The script later sets
  // the same field to something else.
  type(form, 'comment', 'typed');
  await until(() => stored(id).priority === 'urgent', 'the second save');
  // The priority from the script is stored, so its second save did happen, and the user's comment
  // was still kept.
  expect(stored(id).comment).toBe('typed');
});

test('when one of two new records is refused, the next save does not create the other one again', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const before = sales().length;
  const good = list.data.addRecord({ values: { party: 1, date: '2026-03-10' } });
  const bad = list.data.addRecord({ values: { party: 999, date: '2026-03-10' } });
  // Marks the given values as edits, so that they are sent with the save.
  for (const record of [good, bad]) record.set_changed(['date', 'party'], true);
  const save = list.default_save_action!;
  server.world.faults.add({ path: '/data/save', delay: 30, times: 1 });
  // One refused record makes the whole result false, although the other one has been created, as
  // the count below shows.
  expect(await save.executeCreateUpdate([good, bad])).toBe(false);
  expect(bad._errors).toEqual({ party: "Customer can't be 999" });
  expect(sales()).toHaveLength(before + 1);

  bad.set_value('party', 1);
  // `good` is still the object from before the first save. It has to count as the stored sale, so
  // only `bad` is created this time.
  expect(await save.executeCreateUpdate([good, bad])).toHaveLength(2);
  expect(sales()).toHaveLength(before + 2);
});

// The last column is the time limit in minutes that the save must keep for this kind of request.
test.each([
  ['the answer to an edit', '/data/on_change', 1],
  ['the search for what a lost save has created', '/data/get', 1],
  ['a save at a path of its own', '/data/save', 3],
])('a save does not wait forever for %s', async (_case, path, minutes) => {
  const form = await new_sale();
  const record = active(form);
  const { faults } = server.world;
  if (path === '/data/save') form.default_save_action!.custom_path = path;
  if (path === '/data/get') {
    // Searching for a lost record needs a creation without an answer first, so one request is
    // dropped before the timers are replaced.
    faults.add({ path: '/data/save', drop: 'before', times: 1 });
    await record.save();
    // The message of that first failure would otherwise satisfy the check at the end.
    connection.notifications.snack_queue = [];
  }
  faults.add({ path, delay: 1e9 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    // Leaves an edit waiting for its answer, which the save then has to wait for.
    if (path === '/data/on_change') void record.server_on_change(['party']);
    let is_over = false;
    void record.save().then(() => (is_over = true));
    // Checks shortly before and shortly after the limit. For one minute that is at 50 and 65
    // seconds, for three minutes at 170 and 185.
    await vi.advanceTimersByTimeAsync(minutes * 60_000 - 10_000);
    expect(is_over).toBe(false);
    await vi.advanceTimersByTimeAsync(15_000);
    await vi.waitFor(() => expect(is_over).toBe(true));
    // The save must end with a message, so the user learns that the server could not be reached.
    expect(messages().some(message => /^Can't reach the server/.test(message))).toBe(true);
  } finally {
    vi.useRealTimers();
    // The delays have no `times` limit, so they are removed here or they would also hold up later
    // requests.
    faults.clear();
  }
});

test('replaces ten thousand selected rows by their answer quickly', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const rows = Array.from({ length: 10_000 }, (_, at) => ({ id: at + 1, comment: 'before' }));
  list.data.records = list.data.records_of(rows);
  const chosen = list.data.records;
  // The whole list is selected, so the selection has to be replaced together with the rows.
  list.set_selected_record(chosen);
  const began = process.cpuUsage();
  const replaced = map_new_records(
    list,
    chosen,
    rows.map(({ id }) => ({ [id]: { id, comment: 'after' } })),
  );
  // `cpuUsage` counts microseconds, so the limit is 5 seconds of the process's own work, and time
  // spent waiting isn't counted. Searching the list for each row would take up to 10,000 × 10,000
  // comparisons.
  expect(process.cpuUsage(began).user).toBeLessThan(5e6);
  // The returned rows must be the very objects in the list, in the same order, not equal copies.
  expect(replaced.every((row, at) => row === list.data.records[at])).toBe(true);
  // The last row stands for the rest: both the selection and the active record must point to the
  // new object, not to the one it replaced.
  expect([list.selected_records[9999] === replaced[9999], list.active_record === replaced[9999]]).toEqual([
    true,
    true,
  ]);
  expect(replaced.every(row => row.get_value('comment') === 'after')).toBe(true);
});

test.each([
  ['a folded section', 'plain', 'name'],
  ['another page', 'pages', 'note_two'],
])(
  'reveals a field in %s when the server refuses its value, and names it',
  async (_case, container, name) => {
    const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
    const record = active(form);
    const field = form.get_field_by_name(name)!;
    const section = form.get_field_by_name(container) as Json;
    // Folds the container if it can be folded. The optional call skips one without this method,
    // whose field is out of sight for another reason.
    section.set_collapsed?.(true);
    // A field is in sight only if its container lists it and it isn't invisible itself, so both
    // have to hold.
    const in_sight = () => section.visible_fields.includes(field) && !field.get_state_attrs(record).invisible;
    // Makes sure that the field is hidden at first, or the check after the refusal would prove
    // nothing.
    expect(in_sight()).toBe(false);
    const invalid_fields = { 1: { [name]: 'Too short' } };
    const refusal = { path: '/data/save', status: 400, body: { error: 'Refused', invalid_fields }, times: 1 };
    server.world.faults.add(refusal);
    // Edits another field, so there is something to save while the refused field itself is
    // untouched and still out of sight.
    record.set_value('whole', 8);
    expect(await form.save_active_record()).toBeFalsy();
    expect(in_sight()).toBe(true);
    // The message uses the field's description, so the user can tell which field is meant.
    expect(messages()).toContain(`${field.description}: Too short`);
  },
);
