/*
 * Drives the code editor screen against a simulated server and checks both sides: what the editor
 * holds (tabs, contents, changed files) and what the server has stored. Tests open a record, type
 * or run something, and often add faults that refuse, delay, hold or lose a request. A fault with
 * `times` ends by itself, while others last until they are cleared, so their place between the
 * calls matters. The common theme is that unsaved text is neither lost nor written over somebody
 * else's work.
 */
import { expect, test } from 'vitest';
import { connection, server, with_server } from '../../screens/testing';
import { renew_session } from '../../session/session-owner';
import { snack_texts } from '../../session/testing';
import { code_of, open_editor, requests, turn_to } from '../testing';
import type { CodeEditorScreen } from './code-editor';

with_server('rita@example.com');

const open_sale = () => open_editor<CodeEditorScreen>(300, 1);
/**
 * The server's copy. Comparing with it tells what was really saved from what the editor merely
 * shows.
 */
const sale = () => code_of('portal-models', 1);
/**
 * `onCodeChange` takes no path, so the file has to be opened first to become the active one.
 */
async function type(editor: CodeEditorScreen, path: string, text: string) {
  await editor.openFile(path);
  editor.onCodeChange(text);
}

test('two files can be edited, tested, committed and reverted', async () => {
  const editor = await open_sale();
  await expect.poll(() => editor.modelContextName).toBe('sale');
  expect([editor.files, editor.folders, editor.openTabs]).toEqual([
    ['helpers.py', 'methods.py', 'tests/test_methods.py'],
    ['tests'],
    ['methods.py'],
  ]);
  await type(editor, 'methods.py', "def greet(record):\n    return 'Hello again'\n");
  await type(editor, 'helpers.py', 'RATE = 10\n');
  expect([editor.is_dirty, [...editor.dirtyFiles]]).toEqual([true, ['methods.py', 'helpers.py']]);
  // Nothing was saved explicitly. The run has to save both changed files first, as the clean state
  // and the server's copy show below.
  await editor.runTests();
  expect(editor.output?.tests?.map(({ result }) => result)).toEqual(['pass', 'fail']);
  expect([editor.is_dirty, sale().text('helpers.py')]).toEqual([false, 'RATE = 10\n']);
  await editor.runCode();
  expect(editor.output).toEqual({ success: true, result: 'Hello again' });
  // A 204 has no content. The editor should then show no output and no error, instead of keeping
  // the last result.
  server.world.faults.add({ path: '*/run', status: 204, times: 1 });
  await editor.runCode();
  expect([editor.output, snack_texts(connection)]).toEqual([null, []]);

  // A message of blanks is refused, and the blanks around a real one are trimmed, as the history
  // below shows.
  expect([await editor.commitChanges('  '), await editor.commitChanges(' New rate ')]).toEqual([false, true]);
  expect(editor.commitHistory.map(({ message }) => message)).toEqual(['New rate', 'First version']);
  await editor.loadCommitDetail(editor.commitHistory[0].sha);
  expect(editor.commitDetail?.diff).toContain('-RATE = 21\n+RATE = 10');
  // Unsaved text in a file that the revert changes: it must give way, and the file's tab closes.
  await type(editor, 'helpers.py', 'a slip');
  // The history starts with the newest commit, so index 1 is 'First version', in which RATE was
  // still 21.
  expect(await editor.revertToCommit(editor.commitHistory[1].sha)).toBe(true);
  expect([sale().text('helpers.py'), editor.openTabs, editor.is_dirty]).toEqual([
    'RATE = 21\n',
    ['methods.py'],
    false,
  ]);
  expect(await editor.commitChanges('Nothing new')).toBe(true);
});

test('an empty file opens, also at an earlier commit', async () => {
  sale().write('helpers.py', '', '');
  const editor = await open_sale();
  await editor.openFile('helpers.py');
  // The empty string is falsy, so this catches code that takes an empty file for one that has not
  // loaded.
  expect([editor.fileContents['helpers.py'], editor.canEdit('helpers.py')]).toEqual(['', true]);
  sale().commit('Nothing left');
  await editor.loadFileAtCommit(sale().last.sha);
  expect(editor.fileAtContent?.content).toBe('');
});

