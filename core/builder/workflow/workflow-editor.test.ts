/*
 * Drives the workflow editor against the test server and compares the diagram with what is stored.
 * Most tests start from a new workflow with one loop or from stored workflow 1, change it through
 * the editor's own methods, then save and open it again in a second editor. The diagram is
 * compared through `drawing`, which has labels instead of ids, because a save changes the ids of
 * new nodes. Faults added to the server stand for refused, failed or lost requests and must be
 * cleared before a step that relies on the server.
 */
import { expect, test } from 'vitest';
import type { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import '../../web';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { snack_texts } from '../../session/testing';
import type { DiagramNode } from './diagram';
import type { WorkflowEditorScreen } from './workflow-editor';

with_server();

/** Opens a stored workflow, or a new one without an id. */
async function open(id?: number): Promise<WorkflowEditorScreen> {
  const search = id ? { current_search: [['id', '=', id]] } : {};
  const group = new ScreenGroup(connection);
  const editor = await open_view<WorkflowEditorScreen>(connection, 340, search as any, {}, group);
  await until(() => editor.nodes.length, 'the diagram');
  // The diagram can have nodes before its lists are ready for a save or a delete. A stored
  // workflow also has to have started a search in each list, while a new one has nothing to search
  // for.
  for (const field of [editor.nodes_field!, editor.transitions_field!]) {
    const list = () => field.screen!;
    await until(() => list().delete_action && (!id || list().running_search), 'its rows');
    await settled(list());
  }
  return editor;
}
/**
 * Returns the first match, so a test needs distinct labels for the nodes it looks up. The result
 * is undefined at run time if no node has the label.
 */
const find = (editor: WorkflowEditorScreen, label: string) =>
  editor.nodes.find(({ data }) => data.label === label)!;
/**
 * Also deselects the nodes with other labels. The selection matters because new nodes are put into
 * the selected loop.
 */
const select = (editor: WorkflowEditorScreen, label = '') =>
  editor.set_nodes(editor.nodes.map(node => ({ ...node, selected: node.data.label === label })));
const join = (editor: WorkflowEditorScreen, from: string, to: string) =>
  editor.add_transition({
    source: find(editor, from).id,
    target: find(editor, to).id,
    sourceHandle: 'right_source',
    targetHandle: 'left_target',
  });
/**
 * Answers the newest dialog with its last button, which is the confirming one.
 */
const confirm = async () => {
  const dialog = connection.notifications.dialog_queue.at(-1)!;
  await dialog.callbackWrapper(dialog.actions.at(-1)!.callback);
};
/**
 * The lists load their rows again after a save, so it waits for both before a test looks at the
 * diagram. The result is falsy if the save failed.
 */
const save = async (editor: WorkflowEditorScreen) => {
  const saved = await editor.save_active_record({ with_childs: true });
  await until(
    () => !editor.nodes_field!.screen!.data.loading && !editor.transitions_field!.screen!.data.loading,
  );
  return saved;
};

/** The diagram as the user sees it, with labels instead of ids. */
function drawing(editor: WorkflowEditorScreen) {
  const label = (id?: string) => editor.nodes.find(node => node.id === id)?.data.label;
  return {
    nodes: editor.nodes.map(node => [
      node.data.label,
      node.type,
      node.position.x,
      node.position.y,
      label(node.parentId),
      node.width,
    ]),
    edges: editor.transitions.map(({ source, target, zIndex }) => [label(source), label(target), zIndex]),
  };
}

/** A new workflow: Start → For Each (New Decision Node → Commit) */
async function with_loop() {
  // The loop has to be selected before the two nodes are added, or they would land at the top
  // level, and the transition between them would not be inside the loop.
  const editor = await open();
  (editor.active_record as Record).set_value('name', 'Remind');
  editor.add_for_each_node();
  select(editor, 'For Each');
  editor.add_decision_node();
  editor.add_commit_node();
  select(editor);
  join(editor, 'Start', 'For Each');
  join(editor, 'New Decision Node', 'Commit');
  return editor;
}

test('a new workflow with a loop looks the same after a save and a reload', async () => {
  const editor = await with_loop();
  const before = drawing(editor);
  // Nodes in a loop have positions relative to it: 20, 140 inside the loop at 300, 300 is 320, 440
  // in the diagram. Only the loop has a width. The transition inside the loop has z-index 1, so
  // that it is drawn above the loop, and the one outside has 0.
  expect(before).toEqual({
    nodes: [
      ['Start', 'state', 100, 300, undefined, undefined],
      ['For Each', 'for_each', 300, 300, undefined, 560],
      ['New Decision Node', 'decision', 20, 140, 'For Each', undefined],
      ['Commit', 'commit', 220, 140, 'For Each', undefined],
    ],
    edges: [
      ['Start', 'For Each', 0],
      ['New Decision Node', 'Commit', 1],
    ],
  });
  expect(await save(editor)).toBeTruthy();
  expect(drawing(editor)).toEqual(before);
  // Ids of saved rows are positive, so no node may still have a provisional one.
  expect(editor.nodes.every(({ id }) => Number(id) > 0)).toBe(true);
  expect(editor.is_dirty).toBe(false);

  // A second editor with its own screens shows what the server stored, not what the first one
  // remembers.
  const again = await open((editor.active_record as Record).id);
  expect(drawing(again)).toEqual(before);
});

test('transitions stay connected when the lists are rebuilt, and when a save gives new nodes their ids', async () => {
  const editor = await with_loop();
  const before = drawing(editor);
  // Builds the list of nodes anew while none of them has been saved, so the transitions must find
  // their ends by provisional ids.
  editor.nodes_field!.initialize(editor.active_record as Record, true);
  await until(() => editor.nodes.length === 4, 'the same rows');
  editor.add_node();
  // The added node must not get an id that one of the four rebuilt rows already has.
  expect(new Set(editor.nodes.map(({ id }) => id)).size).toBe(5);
  expect(drawing(editor).edges).toEqual(before.edges);

  // The rows can't be loaded again after this save, so the diagram keeps those that it has.
  server.world.faults.add({ path: '/data/get', status: 500, body: {} });
  expect(await save(editor)).toBeTruthy();
  expect(drawing(editor).edges).toEqual(before.edges);
  // The rows now have their final ids although they couldn't be loaded again. This second save has
  // to update them, so the reopened workflow has five nodes and no copies.
  editor.update_node(find(editor, 'Commit'), { label: 'Done' });
  expect(await save(editor)).toBeTruthy();
  server.world.faults.clear();
  const again = await open((editor.active_record as Record).id);
  expect(drawing(again).nodes).toHaveLength(5);
  expect(drawing(again).edges).toEqual([
    ['Start', 'For Each', 0],
    ['New Decision Node', 'Done', 1],
  ]);
});

test('saving again after a lost answer creates no duplicate nodes', async () => {
  const editor = await open(1);
  editor.add_for_each_node();
  select(editor, 'For Each');
  editor.add_decision_node();
  editor.add_commit_node();
  join(editor, 'Late payments', 'For Each');
  join(editor, 'New Decision Node', 'Commit');
  const before = drawing(editor);
  // The server carries out this save, but its answer is lost. The editor must treat it as failed
  // and keep its rows as they are.
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  expect(await save(editor)).toBeFalsy();
  expect(drawing(editor)).toEqual(before);
  editor.update_node(find(editor, 'Commit'), { label: 'Done' });
  expect(await save(editor)).toBeTruthy();
  const again = drawing(await open(1));
  // Two stored nodes and three new ones make five. Had the second save created the new ones again,
  // there would be eight.
  expect(again.nodes.map(([label, , , , loop]) => [label, loop])).toEqual([
    ['Late payments', undefined],
    ['Paid', undefined],
    ['For Each', undefined],
    ['New Decision Node', 'For Each'],
    ['Done', 'For Each'],
  ]);
  expect(again.edges).toEqual([
    ['Late payments', 'Paid', 0],
    ['Late payments', 'For Each', 0],
    ['New Decision Node', 'Done', 1],
  ]);
});

test('deleting a transition in its form asks for confirmation', async () => {
  const editor = await with_loop();
  await save(editor);
  // The popup opens 30 to the right of the clicked element and at half its top: 10 + 30 = 40 and
  // 80 / 2 = 40.
  const target = { getBoundingClientRect: () => ({ left: 10, top: 80 }) };
  const form = editor.open_transition_form(false, editor.transitions[0]!.record, { target }) as Screen;
  await until(() => form.delete_action && form.active_record, 'the form');
  expect(form.modal_attrs.position).toEqual({ left: 40, top: 40 });
  await (form.delete_action as Action).execute([form.active_record as Record]);
  // The form closes at once, but both transitions stay until the dialog is confirmed.
  expect([editor.current_modals, editor.transitions.length]).toEqual([[], 2]);
  await confirm();
  // The server keeps two: the other transition of this workflow and the one that belongs to stored
  // workflow 1.
  expect([editor.transitions.length, server.world.db.all('portal.workflow.transition').length]).toEqual([
    1, 2,
  ]);
});

test('changes in the form of a node show in the diagram and are saved', async () => {
  const editor = await with_loop();
  await save(editor);
  editor.open_node_form(false, find(editor, 'Commit').data.record);
  const form = editor.current_modals[0] as Screen;
  await settled(form);
  await until(() => form.active_record && form.default_save_action, 'the form');
  expect([form.modal_target, form.modal_attrs.custom_style!.width]).toEqual(['popup', 400]);
  // The form edits the same row that the diagram draws. Saving the form closes it and renames the
  // node, and the workflow's own save then brings the name to the server.
  (form.active_record as Record).set_value('name', 'Book it');
  await form.default_save_action!.execute([form.active_record as Record]);
  expect(editor.current_modals).toEqual([]);
  expect(find(editor, 'Book it').type).toBe('commit');
  await save(editor);
  expect(server.world.db.all('portal.workflow.state').map(({ name }) => name)).toContain('Book it');
});

test('deleting a loop deletes its transitions and leaves its nodes where they were', async () => {
  const editor = await with_loop();
  await save(editor);
  // The server refuses the first attempt, so the loop, its nodes and both transitions must still
  // be there after the confirmation.
  server.world.faults.add({ path: '/data/delete', status: 400, error: 'In use', times: 1 });
  await editor.delete_node(find(editor, 'For Each'));
  await confirm();
  expect([editor.nodes.length, editor.transitions.length]).toEqual([4, 2]);

  await editor.delete_node(find(editor, 'For Each'));
  await confirm();
  // The nodes move to the top level, so their positions stop being relative to the loop at 300,
  // 300: 20, 140 becomes 320, 440 and 220, 140 becomes 520, 440. Their transition is no longer
  // inside a loop and goes back to z-index 0.
  const after = {
    nodes: [
      ['Start', 'state', 100, 300, undefined, undefined],
      ['New Decision Node', 'decision', 320, 440, undefined, undefined],
      ['Commit', 'commit', 520, 440, undefined, undefined],
    ],
    edges: [['New Decision Node', 'Commit', 0]],
  };
  expect(drawing(editor)).toEqual(after);
  await save(editor);
  expect(drawing(await open((editor.active_record as Record).id))).toEqual(after);
  expect(server.world.db.all('portal.workflow.transition')).toHaveLength(2);
});

test('transitions can not cross the border of a loop', async () => {
  const editor = await with_loop();
  // Start is at the top level and Commit inside the loop, so this transition is refused with a
  // message and the two existing ones remain.
  join(editor, 'Start', 'Commit');
  expect(snack_texts(connection)).toEqual(['Transitions cannot cross a for-each loop boundary.']);
  expect(editor.transitions).toHaveLength(2);

  const commit = () => find(editor, 'Commit');
  // The first target of a node in a loop is the top level. It is disabled as long as the
  // transition from the decision node would cross the border.
  const [top] = editor.get_node_container_targets(commit());
  expect([top.disabled, top.title]).toEqual([
    true,
    'Remove the transition(s) to New Decision Node first — they would cross the for-each boundary.',
  ]);
  // Without a loop as second argument, the node goes to the top level. The editor refuses the move
  // itself too, for callers that don't go through the menu.
  editor.move_node_to_loop(commit());
  expect(snack_texts(connection)[1]).toBe(
    'Can\'t move "Commit" to the top level: remove the transition(s) to New Decision Node first — they would cross a for-each boundary.',
  );

  await editor.delete_transition(editor.transitions[1]!);
  await confirm();
  editor.get_node_container_targets(commit())[0]!.action!();
  // The position is converted so that the node stays where it was seen: 300 + 220 = 520 and 300 +
  // 140 = 440. Moving it back below gives 220, 140 again.
  expect([commit().parentId, commit().position]).toEqual([undefined, { x: 520, y: 440 }]);
  expect(editor.get_context_menu_options(commit()).map(({ label }) => label)).toEqual([
    'Edit',
    'Duplicate',
    'Delete',
    'Move to',
  ]);
  editor.move_node_to_loop(commit(), find(editor, 'For Each'));
  expect(commit().position).toEqual({ x: 220, y: 140 });
  // Moving a loop into itself has no result to check, but it must not throw.
  editor.move_node_to_loop(find(editor, 'For Each'), find(editor, 'For Each'));
});

test('a loop grows to hold its nodes, and never shrinks', async () => {
  const editor = await with_loop();
  select(editor, 'For Each');
  editor.add_decision_node();
  // The copy lies beyond the loop's width of 560 once its own size is counted, so the end of its
  // drag makes the loop grow.
  editor.duplicate_node(find(editor, 'Commit'), { x: 500, y: 400 });
  editor.handle_node_drag_stop(find(editor, 'Commit (Copy)').id);
  // The loop reaches 190 past the copy's x of 500 and 156 past its y of 400.
  expect(editor._for_each_dimensions(find(editor, 'For Each'))).toEqual({ width: 690, height: 556 });
  // All nodes of the loop go near its corner. A loop fitted to them would be narrower, but the
  // width has to stay 690.
  editor.set_nodes(
    editor.nodes.map(node => (node.parentId ? { ...node, position: { x: 20, y: 20 } } : node)),
  );
  editor.handle_node_drag_stop(find(editor, 'Commit').id);
  expect(find(editor, 'For Each').width).toBe(690);
});

test('nodes can be added for the actions that the server lists, each with its own settings', async () => {
  const editor = await with_loop();
  await editor.load_action_types();
  await until(() => editor.action_categories.length);
  expect(editor.action_categories).toEqual(['messages', 'triggers']);
  const [mail, schedule] = editor.action_types;
  select(editor, 'For Each');
  // The loop is selected, yet a trigger is added at the top level, because it can't be inside a
  // loop. The mail action added after it does go into the loop.
  editor.add_action_node(schedule);
  expect(find(editor, 'Every morning')).toMatchObject({
    type: 'trigger',
    data: { subtitle: 'Schedule', icon: 8 },
  });
  expect(find(editor, 'Every morning').parentId).toBeUndefined();
  editor.add_action_node(mail);
  expect(find(editor, 'Send a mail').parentId).toBe(find(editor, 'For Each').id);
  // The earlier inputs are loaded only for a node that the server knows, so the save must come
  // before the settings are opened.
  await save(editor);

  // Looks the row up on each call, because a save or reload may replace it.
  const row = () => find(editor, 'Send a mail').data.record;
  await editor.open_node_action(false, row());
  const form = editor.current_modals[0] as Screen;
  await settled(form);
  await until(() => form.active_record && form.default_save_action, 'the settings');
  // The inputs are requested in the background after the form has its record, so they arrive later
  // than the form itself.
  await until(() => (form.active_record as Record).get_value('inputs'), 'what is known');
  (form.active_record as Record).set_value('subject', 'Please pay');
  await form.default_save_action!.execute([form.active_record as Record]);
  // Settings 1 exist already, so the new record gets id 2. The node refers to it by model and id.
  expect(row().get_value('integration_record')).toBe('portal.workflow.settings,2');
  expect(editor.current_modals).toEqual([]);
});

test('changing the settings of a duplicated action keeps those of the original', async () => {
  const editor = await with_loop();
  await editor.load_action_types();
  editor.add_action_node(editor.action_types[0]);
  // Links the node to existing settings, which its duplicate then shares until they are edited.
  find(editor, 'Send a mail').data.record.set_value('integration_record', 'portal.workflow.settings,1');
  await save(editor);
  editor.duplicate_node(find(editor, 'Send a mail'), { x: 0, y: 0 });
  const row = () => find(editor, 'Send a mail (Copy)').data.record;
  expect(row().get_value('integration_record')).toBe('portal.workflow.settings,1');

  await editor.open_node_action(false, row());
  const form = editor.current_modals[0] as Screen;
  await settled(form);
  const settings = () => form.active_record as Record;
  await until(() => form.active_record && form.default_save_action, 'the copy');
  // The form must hold the copied settings as soon as it can be saved.
  expect(settings().get_value('subject')).toBe('A reminder');
  settings().set_value('subject', 'Another');
  await form.default_save_action!.execute([settings()]);
  // Only the duplicate is linked to the new settings. The check after it shows that the original's
  // record still has its own subject.
  expect(row().get_value('integration_record')).toBe('portal.workflow.settings,2');
  expect(server.world.db.all('portal.workflow.settings').map(({ subject }) => subject)).toEqual([
    'A reminder',
    'Another',
  ]);
});

test('a save stores positions only of nodes that the user has moved', async () => {
  const editor = await open(1);
  const places = () =>
    server.world.db.all('portal.workflow.state').map(row => row.extended_attributes ?? null);
  editor.update_node(find(editor, 'Paid'), { label: 'Settled' });
  expect(await save(editor)).toBeTruthy();
  // Renaming a node saves its row, but the places worked out for drawing must not be stored along
  // with it.
  expect(places()).toEqual([null, null]);
  // Moves both nodes but ends the drag of only one. Both positions must be stored, since each now
  // differs from the place it was drawn at. The x values 100 and 400 are those of the first two
  // rows, 300 apart.
  editor.set_nodes(editor.nodes.map(node => ({ ...node, position: { x: node.position.x, y: 7 } })));
  editor.handle_node_drag_stop(find(editor, 'Settled').id);
  expect(await save(editor)).toBeTruthy();
  expect(places()).toEqual(
    [
      { x: 100, y: 7 },
      { x: 400, y: 7 },
    ].map(position => JSON.stringify({ position })),
  );
});

test('an action without settings opens in the normal form of a node', async () => {
  const editor = await with_loop();
  // The action names no view for settings, so opening the node falls back to its own form, in a
  // popup.
  editor.add_action_node({ id: 99, name: 'Wait' });
  editor.open_node_form(false, find(editor, 'Wait').data.record);
  expect((editor.current_modals[0] as Screen | undefined)?.modal_target).toBe('popup');
});

test('a workflow whose nodes failed to load gets no second start node', async () => {
  // The workflow loads, but its states don't.
  server.world.faults.add({ path: '/data/get', delay: 1, times: 1 });
  // The first fault only delays one request, which lets the workflow itself load. This one then
  // fails the requests for its rows.
  server.world.faults.add({ path: '/data/get', status: 500, body: {} });
  const search = { current_search: [['id', '=', 1]] };
  // `open` can't be used here, because it waits for nodes that don't come.
  const editor = await open_view<WorkflowEditorScreen>(connection, 340, search as any);
  await until(() => editor.nodes_field?.screen?.data.load_failure, 'the failure');
  // A new workflow begins with a start node. An empty list after a failure must not be mistaken
  // for a new workflow, or a save would add that node to the stored ones.
  expect(editor.nodes).toEqual([]);
  server.world.faults.clear();
  await editor.nodes_field!.reload(editor.active_record as Record);
  await until(() => editor.nodes.length, 'the states');
  expect(editor.nodes.map(({ data }) => data.label)).toEqual(['Late payments', 'Paid']);
});

// In the second case a and b are each other's parent. The sort must still end and return each node
// once.
test.each([
  [['child', 'loop'], { child: 'loop' }, ['loop', 'child']],
  [['a', 'b', 'c'], { a: 'b', b: 'a' }, ['b', 'a', 'c']],
])('loops are sorted before the nodes in them: %s', async (ids, parents, sorted) => {
  const editor = await open(1);
  const nodes = ids.map(id => ({ id, parentId: (parents as any)[id] }) as DiagramNode);
  expect(editor._sort_nodes_parent_first(nodes).map(({ id }) => id)).toEqual(sorted);
});
