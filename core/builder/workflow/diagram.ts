import { read_json } from '../../expr/common/json';
import type { Style } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { ViewId } from '../../screens/types';
import { is_object } from '../../session/requests/answers';
import { is_id, is_number, object_with } from '../../session/requests/reading';
import type { Answer } from '../files/package';
import type { WorkflowEditorScreen } from './workflow-editor';

export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}

/** A state of the workflow, as the host draws it. Positions inside a loop are relative to the loop. */
export interface DiagramNode extends Partial<Size> {
  id: string;
  type: string;
  position: Point;
  data: {
    label: string | null;
    color: string | null;
    node_key: string | null;
    id: string;
    icon: unknown;
    subtitle: string | null;
    record: Record;
    main_screen: WorkflowEditorScreen;
    [name: string]: unknown;
  };
  style?: Style;
  /** The id of the loop that contains the node. */
  parentId?: string;
  extent?: 'parent';
  selected?: boolean;
}

export interface EdgeLegend {
  key: string;
  value: string;
  style: Style;
}

export interface DiagramEdge {
  id: string;
  source: string;
  target: string;
  sourceHandle: string;
  targetHandle: string;
  record: Record;
  zIndex: number;
  type: 'transition';
  data: {
    record: Record;
    screen: WorkflowEditorScreen;
    icons: readonly unknown[];
    legends: EdgeLegend[];
    user_activated: boolean;
    automatic: boolean;
  };
}

/** The position of the first node. */
export const first_place: Point = { x: 100, y: 300 };
const loop_size: Size = { width: 560, height: 320 };
const margin = 40;
const least_loop_height = 170;

export const is_point = object_with<Point>({ x: is_number, y: is_number });

export function text_in(row: Record, name: string): string | null {
  const value = row.get_value(name);
  return typeof value === 'string' ? value : null;
}

/** The kind of action that a node runs, with the icon and name to show. */
export function action_of(row: Record): { node_type?: unknown; icon?: unknown; rec_name?: unknown } | null {
  const action = row.get_value('integration.');
  return is_object(action) ? action : null;
}
/** The view that edits the settings of a node's action. Not every action has settings. */
export function settings_view_of(row: Record): ViewId | null {
  const action = row.get_value('integration.');
  const view = is_object(action) && action['edition_view.'];
  return is_object(view) && is_id(view.id) ? view.id : null;
}

export function attributes_of(row: Record, name = 'extended_attributes'): Answer {
  const value = read_json(row.get_value(name));
  return is_object(value) ? value : {};
}

/**
 * Writes attributes only if they differ. Another user may have moved the node, which must not be undone by an unchanged
 * position.
 */
export function write_attributes(row: Record, values: Answer) {
  const before = attributes_of(row);
  const after = { ...before, ...values };
  if (JSON.stringify(before) !== JSON.stringify(after))
    row.set_value('extended_attributes', JSON.stringify(after));
}

export function size_of_loop({ data }: DiagramNode): Size {
  const { width, height } = attributes_of(data.record);
  return { width: Number(width) || loop_size.width, height: Number(height) || loop_size.height };
}

const sizes = new Map<string, Size>([
  ['decision', { width: 150, height: 120 }],
  ['action', { width: 150, height: 116 }],
  ['trigger', { width: 150, height: 116 }],
  ['commit', { width: 150, height: 116 }],
]);

export function size_of(node: DiagramNode): Size {
  if (node.type === 'for_each') return size_of_loop(node);
  if (node.width && node.height) return { width: node.width, height: node.height };
  return sizes.get(node.type) ?? { width: 170, height: 72 };
}

/** The size that a loop needs for its nodes. It never shrinks. */
export function fitting_size(nodes: readonly DiagramNode[], loop: DiagramNode): Size {
  const { width, height } = size_of_loop(loop);
  const contents = contents_of(nodes, loop.id);
  if (!contents.length) return { width, height };
  const right = Math.max(0, ...contents.map(node => node.position.x + size_of(node).width));
  const bottom = Math.max(0, ...contents.map(node => node.position.y + size_of(node).height));
  return {
    width: Math.max(width, right + margin),
    height: Math.max(height, bottom + margin, least_loop_height),
  };
}

export const find_node = (nodes: readonly DiagramNode[], id: unknown) =>
  nodes.find(node => node.id === String(id));

export const contents_of = (nodes: readonly DiagramNode[], loop_id: string) =>
  nodes.filter(({ parentId }) => parentId === loop_id);

/** The loops around a node, innermost first. Stops when stored loops contain each other. */
export function loops_around(nodes: readonly DiagramNode[], { id, parentId }: DiagramNode): DiagramNode[] {
  const loops: DiagramNode[] = [];
  const seen = new Set([id]);
  let next = parentId;
  while (next !== undefined && !seen.has(next)) {
    seen.add(next);
    const loop = find_node(nodes, next);
    if (!loop) break;
    loops.push(loop);
    next = loop.parentId;
  }
  return loops;
}

export function absolute_position(nodes: readonly DiagramNode[], node: DiagramNode): Point {
  return [node, ...loops_around(nodes, node)].reduce(
    ({ x, y }, { position }) => ({ x: x + position.x, y: y + position.y }),
    { x: 0, y: 0 },
  );
}

export function parent_first(nodes: readonly DiagramNode[]): DiagramNode[] {
  const by_id = new Map(nodes.map(node => [node.id, node]));
  const placed = new Set<DiagramNode>();
  for (const node of nodes) {
    const waiting = new Set<DiagramNode>();
    let next: DiagramNode | undefined = node;
    while (next && !placed.has(next) && !waiting.has(next)) {
      waiting.add(next);
      next = next.parentId === undefined ? undefined : by_id.get(next.parentId);
    }
    for (const each of [...waiting].reverse()) placed.add(each);
  }
  return [...placed];
}

export interface Crossing {
  transition: DiagramEdge;
  other: DiagramNode | undefined;
}

/**
 * The transitions that would cross the border of a loop if the node moved into the loop `loop_id`, or to the top level.
 */
export function crossings(
  nodes: readonly DiagramNode[],
  edges: readonly DiagramEdge[],
  { id }: DiagramNode,
  loop_id: unknown,
): Crossing[] {
  const container = loop_id === undefined || loop_id === null || loop_id === '' ? undefined : String(loop_id);
  return edges.flatMap(transition => {
    const { source, target } = transition;
    if (source !== id && target !== id) return [];
    const other = find_node(nodes, source === id ? target : source);
    return other?.parentId === container ? [] : [{ transition, other }];
  });
}

export const names_of = (found: readonly Crossing[]) =>
  found.map(({ other }) => (other ? other.data.label || other.id : '?')).join(', ');
