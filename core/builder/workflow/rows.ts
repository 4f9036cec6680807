/*
 * Turns the rows of a workflow into the nodes and transitions of its diagram and keeps the two in
 * step. A caller can watch `signature` and run `follow_rows` when it changes. That first carries
 * new ids over to the rows that refer to them, then rebuilds nodes and transitions, reusing the
 * former object wherever a row looks as it did when last drawn. Two weak maps keyed by row
 * remember those looks and the places given to nodes without a stored position.
 */
import { runInAction } from 'mobx';
import type { Record } from '../../records/record/record';
import {
  action_of,
  attributes_of,
  type DiagramEdge,
  type DiagramNode,
  type EdgeLegend,
  first_place,
  is_point,
  type Point,
  parent_first,
  size_of_loop,
  text_in,
} from './diagram';
import type { WorkflowEditorScreen } from './workflow-editor';

/** Updates the diagram when the workflow's rows change, be it by a form, a save or a reload. */

const step = 300;

/** Where nodes without a stored position are drawn. */
const drawn_places = new WeakMap<Record, Point>();

/**
 * A stored position wins. Otherwise the index decides: the row at index 2 is drawn 600 to the
 * right of the first place. The result is remembered per row, so the node doesn't jump when its
 * index changes later.
 */
function place_of(row: Record, index: number): Point {
  const { position } = attributes_of(row);
  if (is_point(position)) return position;
  const place = drawn_places.get(row) ?? { x: index * step + first_place.x, y: first_place.y };
  drawn_places.set(row, place);
  return place;
}
/** Whether the user has placed the node. Other positions aren't saved. */
export function is_placed({ position, data: { record } }: DiagramNode): boolean {
  // A node still at the place that `place_of` gave it doesn't count as placed, unless its row
  // stores a position. Without a remembered place, the position came from elsewhere and counts.
  const drawn = drawn_places.get(record);
  return !drawn || drawn.x !== position.x || drawn.y !== position.y || !!attributes_of(record).position;
}

/**
 * Ids become text here, and so does the id of the parent loop, so that the two can be compared. A
 * row is a trigger by its own flag or by the kind of its action, whatever its type column says.
 */
export function node_of(editor: WorkflowEditorScreen, row: Record, index: number): DiagramNode {
  const id = String(row.id);
  const action = action_of(row);
  const is_trigger = row.get_value('is_trigger') || action?.node_type === 'trigger';
  const loop = row.get_value('parent_loop');
  const node: DiagramNode = {
    id,
    type: is_trigger ? 'trigger' : (text_in(row, 'type') ?? ''),
    position: place_of(row, index),
    data: {
      label: text_in(row, editor.nodes_rec_name),
      color: text_in(row, editor.nodes_rec_color),
      node_key: text_in(row, 'key'),
      id,
      icon: action?.icon ?? false,
      subtitle: action?.rec_name ? String(action.rec_name) : null,
      record: row,
      main_screen: editor,
    },
    ...(loop ? { parentId: String(loop), extent: 'parent' } : {}),
  };
  if (node.type !== 'for_each') return node;
  const size = size_of_loop(node);
  return { ...node, ...size, style: { ...size } };
}

/**
 * A transition without stored handles runs from the right side of its source to the left side of
 * its target.
 */
export function edge_of(editor: WorkflowEditorScreen, row: Record): DiagramEdge {
  const { sourceHandle, targetHandle } = attributes_of(row);
  const source = String(row.get_value('source'));
  const target = String(row.get_value('target'));
  return {
    id: String(row.id),
    source,
    target,
    sourceHandle: String(sourceHandle ?? 'right_source'),
    targetHandle: String(targetHandle ?? 'left_target'),
    record: row,
    zIndex: editor._transition_z_index(source, target),
    type: 'transition',
    data: {
      record: row,
      screen: editor,
      icons: [],
      legends: legends_of(editor, row),
      user_activated: !!row.get_value('user_activated'),
      automatic: !!row.get_value('automatic'),
    },
  };
}

/**
 * The readable text of a condition isn't in the condition itself. It is kept in another column of
 * the row, whose name the condition field gives in its widget context.
 */
function condition_label(editor: WorkflowEditorScreen, row: Record): string | null {
  const field = editor.transitions_field?.screen?.get_field_by_name('condition');
  const name = field?.widget_context.context_field;
  const label = typeof name === 'string' && attributes_of(row, name).expression_label;
  return label ? String(label) : null;
}

function legends_of(editor: WorkflowEditorScreen, row: Record): EdgeLegend[] {
  const legends: EdgeLegend[] = [];
  const condition = row.get_value('condition');
  // An empty object, stored as the text '{}', counts as no condition.
  if (condition && condition !== '{}') {
    const value = condition_label(editor, row) || 'Condition Applied';
    legends.push({ key: 'Invisible if: ', value, style: { color: '#1565c0' } });
  }
  const method = text_in(row, 'method');
  if (method)
    legends.push({ key: 'Method: ', value: method, style: { backgroundColor: '#ff7043', color: 'white' } });
  return legends;
}

/** The values of each row when it was last drawn. */
const drawn = new WeakMap<Record, string>();

/**
 * These must cover what `node_of` and `edge_of` read from a row. A column missing here could
 * change without the diagram being redrawn.
 */
