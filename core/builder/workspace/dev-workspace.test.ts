/*
 * Drives the workspace screen against a test server and compares what the screen shows with what
 * the server has stored. Paths start with the key of a root: m:1 is the first model, p:1 the first
 * package, and x:1 stands for a root that does not exist. Tests prepare or inspect code on the
 * server directly, past the workspace, and inject faults or hold requests to fix the order of
 * events. Most open the workspace through one helper that waits for the index, since later checks
 * depend on a settled state.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { phone_connection, snack_texts } from '../../session/testing';
import type { CodeEditorScreen } from '../code/code-editor';
import { code_of, open_editor, requests } from '../testing';
import type { DevWorkspaceScreen } from './dev-workspace';
import { devWorkspacePath } from './roots';

with_server('rita@example.com');
afterEach(() => {
  // Some tests stub confirm or the location and switch to the web. Left in place, a stubbed link
  // could make the next test open a root that it did not ask for.
  vi.unstubAllGlobals();
  declare_environment('native');
});

async function open_workspace(): Promise<DevWorkspaceScreen> {
  const workspace = await open_view<DevWorkspaceScreen>(connection, 309);
  // The models can be listed while the changes are still loading. Waiting for both keeps checks of
  // the changed roots from running too early.
  await until(() => workspace.models.length && !workspace.changesLoading, 'the index');
  return workspace;
}
async function type(workspace: DevWorkspaceScreen, path: string, text: string) {
  // The change that follows names no path and goes to the active tab, so the file has to be open
  // first.
  await workspace.openFile(path);
  workspace.onCodeChange(text);
}
/**
 * A function, not a constant, so that the code is looked up on the server when a test needs it and
 * not when the module loads.
 */
const sale = () => code_of('portal-models', 1);
const party = () => code_of('portal-models', 2);
const dates = () => code_of('package', 1);

test('files of a model and a package are found among 2,000, and committed together', async () => {
  // The remainder spreads the files over models 1 to 3. For 1999 it is 1, which gives model 2, so
  // the file looked for below is m:2/parts/part_1999.py.
  for (let count = 0; count < 2000; count++)
    code_of('portal-models', 1 + (count % 3)).write(`parts/part_${count}.py`, `PART = ${count}\n`, '');
  // Committed before the workspace opens. Otherwise the new files would count as changes and the
  // list of changed roots would not start empty.
  for (const id of [1, 2, 3]) code_of('portal-models', id).commit('Parts');
  const workspace = await open_workspace();
  expect(workspace.changedRoots).toEqual([]);

  const queries = ['p', 'pa', 'par', 'part', 'part_1', 'part_19', 'part_199', 'part_1999'];
  // Runs before the clock starts, so that work done only for the first query does not distort the
  // time per key press.
  workspace.quickOpenResults('first');
  const start = performance.now();
  // The queries grow as if typed. The results of the last one are kept, and of these the first
  // hit.
  const [found] = queries.map(query => workspace.quickOpenResults(query)).at(-1)!;
  console.info(`A key press in quick open: ${((performance.now() - start) / queries.length).toFixed(1)} ms`);
  workspace.pickQuickOpen(found);
  await until(() => workspace.canEdit('m:2/parts/part_1999.py'));

  await workspace.searchContentsFor('RATE = 21');
  // The 2,000 parts alone would not exceed the limit, so this also proves that the models' own
  // files are searched.
  expect(workspace.searchFilesScanned).toBeGreaterThan(2000);
  expect(workspace.groupedSearchResults().map(({ label }) => label)).toEqual(['Sale', 'Party', 'Product']);
  workspace.openSearchHit(workspace.searchResults[0]!);
  await until(() => workspace.canEdit('m:1/helpers.py'));
  expect(workspace.revealTarget).toMatchObject({ path: 'm:1/helpers.py', line: 1 });

  // Opening the hit made helpers.py the active tab, so this text goes there.
  workspace.onCodeChange('RATE = 10\n');
  await type(workspace, 'p:1/__init__.py', 'VERSION = 2\n');
  expect([[...workspace.dirtyFiles], workspace.tabLabel('p:1/__init__.py')]).toEqual([
    ['m:1/helpers.py', 'p:1/__init__.py'],
    '__init__.py · dates',
  ]);
  // Nothing was saved before, so the commit itself has to save both files. The unknown root is
  // left out, which gives two results for three keys, and the spaces around the message are
  // trimmed.
  const results = await workspace.commitRoots(['m:1', 'p:1', 'x:1'], ' New rate ');
  expect(results?.map(({ status }: any) => status)).toEqual(['ok', 'ok']);
  expect([sale().last.message, sale().text('helpers.py'), dates().text('__init__.py')]).toEqual([
    'New rate',
    'RATE = 10\n',
    'VERSION = 2\n',
  ]);
  expect([workspace.is_dirty, workspace.changedRoots]).toEqual([false, []]);
});