test('a failed save keeps the file marked as changed, and stops the run that needed it', async () => {
  const editor = await open_sale();
  await type(editor, 'methods.py', 'typed');
  // Has no `times`, so both the run and the record save below meet the refusal.
  server.world.faults.add({ path: '*/file', method: 'PUT', body: { error: 'Locked' } });
  await editor.runCode();
  expect(editor.output).toEqual({ success: false, error: 'Could not save methods.py' });
  expect(await editor.saveRecord()).toBe(false);
  // Neither request was sent: code is saved before the run or the record, and a failure there
  // stops the rest. The file stays marked as changed.
  expect([requests('/run'), requests('/data/save'), [...editor.dirtyFiles]]).toEqual([
    [],
    [],
    ['methods.py'],
  ]);
  expect(snack_texts(connection)).toContain('Could not save methods.py');

  server.world.faults.clear();
  // Gives the record a change of its own, so the save has to store both the code and the field.
  editor.active_record && editor.active_record.set_value('name', 'Sales order');
  expect(await editor.saveRecord()).toHaveLength(1);
  expect([sale().text('methods.py'), server.world.db.get('portal.model', 1)!.name]).toEqual([
    'typed',
    'Sales order',
  ]);
  expect([editor.openTabs, editor.fileContents['methods.py']]).toEqual([['methods.py'], 'typed']);
});

test('text typed during a save stays marked as changed, and is saved last', async () => {
  const editor = await open_sale();
  // Keeps the first save under way until `release`, so that the next text is certain to be typed
  // during it.
  const save = server.world.faults.hold({ path: '*/file', method: 'PUT' });
  editor.onCodeChange('first');
  const first = editor.saveAll();
  await save.ready;
  editor.onCodeChange('second');
  const second = editor.saveFile('methods.py');
  save.release();
  await first;
  // The first save stored 'first' while the editor already holds 'second'. Clearing the mark here
  // would make the newer text look saved.
  expect([...editor.dirtyFiles]).toEqual(['methods.py']);
  await second;
  expect([editor.dirtyFiles.size, sale().text('methods.py')]).toEqual([0, 'second']);
});

test('reloading the record keeps unsaved code, and another record shows its own code', async () => {
  const editor = await open_sale();
  editor.onCodeChange('mine');
  // Both ways of reloading are tried, first with a working server and then with a refusing one.
  await editor.reload_data();
  await editor.reload_after_workflow();
  // A refused load gives the screen no records.
  server.world.faults.add({ path: '/data/get', error: 'Not now' });
  await editor.reload_data();
  await editor.reload_after_workflow();
  server.world.faults.clear();
  expect([editor.fileContents['methods.py'], editor.is_dirty]).toEqual(['mine', true]);

  // The unsaved text belongs to the first record and must not follow the editor to the next one.
  await turn_to(editor, 2);
  expect([editor.is_dirty, editor.fileContents['methods.py']]).toEqual([
    false,
    code_of('portal-models', 2).text('methods.py'),
  ]);
});

test('a file that failed to load is not overwritten, and a missing file can be created', async () => {
  const editor = await open_sale();
  // Only the first load fails, so opening the file again below succeeds.
  server.world.faults.add({ path: '*/file', method: 'GET', status: 500, times: 1 });
  await type(editor, 'helpers.py', 'typed blindly');
  await editor.saveAll();
  // The editor never saw the real text, so it must not save over it: the file can't be edited and
  // `saveAll` leaves it alone.
  expect([editor.canEdit('helpers.py'), sale().text('helpers.py')]).toEqual([false, 'RATE = 21\n']);
  await editor.openFile('helpers.py');
  expect(editor.fileContents['helpers.py']).toBe('RATE = 21\n');

  // Unlike a failed load, a file that does not exist has no text to lose, so typing into it and
  // saving creates it.
  code_of('portal-models', 3).files.delete('methods.py');
  await turn_to(editor, 3);
  editor.onCodeChange('new');
  await editor.saveAll();
  expect(code_of('portal-models', 3).text('methods.py')).toBe('new');
});

