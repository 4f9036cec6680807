import { expect, test } from 'vitest';
import { seed_blank_record } from '../../records/group/loading';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { snack_texts } from '../../session/testing';
import { requests } from '../testing';
import type { RoleEditorScreen } from './role-editor';

with_server('rita@example.com');

/**
 * Without an id, the editor starts with a new role.
 */
async function open(id?: number): Promise<RoleEditorScreen> {
  const search = id ? { current_search: [['id', '=', id]] } : {};
  const editor = await open_view<RoleEditorScreen>(connection, 350, search as any);
  // Edits are ignored while the role loads, so a test that didn't wait would change nothing.
  if (id) await until(() => editor.roleId === id && !editor.busy, 'the role');
  return editor;
}
/**
 * One dash for each level. An entry without a name of its own is shown by the name of its view.
 */
const outline = (editor: RoleEditorScreen) =>
  editor.rows.map(({ node, depth }) => `${'-'.repeat(depth)}${node.name || node.view?.name}`);

test('new entries in a new group are saved at their place, and stay selected', async () => {
  const editor = await open(1);
  expect(outline(editor)).toEqual(['Selling', '-Sales', '-Parties', 'Rest']);
  const group = editor.dropNew({ kind: 'category' }, 4, 'before')!;
  const inner = editor.dropNew({ kind: 'view', view: { id: 30, name: 'Tasks' } }, group, 'inside')!;
  // Removes 'Selling' only. Its two entries move up to the top level, as the outline after the
  // save shows.
  editor.removeNode(1);
  expect([editor.selectedId, editor.is_dirty]).toEqual([inner, true]);
  // Both entries are unsaved, so the link between them uses the id that the editor gave the group.
  expect(editor.savePayload().nodes.find(node => node.id === inner)?.parent).toBe(group);
  expect(await editor.save()).toBe(true);
  expect(outline(editor)).toEqual(['Sales', 'Parties', 'New group', '-Tasks', 'Rest']);
  // The selection must follow the entry to its stored id, which is a number.
  expect([typeof editor.selectedId, editor.selected!.view!.name, editor.dirty]).toEqual([
    'number',
    'Tasks',
    false,
  ]);
});

test('a view can be in the menu only once, and adding it moves its supporting line there', async () => {
  const editor = await open(1);
  expect(editor.dropNew({ kind: 'view', view: { id: 1, name: 'Sales' } }, null, 'after')).toBeNull();
  expect([snack_texts(connection), editor.selectedId, editor.dirty]).toEqual([
    ['"Sales" is already in this menu'],
    2,
    false,
  ]);
  editor.setAddTarget(1);
  // The result is the id of the supporting line, which shows that no new entry was made.
  expect(editor.addView({ id: 3, name: 'Products' })).toBe(5);
  expect([editor.supporting, outline(editor)[3]]).toEqual([[], '-Products']);
  await editor.save();
  expect(server.world.db.get('portal.role.line', 5)).toMatchObject({
    type: 'view',
    parent: 1,
    visible_menu: '1',
  });
});

test('linked views are granted and revoked with the save', async () => {
  const editor = await open(1);
  const states = () => Object.values(editor.linked).map(entry => editor.linkedState(entry));
  expect(states()).toEqual(['granted', 'granted', 'missing']);
  editor.grantLinked({ id: 4 });
  // Granted twice on purpose: only one grant may be recorded.
  editor.grantLinked({ id: 4 });
  editor.revokeLine(5);
  expect([states(), editor.grants.length]).toEqual([['granted', 'revoked', 'pending'], 1]);
  await editor.save();
  // With the save, the revoked view turns into a missing one and the pending view into a granted
  // one.
  expect(states()).toEqual(['granted', 'missing', 'granted']);
});

