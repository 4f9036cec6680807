/*
 * Runs real screens against a simulated server to check lists embedded in a form, down to three
 * levels: a specimen, its items and the parts of an item. The tests open forms through the helpers
 * at the top, type into them and confirm from the inside out. Confirming a part or an item hands
 * its values to the level above, and saving the specimen sends them. Results are then read
 * straight from the server's database. Many tests hold or drop a request to fix the order in which
 * typing, saving and answers meet, so the order of their lines matters.
 */
import { autorun } from 'mobx';
import { expect, test } from 'vitest';
import type { Values } from '../../devserver/http';
import { is } from '../../devserver/views/build';
import { declare_environment } from '../expr/environment';
import { compile_script } from '../expr/scripts';
import type { Record } from '../records/record/record';
import { may_change, may_delete } from '../screens/may-change';
import type { Screen } from '../screens/screen/screen';
import { record_actions } from '../screens/screen/view-group';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import type { SearchState } from '../screens/types';
import { add_screen } from '../session/open-screens/add-screen';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { has_edits, note_discarded } from '../session/unsaved-work';
import { quiet } from '../testing';
import type { One2ManyField } from './one2many/one2many';

// The helpers and tests below work with the shared `server` and `connection`, so this has to be
// called before the tests are declared.
with_server();

// The items of a specimen. Their form has more fields than their list, and tests add settings that could hide rows.
const specimen_form = 81;
/**
 * Reads the database of the simulated server and not the client's records, so it shows what was
 * really saved. Specimen 1 starts with three items: Item 1, Item 4 and Item 7.
 */
const stored = (specimen: number) =>
  server.world.db.all('specimen.item').filter(row => row.specimen === specimen);

/**
 * Finds the field in the server's own design, so tests can change what the server will send. They
 * do this before they open the form, because a form that is already open has its definition.
 */
const items_field = () =>
  server.world.designs.edit(specimen_form).fields.find(({ name }) => name === 'items')!;
/** Changes the definition of the embedded list, as another server might send it. */
const describe_rows = (changes: Values) => Object.assign(items_field().display_view, changes);

/**
 * Sets up the list of a field as the app does when it displays it, and waits until it can be used.
 * Waiting for the actions matters because tests save through `default_save_action`, which an
 * initialized list may still lack. The last wait lets the rows arrive.
 */
async function shown_rows(form: Screen, name: string): Promise<One2ManyField> {
  const field = form.get_field_by_name(name) as One2ManyField;
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.initialized && field.list_screen.actions.length, 'the list');
  await settled(field.list_screen!);
  return field;
}

/**
 * Opens the specimen with this id, or a form for a new one if no id is given, since the search is
 * then empty. A group of its own lets a test keep two specimens open side by side.
 */
async function open_specimen(id?: number, group?: ScreenGroup) {
  const search = { current_search: id ? [['id', '=', id]] : [] } as SearchState;
  const form = await open_view(connection, specimen_form, search, {}, group);
  return { form, items: await shown_rows(form, 'items') };
}

/** Opens the form of a row as a tap on its card does. Without a row, opens the form for a new one. */
async function open_row(field: One2ManyField, row?: Record): Promise<Screen> {
  // The form appears as the first modal of the list, not as a result of the call. For a stored row
  // the second wait ends at once. For a new row it lasts until the defaults have arrived as edits,
  // so that they can't come in later and mix with what a test types.
  await (row ? field.list_screen!.open_record(row) : field.openFormView());
  const [form] = field.list_screen!.current_modals as [Screen];
  await until(() => form?.active_record && form.default_save_action, 'the form of the row');
  await until(() => row || (form.active_record as Record).work.edits, 'its defaults');
  return form;
}

/**
 * Sets the value on the record that the form shows at this moment, without asking the server for
 * an `on_change`. Tests that need that question call `server_on_change` themselves.
 */
const type = (form: Screen, name: string, value: unknown) =>
  form.get_field_by_name(name)!.set_value(value, form.active_record as Record);
/**
 * Runs the form's own save action. In the form of a row this confirms the row, in the outer form
 * it sends the record. The result is falsy if the save fails, so tests check it.
 */
const save = (form: Screen) => form.default_save_action!.execute();

// Each case would hide rows in a list that stands alone: a page size of 1 would leave one of
// three, and no row has the id 0 that the default filter asks for.
test.each([
  ['starts empty', {}],
  ['comes in pages', { default_page_size: 1 }],
  ['is filtered', { smart_filters: [{ id: 1, name: 'None', domain: "[['id','=',0]]", default: true }] }],
])('shows all rows of a record although the view of the list %s', async (_case, changes) => {
  // The design has to change before the form is opened, or the form would be tested with the
  // ordinary list.
  describe_rows(changes);
  const { items } = await open_specimen(1);
  expect(items.getRecords()).toHaveLength(stored(1).length);
});

// The row is inserted directly into the database, so the open client can't know of it. Showing the
// same record again in the same group has to read the rows anew.
test('shows the rows that a colleague has added since a record was last open', async () => {
  const { form, items } = await open_specimen(1);
  // The id is left out so that the copy becomes a row of its own and does not clash with the row
  // it is taken from.
  const [{ id: _, ...row }] = stored(1);
  server.world.db.insert('specimen.item', { ...row, name: 'Added' });
  add_screen(form.group, form.view, { search: { current_search: [['id', '=', 1]] } });
  await until(() => items.getRecords().some(item => item.get_value('name') === 'Added'), 'the new row');
});

