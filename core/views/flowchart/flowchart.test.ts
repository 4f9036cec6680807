/*
 * Checks where the steps of a flow chart are placed, which edges join them, and how a click or the
 * complementary switch adds and removes extra nodes. Each test opens a view on the test server,
 * some after changing its records, and compares plain positions and edge texts. The expected
 * numbers follow from steps of 200 in both directions, with each row centred under the one above.
 */
import { expect, test } from 'vitest';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import type { ViewDefinition } from '../../screens/types';
import type { FlowChartScreen } from './flowchart';

with_server();

const process_flow = 75;
/**
 * An empty moves field makes the layout draw unlabelled edges from the parents instead of one edge
 * for each move.
 */
const by_parent = { flowchart_parent_field: 'after', flowchart_moves_field: '' };
const open_chart = (changes: Partial<ViewDefinition> = {}) =>
  open_view<FlowChartScreen>(connection, process_flow, [], changes);
const places = ({ nodes }: FlowChartScreen) =>
  Object.fromEntries(nodes.map(({ id, position: { x, y } }) => [id, [x, y]]));
const edges = (chart: FlowChartScreen) =>
  chart.edges.map(({ source, target, data }) => `${source}-${target} ${data.label}`.trim());

test('lays out steps that lead back to an earlier one', async () => {
  const chart = await open_chart();
  expect(places(chart)).toEqual({
    1: [0, 0],
    2: [0, 200],
    3: [-100, 400],
    4: [100, 400],
    5: [-100, 600],
    6: [100, 600],
  });
  expect(chart.nodes[1]!.data.label).toBe('2. Unloading');
  expect(edges(chart)).toEqual([
    '1-2 to Unloading',
    '6-2 to Unloading',
    '2-3 to Count',
    '2-4 to Quality check',
    '3-5 to In stock',
    '4-5 to In stock',
    '4-6 to Returned to the supplier',
  ]);
});

test.each<[string, (number[] | null)[], { [id: string]: number[] }, string[]]>([
  [
    'parents that are not among the records',
    [[99], [], [1, 99]],
    { 1: [0, 0], 2: [200, 0], 3: [100, 200] },
    ['1-3'],
  ],
  ['parents in two rows', [null, [1], [1, 2]], { 1: [0, 0], 2: [-100, 200], 3: [100, 200] }, ['1-2', '1-3']],
  [
    'circles that no other record leads to',
    [[3], [1], [2], [4], []],
    { 5: [0, 0], 1: [200, 0], 4: [400, 0], 2: [200, 200], 3: [200, 400] },
    ['3-1', '1-2', '2-3', '4-4'],
  ],
])('lays out records by their parents, with %s', async (_case, parents, wanted, lines) => {
  // Entry n - 1 of the case holds the parents of step n. Null keeps the step without parents,
  // while a step beyond the end of the list is removed.
  for (const { id } of server.world.db.all('process.step')) {
    const after = parents[id - 1];
    if (after === undefined) server.world.db.remove('process.step', id);
    else server.world.db.get('process.step', id)!.after = after;
  }
  const chart = await open_chart(by_parent);
  expect(places(chart)).toEqual(wanted);
  // Sorting both sides leaves the drawing order of the edges out of the comparison.
  expect(edges(chart).sort()).toEqual(lines.sort());
});

test('a click shows the related records of a step, and another one hides them', async () => {
  const chart = await open_chart();
  const count = () => chart.nodes.find(({ id }) => id === '3')!;
  const more = () =>
    chart.nodes.filter(({ data }) => data.internal_type).map(({ id, position }) => [id, position]);
  // Step 3 stands at x -100, y 400. Its first related node goes to -100 - 100 = -200, the second
  // 110 further left, both half a step higher.
  chart.on_node_click(count());
  expect(more()).toEqual([
    ['comp_3', { x: -200, y: 300 }],
    ['comp_4', { x: -310, y: 300 }],
  ]);
  expect(chart.selected_records.map(({ id }) => id)).toEqual([3]);
  const [node] = chart.nodes.filter(({ data }) => data.internal_type);
  // A click on a complementary node returns early, so nothing opens or closes.
  chart.on_node_click(node!);
  expect(more()).toHaveLength(2);
  chart.on_node_click(count());
  // The seven edges of the layout itself stay.
  expect([more(), chart.selected_records, chart.edges.length]).toEqual([[], [], 7]);

  // In the row at y 400, step 4 puts its node at 100 - 100 = 0. Step 3 then continues from that 0
  // rather than from its own -100, which gives -100 and -210.
  chart.toogle_complementary();
  // Placed from right to left: the step at x 100 comes first.
  expect(more()).toEqual([
    ['comp_3', { x: -100, y: 100 }],
    ['comp_5', { x: 0, y: 300 }],
    ['comp_3', { x: -100, y: 300 }],
    ['comp_4', { x: -210, y: 300 }],
    ['comp_2', { x: 0, y: 500 }],
  ]);
});

test('the chart is laid out again after each load', async () => {
  const chart = await open_chart();
  server.world.db.remove('process.step', 6);
  await chart.do_search();
  // The old layout has six nodes, so five show that the load led to a new one.
  await until(() => chart.nodes.length === 5);
  await settled(chart);
  expect(chart.can_reload).toBe(false);
});
