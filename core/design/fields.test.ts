/*
 * Tests the editing of views in design mode against a test server whose stored data can be
 * inspected. A typical test opens a view with design, changes fields through the editor or the
 * screen, saves, and compares the screen with server.world. Faults added to the server refuse
 * requests or drop them before or after they are carried out, which shows how the editor recovers.
 * Forms load asynchronously, so a test waits for filled before it writes to a record.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import type { ContentAttachmentField } from '../fields/content';
import type { Field } from '../fields/field/field';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Screen } from '../screens/screen/screen';
import type { SpreadsheetScreen } from '../screens/spreadsheet';
import { connection, open_view, server, settled, until, with_server } from '../screens/testing';
import { signed_in, snack_texts } from '../session/testing';
import { anyScreenDirty } from '../session/unsaved-work';
import { design, filled, in_browser } from './testing';

type Json = any;

with_server('rita@example.com');
// Vitest treats a function returned from beforeEach as a cleanup. The void keeps the result of
// in_browser from being returned.
beforeEach(async () => void (await in_browser()));
// Runs after failed tests too, so the browser environment does not leak into the next one.
afterEach(() => declare_environment('native'));

const party_form = 11;
const view = (id: number) => server.world.designs.view(id)!;
/**
 * Searches the stored view, not the screen. The length of the result therefore shows whether a
 * field was saved, and whether it was saved twice.
 */
const named = (label: string, id = party_form) =>
  view(id).fields.filter(({ description }) => description === label);
/**
 * Keeps the order in which the requests arrived. Tests that count writes of a single step empty
 * server.world.requests first.
 */
const writes = () =>
  server.world.requests.filter(({ path, method }) => method === 'POST' && path.startsWith('/view_handler'));

/**
 * Leaves the field unsaved with its form open. The name and label go in through the form's record,
 * as they would if a user typed them.
 */
async function new_field(editor: Json, label: string, type = 'char', name = 'code', parent: Json = false) {
  const { field_screen, new_field } = editor.openFieldScreen({
    create_field: true,
    field_type: type,
    parent,
  });
  const record = await filled(field_screen);
  record.set_values({ name, description: label });
  return new_field as Field;
}

test('one save sends new, renamed and moved fields before the layout, and other users see them', async () => {
  const { screen, editor } = await design(party_form);
  const added = await new_field(editor, 'Short code');
  // Unsaved fields get negative ids, starting at -1, and the typed label shows on the field before
  // any save.
  expect([added.id, added.description, editor.changed_fields]).toEqual([-1, 'Short code', [added]]);

  const name = screen.get_field_by_name('name')!;
  const { field_screen } = editor.openFieldScreen({ field_id: name.id }) as Json;
  (await filled(field_screen)).set_value('description', 'Full name');
  // The open form already changes the screen, while the server still has the old label.
  expect([name.description, view(party_form).fields.find(({ id }) => id === name.id)!.description]).toEqual([
    'Full name',
    'Name',
  ]);
  const { layouts } = screen.view_layout!;
  // Row 77 serves as a marker that can be found again in the stored layout.
  const moved = layouts['default']!.map(item => (item.i === 'email' ? { ...item, y: 77 } : item));
  screen.view_layout!.set_layout_change({ ...layouts, default: moved });
  expect(editor.left_edition_buttons.map(button => button.id)).toContain('save_changes');
  // Drops the requests made while opening the view and its forms, so that only those of the save
  // are compared.
  server.world.requests.length = 0;
  await editor.save_pending_changes();

  // The layout has to come last because it refers to fields by names that a new field only gets
  // when it is stored.
  expect(writes().map(({ path }) => path)).toEqual([
    '/view_handler/field/new_save',
    '/view_handler/field/new_save',
    '/view_handler/save_view_layout',
  ]);
  // A one-element pattern matches only an array of length one, so this also rules out duplicates.
  expect([editor.has_pending_changes(), named('Short code'), named('Full name')]).toMatchObject([
    0,
    [{}],
    [{}],
  ]);

  // A second user opens the view through a separate session, so what is checked here comes from
  // the server and not from the editor's own state.
  declare_environment('native');
  const other = await signed_in(server.url, 'luis@example.com');
  const theirs = await open_view(other, party_form, { current_search: [['id', '=', 1]] });
  const [{ original_name }] = named('Short code') as [Json];
  expect(theirs.fields.map(({ description }) => description)).toEqual(
    expect.arrayContaining(['Short code', 'Full name']),
  );
  // The stored layout has to name the new field by its original_name, not by its temporary id.
  expect(JSON.stringify(theirs.view.view_layout)).toContain(`"${original_name}"`);
  expect(theirs.view.view_layout!.layouts['default']).toContainEqual(
    expect.objectContaining({ i: 'email', y: 77 }),
  );
  await settled(theirs);
});

