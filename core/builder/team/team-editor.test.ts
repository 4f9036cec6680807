/*
 * Runs the team editor against a simulated server and compares the screen with what that server
 * stored and which requests it got. Each test opens the screen through `open`, which waits until
 * the team and its preview are there. Faults added to the server delay, drop or fail chosen
 * requests; the later tests use them to let a load or a save overlap with another one. They check
 * that a late or lost answer neither changes the team on screen nor creates a team twice.
 */
import { expect, test } from 'vitest';
import { seed_blank_record } from '../../records/group/loading';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { snack_texts } from '../../session/testing';
import { requests } from '../testing';
import type { TeamEditorScreen } from './team-editor';

with_server('rita@example.com');

async function open(id?: number): Promise<TeamEditorScreen> {
  // Without an id there is no search, and the screen starts a new team.
  const search = id ? { current_search: [['id', '=', id]] } : {};
  const editor = await open_view<TeamEditorScreen>(connection, 351, search as any);
  // The preview is requested some time after the draft appears, so it needs a wait of its own.
  await until(() => editor.draft && !editor.busy, 'the team');
  await until(() => editor.preview && !editor.previewLoading, 'its preview');
  return editor;
}
/**
 * Reads the server's records, so it shows what was stored and not what the draft holds.
 */
const teams = () => server.world.db.all('agent.team');

test('edits of a team show in its preview', async () => {
  const editor = await open(1);
  expect([editor.selectedPreview!.model_name, editor.canSave]).toEqual(['Large', false]);
  expect(editor.explain(editor.selectedPreview)).toEqual([
    'Session on Thorough at Medium (the team default level).',
    'Model: Large, from its line.',
    'Effort: medium. No override and an empty level-map cell, so it follows the level.',
    'Iterations: 20 per run segment, from its line.',
  ]);
  // The two edits and two level changes below fall into one preview delay, so together they may
  // add one request. Counting from here leaves out the request made on opening.
  const asked = requests('/ai/teams/preview').length;
  editor.setLine('id1', 'model', 1);
  editor.setMapCell(1, 'high', 'low');
  editor.setPreview('level', 'low');
  editor.setPreview('level', 'high');
  await until(() => editor.selectedPreview!.model_name === 'Small', 'the new preview');
  expect(requests('/ai/teams/preview')).toHaveLength(asked + 1);
  expect(editor.explain(editor.selectedPreview)[2]).toBe('Effort: low, from the level map of Small at High.');
  expect(editor.modelRows.map(({ id, inUse }) => [id, inUse])).toEqual([
    [3, true],
    [1, true],
    [2, true],
  ]);
  expect(await editor.save()).toBe(true);
  // Saving keeps the chosen preview level; it isn't part of the team.
  expect([editor.dirty, editor.level, teams()[0]!.lines[0].model]).toEqual([false, 'high', 1]);
});

test('the preview lists custom agents without a line only on request', async () => {
  const editor = await open(1);
  const shown = () => editor.previewRows.map(({ agent }) => agent);
  // Agent 13 is custom and has no line, so it is hidden until `custom` is set. Agent 12 has no
  // line either, but belongs to the framework.
  expect(shown()).toEqual([11, 12]);
  editor.setPreview('custom', true);
  expect(shown()).toEqual([11, 12, 13]);
  editor.openGraph();
  expect(editor.graphCandidates.map(({ id }) => id)).toEqual([12, 13]);
  // Candidates start out picked, so this toggle takes 12 out and a line is added for 13 alone.
  editor.toggleGraphPick(12);
  editor.addGraphLines();
  expect([editor.groups.withLine.length, editor.graph, snack_texts(connection)]).toEqual([
    2,
    null,
    ['Added 1 line: they run on the team defaults until you change them.'],
  ]);
  // With unsaved edits `duplicate` gives null, and the draft stays dirty.
  expect([await editor.duplicate(), editor.is_dirty]).toEqual([null, true]);
});

test('a team that was created but could not be opened is not created again', async () => {
  const editor = await open();
  expect([editor.isNewTeam, editor.canSave]).toEqual([true, false]);
  editor.setField('name', 'Night shift');
  editor.addLine(12);
  await until(() => editor.canSave, 'a preview without errors');
  // The fault has no `times`, so opening the record keeps failing after the creation has
  // succeeded. `save` still returns true because the team exists by then.
  server.world.faults.add({ path: '/data/get', status: 500, body: {} });
  expect(await editor.save()).toBe(true);
  expect(snack_texts(connection)).toContainEqual(expect.stringMatching(/^It was created, but/));
  editor.setField('default_level', 'high');
  // This save has to update the team created before: the server ends with two teams, the second
  // with both edits, after a single creation request.
  expect(await editor.save()).toBe(true);
  expect(teams()).toHaveLength(2);
  expect(teams()[1]).toMatchObject({ name: 'Night shift', default_level: 'high', lines: [{ agent: 12 }] });
  expect(requests('/ai/teams/new')).toHaveLength(1);
});