test('an unusable index shows an error and keeps the listed models', async () => {
  const workspace = await open_workspace();
  const { models } = workspace;
  // An error text from the server is shown as it is, whether it comes as a fault or in the body.
  // Answers of the wrong form get the general message.
  for (const [fault, message] of [
    [{ body: [] }, 'Could not load the workspace'],
    [{ error: 'Not now' }, 'Not now'],
    [{ body: { error: 'Being rebuilt' } }, 'Being rebuilt'],
    [{ html: '<h1>Sign in</h1>' }, 'Could not load the workspace'],
  ] as [any, string][]) {
    // The fault is used up by the one load that follows, so each round meets only its own fault
    // and the load after the loop succeeds.
    server.world.faults.add({ path: '/dev-workspace/index', times: 1, ...fault });
    await workspace.loadIndex();
    expect([workspace.indexError, workspace.models, workspace.indexLoading]).toEqual([
      message,
      models,
      false,
    ]);
  }
  await workspace.loadIndex();
  expect(workspace.indexError).toBe(null);

  // Null in place of either list is accepted as empty and clears the models, unlike the unusable
  // answers above, which keep them.
  server.world.faults.add({ path: '/dev-workspace/index', times: 1, body: { models: null, packages: null } });
  await workspace.loadIndex();
  expect([workspace.indexError, workspace.models, workspace.packages]).toEqual([null, [], []]);
});

test('missing code of a root is created on the server once, or an error shows', async () => {
  const workspace = await open_workspace();
  // Only the first request for the files fails. The workspace then has the code created and asks
  // again, which succeeds.
  server.world.faults.add({ path: '/portal-models/1/files', status: 500, times: 1 });
  await workspace.loadRootFiles('m:1');
  expect(workspace.roots['m:1']).toMatchObject({ loaded: true, error: null, dirs: ['tests'] });
  // This fault and the next one stay, so creating the code does not help. The error shown is that
  // of the files, not that of the failed creation.
  server.world.faults.add({ path: '/package/1/files', body: { error: 'Locked' } });
  server.world.faults.add({ path: '*/ensure', status: 500 });
  await workspace.loadRootFiles('p:1');
  expect(workspace.roots['p:1']).toMatchObject({ loaded: false, loading: false, error: 'Locked' });
  // One request for each of the two roots, so a failed creation is not repeated. The unknown root
  // below must not add a third.
  expect(requests('/ensure')).toHaveLength(2);
  await workspace.loadRootFiles('x:1');
  expect(workspace.roots['x:1']).toMatchObject({ loading: false, error: 'Unknown workspace root x:1' });
  expect(requests('/ensure')).toHaveLength(2);
});