// Visible rows and saved value differ here: the list shows one row, while the value of the record
// names the ids of all three. A value built from the visible page would leave out the other two.
test('a read-only list keeps its pages, and saves all rows, not just the visible page', async () => {
  describe_rows({ readonly: true, default_page_size: 1 });
  const { form, items } = await open_specimen(1);
  const all = stored(1).map(({ id }) => id);
  expect(items.getRecords()).toHaveLength(1);
  expect((form.active_record as Record).get_all_values().items).toEqual(all);
});

// Follows an edit through three levels. The remark exists only in the form of the item, and the
// new part only in the list inside that form, so both have to be carried by the item's record
// until the specimen is saved.
test('saves fields that the form of a row has and the list does not', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  const row = await open_row(items, first);
  expect((row.active_record as Record).get_value('remark')).toBe('Remark 1');
  type(row, 'remark', 'Changed');
  // Add a part to the item, in the item's own list.
  const parts = await shown_rows(row, 'parts');
  // Part 1 is already stored, which makes the later count of two meaningful: the new part is added
  // to it and does not replace it.
  expect(parts.getRecords().map(part => part.get_value('name'))).toEqual(['Part 1']);
  const part = await open_row(parts);
  type(part, 'name', 'A new part');
  expect(await save(part)).toBeTruthy();
  expect(await save(row)).toBeTruthy();

  // The form still shows everything when it is opened again before the record is saved.
  const again = await open_row(items, first);
  // Nothing has been sent yet, so a plain read from the server would give Remark 1. The confirmed
  // values have to win over it.
  expect((again.active_record as Record).get_value('remark')).toBe('Changed');
  expect((await shown_rows(again, 'parts')).getRecords()).toHaveLength(2);
  // Showing confirmed values again must not count as typing. Otherwise closing the form would ask
  // about changes that nobody made in it.
  expect(has_edits(again)).toBe(false);
  items.return_to_list();
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.get('specimen.item', first.id)).toMatchObject({ name: 'Item 1', remark: 'Changed' });
  const of_first = server.world.db.all('specimen.part').filter(({ item }) => item === first.id);
  expect(of_first.map(({ name }) => name)).toEqual(['Part 1', 'A new part']);
});