const columns = {
  node: ['id', 'type', 'is_trigger', 'key', 'integration.', 'parent_loop', 'extended_attributes'],
  edge: [
    'id',
    'source',
    'target',
    'extended_attributes',
    'condition',
    'method',
    'user_activated',
    'automatic',
  ],
};

const looks = (row: Record, names: readonly string[], more: string | null = null) =>
  JSON.stringify([names.map(name => row.get_value(name) ?? null), more]);

/**
 * The label and color columns differ by view, so their names come from the editor.
 */
const node_looks = (editor: WorkflowEditorScreen, row: Record) =>
  looks(row, [...columns.node, editor.nodes_rec_name, editor.nodes_rec_color]);
const edge_looks = (editor: WorkflowEditorScreen, row: Record) =>
  looks(row, columns.edge, condition_label(editor, row));

const rows_of = (editor: WorkflowEditorScreen) => ({
  states: editor.nodes_field?.getRecords() ?? [],
  links: editor.transitions_field?.getRecords() ?? [],
});

/** A value that changes whenever the diagram must be updated. */
export function signature(editor: WorkflowEditorScreen): unknown[] {
  // Holds the rows as well as their looks, so replacing a row by one with equal values also counts
  // as a change. The array is new on each call, so compare its entries.
  const { states, links } = rows_of(editor);
  return [
    ...states.flatMap(row => [row, node_looks(editor, row)]),
    ...links.flatMap(row => [row, edge_looks(editor, row)]),
  ];
}

/**
 * The order matters. New ids are found by comparing the old nodes with their rows, which must
 * happen before `follow_states` replaces those nodes. The z-indexes come last, because a reused
 * transition keeps its former one even if its nodes have changed loops. One action around it all
 * keeps observers from seeing a half-updated diagram.
 */
export function follow_rows(editor: WorkflowEditorScreen) {
  const { states, links } = rows_of(editor);
  runInAction(() => {
    take_new_ids(editor, states, links);
    follow_states(editor, states);
    follow_links(editor, links);
    editor._refresh_transition_z_indexes();
  });
}

/** A save gives new rows their final ids. Updates the loops and transitions that refer to them. */
function take_new_ids(editor: WorkflowEditorScreen, states: readonly Record[], links: readonly Record[]) {
  // Maps the id that a node was drawn with to the one its row has now. A node drawn as '-4' whose
  // row now has id 12 gives -4 → 12, and a transition with source -4 then gets source 12.
  const ids = new Map<number, number>();
  for (const { id, data } of editor.nodes)
    if (id !== String(data.record.id)) ids.set(Number(id), data.record.id);
  if (!ids.size) return;
  const follow = (row: Record, name: string) => {
    const id = ids.get(Number(row.get_value(name)));
    if (id !== undefined) row.store({ [name]: id });
  };
  for (const row of states) follow(row, 'parent_loop');
  for (const row of links) for (const end of ['source', 'target']) follow(row, end);
}

function follow_states(editor: WorkflowEditorScreen, rows: readonly Record[]) {
  const present = new Set(rows);
  const known = new Map(editor.nodes.map(node => [node.data.record, node]));
  // Kept by id, because a rebuilt list has new row objects for the same ids, and their nodes
  // should stay selected.
  const selected = new Set(editor.nodes.filter(node => node.selected).map(({ id }) => id));
  // Known nodes keep their order in the diagram and new rows follow, whatever the order of the
  // list.
  const order = [
    ...[...known.keys()].filter(row => present.has(row)),
    ...rows.filter(row => !known.has(row)),
  ];
  const nodes = order.map((row, index) => {
    const former = known.get(row);
    const look = node_looks(editor, row);
    // Returning the same object lets `differ` see that nothing changed.
    if (former && drawn.get(row) === look) return former;
    drawn.set(row, look);
    const node = node_of(editor, row, index);
    if (former) return redrawn(former, node);
    return selected.has(node.id) ? { ...node, selected: true } : node;
  });
  // Loops must come before the nodes inside them.
  if (differ(nodes, editor.nodes)) editor.set_nodes(parent_first(nodes));
}

/** Updates a node from its row. The position and the selection stay, because only the host knows the latest ones. */
function redrawn(former: DiagramNode, node: DiagramNode): DiagramNode {
  // Parent and extent are taken from the row alone. If they were kept, a node that has left its
  // loop would still be drawn inside it.
  const { parentId: _parent, extent: _extent, ...kept } = former;
  if (former.type !== node.type) return { ...node, position: former.position, selected: former.selected };
  const style = node.style && { style: { ...former.style, ...node.style } };
  return {
    ...kept,
    ...node,
    ...style,
    position: former.position,
    data: { ...former.data, ...node.data },
  };
}

/**
 * Here the order is that of the rows. What the diagram has added to a transition, such as a
 * selection, survives through `former`.
 */
function follow_links(editor: WorkflowEditorScreen, rows: readonly Record[]) {
  const known = new Map(editor.transitions.map(edge => [edge.record, edge]));
  const edges = rows.map(row => {
    const former = known.get(row);
    const look = edge_looks(editor, row);
    if (former && drawn.get(row) === look) return former;
    drawn.set(row, look);
    return { ...former, ...edge_of(editor, row) };
  });
  if (differ(edges, editor.transitions)) editor.set_transitions(edges);
}

/**
 * Compares by identity, not by content, so it relies on unchanged entries being reused.
 */
const differ = <T>(one: readonly T[], other: readonly T[]) =>
  one.length !== other.length || one.some((each, at) => each !== other[at]);