// With "before" the server never carries out the request; with "after" it does, but the client
// does not learn of it. Only in the latter case does a plain repetition risk a second copy. The
// status 200 case checks that an error in the body counts as a failure too.
test.each([
  ['refused', { status: 400, error: 'Not now' }],
  ['refused with status 200', { body: { error: 'Not now' } }],
  ['lost on its way to the server', { drop: 'before' as const }],
  ['done, but its answer is lost', { drop: 'after' as const }],
])('a second attempt creates no duplicate field if the first save is %s', async (_case, fault) => {
  // The fault hits a field's save in the first round and the layout's save in the second.
  for (const path of ['/view_handler/field/new_save', '/view_handler/save_view_layout']) {
    // Both rounds run within one test, so the server's data has to be put back by hand.
    server.world.refill();
    const { editor } = await design(party_form);
    await new_field(editor, 'One');
    await new_field(editor, 'Two', 'char', 'email');
    server.world.faults.add({ path, times: 1, ...fault });
    await editor.save_pending_changes();
    // The user gets one message for the failed save, not one for each change that is still
    // waiting.
    expect(snack_texts(connection)).toHaveLength(1);
    expect(editor.has_pending_changes()).toBeGreaterThan(0);
    const layouts = writes().filter(each => each.path.endsWith('layout')).length;
    // If a field fails, no layout may be sent: 0 writes. If the layout itself fails, its single
    // attempt is in the log: 1 write.
    expect(layouts, 'the layout waits for every field').toBe(path.endsWith('layout') ? 1 : 0);
    await editor.save_pending_changes();
    expect([editor.has_pending_changes(), named('One').length, named('Two').length]).toEqual([0, 1, 1]);
    const layout = JSON.stringify(view(party_form).definition.view_layout);
    // A quoted negative number such as "-1" would be a temporary id that was never replaced by the
    // stored field's name.
    expect(layout).not.toMatch(/"-\d/);
    // The next round uses the same connection. Open screens, messages and cached definitions would
    // otherwise carry over, and a leftover message would spoil the count.
    (connection.main_screen_group as Json).clear();
    connection.notifications.clearSnacks();
    await vi.waitUntil(() => !snack_texts(connection).length);
    connection.cache.clear();
    connection.full_definitions.clear();
  }
});

test('hiding, moving and deleting an unsaved field sends nothing to the server', async () => {
  const { screen, editor } = await design(party_form);
  const field = await new_field(editor, 'Passing');
  server.world.requests.length = 0;
  await field.update_field_attributes({ visible: false });
  // The change reaches both the field and its open form. Otherwise a later save from the form
  // would bring the old value back.
  expect([field.visible, (field.edition_record as Json).get_value('visible')]).toEqual([false, false]);
  // The move returns the object that now stands for the field, and the deletion has to go through
  // that one.
  const moved = screen.move_field_to_container(field, { parent_widget_id: null })!;
  expect(await moved.delete_field()).toBe(true);
  expect([writes(), screen.get_field_by_id(-1), editor.get_pending_change(moved, 'save')]).toEqual([
    [],
    undefined,
    undefined,
  ]);
});

test('a field disappears if the server deleted it but the answer was lost', async () => {
  const { screen } = await design(party_form);
  const field = screen.get_field_by_name('email')!;
  server.world.faults.add({ path: '*/field/delete', drop: 'after', times: 1 });
  // The server has deleted the field although the answer was lost, so the deletion counts as done.
  expect([await field.delete_field(), screen.fields.includes(field)]).toEqual([true, false]);
  server.world.faults.add({ path: '*/field/delete', drop: 'before', times: 1 });
  // Here the request never arrived. The field still exists on the server, and the result has to be
  // false.
  expect(await screen.get_field_by_name('phone')!.delete_field()).toBe(false);
});

test('one save stores a new section and the new field in it', async () => {
  const { screen, editor } = await design(party_form);
  const group = await new_field(editor, 'Numbers', 'group', 'numbers');
  // A section has a screen of its own with its own editor; fields opened there belong to the
  // section.
  const inside = (group as Json).sub_screen.editor;
  const { new_field: field, field_screen } = inside.openFieldScreen({
    create_field: true,
    field_type: 'char',
  });
  (await filled(field_screen)).set_values({ name: 'phone', description: 'Second phone' });
  // The ids -1 and -2 show that both editors draw from one sequence, so temporary ids do not clash
  // between a section and its view.
  expect([field.parent_widget_id, field.id]).toEqual([-1, -2]);
  await editor.save_pending_changes();
  const [section] = named('Numbers') as [Json];
  // The child was created with parent -1. It can only be stored with the section's real id if the
  // section is saved first.
  expect([editor.has_pending_changes(), named('Second phone')[0]!.parent_widget]).toEqual([0, section.id]);
  // The field on the screen has to switch to the real id as well, not just the stored one.
  expect(screen.fields.find(({ description }) => description === 'Second phone')!.parent_widget_id).toBe(
    section.id,
  );
});

test('a new field keeps its typed label when it is moved while its form is open, and can still be cancelled', async () => {
  const { screen, editor } = await design(party_form);
  const group = await new_field(editor, 'Numbers', 'group', 'numbers');
  const field = await new_field(editor, 'Mobile', 'char', 'phone');
  // Taken before the move, so the button was made for the old field object and still has to act on
  // the new one.
  const [cancel] = connection.editor_config.left_toolbar_actions!;
  const moved = screen.move_field_to_container(field, { parent_widget_id: group.id })!;
  // The move creates a new object, which must take over the label typed into the form. The parent
  // is the section's temporary id, -1.
  expect([moved === field, moved.description, moved.parent_widget_id]).toEqual([false, 'Mobile', -1]);
  expect(anyScreenDirty(connection.main_screen_group as Json)).toBe(true);
  cancel.callback();
  // Cancelling withdraws only the new field; the other 2 pending changes stay and are saved next.
  expect([screen.get_field_by_id(moved.id), editor.has_pending_changes()]).toEqual([undefined, 2]);
  await editor.save_pending_changes();
  expect([named('Numbers').length, named('Mobile').length]).toEqual([1, 0]);
  expect(anyScreenDirty(connection.main_screen_group as Json)).toBe(false);
});

test('after a reload of the screen a field gets a new form, whose save keeps other changes to the field', async () => {
  const { screen, editor } = await design(party_form);
  // Looks the field up by name on each call, since the reload in between can replace the field
  // object.
  const edit = async () => {
    const field = screen.get_field_by_name('name')!;
    const record = await filled((editor.openFieldScreen({ field_id: field.id }) as Json).field_screen);
    return { field, record };
  };
  await edit();
  connection.editor_config.left_toolbar_actions![1].callback();
  await screen.reinitialize({ bypassFieldsCache: true });
  await screen.running_setup;
  const { field, record } = await edit();
  record.set_value('description', 'Called');
  expect(field.description).toBe('Called');
  // This change does not come from the form. Saving the form's record afterwards must not put the
  // old readonly value back.
  await field.update_field_attributes({ readonly: true });
  await editor.save_pending_changes();
  expect(named('Called')).toMatchObject([{ readonly: true }]);
});

test('a move that the server refuses is undone on the screen', async () => {
  const { screen } = await design(81);
  const field = screen.get_field_by_name('one')!;
  const group = screen.get_field_by_name('times')!;
  server.world.faults.add({ path: '*/update_view_fields', status: 400, error: 'Not yours', times: 1 });
  // Not awaited: the move shows at once and the request runs on behind it, so the next check sees
  // the new parent.
  screen.move_field_to_container(field, { parent_widget_id: group.id });
  const place = () => screen.get_field_by_name('one')!.parent_widget_id;
  expect(place()).toBe(group.id);
  // The refusal arrives later and puts the field back.
  await until(() => place() !== group.id);
  // The fault applied once, so this second attempt goes through. The field is looked up again
  // because moves replace its object.
  screen.move_field_to_container(screen.get_field_by_name('one')!, { parent_widget_id: group.id });
  await until(() => view(81).fields.find(({ name }) => name === 'one')!.parent_widget === group.id);
});

test('a changed attribute that the server refuses is undone on the screen', async () => {
  const { screen } = await design(party_form);
  const field = screen.get_field_by_name('name')!;
  // Without a limit on its uses, this fault stays active until it is cleared below.
  server.world.faults.add({ path: '*/update_view_fields', status: 400, error: 'Not yours' });
  const change = field.update_field_attributes({ visible: false });
  // Checked before the request is awaited: the screen shows the change first and takes it back on
  // refusal.
  expect(field.visible).toBe(false);
  await change;
  expect([field.visible, snack_texts(connection)]).toEqual([true, ['Not yours']]);
  server.world.faults.clear();
  await field.update_field_attributes({ visible: false });
  expect([field.visible, named('Name')[0]!.visible]).toEqual([false, false]);
});

test('unsaved fields and layouts survive a reload of the screen, and disappear when the user discards them', async () => {
  const { screen, editor } = await design(party_form);
  await new_field(editor, 'Kept');
  const name = screen.get_field_by_name('name')!;
  (await filled((editor.openFieldScreen({ field_id: name.id }) as Json).field_screen)).set_value(
    'description',
    'Renamed',
  );
  // The comparison after the reload is by identity: the unsaved layout object itself has to be
  // kept, not replaced by the stored one.
  const layout = screen.view_layout;
  await screen.reinitialize({ bypassFieldsCache: true });
  await screen.running_setup;
  const labels = () => screen.fields.map(({ description }) => description);
  expect([labels(), screen.view_layout === layout]).toEqual([
    expect.arrayContaining(['Kept', 'Renamed']),
    true,
  ]);

  // False means that design mode has not been left yet in this call; the dialog asks about the
  // unsaved work first.
  expect(editor.toogle_design_mode()).toBe(false);
  const [dialog] = connection.notifications.dialog_queue as Json[];
  await dialog.actions.find((each: Json) => each.name === 'X Discard').callback();
  // Discarding brings back the stored state: the new field goes, and the renamed one shows its old
  // label again.
  await until(() => !labels().includes('Kept') && labels().includes('Name'));
  expect([editor.design_mode, editor.has_pending_changes(), connection.editor_config.left_toolbar]).toEqual([
    false,
    0,
    false,
  ]);
});

test('fields are edited in the form of the server if it sends no field contract', async () => {
  server.world.designs.contracts = false;
  // The configuration is cached and was loaded by beforeEach, so it has to be fetched again for
  // the changed server setting to count.
  connection.cache.clear();
  await in_browser();
  const { editor } = await design(party_form);
  await new_field(editor, 'By form');
  const { actions } = { actions: connection.editor_config.left_toolbar_actions! };
  expect(actions.map(({ name }: Json) => name)).toEqual(['X Cancel', '< Back', 'Save >']);
  // Index 2 is the save button, as the list of names above shows. After the save the toolbar
  // returns to the fields.
  await actions[2].callback();
  expect([
    named('By form').length,
    editor.has_pending_changes(),
    connection.editor_config.left_toolbar,
  ]).toEqual([1, 0, 'fields']);
});

test('a replaced picture of the view is deleted only after the field has been saved', async () => {
  const { screen, editor } = await design(81);
  const emblem = screen.get_field_by_name('emblem') as ContentAttachmentField;
  await filled((editor.openFieldScreen({ field_id: emblem.id }) as Json).field_screen);
  const attachments = () => server.world.db.all('attachment').map(({ id }) => id);
  const before = attachments();
  emblem.remove_content();
  emblem.temporary_file_info = { name: 'new.png', type: 'image/png' };
  emblem.set_attachment_uri('data:image/png;base64,AA==');
  // Only the save of the field fails; the new picture can still be stored.
  server.world.faults.add({ path: '*/new_save', status: 400, error: 'Not now', times: 1 });
  await emblem.save_content();
  // After the failed save both pictures exist, so the stored field still points to one that is
  // there: attachment 1, the old one.
  expect([attachments().length, attachments().includes(1)]).toEqual([before.length + 1, true]);
  await emblem.save_content();
  const kept = view(81).fields.find(({ name }) => name === 'emblem')!.widget_context.attachment_id;
  // The old picture is gone and the total is back where it started, so the second attempt leaves
  // no extra copy of the new one.
  expect([attachments().includes(1), attachments().length, attachments().includes(kept)]).toEqual([
    false,
    before.length,
    true,
  ]);
});

test('changed columns of an embedded list survive a reload of the screen around it', async () => {
  const { screen, editor } = await design(21);
  const field = () => screen.fields.find(({ type }) => type === 'one2many') as One2ManyField;
  const lines = () => field().list_screen;
  field().initialize(screen.active_record as Json);
  // After a reload the former list screen may still be there for a while. Passing it in makes the
  // wait go on until another one has loaded its fields.
  const embedded = async (former?: Screen) => {
    await until(() => lines() && lines() !== former && lines()!.fields.length, 'the lines');
    await settled(lines()!);
    return lines() as SpreadsheetScreen;
  };
  const first = await embedded();
  // Columns without an id are skipped here, whereas the positions given to move_column count them.
  // The second column with an id is thus position 2.
  const width = (list: Screen) => list.visible_fields.filter(field => field.id)[1]!.width;
  const order = (list: Screen) => list.visible_fields.flatMap(({ id, name }) => (id ? name : []));
  const before = order(first);
  // Position 0 has no id, so moving 1 to 2 swaps the first two named columns: a, b, c becomes b,
  // a, c.
  first.move_column({ from: 1, to: 2 });
  first.set_columns_changed({ 1: 100, 2: 333 }, 1000, true);
  const renamed = first.get_field_by_name(before[2]!)!;
  const { field_screen } = first.editor && (first.editor.openFieldScreen({ field_id: renamed.id }) as Json);
  (await filled(field_screen)).set_value('description', 'Renamed');

  await screen.reinitialize({ bypassFieldsCache: true });
  await screen.running_setup;
  const second = await embedded(first);
  const moved = [before[1], before[0], ...before.slice(2)];
  expect([order(second), width(second), second.get_field_by_name(before[2]!)!.description]).toEqual([
    moved,
    333,
    'Renamed',
  ]);
  // The outer editor's save has to include the changes made in the embedded list.
  await editor.save_pending_changes();
  expect(editor.has_pending_changes()).toBe(0);
  expect(named('Renamed', Number(second.id))).toHaveLength(1);
  const stored = view(Number(second.id)).fields.map(({ name }) => name);
  // Other stored fields are filtered out, so only the relative order of the moved columns is
  // compared.
  expect(stored.filter(name => moved.includes(name))).toEqual(moved);
});

test('a field that an agent adds shows its attributes at once', async () => {
  const { editor } = await design(party_form);
  const field = editor.add_field('char', {
    type: 'char',
    name: 'vat',
    description: 'VAT number',
    required: true,
  });
  // Nothing is awaited after add_field, so the attributes must be there before the form has
  // loaded.
  expect(field).toMatchObject({ description: 'VAT number', required: true });
});

test("changes to a host's own objects are saved, also those of two kinds with the same id", async () => {
  const { editor } = await design(party_form);
  const saved: string[] = [];
  class Chart {
    constructor(readonly id: number) {}
    save() {
      return saved.push(`chart ${this.id}`);
    }
  }
  class Heading {
    readonly id = 1;
    save = async () => saved.push('heading 1');
    is_valid = () => true;
  }
  // The second Chart with id 1 counts as the same object as the first and is saved once. The
  // Heading also has id 1 but is of another kind, so it keeps its own change.
  for (const object of [new Chart(1), new Chart(2), new Chart(1)]) editor.add_pending_change(object, 'save');
  editor.add_pending_change(new Heading(), 'save', {}, 'is_valid');
  await editor.save_pending_changes();
  expect([saved, editor.has_pending_changes()]).toEqual([['chart 1', 'chart 2', 'heading 1'], 0]);
});

test('a change that a script has put together calls no method that scripts may not call', async () => {
  const { editor } = await design(party_form);
  // The connection is given the kind and id of a field. Saving must still refuse to call
  // getHeaders on it and name the method in the error.
  const forged = Object.assign(connection, { design_kind: 'Field', id: 1 });
  editor.add_pending_change(forged, 'getHeaders');
  await expect(editor.save_pending_change(editor.get_change_id(forged, 'getHeaders'))).rejects.toThrow(
    'getHeaders',
  );
});