// The specimen has no id yet, so its row can't be stored on its own. The row waits in the list
// until the specimen is saved, and both go to the server together.
test('saves a new record together with new rows from a form that requires the record', async () => {
  const { form, items } = await open_specimen();
  type(form, 'name', 'New');
  const row = await open_row(items);
  type(row, 'name', 'First');
  type(row, 'remark', 'Typed');
  // The form's save action must not store the row, although another action is named as the one that confirms it.
  const before = server.world.db.all('specimen.item').length;
  expect(await save(row)).toBeTruthy();
  // Confirming leaves the number of items in the database as it was, while the list has gained one
  // row.
  expect([server.world.db.all('specimen.item').length, items.getRecords().length]).toEqual([before, 1]);

  // The row is opened a second time while it is still unsaved. The new name replaces First, and
  // the remark from the first visit has to survive although it is not typed again.
  const again = await open_row(items, items.getRecords()[0]);
  type(again, 'name', 'Corrected');
  expect(await save(again)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(stored((form.active_record as Record).id)).toMatchObject([{ name: 'Corrected', remark: 'Typed' }]);
});

// The lock comes from a different place in each case. The rule in the third one applies because
// the row that is opened is named Item 1.
test.each<[what: string, list: Values, form: Values]>([
  ['their list', { readonly: true }, {}],
  ['their form', {}, { readonly: true }],
  ['a rule of their form', {}, { view_states: is('name', 'Item 1') }],
])('rows stay read-only after a redraw when %s makes them read-only', async (_what, list, of_form) => {
  describe_rows(list);
  Object.assign(items_field().display_form_view, of_form);
  const { form, items } = await open_specimen(1);
  const row = await open_row(items, items.getRecords()[0]);
  // Asking for the state of the field is what a redraw does, and it may set the lock of the list
  // and its form again. The pause after it lets reactions that were put off to the next microtask
  // run before the check.
  items.get_state_attrs(form.active_record as Record);
  await Promise.resolve();
  // The form of the row is locked in all three cases. The list is locked only when its own
  // definition says so, because a lock on the form must not spread to it.
  expect([row.readonly, items.list_screen!.readonly]).toEqual([true, !!list.readonly]);
});

/** Draws the field of a list for each record that the form shows. The app sets up the list only afterwards. */
const draw = (form: Screen, name: string) =>
  autorun(() => {
    const record = form.active_record;
    if (record) form.get_field_by_name(name)?.get_state_attrs(record);
  });

// Specimen 1 is shown first and specimen 2 afterwards, in the same form. The rule matches only the
// second name, so its case fails if the state worked out for the first record is kept.
test.each<[what: string, field: Values, status?: Values]>([
  ['their field', { readonly: true }],
  ['a rule of their field', { readonly_if: is('name', 'Specimen 2') }],
  ['the status of their record', {}, { _readonly: true }],
])('rows of the next record in a form are read-only when %s locks them', async (_what, of_field, status) => {
  Object.assign(items_field(), of_field);
  const { form } = await open_specimen(1);
  // Drawing starts before the search, so the state of the field is evaluated for specimen 2 before
  // its list is set up. This is the order in which a lock could get lost.
  const stops = [draw(form, 'items')];
  await form.do_search({ current_search: [['id', '=', 2]] });
  await settled(form);
  const items = await shown_rows(form, 'items');
  if (status) {
    // The server may close a record with the answer to a save.
    (form.active_record as Record).store({ record_status: status });
    (form.active_record as Record).set_record_status();
    await Promise.resolve();
  }
  // The lock has to reach down two levels: from the specimen to its items, then through the form
  // of an item to the list of its parts.
  const row = await open_row(items, items.getRecords()[0]);
  stops.push(draw(row, 'parts'));
  const parts = await shown_rows(row, 'parts');
  expect([items, parts].map(field => field.list_screen!.readonly)).toEqual([true, true]);
  expect(row.readonly).toBe(true);
  // The reactions would otherwise go on running on screens that the test has finished with.
  for (const stop of stops) stop();
});

// A stored row needs the permission of the view, which is refused here. The added row exists only
// on the client, so removing it deletes nothing on the server and is allowed despite the same
// setting.
test('the view decides whether stored rows can be deleted, but an unsaved row can always be removed', async () => {
  describe_rows({ allow_create: false, allow_delete: false });
  const { items } = await open_specimen(1);
  const added = items.addRecord({ values: { name: 'Proposed' } });
  const may = (row: Record | undefined) => may_delete(items.list_screen!, [row!]);
  expect([items.allows_new_rows, may(items.getRecords()[0]), may(added)]).toEqual([false, false, true]);
});

test('a list whose view creates no records has no button for a new one', async () => {
  connection.setRouter({ routes: connection.routes, navigate: false });
  // Gathers the actions from both places where a button can come from, so a create button is found
  // in either. The first call, with creation allowed, proves that the name is right. Without it,
  // the second result could be false for the wrong reason.
  const offered = async (allow_create: boolean) => {
    const list = await open_view(connection, 20, [], { allow_create }, new ScreenGroup(connection));
    return [...list.button_actions, ...record_actions(list)].map(({ name }) => name).includes('create');
  };
  expect([await offered(true), await offered(false)]).toEqual([true, false]);
});

// The button saves the row and its parts before it calls the method. The client then has to know
// that the part is stored, or the two later saves would create it again.
test('does not create parts twice after a button in the form of their item has saved them', async () => {
  const { form, items } = await open_specimen(1);
  const row = await open_row(items, items.getRecords()[0]);
  const parts = await shown_rows(row, 'parts');
  const part = await open_row(parts);
  type(part, 'name', 'A new part');
  expect(await save(part)).toBeTruthy();
  type(row, 'remark', 'Typed');
  // Answers the next method call with an empty body, so the test needs no method on the server and
  // only the save before it counts.
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  expect(await row.run_method('check', row.active_record as Record)).toBeTruthy();
  expect(has_edits(row)).toBe(false);
  type(row, 'remark', 'Changed');
  expect(await save(row)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.all('specimen.part').filter(({ name }) => name === 'A new part')).toHaveLength(1);
});

// With a selection the action gets the new row, and without one it gets no rows at all. Both ways
// have to store it, and exactly one row more than before must exist.
test.each(['it is selected', 'nothing is selected'])(
  'the save button of a list stores a new row together with its record if %s',
  async selection => {
    const { items } = await open_specimen(1);
    const count = stored(1).length;
    const row = items.addRecord({ values: { name: 'Added' } });
    const rows = selection === 'it is selected' ? [row] : undefined;
    expect(await items.list_screen!.default_save_action!.execute(rows)).toBeTruthy();
    expect(stored(1)).toHaveLength(count + 1);
  },
);

// Here the forms are returned by the calls that open them and are not found among the modals,
// which is why the test does not use `open_row`.
test('saves the parts of an item once while its form is shown in place of the list', async () => {
  declare_environment('node');
  const { form, items } = await open_specimen(1);
  const row = items.openMemberForm(items.getRecords()[0]) as Screen;
  await until(() => row.active_record && row.default_save_action, 'the form of the item');
  const parts = await shown_rows(row, 'parts');
  const part = parts.openFormView() as Screen;
  await until(() => part.active_record && part.default_save_action, 'the form of the part');
  type(part, 'name', 'A new part');
  expect(await save(part)).toBeTruthy();
  // The part has been confirmed, but the form of the item is still open and unconfirmed. The
  // specimen has to count as changed already, or its save would skip the part.
  expect(form.is_dirty).toBe(true);
  // Each round saves first and types afterwards. The second save therefore sends the item again
  // with the remark One, after its part was stored by the first. Sending the part as new again
  // would make two of them.
  for (const remark of ['One', 'Two']) {
    expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
    await settled(items.list_screen!);
    expect(server.world.db.all('specimen.part').filter(({ name }) => name === 'A new part')).toHaveLength(1);
    type(row, 'remark', remark);
  }
});

// The request is dropped after the server has handled it. The save fails for the client although
// the row exists, so the count is already one higher. The second attempt must be recognized as the
// same row and leave the count there.
test('stores a new row only once when the response to its save is lost', async () => {
  const { form, items } = await open_specimen(1);
  const count = stored(1).length;
  const row = await open_row(items);
  type(row, 'name', 'Added');
  type(row, 'remark', 'Typed');
  expect(await save(row)).toBeTruthy();
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(form)).toBeFalsy();
  expect(stored(1)).toHaveLength(count + 1);
  expect(await save(form)).toBeTruthy();
  expect(stored(1)).toHaveLength(count + 1);
});

// Setting up the form again replaces its field objects, and with them the list that held the
// edits. A stored and a new row are both edited, since only the stored one could be found again by
// an id of the server.
test('keeps unsaved values of a row that the list has no column for when the outer form is set up again', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  for (const edited of [first, undefined]) {
    const row = await open_row(items, edited);
    type(row, 'name', 'Typed');
    type(row, 'remark', 'Typed');
    expect(await save(row)).toBeTruthy();
  }
  await form.reinitialize({ bypassFieldsCache: true });
  // Waits until the field exists and is no longer the old object. Checking only that it exists
  // would pass at once, with the old field.
  await until(
    () => ![undefined, items].includes(form.get_field_by_name('items') as One2ManyField),
    'the fields',
  );
  await settled(form);
  await shown_rows(form, 'items');
  expect(await save(form)).toBeTruthy();
  // Two rows have to carry the typed remark: the edited Item 1 and the new one.
  expect(stored(1).filter(({ remark }) => remark === 'Typed')).toHaveLength(2);
});