test('a package without its main file, or without any file, can get its first one', async () => {
  const package_of_party = code_of('portal-models', 2);
  package_of_party.files.delete('methods.py');
  const editor = await open_editor<CodeEditorScreen>(300, 2);
  // The main file gets a tab although it is missing, and its absence is not reported as an error.
  expect([editor.openTabs, snack_texts(connection)]).toEqual([['methods.py'], []]);

  package_of_party.files.clear();
  await editor.loadFiles();
  // A 404 for the list counts as a package without files, so the first file can be created.
  server.world.faults.add({ path: '*/files', status: 404 });
  expect(await editor.createFile('first.py')).toBe(true);
  expect(package_of_party.text('first.py')).toBe('');
  server.world.faults.clear();
  // After a 500 nobody knows which files exist, so creating one could overwrite something and has
  // to fail.
  server.world.faults.add({ path: '*/files', status: 500 });
  expect(await editor.createFile('helpers.py')).toBe(false);
});

test('creating or moving a file never overwrites another one', async () => {
  const editor = await open_sale();
  // Another user has created this file since the list was loaded.
  sale().write('notes/todo.py', 'theirs', '');
  expect(await editor.createFile(' \\notes\\todo.py')).toBe(false);
  server.world.faults.add({ path: '*/files', status: 404, times: 1 });
  // './helpers.py' is the same file as 'helpers.py', and it stays protected even though the list
  // request answers 404.
  expect(await editor.createFile('./helpers.py')).toBe(false);
  expect(await editor.createFolder('tests')).toBe(false);
  sale().write('tests/helpers.py', 'theirs', '');
  // The target was created after the editor loaded its list, so the list alone can't reveal the
  // clash.
  expect(await editor.moveFile('helpers.py', 'tests')).toBe(false);
  expect([sale().text('notes/todo.py'), sale().text('tests/helpers.py'), sale().text('helpers.py')]).toEqual([
    'theirs',
    'theirs',
    'RATE = 21\n',
  ]);

  await type(editor, 'helpers.py', 'unsaved');
  // The leading slash is dropped. The tab, the active file and the unsaved mark all move to
  // 'lib/helpers.py'.
  expect(await editor.moveFile('helpers.py', '/lib')).toBe(true);
  expect([editor.openTabs, editor.activeTab, [...editor.dirtyFiles]]).toEqual([
    ['methods.py', 'lib/helpers.py'],
    'lib/helpers.py',
    ['lib/helpers.py'],
  ]);
  // Deleting also drops the file's unsaved text, so the editor is clean again and falls back to
  // the remaining tab.
  expect(await editor.deleteFile('lib/helpers.py')).toBe(true);
  expect([editor.activeTab, editor.is_dirty, sale().files.has('lib/helpers.py')]).toEqual([
    'methods.py',
    false,
    false,
  ]);
});

test('moving, creating or deleting a file succeeds even if the answer is lost', async () => {
  const editor = await open_sale();
  await type(editor, 'helpers.py', 'unsaved');
  // With `drop: 'after'` the server does the work and then loses the answer, so the editor has to
  // find out that the step was done.
  server.world.faults.add({ path: '*/file/move', drop: 'after' });
  server.world.faults.add({ path: '*/file', method: 'DELETE', drop: 'after' });
  // Limited to one request, so that `saveAll` gets its answer at the end.
  server.world.faults.add({ path: '*/file', method: 'PUT', drop: 'after', times: 1 });
  expect(await editor.moveFile('helpers.py', 'lib')).toBe(true);
  expect(await editor.createFile('more.py')).toBe(true);
  expect(await editor.deleteFile('more.py')).toBe(true);
  await editor.saveAll();
  // The text was unsaved during the move, so it must be stored under the new path and not bring
  // the old file back.
  expect(sale().texts()).toMatchObject({ 'lib/helpers.py': 'unsaved' });
  expect(sale().files.has('helpers.py')).toBe(false);
});

test('uploads show in open tabs, and their names can not lead to another folder', async () => {
  const editor = await open_sale();
  const file = (name: string, text: string) => ({ name, readed: true, data: `data:;base64,${btoa(text)}` });
  await type(editor, 'helpers.py', 'older');
  // The data is an object instead of a data URL, so this upload is expected to fail without
  // stopping the others.
  const unreadable: any = { name: 'b.py', data: {} };
  // Only the last part of a name counts: 'x\helpers.py' becomes 'helpers.py' and '../c.py' becomes
  // 'c.py'. '..' leaves no usable name, so two succeed and two fail.
  const files = [file('x\\helpers.py', 'uploaded'), unreadable, file('../c.py', 'c'), file('..', 'd')];
  expect(await editor.uploadFiles(files)).toEqual({ ok: 2, failed: ['b.py', '..'] });
  expect([editor.fileContents['helpers.py'], editor.activeTab, editor.is_dirty]).toEqual([
    'uploaded',
    'c.py',
    false,
  ]);
  // The upload replaced the unsaved 'older'. Saving now must not write that text back over it.
  await editor.saveAll();
  expect([sale().text('helpers.py'), sale().text('c.py')]).toEqual(['uploaded', 'c']);
  // The snack's button restores the replaced text.
  connection.notifications.snack_queue.at(-1)!.runAction();
  expect(editor.fileContents['helpers.py']).toBe('older');
});

