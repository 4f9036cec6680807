/*
 * Helpers for the tests of the code editor. They open an editor or turn it to another record, wait
 * until its active tab can be edited, and look into the test server's world for stored packages
 * and received requests.
 */
import type { Record } from '../records/record/record';
import '../web';
import { connection, open_view, server, settled, until } from '../screens/testing';
import type { CodeEditorScreen } from './code/code-editor';

/** Opens an editor for a record, and waits for its main file. */
export async function open_editor<T extends CodeEditorScreen>(view_id: number, id: number): Promise<T> {
  const editor = await open_view<T>(connection, view_id, { current_search: [['id', '=', id]] });
  await until(() => editor.canEdit(editor.activeTab) && !editor.historyLoading, 'the main file');
  return editor;
}

/** Shows another record in an open editor. */
export async function turn_to(editor: CodeEditorScreen, id: number): Promise<void> {
  await editor.do_search({ current_search: [['id', '=', id]] });
  await settled(editor);
  // The id is compared too, because the former record's tab could pass `canEdit` by itself.
  await until(() => (editor.active_record as Record).id === id && editor.canEdit(editor.activeTab));
}

export const code_of = (prefix: string, id: number) => server.world.packages.find(prefix, id)!;
/**
 * The path is matched by its ending, so `/ai/plans/1` leaves out `/ai/plans/1/verifications/2`.
 */
export const requests = (path: string, method?: string) =>
  server.world.requests.filter(
    request => request.path.endsWith(path) && (!method || request.method === method),
  );