// The form opens with what the list already has, and the fields it lacks stay locked until they
// arrive. This keeps a user from typing over a value that is not known yet.
test('on a slow line, a row opens with its columns, and its other fields follow', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  // Requests of the list have to be finished first, or the hold below could catch one of them and
  // not the read for the form.
  await until(() => items.list_screen!.data.is_counted, 'the last request');
  const answer = server.world.faults.hold('/data/get');
  const row = await open_row(items, first);
  const shown = row.active_record as Record;
  const remark = row.get_field_by_name('remark')!;
  expect([shown.get_value('name'), remark.is_readonly(shown), row.data.loading]).toEqual([
    'Item 1',
    true,
    false,
  ]);
  // The answer that is still held has the old name, Item 1. When it arrives it may fill in the
  // remark, but it must leave this newer value alone.
  type(row, 'name', 'Typed');
  answer.release();
  await until(() => !remark.is_readonly(shown), 'the other fields');
  expect([shown.get_value('name'), shown.get_value('remark')]).toEqual(['Typed', 'Remark 1']);
  expect(await save(row)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.get('specimen.item', first.id)).toMatchObject({ name: 'Typed', remark: 'Remark 1' });
});

/**
 * Combines the locks of the record with those of the field, so it tells what a user could really
 * edit at this moment.
 */
const may_edit = (form: Screen, name: string) =>
  may_change(form.active_record as Record, form.get_field_by_name(name)!);

// The two cases differ in whether the form needs fields that the list has not read. A lock has to
// be lifted in both, even if the row's values are already complete.
test.each(['only the fields of its list', 'more fields than its list'])(
  'the form of a row with %s is read-only if the server has locked the row, until it is unlocked',
  async fields => {
    const model = server.world.db.model('specimen.item')!;
    const [list, form_of_row] = [82, 83].map(id => server.world.designs.edit(id));
    const columns = new Set(list!.fields.map(({ name }) => name));
    // Leaves the form only fields that are also columns, so no missing value gives it a reason to
    // ask the server.
    if (fields.startsWith('only'))
      form_of_row!.fields = form_of_row!.fields.filter(({ name }) => columns.has(name));
    model.status = () => ({ _readonly: true });
    try {
      const { form, items } = await open_specimen(1);
      const [first] = items.getRecords() as [Record];
      expect(may_edit(await open_row(items, first), 'name')).toBe(false);

      // The list still knows the row as locked.
      model.status = undefined;
      const row = await open_row(items, first);
      expect(may_edit(row, 'name')).toBe(true);
      type(row, 'name', 'Typed');
      expect([await save(row), await save(form)].every(Boolean)).toBe(true);
      expect(server.world.db.get('specimen.item', first.id)!.name).toBe('Typed');
    } finally {
      // Removes the lock even if an expectation above has failed.
      model.status = undefined;
    }
  },
);

// The lock on the name is put only into the client's record, and the server knows nothing of it.
// While its answer is held, the form has to follow the list: name locked, amount open. The answer
// then lifts the lock.
test('on a slow line, the form of a row has the locks that its list knows, and then those of the server', async () => {
  const { items } = await open_specimen(1);
  await until(() => items.list_screen!.data.is_counted, 'the last request');
  const [first] = items.getRecords() as [Record];
  first.store({ record_context: '{"readonly_fields": ["name"]}' });
  const answer = server.world.faults.hold('/data/get');
  const row = await open_row(items, first);
  expect(['name', 'amount'].map(name => may_edit(row, name))).toEqual([false, true]);
  answer.release();
  await until(() => may_edit(row, 'name'), 'the answer');
});

// This request is lost before the server sees it, so the form opens with only the values of the
// list. The count that follows is the first request to succeed, and it has to set off the read
// that failed. No one opens the row again.
test('loads the missing fields of a row after a failure, once the server answers again', async () => {
  const { items } = await open_specimen(1);
  server.world.faults.add({ path: '/data/get', drop: 'before', times: 1 });
  const row = await open_row(items, items.getRecords()[0]);
  await items.list_screen!.data.getRecordsCount();
  await until(() => (row.active_record as Record).get_value('remark') === 'Remark 1', 'the other fields');
});

const parts_named = (name: string) => server.world.db.all('specimen.part').filter(part => part.name === name);

/** Adds a part in the form of an item, and confirms it. */
async function add_part(item: Screen, name: string) {
  // Waits for the list of parts and returns its field, so that callers can go on working with the
  // same list. The part is only confirmed, and the item still has to be saved by the caller.
  const parts = await shown_rows(item, 'parts');
  const part = await open_row(parts);
  type(part, 'name', name);
  expect(await save(part)).toBeTruthy();
  return parts;
}

// The same lost answer as for a new item, but one level deeper. The item has an id that the server
// knows, while its part has none, so the part needs its own way to be recognized in the second
// save.
test('stores a new part of an item only once when the response to its save is lost', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items, items.getRecords()[0]);
  await add_part(item, 'A new part');
  expect(await save(item)).toBeTruthy();
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(form)).toBeFalsy();
  expect(await save(form)).toBeTruthy();
  expect(parts_named('A new part')).toHaveLength(1);
});