test('a model without code can be edited as soon as the server has created its code', async () => {
  const workspace = await open_workspace();
  // The pattern covers both the single file and the list of files, so the model looks as if it had
  // no code at all.
  const no_code = '/portal-models/3/file*';
  server.world.faults.add({ path: no_code, status: 404 });
  const ensured = server.world.faults.hold('*/ensure', 'request');
  workspace.openRoot('m:3');
  await ensured.ready;
  // These requests have to be made while the 404 is in force. If it were cleared sooner they could
  // succeed, and the test would not show that the file is loaded again after the creation.
  await until(() => requests('/file').length && requests('/files').length === 2, 'the search for the file');
  server.world.faults.clear(no_code);
  ensured.release();
  await until(() => workspace.canEdit('m:3/methods.py'), 'the main file');
  workspace.onCodeChange('first code');
  expect([await workspace.saveAll(), code_of('portal-models', 3).text('methods.py')]).toEqual([
    true,
    'first code',
  ]);
  // The failed attempts before the code existed are expected and must not be reported to the user.
  expect(snack_texts(connection)).toEqual([]);
});

test('the filter of the tree finds roots by name, symbol and file', async () => {
  const workspace = await open_workspace();
  // Sets the filter and returns two lists of names, first the models and then the packages.
  const names = (filter: string) => {
    workspace.setTreeFilter(filter);
    return (['model', 'package'] as const).map(kind => workspace.filteredRoots(kind).map(({ name }) => name));
  };
  // Case and surrounding spaces do not matter.
  expect(names('  SALE ')).toEqual([['Sale'], []]);
  expect(names('greet')[0]).toHaveLength(3);
  expect(names('blocks.html')).toEqual([[], ['Letter blocks']]);
  // The model is listed because of a symbol in it, not because of its own name, and the result
  // tells the two apart.
  expect(workspace.rootMatches(workspace.models[0]!, 'greet')).toMatchObject({
    self: false,
    symbols: [{ name: 'greet' }],
  });
  const { methods, extraFiles } = workspace.codeSummary(workspace.models[0]!);
  // The model also has methods.py and tests/test_methods.py, but neither counts as an extra file.
  expect([methods.length, extraFiles]).toEqual([1, ['helpers.py']]);
});

test('closing a tab with unsaved text asks first, and opening it again loads the file', async () => {
  const workspace = await open_workspace();
  await type(workspace, 'm:1/helpers.py', 'typed');
  // False stands for a user who declines. The tab and its text must then stay; the answer is
  // changed to true further down.
  const confirm = vi.fn(() => false);
  vi.stubGlobal('confirm', confirm);
  declare_environment('web');
  workspace.closeTab('m:1/helpers.py');
  expect(confirm).toHaveBeenCalledWith('Discard unsaved changes to Sale — helpers.py?');
  expect([workspace.openTabs, workspace.is_dirty]).toEqual([['m:1/helpers.py'], true]);
  confirm.mockReturnValue(true);
  workspace.closeTab('m:1/helpers.py');
  expect([workspace.openTabs, workspace.is_dirty]).toEqual([[], false]);
  await workspace.openFile('m:1/helpers.py');
  // The server's text and not "typed", which shows that closing the tab really dropped the unsaved
  // text.
  expect(workspace.fileContents['m:1/helpers.py']).toBe('RATE = 21\n');
});

