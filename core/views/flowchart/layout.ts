import type { Record } from '../../records/record/record';
import type { FlowChartScreen } from './flowchart';
import type { FlowchartEdge, FlowchartNode } from './types';

interface Placed {
  record: Record;
  parents: string[];
}

const key = (id: unknown) => String(id);
const is_complementary = ({ data }: FlowchartNode | FlowchartEdge) => data.internal_type === 'complementary';

/**
 * The edges that lead to a record: one for each of its moves. If the view has no moves, one from each parent that is in
 * `from`.
 */
function edges_to(chart: FlowChartScreen, { record, parents }: Placed, from: Set<string>): FlowchartEdge[] {
  if (!chart.moves_field)
    return parents.filter(id => from.has(id)).map(id => chart.create_edge(id, record.id));
  const moves = chart.get_moves_data(record).filter(({ from, to }) => from && to);
  return moves.map(({ from, to, label }) => chart.create_edge(from, to, label));
}

/** Sorts the records into rows. Each record stands one row below the first row with one of its parents. */
function place(chart: FlowChartScreen, records: readonly Record[]) {
  const known = new Set(records.map(({ id }) => key(id)));
  const edges: FlowchartEdge[] = [];
  const rows: Placed[][] = [[]];
  let pending: Placed[] = [];
  for (const record of records) {
    const parents = chart.get_record_parents(record).map(key);
    const each = { record, parents };
    if (parents.some(id => known.has(id))) pending.push(each);
    else rows[0].push(each);
  }
  for (let level = 0; pending.length; level++) {
    const above = new Set((rows[level] ?? []).map(({ record }) => key(record.id)));
    const below = pending.filter(({ parents }) => parents.some(id => above.has(id)));
    if (below.length) {
      for (const each of below) edges.push(...edges_to(chart, each, above));
      rows[level + 1] = [...(rows[level + 1] ?? []), ...below];
      const found = new Set(below);
      pending = pending.filter(each => !found.has(each));
    } else if (!rows[level + 1]) {
      // The remaining records only follow each other in circles. The first one starts a chain of its own in the top
      // row.
      const [first, ...others] = pending as [Placed, ...Placed[]];
      edges.push(...edges_to(chart, first, known));
      rows[0].push(first);
      pending = others;
      level = -1;
    }
  }
  return { rows, edges };
}

/** Centres a row under the row above. */
function centred(chart: FlowChartScreen, row: FlowchartNode[], above: FlowchartNode[] | undefined) {
  if (!above?.length) return row;
  const [wide, width] = [above.length * chart.x_step, row.length * chart.x_step];
  const offset = Math.min(...above.map(({ position }) => position.x)) + (wide - width) / 2;
  return row.map(node => ({ ...node, position: { ...node.position, x: node.position.x + offset } }));
}

/**
 * Makes the complementary nodes of a row, from right to left, so that those of one record don't cover those of its
 * neighbour.
 */
function complementary(chart: FlowChartScreen, row: readonly FlowchartNode[]) {
  const nodes: FlowchartNode[] = [];
  const edges: FlowchartEdge[] = [];
  let x = row.at(-1)?.position.x ?? 0;
  for (const node of [...row].reverse()) {
    const made = chart.create_complementary_nodes(node.data.record as Record, x, node.position.y);
    nodes.push(...made.nodes);
    edges.push(...made.edges);
    x = made.nodes.length ? made.last_x! : x - chart.x_step;
  }
  return { nodes, edges };
}

export function lay_out(chart: FlowChartScreen, records: readonly Record[]) {
  const { rows, edges } = place(chart, records);
  const nodes: FlowchartNode[] = [];
  let above: FlowchartNode[] | undefined;
  rows.forEach((row, level) => {
    const made = row.map(({ record }, position) =>
      chart.create_node(record, position * chart.x_step, level * chart.y_step),
    );
    above = centred(chart, made, above);
    nodes.push(...above);
    if (!chart.complementary_enabled) return;
    const more = complementary(chart, above);
    nodes.push(...more.nodes);
    edges.push(...more.edges);
  });
  return { nodes, edges };
}

export const without_complementary = <T extends FlowchartNode | FlowchartEdge>(drawn: readonly T[]): T[] =>
  drawn.filter(each => !is_complementary(each));