// The next two reads are lost, so the part is added to a list that doesn't know Part 1. Once
// reading works, the list has to join both, with the stored part first, and not take the short
// list for the whole one.
test('keeps a part that is added before the other parts could be read', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords();
  const item = await open_row(items, first);
  server.world.faults.add({ path: '/data/get', drop: 'before', times: 2 });
  await add_part(item, 'A new part');
  expect(await save(item)).toBeTruthy();

  const again = await shown_rows(await open_row(items, first), 'parts');
  await until(() => again.getRecords().length > 1, 'the other parts');
  expect(again.getRecords().map(part => part.get_value('name'))).toEqual(['Part 1', 'A new part']);
  items.return_to_list();
  expect(await save(form)).toBeTruthy();
  expect(parts_named('A new part')).toHaveLength(1);
});

// The answer was asked for before the part existed. When it arrives after the part has been
// confirmed, it must not replace the item with a state that lacks the part.
test('keeps a part that is added while the items are read again', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items, items.getRecords()[0]);
  const parts = await shown_rows(item, 'parts');
  await until(() => parts.list_screen!.data.is_counted, 'the last request');
  const answer = server.world.faults.hold('/data/get');
  void items.reload(form.active_record as Record);
  // Makes sure the read has reached the server before the part is added. Without this the two
  // could happen in the other order.
  await answer.ready;
  await add_part(item, 'A new part');
  expect(await save(item)).toBeTruthy();
  answer.release();
  await settled(items.list_screen!);
  expect(await save(form)).toBeTruthy();
  expect(parts_named('A new part')).toHaveLength(1);
});

// The stored part is edited and the new one added before the item is confirmed, so both are held
// as unsaved changes when one of them is deleted. A deletion has to win over such a change.
test.each(['a new part', 'a stored part'])('deleting %s of an edited item leaves it deleted', async which => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords();
  const item = await open_row(items, first);
  const parts = await add_part(item, 'A new part');
  const [old] = parts.getRecords() as [Record];
  parts.list_screen!.get_field_by_name('name')!.set_value('Edited', old);
  expect(await save(item)).toBeTruthy();

  const again = await open_row(items, first);
  const shown = await shown_rows(again, 'parts');
  // The stored part comes first and the new one second. If the new one is deleted, Edited is left;
  // if the stored one is deleted, A new part is left.
  const deleted = shown.getRecords()[which === 'a new part' ? 1 : 0]!;
  expect(await shown.deleteRecords([deleted], true)).toBeTruthy();
  expect(await save(again)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  const left = server.world.db.all('specimen.part').filter(part => part.item === first!.id);
  expect(left.map(({ name }) => name)).toEqual([which === 'a new part' ? 'Edited' : 'A new part']);
});

// Two edits of the amount exist at once: 103 is confirmed, while 105 is only typed into the open
// form. The button of the part saves what surrounds it, and must not put 103 back over 105.
test('a button in the form of a part does not bring back an older edit of its item', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  type(await open_row(items, first), 'amount', '103');
  expect(await save(items.list_screen!.current_modals[0]!)).toBeTruthy();
  const item = await open_row(items, first);
  type(item, 'amount', '105');
  const parts = await shown_rows(item, 'parts');
  const part = await open_row(parts, parts.getRecords()[0]);
  type(part, 'name', 'Changed');
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  expect(await part.run_method('check', part.active_record as Record)).toBeTruthy();
  // The form of the item has not been confirmed on its own, so the newer amount has to reach the
  // server through the save of the specimen.
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.get('specimen.item', first.id)!.amount).toBe(105);
});

// The save of the memo is held, and the button has to wait for it. In that gap the user closes the
// form of the part. When the button gets its turn, it must look again at what is still wanted and
// not save the edit it saw when it was pressed.
test('does not save the edit of a part that is discarded while a button waits for an earlier save', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items, items.getRecords()[0]);
  const parts = await shown_rows(item, 'parts');
  const part = await open_row(parts, parts.getRecords()[0]);
  const answer = server.world.faults.hold('/data/save');
  type(form, 'memo', 'Sent');
  void save(form);
  await answer.ready;
  type(part, 'name', 'Discarded');
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  const working = part.run_method('check', part.active_record as Record);
  // Gives the button time to get as far as it can before the form is closed, so that the edit is
  // discarded while the button waits and not before it starts.
  await quiet(server);
  part._on_modal_close!();
  parts.return_to_list();
  answer.release();
  await working;
  expect(parts_named('Discarded')).toEqual([]);
});

// The button stores the part, but the read of the list that follows fails. The open form then
// still has to belong to the stored part, or Second would be lost or become another row.
test('keeps what is typed into a new part when its list cannot be read after a button', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items);
  type(item, 'name', 'New');
  const parts = await shown_rows(item, 'parts');
  const part = await open_row(parts);
  type(part, 'name', 'First');
  const answer = server.world.faults.hold({ path: '/actions/method/*', body: {} });
  const working = part.run_method('check', part.active_record as Record);
  await answer.ready;
  // Reads stay broken until the faults are cleared further down, so confirming the part and the
  // item has to work without them.
  server.world.faults.add({ path: '/data/get', drop: true });
  answer.release();
  await working;
  await until(() => parts.list_screen?.data.load_failure, 'the failed read');
  type(part, 'name', 'Second');
  await save(part);
  await save(item);
  server.world.faults.clear();
  expect(await save(form)).toBeTruthy();
  expect(parts_named('Second')).toHaveLength(1);
});