test('files are not overwritten unseen, and commits and tests stop if a file can not be saved', async () => {
  const workspace = await open_workspace();
  expect(await workspace.createFile('m:1/helpers.py')).toBe(false);
  // The file can't be loaded, so the text typed next is not based on what the server has. Saving
  // it has to fail and leave the server's text alone.
  server.world.faults.add({ path: '*/file', method: 'GET', status: 500, times: 1 });
  await type(workspace, 'm:1/helpers.py', 'typed blindly');
  expect(await workspace.saveFile('m:1/helpers.py')).toBe(false);
  expect(sale().text('helpers.py')).toBe('RATE = 21\n');

  await type(workspace, 'm:1/helpers.py', 'first');
  // The delay leaves time to type "second" while "first" is being saved.
  server.world.faults.add({ path: '*/file', method: 'PUT', delay: 60, times: 1 });
  const saved = workspace.saveFile('m:1/helpers.py');
  // Typing before the request is made could change the text that it sends.
  await until(() => requests('/file', 'PUT').length);
  workspace.onCodeChange('second');
  // The save succeeds for "first", but the file stays dirty because its text has changed since.
  expect([await saved, [...workspace.dirtyFiles]]).toEqual([true, ['m:1/helpers.py']]);

  // Stays in force for the rest of the test, so both the commit and the test run meet it when they
  // save first.
  server.world.faults.add({ path: '*/file', method: 'PUT', body: { error: 'Locked' } });
  expect(await workspace.commitRoots(['m:1'], 'Without the second')).toBe(null);
  expect([requests('/dev-workspace/commit'), snack_texts(connection)]).toEqual([
    [],
    ["The server's answer can't be used. Try again later.", 'Could not save Sale — helpers.py'],
  ]);
  await workspace.runTests();
  expect(workspace.output).toEqual({
    success: false,
    error: 'Could not save Sale — helpers.py',
    isTestResult: true,
  });
});

test('files can be created, moved, uploaded and deleted within their root', async () => {
  const workspace = await open_workspace();
  // Without a root in the path or as an argument, there is nowhere to create the file.
  expect(await workspace.createFile('src/x.py')).toBe(false);
  await workspace.openFile('p:1/__init__.py');
  expect(await workspace.createFile('m:1/src/x.py')).toBe(true);
  expect(await workspace.createFile('src/y.py', 'p:1')).toBe(true);
  expect([workspace.activeTab, workspace.changedRootKeys]).toEqual(['p:1/src/y.py', ['m:1', 'p:1']]);
  workspace.onCodeChange('moves along');
  // A file can't move to another root. A target without a key, as in the next call, is a folder in
  // the file's own root.
  expect(await workspace.moveFile('p:1/src/y.py', 'm:1/src')).toBe(false);
  expect(await workspace.moveFile('p:1/src/y.py', 'lib')).toBe(true);
  // The open tab and its unsaved text follow the file to its new path.
  expect([workspace.activeTab, [...workspace.dirtyFiles]]).toEqual(['p:1/lib/y.py', ['p:1/lib/y.py']]);
  const file = (name: string) => ({ name, readed: true, data: `data:;base64,${btoa('up')}` });
  // A name of nothing but slashes leaves no file name. It is reported as failed and does not stop
  // the other upload.
  expect(await workspace.uploadFiles([file('a.py'), file('///')], 'm:1/src')).toEqual({
    ok: 1,
    failed: ['///'],
  });
  // The main file of a model can't be deleted, while an ordinary file can.
  expect(await workspace.deleteFile('m:1/methods.py')).toBe(false);
  expect(await workspace.deleteFile('m:1/src/x.py')).toBe(true);
  expect(workspace.roots['m:1']!.files).toEqual([
    'helpers.py',
    'methods.py',
    'src/a.py',
    'tests/test_methods.py',
  ]);
  // An unknown root is rejected with an error, whereas a path without a root above only gives
  // false.
  await expect(workspace.createFile('a.py', 'x:1')).rejects.toThrow('Unknown workspace root x:1');
});

