/*
 * Checks fields that open or embed other screens: link pickers, lists of rows, editing popups,
 * notebooks and the designer's containers. Before each test a form on record 1 is opened anew and
 * kept in `form` and `record`, which the tests then change freely. Embedded screens load in steps,
 * so the tests wait for fields, rows or actions before they go on. The ones on notebooks and
 * containers at the end need no loading, and some use a `sketch` instead of the form.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import { quiet } from '../testing';
import type { BinaryField } from './binary';
import { createField } from './create-field';
import type { Field } from './field/field';
import type { MultiLinkField } from './multi-link';
import type { NotebookField } from './notebook';
import type { One2ManyField } from './one2many/one2many';
import { sketch } from './testing';

type Json = any;

let form: Screen;
let record: Record;
with_server();
beforeEach(async () => {
  form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  record = form.active_record as Record;
});

/** Replaces a field by one with a changed definition. */
function redefined<T = Field>(name: string, changes: Json): T {
  const field = createField({ ...form.get_field_by_name(name)!.attributes, ...changes }, form);
  // Field objects fetched before this call no longer belong to the form, so tests must go on with
  // the returned one.
  form.fields = form.fields.map(other => (other.name === name ? field : other));
  return field as T;
}
const ids = (screen: Json) => screen.data.records.map((row: Record) => row.id);

test('links can be added with a picker, shown as a list and removed', async () => {
  // Clears the companion as well, so that no names from the opened record stay next to the new
  // ids.
  record.store({ tags: [1, 2], 'tags.': undefined });
  const tags = redefined<MultiLinkField>('tags', {
    selection_view: 10,
    selection_mode: 'search_view',
    display_as_view: true,
  });
  const list = (await tags.initialize(record)) as Json;
  await until(() => list.initialized && ids(list).length, 'the embedded list');
  expect(ids(list).sort()).toEqual([1, 2]);

  const [add] = list.header_controls;
  const picker = await add.on_click();
  await settled(picker);
  expect(form.current_modals).toEqual([picker]);
  // Takes row 5 if the picker lists it, and otherwise the last row, which must not be one of the
  // links 1 and 2.
  const fifth = picker.data.records.find((row: Record) => row.id === 5) ?? picker.data.records.at(-1);
  picker._picker.on_confirm([fifth]);
  // The button adds to the links, so 1 and 2 remain although only one row was confirmed.
  expect(record.get_value('tags')).toEqual([1, 2, fifth.id]);

  list.set_selected_record([list.data.records.find((row: Record) => row.id === 1)]);
  tags.remove_selected_from_view();
  expect(record.get_value('tags')).toEqual([2, fifth.id]);
  expect(record._changed).toEqual({ tags: true });
});

test('opens the rows of a record in a full screen, and reloads the record afterwards', async () => {
  const items = form.get_field_by_name('items') as One2ManyField;
  items.initialize(record);
  await until(() => items.list_screen?.fields.length, 'the fields of the rows');
  const screen = (await items.open_fullscreen()) as Json;
  await until(() => screen.initialized && ids(screen).length, 'the rows');
  // The expected rows come from the server's table, so the test doesn't depend on particular ids.
  const own = server.world.db.all('specimen.item').filter(item => item.specimen === 1);
  expect(ids(screen).sort()).toEqual(own.map(({ id }) => id).sort());
  expect(screen.fullscreen_context.rec_name).toBe('Specimen 1');
  // New rows in the full screen take their specimen from the context of that screen.
  expect(screen.get_field_by_name('specimen').default_value).toBe('{_screen_context.specimen}');

  // Closing the screen reloads the record, because its rows may have changed.
  const reload = vi.spyOn(form, 'reload_after_workflow');
  screen.back_to_list();
  expect([form.current_modals, reload.mock.calls.length]).toEqual([[], 1]);
});