// The server's proposal arrives while the save is under way. The new row has a remark, for which
// the list has no column, so it must keep values that it can't show. It must also outlast the
// answer to the save and be stored by the next one.
test('stores a proposed row with the values that the list has no column for, and only once', async () => {
  const { form } = await open_specimen(1);
  const record = form.active_record as Record;
  const proposed = { name: 'Proposed', remark: 'Of the server' };
  const answer = server.world.faults.hold('/data/save');
  type(form, 'name', 'Sent');
  const saving = save(form);
  await answer.ready;
  // The server proposes the row during the save.
  const items = record.get_all_values().items as object[];
  // The answer repeats the rows the record has and adds one. A list with only the new row would
  // stand for removing the others.
  server.world.faults.add({ path: '/data/on_change', body: { items: [...items, proposed] } });
  type(form, 'memo', 'Typed');
  const asked = record.server_on_change(['memo']);
  answer.release();
  expect(await saving).toBeTruthy();
  await asked;
  await (form.active_record as Record).answered();
  server.world.faults.clear();
  expect(await save(form)).toBeTruthy();
  expect(stored(1).filter(({ name }) => name === 'Proposed')).toMatchObject([proposed]);
});

// Opening the second row changes which record is shown while the first is being saved. The method
// must still be called with the row whose button was pressed.
test('a button of a row works on this row, even if another one is opened while it is saved', async () => {
  const { items } = await open_specimen(1);
  const [first, second] = items.getRecords() as [Record, Record];
  const row = await open_row(items, first);
  type(row, 'name', 'Typed');
  const answer = server.world.faults.hold('/data/save');
  const worked_on: unknown[] = [];
  // The method notes the ids it is called with, so the check is on what the server received and
  // not on what the form shows.
  server.world.db.model('specimen.item')!.methods = {
    check: rows => void worked_on.push(...rows.map(({ id }) => id)),
  };
  const working = row.run_method('check', row.active_record as Record);
  await answer.ready;
  await open_row(items, second);
  answer.release();
  await working;
  expect(worked_on).toEqual([first.id]);
});

// Here the user confirms the row while its button still waits for the first question. The row then
// reaches the list in two ways, from the confirmation and from the button, and must not be stored
// twice.
test('stores a row once that is confirmed while its button waits for an earlier question', async () => {
  const { form, items } = await open_specimen(1);
  const row = await open_row(items, items.getRecords()[0]);
  const record = row.active_record as Record;
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  // No row is added in this test, so the number at the end has to be the same as here.
  const before = stored(1).length;
  const answer = server.world.faults.hold('/data/on_change');
  type(row, 'name', 'Typed');
  const asked = record.server_on_change(['name']);
  await answer.ready;
  const working = row.run_method('check', record);
  // The next question replaces the first one, so the confirmation has nothing to wait for.
  await record.server_on_change(['name']);
  expect(await save(row)).toBeTruthy();
  answer.release();
  await Promise.all([asked, working]);
  expect(await save(form)).toBeTruthy();
  expect(stored(1)).toHaveLength(before);
});

// The button of a row also saves the specimen around it. If that specimen is discarded while the
// button waits, the button has to give up: it returns false, and the memo stays off the server.
test('does not save a record that is discarded while the button of its row waits', async () => {
  const { form, items } = await open_specimen(1);
  const row = await open_row(items, items.getRecords()[0]);
  type(form, 'memo', 'Discarded');
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  const answer = server.world.faults.hold('/data/on_change');
  type(row, 'name', 'Discarded');
  void (row.active_record as Record).server_on_change(['name']);
  await answer.ready;
  const working = row.run_method('check', row.active_record as Record);
  note_discarded(form);
  answer.release();
  expect(await working).toBe(false);
  expect(server.world.db.get('specimen', 1)!.memo).not.toBe('Discarded');
});

// Item 1 and specimen 1 have the same id, which the first expectation confirms. If waiting or
// discarding went by the id alone, the two records could be mixed up. The question of the specimen
// is the one held here, not that of the row.
test('does not save a record that is discarded while the button of a row with the same id waits for the save', async () => {
  const { form, items } = await open_specimen(1);
  const row = await open_row(items, items.getRecords()[0]);
  expect((row.active_record as Record).id).toBe(1);
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  const answer = server.world.faults.hold('/data/on_change');
  type(form, 'memo', 'Discarded');
  void (form.active_record as Record).server_on_change(['name']);
  await answer.ready;
  const working = row.run_method('check', row.active_record as Record);
  await quiet(server);
  note_discarded(form);
  answer.release();
  expect(await working).toBe(false);
  expect(server.world.db.get('specimen', 1)!.memo).not.toBe('Discarded');
});

// The answer to the button refreshes the list. Edits made in the meantime, one in another row and
// one a new row, have to survive this.
test('keeps what is typed into the list while a button of a row works', async () => {
  const { form, items } = await open_specimen(1);
  const [first, second] = items.getRecords() as [Record, Record];
  const row = await open_row(items, first);
  const answer = server.world.faults.hold({ path: '/actions/method/*', body: {} });
  const working = row.run_method('check', row.active_record as Record);
  await answer.ready;
  items.return_to_list();
  items.list_screen!.get_field_by_name('name')!.set_value('Typed', second);
  items.addRecord({ values: { name: 'Added' } });
  answer.release();
  await working;
  await settled(items.list_screen!);
  expect(await save(form)).toBeTruthy();
  // Item 4 has become Typed, and the new row comes last. Item 1, whose button was pressed, is
  // unchanged.
  expect(stored(1).map(({ name }) => name)).toEqual(['Item 1', 'Typed', 'Item 7', 'Added']);
});