test('saving again after a lost answer creates no duplicate entries', async () => {
  const editor = await open(1);
  const group = editor.dropNew({ kind: 'category' }, null, 'after')!;
  editor.dropNew({ kind: 'heading' }, group, 'inside');
  editor.removeNode(4);
  // The server carries out the save, but its answer never arrives. The editor sees a failure
  // although the entries exist.
  server.world.faults.add({ path: '/role/1/editor', method: 'POST', drop: 'after', times: 1 });
  expect(await editor.save()).toBe(false);
  expect([editor.dirty, editor.busy, snack_texts(connection)[0]]).toEqual([
    true,
    false,
    expect.stringContaining("Can't reach the server"),
  ]);
  // Changes the draft between the attempts, so the second save isn't a mere repetition of the
  // first.
  editor.dropNew({ kind: 'heading' }, null, 'after');
  expect(await editor.save()).toBe(true);
  expect(outline(editor)).toEqual([
    'Selling',
    '-Sales',
    '-Parties',
    'New group',
    '-New section',
    'New section',
  ]);
  // Six entries in the menu and the supporting line. Entries created twice would raise the number.
  expect(server.world.db.all('portal.role.line')).toHaveLength(7);
});

test('a role that was created but could not be opened is not created again', async () => {
  const editor = await open();
  expect(editor.isNewRole).toBe(true);
  editor.setNewRoleValue('name', ' ');
  expect([await editor.createRole(), editor.createError]).toEqual([null, 'Give the role a name.']);
  editor.setNewRoleValue('name', 'Drivers');
  // The role gets created, but reading it afterwards fails.
  server.world.faults.add({ path: '/data/get', status: 500, body: {} });
  // The second round shows that another attempt only tries to open the role and keeps the name
  // that was typed.
  for (const _try of [1, 2]) {
    expect(await editor.createRole()).toBeNull();
    expect([editor.createError, editor.newRole.name]).toEqual([
      expect.stringMatching(/^It was created/),
      'Drivers',
    ]);
  }
  server.world.faults.clear();
  const id = await editor.createRole();
  // The lists must have the same length, so a second role of that name would fail here.
  expect(server.world.db.all('portal.role').filter(({ name }) => name === 'Drivers')).toMatchObject([{ id }]);
  await until(() => editor.roleId === id, 'its editor');
});

test('a role is not created twice if the first answer is lost', async () => {
  const editor = await open();
  // Role 1 has this name too. The second attempt must find the role that the first one made, 3,
  // and not mistake the older one for it.
  editor.setNewRoleValue('name', 'Sales');
  server.world.faults.add({ path: '/role/new', drop: 'after', times: 1 });
  expect(await editor.createRole()).toBeNull();
  expect(await editor.createRole()).toBe(3);
  expect(server.world.db.all('portal.role')).toHaveLength(3);
});

test('no role is created while older roles of its name can not be looked up', async () => {
  const editor = await open();
  editor.setNewRoleValue('name', 'Sales');
  server.world.faults.add({ path: '*/search_read', status: 500, times: 1 });
  // If the first attempt sent its request in spite of the failed lookup, it would use up this
  // fault, and the second attempt would succeed instead of returning null.
  server.world.faults.add({ path: '/role/new', drop: 'before', times: 1 });
  expect([await editor.createRole(), await editor.createRole()]).toEqual([null, null]);
  expect(await editor.createRole()).toBe(3);
});

test('a read-only role is not saved, and a failed reload keeps its draft', async () => {
  const editor = await open(2);
  editor.setRoleValue('name', 'Stock');
  // The members are evaluated in order, so the requests are listed after the attempt to save.
  expect([editor.readonlyRole, await editor.save(), requests('/editor', 'POST')]).toEqual([true, false, []]);
  // The server's own error text is shown as it is.
  server.world.faults.add({ path: '/role/2/editor', body: { error: 'Ask Ana' }, times: 1 });
  await editor.loadRole();
  expect([editor.loadError, editor.roleDraft.name, editor.busy]).toEqual(['Ask Ana', 'Stock', false]);
  // A list isn't a role, so the general message appears instead.
  server.world.faults.add({ path: '/role/2/editor', body: [], times: 1 });
  await editor.loadRole();
  expect(editor.loadError).toBe('Could not load the role (only view editors can configure roles).');
  await editor.discard();
  expect([editor.roleDraft.name, editor.dirty]).toEqual(['Warehouse', false]);
});

