/*
 * Drives the computed view editor against a test server with a database of its own, from an
 * unsaved view to its code, runs, fields and preview. Tests open the editor on a new record, act
 * through its public methods, and compare its state with the requests sent and the records stored.
 * Faults added to the server cut off or replace answers, which shows what a second attempt does.
 * Saving and mounting the preview are separate steps, so the tests wait for the preview before
 * they use it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { in_browser } from '../../design/testing';
import { declare_environment } from '../../expr/environment';
import type { Record } from '../../records/record/record';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { snack_texts } from '../../session/testing';
import { code_of, requests } from '../testing';
import type { ComputedViewEditorScreen } from './computed-view-editor';
import { title_of } from './fields';

with_server();
beforeEach(async () => void (await in_browser()));
afterEach(() => declare_environment('native'));

/**
 * Leaves the view unsaved, so that each test decides when and under which faults it is created.
 */
async function open_new(title = 'Turnover') {
  const editor = await open_view<ComputedViewEditorScreen>(connection, 308);
  shown(editor).set_value('name', 'turnover');
  shown(editor).set_value('title', title);
  return editor;
}
const shown = (editor: ComputedViewEditorScreen) => editor.active_record as Record;
const made = () => server.world.db.all('portal.computed.view');

test('a new computed view gets a field for each key of its data, and shows its rows', async () => {
  const editor = await open_new();
  // A new view has no id to run, so runCode returns false before it sends anything.
  expect([await editor.runCode(), requests('/run')]).toEqual([false, []]);
  const id = await editor.saveView();
  // saveView returns before the preview and the code file have loaded, and the next steps need
  // both.
  await until(() => editor.previewScreen && editor.canEdit('main.py'));
  const preview = editor.previewScreen!;
  await settled(preview);
  expect([id, editor.isNewView, made().length, preview.fields]).toEqual([901, false, 1, []]);

  editor.onCodeChange("def run(query):\n    return [{'name': 'Harbour', 'net_amount': 12.5}]\n");
  await editor.runCode();
  // Both keys lack a field, and there are no orphan fields or type hints, so the drift is 2 + 0 +
  // 0 = 2.
  expect([editor.missingKeys, editor.runCalls, editor.driftCount]).toEqual([
    [
      { key: 'name', inferred: 'char' },
      { key: 'net_amount', inferred: 'float' },
    ],
    ['data', 'count'],
    2,
  ]);
  await editor.addAllMissingFields();
  await settled(preview);
  const named = preview.fields.map(({ name, description, type }) => [name, description, type]);
  expect(named).toEqual([
    ['name', 'Name', 'char'],
    ['net_amount', 'Net Amount', 'float'],
  ]);
  // Each added field drops its key from the stored contract, so the drift falls to 0 without
  // another run.
  expect([editor.driftCount, preview.data.records.map(row => row.get_value('net_amount'))]).toEqual([
    0,
    [12.5],
  ]);
  // The second removal returns false because the reloaded preview no longer finds a field of that
  // name.
  expect(await editor.removeField('net_amount')).toBe(true);
  await settled(preview);
  expect([await editor.removeField('net_amount'), editor.excludedFieldTypes]).toEqual([
    false,
    ['one2many', 'attachments'],
  ]);
});

test('the "fields" tab switches the preview to design mode', async () => {
  const editor = await open_new();
  await editor.saveView();
  await until(() => editor.previewScreen);
  const mode = () => [editor.centerView, (editor.previewScreen!.editor as any).design_mode];
  editor.setLeftTab('fields');
  expect(mode()).toEqual(['preview', true]);
  // The left tab stays on "fields" here, which is why returning to the preview turns design mode
  // on again.
  editor.setCenterView('code');
  expect(mode()).toEqual(['code', false]);
  editor.setCenterView('preview');
  await editor.reload_data();
  expect(mode()).toEqual(['preview', true]);
});

test('a view that was created but could not be opened is not created again', async () => {
  const editor = await open_new();
  // The creation itself gets through, and only loading the new record fails.
  server.world.faults.add({ path: '/data/get', drop: true });
  await editor.saveView();
  server.world.faults.clear();
  expect([made().length, editor.isNewView]).toEqual([1, true]);
  shown(editor).set_value('title', 'Changed since');
  expect(await editor.saveView()).toBe(made()[0]!.id);
  expect([made().length, shown(editor).id, shown(editor).get_value('title')]).toEqual([
    1,
    made()[0]!.id,
    'Changed since',
  ]);
  // The second save only opens the view. The title typed after sending is carried over as an
  // unsaved edit, while the name counts as stored.
  expect(shown(editor)._changed).toEqual({ title: true });
});

test('a view is not created twice if the first answer is lost, and a refusal shows its reason', async () => {
  const editor = await open_new();
  // The server creates the view and then loses the answer, so the second attempt has to find it by
  // a search.
  server.world.faults.add({ path: '*/new_computed_view', drop: 'after', times: 1 });
  expect(await editor.saveView()).toBe(false);
  expect(await editor.saveView()).toBe(made()[0]!.id);
  expect(made()).toHaveLength(1);

  await editor.do_search({ current_search: [] });
  shown(editor).set_values({ name: 'x', title: 'y' });
  server.world.faults.add({ path: '*/new_computed_view', body: { error: 'No more views' }, times: 1 });
  expect([await editor.saveView(), snack_texts(connection)]).toEqual([
    false,
    expect.arrayContaining(['No more views']),
  ]);
});

test('a run shows the error of the code, and does not start if a file can not be saved', async () => {
  const editor = await open_new();
  await editor.saveView();
  await until(() => editor.canEdit('main.py'));
  editor.onCodeChange("def run(query):\n    raise ValueError('no rate')\n");
  await editor.runCode();
  expect(editor.runResult).toMatchObject({ success: false, error: 'no rate' });
  // With the file upload cut off, the run must stop before the server executes the older code that
  // it still holds.
  server.world.faults.add({ path: '*/file', method: 'PUT', drop: true });
  editor.onCodeChange('better');
  await editor.runCode();
  expect(editor.runResult).toEqual({ success: false, error: 'Could not save main.py' });
  expect(code_of('transformer', made()[0]!.source_transformer).text('main.py')).toContain('no rate');
  // Two underscores in a row give an empty part, so "a__b" becomes "A  B" with two spaces.
  expect(['total_amount', 'a__b', 'x'].map(title_of)).toEqual(['Total Amount', 'A  B', 'X']);
});