test('a host opens another view of the rows in place of their full screen', async () => {
  const items = form.get_field_by_name('items') as One2ManyField;
  items.initialize(record);
  await until(() => items.list_screen?.fields.length, 'the fields of the rows');
  const screen = (await items.open_fullscreen()) as Screen;
  const label = { view_name: 'Specimens', rec_name: 'Specimen 1' };
  // The last number differs from the id 1 on purpose. It shows that 1 ends up in the search and 2
  // in the context.
  expect(await items.open_member_fullscreen(82, [], screen, 'specimen', 1, label, 2)).toBe(true);
  const [shown, ...others] = form.current_modals;
  // The empty `others` shows that the former full screen was replaced and not left underneath.
  expect([shown!.context, shown!.fullscreen_context, others]).toEqual([{ specimen: 2 }, label, []]);
  await settled(shown!);
  expect(shown!.current_search).toEqual([['specimen', '=', 1]]);

  shown!.go_back();
  expect(form.current_modals).toEqual([]);
});

test('opens the rows of a closed record in a full screen, though the server refuses to save it', async () => {
  const items = form.get_field_by_name('items') as One2ManyField;
  items.initialize(record);
  await until(() => items.list_screen?.fields.length, 'the fields of the rows');
  record.set_readonly(true);
  // With this fault any save of the record fails, so opening the rows must not depend on one.
  server.world.faults.add({ path: '/data/save', error: 'Specimen 1 is closed' });
  expect(await items.open_fullscreen()).toBeTruthy();
});

test('does not open rows in a full screen if the user has left their record during its save', async () => {
  const items = form.get_field_by_name('items') as One2ManyField;
  items.initialize(record);
  await until(() => items.list_screen?.fields.length, 'the fields of the rows');
  const save = server.world.faults.hold('/data/save');
  // Not awaited yet, because the save inside it is held back. Once the request has reached the
  // server, the form moves to record 2, and only then is the save let through.
  const opening = items.open_fullscreen();
  await save.ready;
  await form.do_search({ current_search: [['id', '=', 2]] });
  save.release();
  expect([await opening, form.current_modals]).toEqual([false, []]);
});

test("an embedded list chooses its type by the field, and drops values that its rows can't hold", async () => {
  const items = (o2m_mode: string) => redefined<One2ManyField>('items', { o2m_mode });
  const shown_as = (mode: string, type: string) => items(mode).presentation_type_for({ type } as Json);
  expect(shown_as('spreadsheet', 'list')).toBe('spreadsheet');
  expect(shown_as('list_form', 'spreadsheet')).toBe('list');
  // The type `spreadsheet` is refused too: in this mode a view of type `list` is what gets shown
  // as a spreadsheet.
  for (const type of ['spreadsheet', 'form', 'board']) expect(shown_as('spreadsheet', type)).toBe(false);

  const field = form.get_field_by_name('items') as One2ManyField;
  field.initialize(record);
  await until(() => field.list_screen?.fields.length, 'the fields of the rows');
  const total = { id: 990, name: 'total', type: 'formula', description: 'Total', visible: true };
  field.list_screen!.extend_fields([createField(total, field.list_screen)]);
  const given = { id: -3, name: 'Bolt', total: 5, 'total.': { a: 1 }, unknown: 7 };
  // The id and the unknown name are dropped. The formula's value is kept only on request, as in
  // the next call, while its companion stays in both cases.
  expect(field.cleanValues(given)).toEqual({ name: 'Bolt', 'total.': { a: 1 } });
  expect(field.cleanValues(given, true)).toEqual({ name: 'Bolt', total: 5, 'total.': { a: 1 } });
});