// The amount is required in the list but missing from the form of the row, so a user could not
// fill it in there. The check before confirming must therefore go by the fields of the form.
test('on the phone, a required column that the form of a row lacks does not block the save', async () => {
  const { fields } = server.world.designs.edit(83);
  fields.splice(
    fields.findIndex(({ name }) => name === 'amount'),
    1,
  );
  server.world.designs.edit(82).fields.find(({ name }) => name === 'amount')!.required = true;
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  // Empties the required value in the client's record, so that a check of the list's columns would
  // fail.
  first.store({ amount: null });
  type(await open_row(items, first), 'name', 'Typed');
  expect(await save(items.list_screen!.current_modals[0]!)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.get('specimen.item', first.id)!.name).toBe('Typed');
});

// The scripts differ in how much of the old rows they keep: copies without ids, the same objects
// with the id deleted, copies with ids, or the objects themselves. In each case the new specimen
// gets rows of its own, and a change to the shared objects must not reach the old one.
test.each([
  ['copies the rows of the last record', 'return rows.map(({ id, ...row }) => row)'],
  ['removes the ids from the rows of the last record', 'for (const row of rows) delete row.id; return rows'],
  ['copies the rows into a list that is not shown', 'return rows.map(({ id, ...row }) => row)'],
  ['copies the rows with their ids', 'return rows.map(row => ({ ...row }))'],
  ['takes the rows themselves into a list that is not shown', 'return rows'],
])('a script that %s creates new ones, and leaves the last record its own', async (how, text) => {
  const last = await open_specimen(1);
  const item = await open_row(last.items, last.items.getRecords()[0]);
  const parts = await add_part(item, 'A new part');
  // Leaves the old record with unsaved changes, one edited and one new part, so the copy has to
  // take them along while the old record keeps them too.
  parts.list_screen!.get_field_by_name('name')!.set_value('Edited', parts.getRecords()[0]);
  expect(await save(item)).toBeTruthy();

  const form = await open_view(
    connection,
    specimen_form,
    { current_search: [] },
    {},
    new ScreenGroup(connection),
  );
  const items = form.get_field_by_name('items') as One2ManyField;
  // Two of the cases leave the list unopened. The rows then go into the value of the record
  // without a list that could take them in.
  if (!how.includes('not shown')) await shown_rows(form, 'items');
  type(form, 'name', 'Copy');
  const rows = await compile_script(text, ['rows']).run(last.items.get_value());
  items.set_value(rows, form.active_record as Record);
  expect(await save(form)).toBeTruthy();
  expect(await save(last.form)).toBeTruthy();
  // Gives one array for each item: its name, followed by the names of its parts. Item 4 with its
  // stored part becomes `['Item 4', 'Part 4']`.
  const of = (specimen: number) =>
    stored(specimen).map(({ id, name }) => [
      name,
      ...server.world.db.all('specimen.part').flatMap(each => (each.item === id ? each.name : [])),
    ]);
  expect(of(1)).toEqual([
    ['Item 1', 'Edited', 'A new part'],
    ['Item 4', 'Part 4'],
    ['Item 7', 'Part 7'],
  ]);
  const copy = (form.active_record as Record).id;
  // Only Item 1 brings its parts along. Its form was opened, so they belong to its row in the
  // client. The other two were only listed, and their copies have none.
  expect(of(copy)).toEqual([['Item 1', 'Edited', 'A new part'], ['Item 4'], ['Item 7']]);
});

/** Does `work` while a save is still on its way to the server. */
async function during_save(save: () => Promise<unknown>, work: () => Promise<unknown>) {
  // The save has to reach the server before `work` starts. `work` is awaited only after the
  // release, because it may itself be waiting for this save, and the test would otherwise stand
  // still.
  const held = server.world.faults.hold('/data/save');
  const saving = save();
  await held.ready;
  const working = work();
  held.release();
  await working;
  expect(await saving).toBeTruthy();
}

// The item gets its id from the save, while the list is read again at the same time. The form that
// stays open has to follow to the stored row, so that the remark goes there and not into a second
// item.
test('keeps what is typed into a new item whose list was read again while the item was being saved', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items);
  type(item, 'name', 'Added');
  server.world.faults.add({ path: '/actions/method/*', body: {}, times: 1 });
  await during_save(
    () => item.run_method('check', item.active_record as Record),
    () => items.reload(form.active_record as Record, true),
  );
  await settled(items.list_screen!);
  type(item, 'remark', 'Typed');
  expect(await save(item)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(stored(1).filter(({ name }) => name === 'Added')).toMatchObject([{ remark: 'Typed' }]);
});

// Two saves send the same new part: that of the whole specimen and that of the item alone. The
// second starts before the first has been answered, so it has to wait or be recognized.
test('stores a new part only once when its item is saved alone while the whole record is being saved', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  const item = await open_row(items, first);
  await add_part(item, 'A new part');
  expect(await save(item)).toBeTruthy();
  await during_save(
    () => save(form),
    () => items.list_screen!.default_save_action!.execute([first]),
  );
  expect(parts_named('A new part')).toHaveLength(1);
});

// The wrapper lets the request through and throws afterwards. The server has then stored the item,
// but the client never gets to handle the answer, and a second save must still work without adding
// the item again.
test('a new item can be saved again after the store of the device has failed during its save', async () => {
  const { form, items } = await open_specimen(1);
  items.addRecord({ values: { name: 'Added' } });
  const { dispatch } = connection;
  connection.dispatch = async (...request) => {
    const answer = await dispatch.apply(connection, request);
    if (request[1] === '/data/save') throw new Error('The store is full');
    return answer;
  };
  await expect(save(form)).rejects.toThrow('full');
  // The real function has to be back before the next save, or that would fail in the same way.
  connection.dispatch = dispatch;
  expect(await save(form)).toBeTruthy();
  expect(stored(1).filter(({ name }) => name === 'Added')).toHaveLength(1);
});

