/*
 * Runs the scenario and agent tool editors against a test server. The first tests follow a run
 * from code to stored result, and check when the environment blocks scenarios. The last one
 * follows a new agent tool through its first two saves. Much of the work happens in the
 * background, so the tests wait with `until` before they check it.
 */
import { expect, test } from 'vitest';
import type { Record } from '../../records/record/record';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import type { AgentToolEditorScreen } from '../agent-tool/agent-tool-editor';
import { code_of, open_editor } from '../testing';
import type { ScenarioEditorScreen } from './scenario-editor';

with_server('rita@example.com');

test('a scenario can be run, and the results of earlier runs can be shown again', async () => {
  const editor = await open_editor<ScenarioEditorScreen>(304, 1);
  // Reading a file that doesn't exist raises an error before the assertion is decided, so the
  // result is 'error' and not 'fail'.
  editor.onCodeChange("def test_sale():\n    assert 'nowhere' in read('gone.py')\n");
  const output = await editor.runScenario();
  expect(output?.tests).toMatchObject([{ test: 'test_sale', result: 'error', error: 'No file gone.py' }]);
  await until(() => editor.runs.length);
  expect([editor.runs.length, editor.testEnvironment, editor.runBlockedByEnv]).toEqual([1, true, false]);
  // Clears the output of the run itself, so the next check can only pass with what
  // `showRunResults` has put there.
  editor.clearOutput();
  editor.showRunResults(editor.runs[0]);
  expect(editor.output).toMatchObject({ summary: '0 of 1 passed', tests: [{ result: 'error' }] });
});

// Only a refusal is taken as a no. After a server error or a lost connection the answer is
// unknown, and scenarios aren't blocked.
test.each([
  ['refuses to say', { status: 404 }, true],
  ['fails to say', { status: 500 }, false],
  ['does not answer', { drop: true }, false],
])(
  'scenarios are blocked if the server %s whether it is a test environment',
  async (_case, fault, blocked) => {
    // Set before the editor opens, because `loadFiles` asks for the environment too.
    server.world.faults.add({ path: '/scenario-package/env', ...fault });
    const editor = await open_editor<ScenarioEditorScreen>(304, 1);
    await editor._loadTestEnvironment();
    expect(editor.runBlockedByEnv).toBe(blocked);
  },
);

test('a new agent tool is marked as custom, and gets its code with the first save', async () => {
  const editor = await open_view<AgentToolEditorScreen>(connection, 303);
  const record = () => editor.active_record as Record;
  await until(() => record()._changed.custom_tool);
  expect([editor.isNewTool, editor.files, editor.prompt_open]).toEqual([true, [], true]);
  record().set_value('name', 'Weather');
  expect(await editor.saveTool()).toHaveLength(1);
  // The tool's files exist only after the first save, so the code can't be edited earlier.
  await until(() => editor.canEdit('main.py'));
  const row = server.world.db.all('portal.agent.tool')[0] as any;
  editor.onCodeChange('mine');
  await editor.saveAll();
  // Checks the server's row instead of the editor, which shows that both the mark and the code
  // were really stored.
  expect([row.custom_tool, code_of('transformer', row.tool_code).text('main.py')]).toEqual([true, 'mine']);
});