test('editing values in another view changes only the edited values of the record', async () => {
  const file = form.get_field_by_name('file') as BinaryField;
  const stored = { file: 'notes.txt', day: '2026-03-01', whole: 3 };
  record.store(stored);
  const open = async () => {
    // The popup shows the same view as the form, so the two have the same fields and can be
    // compared one by one.
    const field = redefined('name', { value_edition_view: 81, value_editor: 'view' });
    field.add_value_editor({ record });
    await until(() => form.current_modals[0]?.default_save_action, 'the popup');
    const popup = form.current_modals[0]!;
    await settled(popup);
    await quiet(server);
    return popup;
  };
  let popup = await open();
  // A function, because `popup` is assigned again for the second round.
  const edited = () => popup.active_record as Record;
  expect([edited().get_value('whole'), popup.has_pending_changes()]).toEqual([3, false]);
  popup.get_field_by_name('whole')!.set_value(4, edited());
  // Meanwhile, a colleague's change arrives.
  record.store({ day: '2026-04-01' });
  await popup.default_save_action!.execute([edited()]);
  expect([form.current_modals, record._changed]).toEqual([[], { whole: true }]);
  // The popup still holds the former day. Writing back its whole record would undo the colleague's
  // change, so only `whole` may return.
  expect([record.get_value('whole'), record.get_value('day')]).toEqual([4, '2026-04-01']);
  expect(file.has_value(record)).toBe(true);

  popup = await open();
  const content = { data: { readed: true, data: 'data:text/plain;base64,aGk=' } };
  popup.get_field_by_name('file')!.set_value({ ...content, name: 'hi.txt', type: 'text/plain' }, edited());
  // The content becomes available a little after `set_value`, and saving earlier would miss it.
  await until(() => (popup.get_field_by_name('file') as BinaryField).get_value(edited()).data, 'the file');
  await popup.default_save_action!.execute([edited()]);
  expect(await file.get_data(record)).toBe('data:text/plain;base64,aGk=');
  // The 4 from the first popup is still unsaved in the form and must remain among the changes next
  // to the new file.
  expect(record.get_changed_values()).toMatchObject({
    whole: 4,
    file: { name: 'hi.txt', data_changed: true },
  });
});

test('a notebook shows the fields of the active page, and can move them to another page', () => {
  const pages = form.get_field_by_name('pages') as NotebookField;
  const shown = () => pages.visible_fields.map(({ name }) => name);
  expect(shown()).toEqual(['note_one']);
  pages.set_active_page('second');
  expect(shown()).toEqual(['note_two']);
  // The field leaves the first page and joins the second, whose set of names then holds both
  // notes.
  pages.add_field_member('note_one', 'second', false);
  pages.set_active_page('first');
  expect(pages.page_member_names(pages.pages[1])).toEqual(new Set(['note_two', 'note_one']));
});

test('offers to move a field to the other pages of its notebook only', () => {
  const page = (id: string, names: string[]) => ({
    id,
    label: id,
    layout: { layouts: { default: names.map(i => ({ i, x: 0, y: 0, w: 1, h: 1 })) } },
  });
  // The field lies on the first page, so that page is no target and the second alone is offered.
  const { field } = sketch([
    { id: 1, name: 'book', type: 'notebook', pages: [page('First', ['it']), page('Second', [])] },
    { id: 2, name: 'it', type: 'char', parent_widget: 1 },
  ]);
  const offered = field('it')
    .get_container_targets()
    .flatMap(({ children = [] }) => children);
  expect(offered.map(({ label }) => label)).toEqual(['Second']);
});

test('the designer saves attributes, and offers the containers that a field can be moved to', async () => {
  const fields = [
    { id: 1, name: 'group', type: 'group', description: 'Address' },
    { id: 2, name: 'inner', type: 'divider', parent_widget: 1 },
    { id: 3, name: 'it', type: 'char', parent_widget: 2 },
    { id: 4, name: 'metric', type: 'float', metric_id: 9 },
  ];
  const { screen, field, requests } = sketch(fields, {}, {}, () => ({ done: true }));
  await field('it').update_field_attributes({ visible: false, colour: 'red' });
  await field('metric').update_field_attributes({ visible: false, colour: 'red' });
  // Changes nothing that is saved for a metric. That is why three calls lead to two requests.
  await field('metric').update_field_attributes({ colour: 'red' });
  expect(field('it').visible).toBe(false);
  // An ordinary field is saved under its own id 3 with the given attributes. A metric is saved
  // under its `metric_id` 9, with its visibility as `column_visible`.
  expect(requests.map(([, body]) => body)).toEqual([
    { values: { 3: { visible: false, colour: 'red' } }, order_change: false },
    { values: {}, metrics: { 9: { column_visible: false } }, order_change: false },
  ]);
  const targets = (name: string) =>
    field(name)
      .get_container_targets()
      .map(({ label }) => label);
  // The field can go to the top level or to the group around its divider, but the divider itself
  // is not offered.
  expect(targets('it')).toEqual(['Nivel superior', 'Address']);
  expect(targets('group')).toEqual([]);
  expect(screen.fields).toHaveLength(4);
});