test('a revert changes the root whose commits are shown, and updates its tabs', async () => {
  // Gives the model a second commit that adds one file and changes another, so that going back to
  // the first has to remove one and restore the other.
  sale().write('later.py', 'later', '');
  sale().write('helpers.py', 'RATE = 10\n', '');
  sale().commit('Second');
  const workspace = await open_workspace();
  await type(workspace, 'm:2/helpers.py', 'kept');
  await workspace.openFile('m:1/later.py');
  await type(workspace, 'm:1/methods.py', 'typed');
  // Typed last, so this tab is active and the history panel opens with the commits of its root.
  await type(workspace, 'm:1/helpers.py', 'typed');
  workspace.toggleHistoryPanel();
  await until(() => workspace.commitHistory.length === 2);
  // The newest commit comes first, so the second entry is the oldest one.
  const first = workspace.commitHistory[1].sha;

  // The commits of the other root are still loading.
  const history = server.world.faults.hold('/portal-models/2/history');
  // The active tab now belongs to m:2 while the commits shown are still those of m:1. The revert
  // has to go by the commits.
  workspace.setActiveTab('m:2/helpers.py');
  await history.ready;
  await workspace.loadCommitDetail(workspace.commitHistory[0].sha);
  expect(workspace.commitDetail?.diff).toContain('+RATE = 10');
  // Started before the other history is released. Awaiting it first would not show what happens if
  // the shown root changes during the revert.
  const reverting = workspace.revertToCommit(first);
  history.release();
  expect(await reverting).toBe(true);
  expect([sale().text('helpers.py'), party().commits.length]).toEqual(['RATE = 21\n', 1]);
  // The texts typed in m:1 are replaced by the revert, but the one in m:2 is not touched.
  expect([workspace.historyRootKey, [...workspace.dirtyFiles]]).toEqual(['m:2', ['m:2/helpers.py']]);
  // later.py does not exist in the first commit, so its tab is closed.
  expect(workspace.openTabs).toEqual(['m:2/helpers.py', 'm:1/methods.py', 'm:1/helpers.py']);
  expect(workspace.fileContents).toMatchObject({ 'm:1/helpers.py': 'RATE = 21\n', 'm:2/helpers.py': 'kept' });

  // The revert succeeds, but its files can't be loaded.
  workspace.setActiveTab('m:1/helpers.py');
  await until(() => workspace.historyRootKey === 'm:1');
  server.world.faults.add({ path: '*/file', method: 'GET', status: 500 });
  expect(await workspace.revertToCommit(first)).toBe(true);
  // The revert counts as done, but the text in the tab may be outdated. It can't be edited until
  // it has been loaded again.
  expect(workspace.canEdit('m:1/helpers.py')).toBe(false);
  server.world.faults.clear();
  await workspace.openFile('m:1/helpers.py');
  expect(workspace.canEdit('m:1/helpers.py')).toBe(true);
});

test('editors link to the workspace if the menu of the user has it', async () => {
  const dora = await phone_connection(server.url);
  declare_environment('web');
  await dora.login({ email: 'dora@example.com', password: 'demo' });
  dora.setRouter({ routes: dora.routes, navigate: false });
  // The link names the root by the same key that the workspace uses, with its colon encoded.
  expect(devWorkspacePath(dora, 'model', 1)).toBe('/dev_workspace?ws_open=m%3A1');
});

test('a link opens a root at a line, and the fields of a model are loaded once', async () => {
  // Has to be in place before the workspace opens, since that is when the link is read.
  vi.stubGlobal('location', { search: '?ws_open=p%3A1&ws_line=1' });
  declare_environment('web');
  const workspace = await open_workspace();
  await until(() => workspace.canEdit('p:1/__init__.py'));
  expect(workspace.revealTarget?.line).toBe(1);

  // Two calls at the same time and one afterwards lead to a single request, as counted below.
  await Promise.all([workspace.loadModelFields('party'), workspace.loadModelFields('party')]);
  await workspace.loadModelFields('party');
  expect(workspace.modelFields.party).toMatchObject({ modelName: 'party', source: 'model' });
  expect(requests('/models/party/fields')).toHaveLength(1);
  await workspace.loadModelFields('nothing');
  // The error is kept under the name that was asked for, in place of the fields.
  expect(workspace.modelFields.nothing).toEqual({ error: 'There is no model nothing' });
  expect(await workspace.openModelView(workspace.findModelByRef('models.party')!)).toBe(true);
  expect(workspace.current_modals.map(({ id }) => id)).toEqual([10]);
});