test('files that an agent has changed show at once, and unsaved text in other files stays', async () => {
  const editor = await open_sale();
  await type(editor, 'helpers.py', 'mine');
  await type(editor, 'methods.py', 'old thoughts');
  await editor.openFile('tests/test_methods.py');
  sale().write('methods.py', "def greet(record):\n    return 'by the agent'\n", '');
  sale().write('tests/test_methods.py', 'by the agent', '');
  // Slows the reload down, so the run below starts while the editor still holds 'old thoughts'.
  server.world.faults.add({ path: '*/file', method: 'GET', delay: 30 });
  editor.scheduleResetAndLoadFiles();
  // A run saves changed files first. Here it must not save 'old thoughts' over the agent's file,
  // as the result shows.
  await editor.runCode();
  expect(editor.output?.result).toBe('by the agent');
  // Polls a fresh copy, because the files arrive one by one after the delay.
  const contents = expect.poll(() => ({ ...editor.fileContents }));
  await contents.toMatchObject({
    'methods.py': "def greet(record):\n    return 'by the agent'\n",
    'tests/test_methods.py': 'by the agent',
    'helpers.py': 'mine',
  });
  expect(sale().text('helpers.py')).toBe('mine');
});

test('a closed tab keeps its unsaved text, which is not saved with the other files', async () => {
  const editor = await open_sale();
  await type(editor, 'helpers.py', 'half a thought');
  editor.closeTab('helpers.py');
  // Text in a closed tab is left out, so the server keeps RATE = 21. It also survives the reload
  // and returns when the file is opened.
  await editor.saveAll();
  await editor.reload_data();
  expect([editor.activeTab, sale().text('helpers.py')]).toEqual(['methods.py', 'RATE = 21\n']);
  await editor.openFile('helpers.py');
  expect([editor.fileContents['helpers.py'], editor.is_dirty]).toEqual(['half a thought', true]);
  editor.closeTab('helpers.py');
  // Discarding reaches text in closed tabs too; otherwise 'half a thought' would come back on the
  // next opening.
  await editor.discard_changes();
  await editor.openFile('helpers.py');
  expect([editor.fileContents['helpers.py'], editor.is_dirty]).toEqual(['RATE = 21\n', false]);
});

test('a save that still waits when its session ends is dropped', async () => {
  const editor = await open_sale();
  const save = server.world.faults.hold({ path: '*/file', method: 'PUT' });
  editor.onCodeChange('one');
  const first = editor.saveFile('methods.py');
  // 'one' is already on its way when the session ends, while 'two' is still queued behind it. The
  // first may finish, but the second must not run in the next user's session.
  await save.ready;
  editor.onCodeChange('two');
  const second = editor.saveFile('methods.py');
  connection.logout();
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  save.release();
  await first;
  expect([await second, sale().text('methods.py')]).toEqual([false, 'one']);
});

test('unsaved code can be saved in a renewed session, but not in that of another user', async () => {
  const editor = await open_sale();
  const sign_in = async (name: string) => {
    connection.logout();
    await connection.login({ email: `${name}@example.com`, password: 'demo' });
  };
  editor.onCodeChange('typed');
  // Kept from before the sign-out, because `renew_session` needs the old token and the new one.
  const { token } = connection;
  await sign_in('ana');
  // This call ties the new session to the old one, which is what allows the save. The second
  // sign-in below has no such call, so its save is refused and the server keeps 'typed'.
  renew_session(token, connection.token);
  expect([await editor.saveAll(), sale().text('methods.py')]).toEqual([true, 'typed']);
  editor.onCodeChange('not by Ben');
  await sign_in('ben');
  expect([await editor.saveAll(), sale().text('methods.py')]).toEqual([false, 'typed']);
});