// Copies three kinds of rows with their ids: a stored one of the same list, a stored one of
// another specimen and an unsaved one of that specimen. Each has to become a new row of specimen
// 2, and none may move away from where it was.
test('a script can copy single rows with their ids, within a list and from another record', async () => {
  const last = await open_specimen(1);
  const added = last.items.addRecord({ values: { name: 'Added' } });
  // A separate group keeps the form of specimen 1 open, since its rows are read further down.
  const { form, items } = await open_specimen(2, new ScreenGroup(connection));
  const own = items.addRecord({ values: { name: 'Own' } });
  expect(await save(form)).toBeTruthy();
  const [first] = items.getRecords() as [Record];
  for (const row of [first, last.items.getRecords()[0]!, added])
    items.addRecord({ values: row.get_all_values() });
  expect(await save(form)).toBeTruthy();
  const names = (specimen: number) => stored(specimen).map(({ name }) => name);
  expect(names(2)).toEqual(['Item 2', 'Item 5', 'Item 8', 'Own', 'Item 2', 'Item 1', 'Added']);
  // Added is missing here because specimen 1 itself is not saved in this test. Item 1 is still
  // there, so its id in the copy did not move it.
  expect(names(1)).toEqual(['Item 1', 'Item 4', 'Item 7']);
  expect(own.id).toBeGreaterThan(0);
});

// Both proposals have the id -1. By the second round First is stored, and the row that comes with
// the same number must be added as Second and not taken for a change to First.
test('adds each row that the server proposes, although it numbers all of them alike', async () => {
  const { form, items } = await open_specimen(1);
  for (const name of ['First', 'Second']) {
    items.take_rows([...items.get_value(), { id: -1, name }]);
    expect(await save(form)).toBeTruthy();
  }
  expect(stored(1).map(({ name }) => name)).toEqual(['Item 1', 'Item 4', 'Item 7', 'First', 'Second']);
});

// The list is not set up, so no column tells what `tags` is. The ids of the linked records have to
// stay in the value that will be sent, just as the script gave them.
test('keeps the linked records of a new row that a script adds while the list is not shown', async () => {
  const form = await open_view(connection, specimen_form, { current_search: [['id', '=', 1]] });
  const record = form.active_record as Record;
  const rows = [{ name: 'Added', tags: [1, 2] }];
  form.get_field_by_name('items')!.set_value(rows, record);
  expect(record.get_changed_values().items).toEqual(rows);
});

// After the lost answer the row exists twice: on the client as unsaved, and on the server as
// stored. Reading the list again brings in the stored one, which has to be matched with the
// unsaved one, giving four rows and not five.
test('shows a new row only once when the list is read again after the response to its save was lost', async () => {
  const { form, items } = await open_specimen(1);
  items.addRecord({ values: { name: 'Added' } });
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(form)).toBeFalsy();
  await items.reload(form.active_record as Record, true);
  await settled(items.list_screen!);
  expect(items.getRecords().map(row => row.get_value('name'))).toEqual([
    'Item 1',
    'Item 4',
    'Item 7',
    'Added',
  ]);
});

// When the part is deleted, the request that creates it is already on its way. The deletion has to
// take effect after the save has stored the part, without another save of the specimen.
test('a new part that is deleted while its record is being saved does not stay on the server', async () => {
  const { form, items } = await open_specimen(1);
  const parts = await add_part(await open_row(items, items.getRecords()[0]), 'A new part');
  await during_save(
    () => save(form),
    () => parts.deleteRecords([parts.getRecords()[1]!], true),
  );
  expect(parts_named('A new part')).toEqual([]);
});

// Both forms have unconfirmed edits at the same time. They are confirmed from the inside out, and
// confirming the part must not be undone by the item's own edit.
test('saves what is typed into a part while the form of its item has edits, too', async () => {
  const { form, items } = await open_specimen(1);
  const item = await open_row(items, items.getRecords()[0]);
  const parts = await shown_rows(item, 'parts');
  const part = await open_row(parts, parts.getRecords()[0]);
  type(item, 'name', 'Changed');
  type(part, 'name', 'Typed');
  expect(form.is_dirty).toBe(true);
  for (const each of [part, item, form]) expect(await save(each)).toBeTruthy();
  expect(parts_named('Typed')).toHaveLength(1);
});

// The answer to a save can tell which ids the new rows have got, leave that out, or not arrive.
// The client has to know in each case that First is stored.
test.each(['names its rows', 'names no rows', 'gets lost'])(
  'a list without a server stores its new rows once if the answer %s',
  async what => {
    describe_rows({ data_origin: 'none' });
    // Set in every case, so that it is off for the two in which the rows are to be named.
    server.world.reworks_lines = what === 'names no rows';
    const { form, items } = await open_specimen(1);
    const before = stored(1).length;
    items.addRecord({ values: { name: 'First' } });
    const held = server.world.faults.hold({ path: '/data/save', drop: what === 'gets lost' && 'after' });
    const saving = save(form);
    await held.ready;
    // Second is added after the request has left, so it is not part of it. The answer must mark
    // only First as stored and leave Second for the next save.
    items.addRecord({ values: { name: 'Second' } });
    held.release();
    // The result is not checked, because the save fails for the client in the case where the
    // answer gets lost.
    await saving;
    await settled(items.list_screen!);
    expect(await save(form)).toBeTruthy();
    expect(items.getRecords().map(row => row.get_value('name'))).toEqual(['First', 'Second']);
    const names = stored(1).map(({ name }) => name);
    // Leaves out the rows that were stored at the start. What remains has to be the two new ones,
    // once each and in the order in which they were added.
    expect(names.slice(before)).toEqual(['First', 'Second']);
  },
);
