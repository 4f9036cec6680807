/*
 * Carries out the edits of the workflow diagram, from loading and adding to moving, deleting and
 * saving. A state or transition exists twice: as a row, whose `extended_attributes` hold position,
 * size or handles as JSON text, and as an entry in the editor's `nodes` or `transitions`, which
 * the host draws. Adding and deleting change the rows and then call `follow_rows`, while moving
 * and renaming replace the entry and write the row beside it. `save` writes the entries to the
 * rows once more before the default save action runs.
 */
import { runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import type { Clause } from '../../expr/types';
import type { One2ManyField } from '../../fields/one2many/one2many';
import { read_rows_apart } from '../../records/group/apart';
import { find_lost_rows } from '../../records/record/lost-save';
import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { ask_person } from '../../session/notices/questions';
import { is_object, succeeded } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import {
  absolute_position,
  attributes_of,
  contents_of,
  type DiagramEdge,
  type DiagramNode,
  find_node,
  first_place,
  fitting_size,
  names_of,
  type Point,
  parent_first,
  type Size,
  size_of_loop,
  text_in,
  write_attributes,
} from './diagram';
import { is_placed } from './rows';
import type { ActionTypeDefinition, WorkflowEditorScreen } from './workflow-editor';

/** Two nodes that the user has joined in the host's diagram. */
export interface Connection {
  source: string;
  target: string;
  sourceHandle?: string | null;
  targetHandle?: string | null;
}

const gap = 200;
const crossing_refused = 'Transitions cannot cross a for-each loop boundary.';

const tell = (editor: WorkflowEditorScreen, message: string) =>
  editor.notifications.addSnack({ message, level: 'error' });

// Loading

/** Loads the states and transitions of the workflow that is shown now. Unsaved ones are kept. */
export function load_rows(editor: WorkflowEditorScreen) {
  const record = editor.active_record;
  if (!record) return;
  for (const field of [editor.nodes_field, editor.transitions_field]) {
    if (!field) continue;
    const follow = (list: Screen) => {
      // The callback may come for a list that the field no longer uses.
      if (list !== field.list_screen) return;
      // Set before the reload below, so that its result is noticed. Only the list of states can
      // call for a first node.
      if (field === editor.nodes_field) list.on_load_data = () => begin(editor, list);
      // An empty list of a saved workflow is loaded, unless a search is running. A new workflow
      // has nothing to load, so its list goes straight to `begin` once it is ready.
      if (known_to_server(record.id) && !list.running_search && !list.data.records.length)
        in_background(field.reload(record));
      else if (list.initialized && !list.data.loading) begin(editor, list);
    };
    // After a save the same record loads again, but its lists load by themselves.
    if (field.current_record === record && field.screen) follow(field.screen);
    else field.initialize(record, true, (_record: Record, list: Screen) => follow(list), true);
  }
}

/** Gives a new workflow its first node. A list that failed to load is empty as well, but must not get one. */
function begin(editor: WorkflowEditorScreen, list: Screen) {
  const { records, load_failure } = list.data;
  // `begin` may run several times, and for the transitions as well. The other list is turned away
  // here, and so is a list that already has its first node.
  if (list !== editor.nodes_field?.list_screen || records.length || load_failure) return;
  editor.add_node({ name: 'Start', type: 'state', is_initial: true });
}

// Adding

const at = (position: Point, more: Partial<Size> = {}) => JSON.stringify({ position, ...more });

/**
 * An empty diagram starts at 100, 300. Otherwise the node goes to the right at the same height:
 * with `max_x` at 500, it gets 700, 300.
 */
const free_place = (editor: WorkflowEditorScreen): Point =>
  editor.nodes.length ? { x: editor.max_x + gap, y: first_place.y } : first_place;

export function add_node(editor: WorkflowEditorScreen, values: RecordValues) {
  const loop = editor.active_for_each;
  // The free place is a default, which `extended_attributes` in the given values replace.
  const given = { extended_attributes: at(free_place(editor)), ...values };
  if (!add_row(editor, editor.nodes_field, editor._apply_active_for_each(given))) return;
  // The loop is measured by the nodes in the diagram, so this must follow `add_row`, which brings
  // the new one in.
  if (loop) editor._resize_for_each_to_fit(loop.id);
}

/**
 * Returns false, with nothing added, while the field has no screen.
 */
function add_row(editor: WorkflowEditorScreen, field: One2ManyField | undefined, values: RecordValues) {
  if (!field?.screen) return false;
  field.addRecord({ values });
  editor.follow_rows();
  return true;
}

export function add_loop(editor: WorkflowEditorScreen) {
  add_node(editor, {
    name: 'For Each',
    type: 'for_each',
    items_expression: '{{ inputs.list }}',
    extended_attributes: at(free_place(editor), { width: 560, height: 320 }),
  });
}

export function add_action(editor: WorkflowEditorScreen, type?: ActionTypeDefinition) {
  const name = type?.name || 'New Action Node';
  if (!type) return add_node(editor, { name, type: 'action' });
  const { id, rec_name, edition_view, icon, node_type, key } = type;
  add_node(editor, {
    name,
    type: 'action',
    integration: id,
    'integration.': { rec_name, id, 'edition_view.': { id: edition_view }, icon: icon?.id, node_type },
    integration_key: key,
    is_trigger: node_type === 'trigger',
  });
}

export function duplicate(editor: WorkflowEditorScreen, node: DiagramNode, position: Point) {
  // Without the id, the copy becomes a row of its own.
  const { id: _id, ...values } = node.data.record.get_all_values();
  // A missing name counts as empty, so the copy isn't called "undefined (Copy)".
  const name = `${values[editor.nodes_rec_name] ?? ''} (Copy)`;
  const copy = { ...values, [editor.nodes_rec_name]: name, extended_attributes: at(position) };
  add_row(editor, editor.nodes_field, copy);
}

export function connect(editor: WorkflowEditorScreen, connection: Connection) {
  const { source, target, sourceHandle, targetHandle } = connection;
  const [from, to] = [source, target].map(id => find_node(editor.nodes, id)?.parentId);
  // Both ends must lie in the same loop, or both at the top level, where each parent is undefined.
  if (from !== to) {
    tell(editor, crossing_refused);
    return;
  }
  add_row(editor, editor.transitions_field, {
    source: Number(source),
    target: Number(target),
    extended_attributes: JSON.stringify({ sourceHandle, targetHandle }),
  });
}

// Loops

export function body_position(editor: WorkflowEditorScreen, loop: DiagramNode): Point {
  const contents = contents_of(editor.nodes, loop.id);
  // Measured between left edges: with nodes at x 20 and 220, the next gets 420. An empty loop
  // starts at 20.
  const x = contents.length ? Math.max(...contents.map(({ position }) => position.x)) + gap : 20;
  return { x, y: 140 };
}

/**
 * Puts the values of a new node into the active loop. Triggers stay outside. The given position is
 * replaced, because positions in a loop are relative to it, but other attributes such as a size
 * are kept.
 */
export function into_active_loop(editor: WorkflowEditorScreen, values: RecordValues): RecordValues {
  const loop = editor.active_for_each;
  if (!loop || values.is_trigger) return values;
  const attributes = read_json(values.extended_attributes);
  return {
    ...values,
    extended_attributes: JSON.stringify({
      ...(is_object(attributes) && attributes),
      position: body_position(editor, loop),
    }),
    parent_loop: Number(loop.id),
  };
}

/**
 * Grows a loop to hold its nodes. A plain node, 170 wide, at x 420 needs 420 + 170 + 40 = 630, so
 * a loop 560 wide becomes 630 wide. If nothing grows, the row stays untouched.
 */
export function fit_loop(editor: WorkflowEditorScreen, loop_id: number | string) {
  const loop = find_node(editor.nodes, loop_id);
  if (loop?.type !== 'for_each') return;
  const before = size_of_loop(loop);
  const { width, height } = fitting_size(editor.nodes, loop);
  if (width === before.width && height === before.height) return;
  write_attributes(loop.data.record, { width, height });
  editor.update_node_dimensions(loop.id, width, height);
}

const replace = (editor: WorkflowEditorScreen, id: string, change: (node: DiagramNode) => DiagramNode) =>
  editor.set_nodes(editor.nodes.map(node => (node.id === id ? change(node) : node)));

export function resize(editor: WorkflowEditorScreen, id: string, size: Size) {
  // Changes the diagram but not the row. The size is set on the node and in its style, so that the
  // two agree.
  replace(editor, String(id), node => ({ ...node, ...size, style: { ...node.style, ...size } }));
}

export function end_drag(editor: WorkflowEditorScreen, id: number | string) {
  const node = find_node(editor.nodes, id);
  if (!node) return;
  // Stores the position that the node has in the diagram now, then lets the loop around it grow if
  // needed.
  write_attributes(node.data.record, { position: node.position });
  if (node.parentId) editor._resize_for_each_to_fit(node.parentId);
}

/** Moves a node into a loop, or to the top level if `loop` is null. */
function place(
  editor: WorkflowEditorScreen,
  { id, data }: DiagramNode,
  loop: string | null,
  position: Point,
) {
  // One action, so that observers don't see the new parent together with the old position.
  runInAction(() => {
    data.record.set_value('parent_loop', loop && Number(loop));
    write_attributes(data.record, { position });
    const around = loop ? { parentId: loop, extent: 'parent' as const } : {};
    // The former `parentId` and `extent` are taken out, because a node at the top level must not
    // have them.
    replace(editor, id, ({ parentId: _parent, extent: _extent, ...node }) => ({
      ...node,
      ...around,
      position,
    }));
    // The node may now stand before its new loop in the list, and a loop must come before its
    // contents.
    editor.set_nodes(parent_first(editor.nodes));
  });
}

export function move_to_loop(editor: WorkflowEditorScreen, given: DiagramNode, loop?: DiagramNode | null) {
  // The given node may be an older copy, so the current one is looked up.
  const node = find_node(editor.nodes, given.id);
  if (!node || node.parentId === loop?.id) return;
  // Checked before anything changes, so a refused move leaves row and diagram as they were.
  const crossing = editor._transitions_crossing_after_move(node, loop?.id);
  if (crossing.length) {
    const where = loop ? `"${loop.data.label || 'For Each'}"` : 'the top level';
    tell(
      editor,
      `Can't move "${node.data.label || node.id}" to ${where}: remove the transition(s) to ${names_of(crossing)} first — they would cross a for-each boundary.`,
    );
    return;
  }
  // Goes through absolute positions, so the node stays where the user sees it. A node at 700, 400
  // that enters a loop at 600, 300 is stored with 100, 100.
  const { x, y } = absolute_position(editor.nodes, node);
  const origin = loop ? absolute_position(editor.nodes, loop) : { x: 0, y: 0 };
  place(editor, node, loop?.id ?? null, { x: x - origin.x, y: y - origin.y });
  if (loop) editor._resize_for_each_to_fit(loop.id);
}

// Deleting

function ask(editor: WorkflowEditorScreen, message: string, work: () => Promise<unknown>) {
  ask_person(editor.connection, message, [['OK', 'transparent_border', work]], { html: true, back: true });
}

export function ask_to_delete_node(editor: WorkflowEditorScreen, node: DiagramNode) {
  const message =
    'Are you sure you want to delete this node? All transitions connected to this node will be deleted.';
  ask(editor, message, () => delete_node(editor, node));
}

/** Deletes the node before its transitions, because they must stay if the server refuses. */
async function delete_node(editor: WorkflowEditorScreen, { data }: DiagramNode) {
  const row = data.record;
  // A save without an answer yet may have stored new transitions of this node. Find them first, or they would be left
  // over.
  if (editor.active_record && !(await find_lost_rows(editor.active_record))) return;
  // The diagram may have been rebuilt during the wait, so the node is found again by its row or
  // the row's id.
  const node = editor.nodes.find(({ data }) => data.record === row || data.record.id === row.id);
  if (!node) return;
  const rows = editor.transitions
    .filter(({ source, target }) => source === node.id || target === node.id)
    .map(({ record }) => record);
  // Taken while the loop is still in the diagram, because its own position is part of the sum.
  const contents = contents_of(editor.nodes, node.id).map(
    inner => [inner, absolute_position(editor.nodes, inner)] as const,
  );
  if (!succeeded(await editor.nodes_field?.deleteRecords([node.data.record], true))) return;
  // The contents of a deleted loop survive at the top level, where they were seen: 20, 140 in a
  // loop at 600, 300 becomes 620, 440.
  for (const [inner, position] of contents) place(editor, inner, null, position);
  await delete_transitions(editor, rows);
  editor.follow_rows();
}

/** Deletes a node's transitions, unless the server has deleted them with the node. */
async function delete_transitions(editor: WorkflowEditorScreen, rows: readonly Record[]) {
  const field = editor.transitions_field;
  const list = field?.screen?.data;
  if (!field || !list || !rows.length) return;
  // Rows that were not saved yet can't be looked up on the server. They end up in `left` and are
  // deleted there.
  const ids = rows.map(({ id }) => id).filter(known_to_server);
  const search: Clause[] = [['id', 'in', ids]];
  // The limit leaves room for each id, since a row cut from the answer would be taken for deleted.
  const stored = ids.length ? await read_rows_apart(list, search, { limit: ids.length }) : [];
  const is_gone = (row: Record) =>
    known_to_server(row.id) && Array.isArray(stored) && !stored.some(({ id }) => id === row.id);
  list.removeStored(rows.filter(is_gone));
  const left = rows.filter(row => !is_gone(row));
  if (left.length) await field.deleteRecords(left, true);
}

export function ask_to_delete_transition(editor: WorkflowEditorScreen, { record }: DiagramEdge) {
  ask(editor, 'Are you sure you want to delete this transition?', async () => {
    await editor.transitions_field?.deleteRecords([record], true);
    editor.follow_rows();
  });
}

// Changing

const set_if_new = (row: Record, name: string, value: number) => {
  if (row.get_value(name) !== value) row.set_value(name, value);
};
const set_text_if_new = (row: Record, name: string, text: string | null = null) => {
  // `text_in` gives null for a value that isn't text, so a missing value and a null text count as
  // equal and nothing is written.
  if (text_in(row, name) !== text) row.set_value(name, text);
};

/** Writes a node's label and key to its row, so that the node's form shows them. */
function write_node(editor: WorkflowEditorScreen, { data }: DiagramNode) {
  set_text_if_new(data.record, editor.nodes_rec_name, data.label);
  set_text_if_new(data.record, 'key', data.node_key);
}

export function update_node(
  editor: WorkflowEditorScreen,
  { id }: DiagramNode,
  values: Partial<DiagramNode['data']>,
) {
  // The diagram changes first, and the row is written from the result. Of the values, just the
  // label and the key reach the row.
  replace(editor, id, node => ({ ...node, data: { ...node.data, ...values } }));
  const node = find_node(editor.nodes, id);
  if (node) write_node(editor, node);
}

function write_edge({ record, source, target, sourceHandle, targetHandle }: DiagramEdge) {
  set_if_new(record, 'source', Number(source));
  set_if_new(record, 'target', Number(target));
  const stored = attributes_of(record);
  // The default handles are not stored, unless the transition has stored ones already.
  const handles = { sourceHandle, targetHandle };
  const is_usual = sourceHandle === 'right_source' && targetHandle === 'left_target';
  // A return to the default handles must be written if others are stored, or the old ones would
  // stay in the row.
  if (!is_usual || stored.sourceHandle || stored.targetHandle) write_attributes(record, handles);
}

export function update_transition(
  editor: WorkflowEditorScreen,
  edge: DiagramEdge,
  changes: Partial<DiagramEdge>,
) {
  // Built on the given edge and not on the one in the list, so an outdated edge would bring back
  // its old values.
  const changed = { ...edge, ...changes };
  editor.set_transitions(editor.transitions.map(each => (each.id === edge.id ? changed : each)));
  write_edge(changed);
}

// Saving

export async function save(editor: WorkflowEditorScreen, records: readonly Record[]): Promise<unknown> {
  // The rows must match the diagram before the save action runs.
  runInAction(() => {
    for (const node of editor.nodes) {
      // The position depends on `is_placed`, but label and key are written either way.
      if (is_placed(node)) write_attributes(node.data.record, { position: node.position });
      write_node(editor, node);
    }
    for (const edge of editor.transitions) write_edge(edge);
  });
  return editor.default_save_action?.execute(records, false, false, true);
}