test('a new team opens after its creation, and can become the default team and be duplicated', async () => {
  const editor = await open();
  editor.setField('name', 'Night shift');
  await until(() => editor.canSave);
  // The first save reports a failure and the second succeeds, yet the server must hold two teams
  // afterwards, not three.
  server.world.faults.add({ path: '/ai/teams/new', drop: 'after', times: 1 });
  expect(await editor.save()).toBe(false);
  expect(await editor.save()).toBe(true);
  await until(() => !editor.busy && editor.active_record && editor.active_record.id === 2, 'the new team');
  expect([teams().length, editor.teamId]).toEqual([2, 2]);
  await editor.setTenantDefault();
  expect(editor.isTenantDefault).toBe(true);
  // Passing true clears the default instead of setting it.
  await editor.setTenantDefault(true);
  expect([editor.isTenantDefault, snack_texts(connection).at(-1)]).toEqual([
    false,
    'New sessions start on the gateway default team',
  ]);
  expect(await editor.duplicate()).toBe(3);
  await until(() => editor.teamId === 3 && !editor.busy);
  expect(editor.draft!.name).toBe('Night shift (Copy)');
});

test('of two loads, the editor shows the later one', async () => {
  const editor = await open(1);
  // The delay makes the load that started first finish last. Its answer must neither replace the
  // blank team nor leave the screen busy.
  server.world.faults.add({ path: '/ai/teams/1/editor', delay: 60, times: 1 });
  const late = editor.loadTeam(1);
  await editor.loadBlank();
  await late;
  expect([editor.isNewTeam, editor.busy]).toEqual([true, false]);
  // A page of HTML in place of the expected data must count as a failed load.
  server.world.faults.add({ path: '/ai/teams/blank', html: '<p>Sign in</p>', times: 1 });
  await editor.loadBlank();
  expect(editor.loadError).toBe('Could not start a new team.');
});

test('repeating a lost save does not save the team that was opened meanwhile', async () => {
  const editor = await open(1);
  editor.setField('name', 'Renamed');
  server.world.faults.add({ path: '/ai/teams/1/save', drop: 'before', times: 1 });
  expect(await editor.save()).toBe(false);
  server.world.faults.add({ path: '/ai/teams/1/editor', delay: 60, times: 1 });
  // Not awaited yet, so the blank team is opened while the repeated save is under way. The two
  // calls of `save` may leave one save request in total.
  const again = editor.save();
  await editor.loadBlank();
  await again;
  expect([teams()[0]!.name, requests('/save')]).toEqual([
    expect.not.stringMatching(/^$/),
    [expect.anything()],
  ]);
});

test('edits after a failed start of a new team do not end up in the team that was shown before', async () => {
  const editor = await open(1);
  const { name } = teams()[0]!;
  server.world.faults.add({ path: '/ai/teams/blank', status: 500, times: 1 });
  // Makes the screen turn to a new team, whose load fails once because of the fault above.
  seed_blank_record(editor.data);
  await until(() => editor.loadError, 'the failure');
  editor.setField('name', 'Night shift');
  // The items are evaluated in order, so the stored name is read after the attempt to save.
  // Without a draft the screen is locked and the edit before this was ignored.
  expect([editor.draft, editor.locked, await editor.save(), teams()[0]!.name]).toEqual([
    null,
    true,
    false,
    name,
  ]);
  // Opens the new team again, which works now that the fault is used up.
  await editor.discard();
  expect([editor.isNewTeam, editor.locked, editor.preview]).toEqual([true, false, null]);
});

test('a late answer to the creation of a team does not change the team that was opened meanwhile', async () => {
  const editor = await open();
  editor.setField('name', 'Night shift');
  await until(() => editor.canSave);
  server.world.faults.add({ path: '/ai/teams/new', delay: 80, times: 1 });
  const saved = editor.save();
  // Waits until the creation has reached the server, so that switching to team 1 happens between
  // the request and its answer.
  await until(() => requests('/ai/teams/new').length);
  await editor.loadTeam(1);
  expect(await saved).toBe(true);
  expect([editor.teamId, editor.draft!.name]).toEqual([1, teams()[0]!.name]);
});