test('a link also opens its root if the workspace is open already', async () => {
  const workspace = await open_workspace();
  await type(workspace, 'm:1/helpers.py', 'typed');
  const view = await connection.ensureRouteDefinition(309);
  // Imitates following a link. The group has to return the workspace that is already open, or the
  // unsaved text in it would be left behind in another screen.
  const follow = (open: string, line?: string) =>
    workspace.group.addScreen(view as any, false, { current_search: [], workspace: { open, line } });
  expect(follow('p:1', '1')).toBe(workspace);
  await until(() => workspace.activeTab === 'p:1/__init__.py', 'the package');
  expect([workspace.revealTarget?.line, workspace.is_dirty]).toEqual([1, true]);
  // Without a line or a file, the link leads to the main file of the model.
  follow('m:2');
  await until(() => workspace.canEdit('m:2/methods.py'), 'the model');
});

test('the editor of a package and the workspace never overwrite newer text of each other', async () => {
  const workspace = await open_workspace();
  // Shows the same code as the root m:1 but names files without the key, so methods.py here is
  // m:1/methods.py in the workspace.
  const editor = await open_editor<CodeEditorScreen>(300, 1);
  for (const rel of ['methods.py', 'helpers.py']) {
    await workspace.openFile(`m:1/${rel}`);
    await editor.openFile(rel);
  }
  editor.onCodeChange('by the editor');
  await editor.saveAll();
  // The workspace had no unsaved text in this file, so it takes over the saved one without asking.
  expect(workspace.fileContents['m:1/helpers.py']).toBe('by the editor');

  // Both have unsaved text. The text that is saved wins, and the other one can be restored.
  workspace.onCodeChange('by the workspace');
  editor.onCodeChange('by the editor again');
  await workspace.saveAll();
  expect([editor.fileContents['helpers.py'], editor.is_dirty]).toEqual(['by the workspace', false]);
  // Runs the action of the latest message, which brings back the text that the save replaced. It
  // counts as unsaved again.
  connection.notifications.snack_queue.at(-1)!.runAction();
  expect([editor.fileContents['helpers.py'], editor.is_dirty]).toEqual(['by the editor again', true]);

  // The file moves on the server, so the editor's tab has to follow along with the text just
  // restored.
  expect(await workspace.moveFile('m:1/helpers.py', 'lib')).toBe(true);
  expect([editor.openTabs, [...editor.dirtyFiles]]).toEqual([
    ['methods.py', 'lib/helpers.py'],
    ['lib/helpers.py'],
  ]);
  // The moved file was never committed. The revert removes it and brings helpers.py back at its
  // old path.
  await editor.revertToCommit(editor.commitHistory[0]!.sha);
  await until(() => !workspace.openTabs.includes('m:1/lib/helpers.py'), 'the tab of a file that is gone');
  expect([sale().text('helpers.py'), workspace.is_dirty]).toEqual(['RATE = 21\n', false]);
});

test('refreshing the workspace saves unsaved text or discards it, as the user chooses', async () => {
  const workspace = await open_workspace();
  // Asks for a reload and presses the named button of the dialog that appears last. Awaiting the
  // callback makes sure that the refresh is over before the checks.
  const answer = async (name: string) => {
    await workspace.request_reload();
    const dialog = connection.notifications.dialog_queue.at(-1)!;
    await dialog.callbackWrapper(dialog.actions.find(each => each.name === name)!.callback);
  };
  await type(workspace, 'm:1/helpers.py', 'typed');
  await answer('Save & refresh');
  expect([workspace.is_dirty, sale().text('helpers.py')]).toEqual([false, 'typed']);
  // The tab is still active after the refresh, so the text can be changed without opening the file
  // again.
  workspace.onCodeChange('a slip');
  await answer('Discard & refresh');
  // The text saved in the first round is the one that returns, not the "RATE = 21" that the file
  // began with.
  expect([workspace.is_dirty, workspace.fileContents['m:1/helpers.py']]).toEqual([false, 'typed']);
});