test('edits after a failed load do not end up in the role that was shown before', async () => {
  const editor = await open(1);
  editor.setRoleValue('name', 'Sellers');
  server.world.faults.add({ path: '/role/2/editor', status: 500, times: 1 });
  await editor.do_search({ current_search: [['id', '=', 2]] });
  await until(() => editor.loadError, 'the failure');
  // No role is loaded now, so this edit and the next two must be ignored.
  editor.setRoleValue('name', 'Stock');
  editor.dropNew({ kind: 'heading' }, null, 'after');
  editor.grantLinked({ id: 4 });
  expect([editor.role, editor.menu, editor.is_dirty, await editor.save()]).toEqual([null, [], false, false]);
  expect([requests('/editor', 'POST'), server.world.db.get('portal.role', 1)!.name]).toEqual([[], 'Sales']);
  // Discarding loads role 2, which was asked for last, and not the one that was shown before.
  await editor.discard();
  expect([editor.roleId, editor.roleDraft.name, editor.loadError]).toEqual([2, 'Warehouse', null]);

  // Moves on to a blank record, which must not keep role 2 in the editor.
  seed_blank_record(editor.data);
  expect([editor.isNewRole, editor.role, await editor.save()]).toEqual([true, null, false]);
});

test('views are suggested whether their ids are numbers or texts', async () => {
  const editor = await open(1);
  // One id of each sort. If the check refused either of them, the suggestions would stay empty.
  const suggested = [{ id: 3 }, { id: 'shared_3' }];
  server.world.faults.add({ path: '/role/1/views', body: { suggested } });
  await editor.loadSuggestions();
  expect(editor.catalog.suggested).toEqual(suggested);
});

test('the view picker sends one request for quick typing, and adds the picked views', async () => {
  const editor = await open(1);
  editor.openPicker(1);
  await until(() => !editor.picker!.loading);
  const asked = requests('/role/1/views').length;
  for (const query of ['t', 'ta', 'tas']) editor.setPickerFilter({ query });
  // The filter sets `loading` at once, so this doesn't pass before the delay is over.
  await until(() => !editor.picker!.loading);
  expect(requests('/role/1/views')).toHaveLength(asked + 1);
  expect(editor.picker!.results.map(({ name }) => name)).toContain('Tasks');
  // The second view is in the menu already, so only one of the two is added and counted.
  for (const view of [editor.picker!.results[0], { id: 1, name: 'Sales' }]) editor.togglePicked(view);
  expect(editor.addPicked()).toHaveLength(1);
  expect([editor.picker, snack_texts(connection)]).toEqual([null, ['1 view added']]);
  expect(editor.selected!.name || editor.selected!.view!.name).toContain('Tasks');
  editor.destroy();
});

test('matrix and preview belong to the role that is shown', async () => {
  const editor = await open(1);
  editor.setMode('matrix');
  await until(() => editor.matrix);
  editor.setRoleValue('name', 'Sellers');
  await editor.setMatrixLevel(1, 4, 'read');
  expect(snack_texts(connection)).toEqual(['Save or discard your menu changes first']);
  // Role 2 isn't the one being edited, so the unsaved name doesn't stand in the way.
  await editor.setMatrixLevel(2, 4, 'read');
  expect((editor.matrix as any).rows[1].views).toEqual([4]);
  editor.setMode('preview');
  await until(() => editor.previewData);
  expect([editor.previewUser, editor.previewData!.env]).toEqual([1, 'web']);
  await editor.discard();
  // The user of the preview isn't part of the draft and outlives a discard.
  expect(editor.previewUser).toBe(1);
  await editor.loadRole(2);
  // Role 2 has an empty menu, so a preview left over from role 1 would be noticed.
  await until(() => editor.previewData);
  expect(editor.previewData!.menu).toEqual([]);
});
