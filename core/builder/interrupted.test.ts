/*
 * Types into three kinds of editor, ends the session, logs in again and checks that a new screen
 * group hands back the same editor, still unsaved and able to save. The table supplies the view, a
 * function that types and a function that reads what the server has stored.
 */
import { expect, test } from 'vitest';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import type { SearchState } from '../screens/types';
import { ScreenGroup } from '../session/open-screens/screen-group';
import type { CodeEditorScreen } from './code/code-editor';
import type { RoleEditorScreen } from './role/role-editor';
import { code_of } from './testing';
import type { DevWorkspaceScreen } from './workspace/dev-workspace';

with_server();

const search: SearchState = { current_search: [['id', '=', 1]] };
/**
 * A function, so that the text is read after the save and not while the table is built.
 */
const sale = () => code_of('portal-models', 1).text('methods.py');

test.each<[what: string, view: number, type: (screen: any) => Promise<void>, stored: () => unknown]>([
  [
    'code',
    300,
    async (editor: CodeEditorScreen) => {
      // WorkingCopy.edit refuses text for a file that isn't loaded, so typing too early would be
      // lost.
      await until(() => editor.canEdit('methods.py'));
      editor.onCodeChange('typed');
    },
    sale,
  ],
  [
    'code in the workspace',
    309,
    async (workspace: DevWorkspaceScreen) => {
      await workspace.openFile('m:1/methods.py');
      workspace.onCodeChange('typed');
    },
    sale,
  ],
  [
    'role settings',
    350,
    async (editor: RoleEditorScreen) => {
      await until(() => editor.role);
      editor.setRoleValue('name', 'typed');
    },
    () => server.world.db.get('portal.role', 1)!.name,
  ],
])('unsaved %s can be saved after the server has ended the session', async (_what, view, type, stored) => {
  const group = new ScreenGroup(connection);
  const editor: Screen = await open_view(connection, view, view === 309 ? {} : search, {}, group);
  await type(editor);
  connection.logout(true);
  await until(() => connection.status === false);
  const next = new ScreenGroup(connection);
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  // Compares identity: a newly built editor would lack the typed text.
  expect([next.getScreen(view) === editor, editor.is_dirty]).toEqual([true, true]);
  expect([!!(await editor.save_before_reload()), stored()]).toEqual([true, 'typed']);
});
