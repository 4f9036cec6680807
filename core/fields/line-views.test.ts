import { expect, test } from 'vitest';
import type { Values } from '../../devserver/http';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import type { One2ManyField } from './one2many/one2many';

with_server();

// The items of a specimen: their view says much that could hide them, and their form asks more than the list shows.
const specimen_form = 81;
const stored = (specimen: number) =>
  server.world.db.all('specimen.item').filter(row => row.specimen === specimen);

/** Changes a view as another server would describe it. */
function describe_rows(changes: Values) {
  const items = server.world.designs.edit(specimen_form).fields.find(({ name }) => name === 'items')!;
  Object.assign(items.display_view, changes);
}

async function shown_rows(form: Screen, name: string): Promise<One2ManyField> {
  const field = form.get_field_by_name(name) as One2ManyField;
  field.initialize(form.active_record as Record);
  await until(() => field.list_screen?.initialized && field.list_screen.actions.length, 'the list');
  await settled(field.list_screen!);
  return field;
}

async function open_specimen(id?: number) {
  const form = await open_view(connection, specimen_form, { current_search: id ? [['id', '=', id]] : [] });
  return { form, items: await shown_rows(form, 'items') };
}

/** Opens the form of a row as a press on its card does, or that of a new one. */
async function open_row(field: One2ManyField, row?: Record): Promise<Screen> {
  await (row ? field.list_screen!.open_record(row) : field.openFormView());
  const [form] = field.list_screen!.current_modals as [Screen];
  await until(() => form?.active_record && form.default_save_action, 'the form of the row');
  await until(() => row || (form.active_record as Record).work.edits, 'its defaults');
  return form;
}

const type = (form: Screen, name: string, value: unknown) =>
  form.get_field_by_name(name)!.set_value(value, form.active_record as Record);
const save = (form: Screen) => form.default_save_action!.execute();

test.each([
  ['starts empty', {}],
  ['comes in pages', { default_page_size: 1 }],
  ['is filtered', { smart_filters: [{ id: 1, name: 'None', domain: "[['id','=',0]]", default: true }] }],
])('a record shows all of its rows where their view %s', async (_case, changes) => {
  describe_rows(changes);
  const { items } = await open_specimen(1);
  expect(items.getRecords()).toHaveLength(stored(1).length);
});

test('what the form of a row asks beyond the columns of its list shows there, and is saved', async () => {
  const { form, items } = await open_specimen(1);
  const [first] = items.getRecords() as [Record];
  const row = await open_row(items, first);
  expect((row.active_record as Record).get_value('remark')).toBe('Remark 1');
  type(row, 'remark', 'Changed');
  // A part is added to the item in its own list.
  const parts = await shown_rows(row, 'parts');
  expect(parts.getRecords().map(part => part.get_value('name'))).toEqual(['Part 1']);
  const part = await open_row(parts);
  type(part, 'name', 'A new part');
  expect(await save(part)).toBeTruthy();
  expect(await save(row)).toBeTruthy();

  // It is all there when the form opens again before the record is saved.
  const again = await open_row(items, first);
  expect((again.active_record as Record).get_value('remark')).toBe('Changed');
  expect((await shown_rows(again, 'parts')).getRecords()).toHaveLength(2);
  items.return_to_list();
  expect(await save(form)).toBeTruthy();
  expect(server.world.db.get('specimen.item', first.id)).toMatchObject({ name: 'Item 1', remark: 'Changed' });
  const of_first = server.world.db.all('specimen.part').filter(({ item }) => item === first.id);
  expect(of_first.map(({ name }) => name)).toEqual(['Part 1', 'A new part']);
});

test('a new record is saved with new rows, whose forms ask for the record', async () => {
  const { form, items } = await open_specimen();
  type(form, 'name', 'New');
  const row = await open_row(items);
  type(row, 'name', 'First');
  type(row, 'remark', 'Typed');
  // The server names another action for taking the row over: none stores it on its own.
  const before = server.world.db.all('specimen.item').length;
  expect(await save(row)).toBeTruthy();
  expect([server.world.db.all('specimen.item').length, items.getRecords().length]).toEqual([before, 1]);

  const again = await open_row(items, items.getRecords()[0]);
  type(again, 'name', 'Corrected');
  expect(await save(again)).toBeTruthy();
  expect(await save(form)).toBeTruthy();
  expect(stored((form.active_record as Record).id)).toMatchObject([{ name: 'Corrected', remark: 'Typed' }]);
});
