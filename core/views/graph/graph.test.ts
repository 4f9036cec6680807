/*
 * Tests graph screens against the test server: drilling down from a chart to its records, charts
 * in board tiles, the series computed from the rows, the setup from a view definition, and
 * tooltips. Most tests open a view, wait for its rows and compare them with sums taken straight
 * from the server's database. The series tests replace one answer of the server by rows of their
 * own, so that odd values can be checked exactly. Selecting an area creates the next level at
 * once, but its rows arrive later, hence the waiting in between.
 */
import { describe, expect, test } from 'vitest';
import type { Json } from '../../expr/types';
import { ContextMenuHandler } from '../../providers/ui-handlers';
import type { Record } from '../../records/record/record';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import type { MaybeSearch, ViewDefinition } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { signed_in } from '../../session/testing';
import type { BoardScreen } from '../board/board';
import type { BarPieGraph } from './bar-pie-graph';
import type { GraphScreen } from './graph';
import type { LineGraph } from './line-graph';

with_server();

const [movements, sales, lines, home] = [52, 72, 74, 70];
const open_graph = (view_id = movements, search?: MaybeSearch, changes?: Partial<ViewDefinition>) =>
  open_view<GraphScreen>(connection, view_id, search, changes);
/**
 * The queries of the data requests so far, oldest first. All values are texts, so a flag appears
 * as 'true'.
 */
const searches = () =>
  server.world.requests
    .filter(({ path }) => path === '/data/get')
    .map(({ query }) => Object.fromEntries(new URLSearchParams(query)));
/**
 * Place 0 is the chart itself, so the first level below it has place 1.
 */
const level_of = (graph: GraphScreen, place: number) => graph.level_screens[place] as GraphScreen;
/**
 * Needs at least two records, so it can't be used for a level that ends up with a single row.
 */
const loaded = (graph: GraphScreen) => until(() => graph.data.records.length > 1 && !graph.data.loading);

test('drills down from the bars of 5,000 stock movements to the records', async () => {
  const graph = await open_graph();
  const { rows, keys, indexLabels } = graph.stacked_data;
  const all = server.world.db.all('movement');
  const total = (of: any[]) => of.reduce((sum, { quantity }) => sum + quantity, 0);
  expect([rows.length, keys]).toEqual([6, ['In', 'Out']]);
  // The bars together account for the quantity of all movements, so none is lost or counted twice.
  expect(rows.reduce((sum, row) => sum + Number(row.In) + Number(row.Out), 0)).toBe(total(all));

  const [bar] = rows;
  // The index of a bar is the id of its employee. It is converted because the database compares
  // with a number.
  const own = all.filter(each => each.employee === Number(bar!.__idx) && each.direction === 'in');
  expect(bar!.In).toBe(total(own));
  expect(indexLabels[bar!.__idx]).toBe(
    server.world.db.rec_name('employee', server.world.db.get('employee', bar!.__idx)),
  );
  graph.set_stacked_selected_area({ indexValue: Number(bar!.__idx), id: 'In' });
  // The level below exists before its rows do, so this can be checked without waiting.
  expect(level_of(graph, 1).active_level_fname).toBe('product');
  await loaded(level_of(graph, 1));
  const products = level_of(graph, 1).data_values;
  // The counts by product add up to the movements behind the one segment that was pressed.
  expect(products.reduce((sum, { count }) => sum + Number(count), 0)).toBe(own.length);

  const [product] = products;
  // There is no grouping left below the products, so this press leads to the list of records.
  level_of(graph, 1).set_selected_area({ data: product! });
  const list = level_of(graph, 2);
  expect([list.active_level_fname, list.show_data]).toEqual(['last_level', true]);
  await loaded(list);
  const below = own.filter(each => each.product === product!.product).map(({ id }) => id);
  // Rows with grouped_by stand for groups and not for movements, so they are left out.
  const shown = list.data.records.filter(record => !record.grouped_by).map(({ id }) => id);
  expect(shown.sort((a, b) => a - b)).toEqual(below);
  // The list can also be read again on its own.
  await list.do_search();
  await settled(list);
  // After this read the list holds the movements alone, and no group rows have to be filtered out.
  expect(list.data.records.map(({ id }) => id).sort((a, b) => a - b)).toEqual(below);

  // Pressing the selected segment again clears the selection and drops all levels below the chart.
  graph.set_stacked_selected_area({ indexValue: Number(bar!.__idx), id: 'In' });
  expect([graph.selected_area, graph.level_screens]).toEqual([false, [graph]]);
});

test('the search of a chart, even with an "OR", and its filter also apply to the level below', async () => {
  // A condition appended to this list would be one more alternative. To narrow the result, it has
  // to be combined with the list as a whole.
  const search: any = ['OR', ['product', '=', 1], ['product', '=', 2]];
  const graph = await open_graph(movements, { current_search: search });
  // The filter loads the chart again, so its rows are read only after it has settled.
  graph.apply_smart_filter({ id: 1, name: 'Checked', domain: "[['checked', '=', true]]" });
  await settled(graph);
  const [row] = graph.data_values;
  graph.set_selected_area({ data: row! });
  await loaded(level_of(graph, 1));
  // The counts below match the pressed bar only if both the search and the filter were passed on.
  // The two rows are the two products of the search.
  const counted = level_of(graph, 1).data_values.reduce((sum, { count }) => sum + Number(count), 0);
  expect([counted, level_of(graph, 1).data_values.length]).toEqual([row!.count, 2]);
});

test('a press on a chart in a tile opens it over the board, with the same bar selected', async () => {
  const view = (await connection.ensureRouteDefinition(home)) as ViewDefinition;
  const board = add_screen(new ScreenGroup(connection), view, {}) as BoardScreen;
  // The board creates the screens of its tiles later, so the wait looks for the widget whose
  // screen shows the sales chart.
  const tile = await until(() => board.view_widgets.some(({ screen }) => screen && screen.id === sales)).then(
    () => board.view_widgets.find(({ screen }) => screen && screen.id === sales)!.screen as GraphScreen,
  );
  await until(() => tile.data_values.length);
  const chosen = tile.data_values[3]!;
  tile.set_selected_area({ data: chosen });
  // The tile itself stays unselected; the press only adds a screen to its modal children.
  expect([tile.selected_area, tile.modal_childs.screens.size]).toEqual([false, 1]);
  const [opened] = tile.modal_childs.screens.values() as Iterable<GraphScreen>;
  // The bar can be selected only once the opened chart has rows of its own.
  await until(() => opened!.selected_area);
  // Compared by date, which identifies the bar in both charts.
  expect(opened!.selected_area && opened!.selected_area.data.date).toBe(chosen.date);
  await loaded(level_of(opened!, 1));
  expect(level_of(opened!, 1).data_values.map(({ state }) => state)).toContain('done');
  // If the chart is closed before its rows arrive, nothing gets selected.
  tile.set_selected_area({ data: chosen });
  const [second] = tile.modal_childs.screens.values() as Iterable<GraphScreen>;
  // Closes the chart without waiting for its rows, so the pending selection finds it already gone.
  second!.back_to_list();
  await settled(second!);
  expect([second!.selected_area, tile.modal_childs.screens.size]).toEqual([false, 0]);
});

test('records open over the chart, and groups expand in the list', async () => {
  const graph = await open_graph(sales);
  const group = graph.data.records.find(row => row.grouped_by && !row.groupby_expanded)!;
  // For a group the answer is false, as no record opens. Its children arrive later, which the next
  // line waits for.
  expect(await graph.open_record(group)).toBe(false);
  await until(() => group.groupby_childs.length);
  const charted = await open_graph();
  charted.set_selected_area({ data: charted.data_values[0]! });
  await loaded(level_of(charted, 1));
  level_of(charted, 1).set_selected_area({ data: level_of(charted, 1).data_values[0]! });
  const list = level_of(charted, 2);
  await loaded(list);
  const record = list.data.records.at(-1)!;
  // Two calls without waiting in between, like a double press. Together they may open only one
  // screen.
  const opening = [list.open_record(record), list.open_record(record)];
  // The flag is set while the record is being opened and has to be cleared again at the end.
  expect(list.force_modal_navigation).toBe(true);
  await Promise.all(opening);
  expect([list.force_modal_navigation, list.modal_childs.screens.size]).toEqual([false, 1]);
});

test.each(['ana@example.com', 'rita@example.com'])(
  'each group has a line through its records, by date: %s',
  async email => {
    const graph = await open_view<GraphScreen>(await signed_in(server.url, email), lines);
    const chart = graph.active_graph as LineGraph;
    const [line] = chart.graph_values;
    const db = server.world.db;
    // The line is named after the seller, so the employee is found by that name.
    const [seller] = db.all('employee').filter(row => db.rec_name('employee', row) === line!.id);
    const own = db
      .all('sale')
      .filter(({ salesperson, company }) => salesperson === seller!.id && company === 1);
    // Points become texts and are sorted, so the comparison covers which points exist but not
    // their order.
    const points = line!.data.map(({ x, y }) => `${x} ${y}`).sort();
    expect(points).toEqual(own.map(sale => `${sale.date} ${db.value('sale', sale, 'total')}`).sort());
    expect(chart.graph_props).toMatchObject({
      xScale: { type: 'time', format: '%Y-%m-%d', precision: 'day', useUTC: false },
      xFormat: 'time:%Y-%m-%d',
      axisBottom: { legend: 'Date', tickValues: 'every 1 month', format: '%m-%Y' },
      yScale: { min: 'auto', max: 'auto' },
    });
    // A line needs the records inside each group, so the request asks for exploded groups and
    // carries no graph definition.
    expect(searches().at(-1)).toMatchObject({ explode_groups: 'true' });
    expect(searches().at(-1)).not.toHaveProperty('graph');
  },
);

describe('series', () => {
  /** Opens a chart of sales, for which the server answers these rows. */
  async function chart_of(rows: any[], changes: Partial<ViewDefinition>): Promise<GraphScreen> {
    // Has to be added before the chart opens, since it replaces the answer to a single data
    // request.
    server.world.faults.add({ path: '/data/get', status: 200, body: rows, times: 1 });
    const graph = await open_graph(sales, [], changes);
    // Rows without an id, such as the one that carries markers, do not become records.
    expect(graph.data.records).toHaveLength(rows.filter(({ id }) => id).length);
    return graph;
  }
  // A single level with two fields: in a stacked chart the number gives the bar and the priority
  // the segment.
  const levels = { only: { id: 7, name: 'number;priority' } };
  const metrics = [
    { key: 'total', operation: 'sum' },
    { key: 'count', operation: 'count' },
    { key: 'number', operation: 'first' },
  ];
  const row = (id: number, number: Json, priority: Json, total: Json) => ({
    id,
    _grouped_by: '7',
    number,
    priority,
    total,
    count: 0,
  });

  test('stacked bars sum up rows of the same bar and segment, and sort them by key', async () => {
    // The total '30' counts as 30 and 'many' as 0. A null number or priority becomes 'None', and
    // '__proto__' has to work as an ordinary key.
    const rows = [
      row(1, '12', 'low', 10),
      row(2, '12', 'normal', '30'),
      row(3, '7', 'low', 5),
      row(4, null, 'low', 'many'),
      row(5, '12', 'low', 0),
      row(6, '__proto__', null, 1),
    ];
    const graph = await chart_of(rows, { stacked: true, grouping_levels: { levels, metrics } });
    const { rows: bars, ...others } = graph.stacked_data;
    // Bar 7 comes before bar 12, which an order by text would reverse.
    expect(bars.map(({ __idx, ...values }) => [__idx, values])).toEqual([
      ['7', { Low: 5 }],
      ['12', { Low: 10, Normal: 30 }],
      ['None', { Low: 0 }],
      ['__proto__', { None: 1 }],
    ]);
    expect(others.keys).toEqual(['Low', 'None', 'Normal']);
    // Rows 1 and 5 fall into the same segment. Their totals are added, 10 + 0, and the record kept
    // for it is the later one.
    expect(others.segmentRecords['12||Low']).toBe(5);
    expect(others.indexLabels.None).toBe('None');
    // Colours follow the place in the sorted keys: 'None' is second and takes the colour at index
    // 1.
    expect(others.colorMap.None).toBe(graph.color_scheme[1]);
    graph.show_as_percentage = true;
    // Shares are taken within each bar, so Low in bar 12 is 10 / (10 + 30) = 25. A bar with a sum
    // of 0 gives 0 instead of a division by zero, and a segment that is missing stays undefined.
    expect(graph.stacked_data.rows.map(({ Low }) => Low)).toEqual([100, 25, 0, undefined]);
  });

  test('shows percentages, markers and labels', async () => {
    const marker = { name: 'Target', value: 20 };
    const rows = [{ _data_markers: [marker] }, row(1, 'A', 'low', 4), row(2, 'B', '', 6)];
    const changes = { show_as_percentage: true, grouping_levels: { levels, metrics } };
    const graph = await chart_of(rows, changes);
    // Shares are taken over all rows here: 4 of 10 is 40 and 6 of 10 is 60. The counts add up to
    // 0, and their shares stay 0.
    expect(graph.plot_data.map(({ total, count, _label }) => [total, count, _label])).toEqual([
      [40, 0, 'A-Low'],
      [60, 0, 'B-None'],
    ]);
    expect([12.345, 'many', ''].map(value => graph.format_value(value))).toEqual(['12.3%', '0.0%', '']);
    const lineStyle = { stroke: 'rgba(0, 0, 0, .35)', strokeWidth: 2 };
    // The marker keeps its name and value, and gets the y axis, a legend from its name and a fixed
    // style.
    const drawn = { ...marker, axis: 'y', legend: 'Target', textStyle: { fontSize: 10 }, lineStyle };
    expect(graph.markers).toEqual([drawn]);
    const chart = graph.active_graph as BarPieGraph;
    // The text '2' finds the record with the number 2, while 9 has no record and comes back
    // unchanged.
    expect([chart.label_getter({ id: '2' }), chart.label_getter({ id: 9 })]).toEqual(['B-None', 9]);
    expect(JSON.stringify(chart.definition)).toBe('{"type":"bar"}');
  });
});

// Each case gives the changes to the view and the members expected from them. In the last one 2
// comes before 10 although 10 has the lower sequence: JavaScript lists whole-number keys of an
// object in ascending order.
test.each<[string, any, object]>([
  ['line', { graph_type: 'line', stacked: true, show_as_percentage: true }, { stacked: false }],
  ['bounds', { y_min: 0, y_max: '' }, { graph_props: { minValue: 0, maxValue: 'auto' } }],
  ['no grouping', { grouping_levels: null }, { active_level_fname: false, data_values: [], metric_keys: [] }],
  ['no colours', { color_scheme: { colors: [] } }, { color_scheme: { length: 6 } }],
  [
    'an unreadable tooltip',
    { graph_tooltip_data: [{ expression: 'total', tooltip_display: true, expression_context: '{' }] },
    { tooltip_definition: [{ expression_context: false }] },
  ],
  [
    'levels out of order',
    { grouping_levels: { levels: { b: { id: 2, sequence: 2 }, a: { id: 1, sequence: 1 } } } },
    { active_level_fname: 'a', next_levels: ['b', 'last_level'] },
  ],
  [
    'levels with numbers as keys',
    { grouping_levels: { levels: { 10: { id: 2, sequence: 1 }, 2: { id: 1, sequence: 2 } } } },
    { active_level_fname: '2', next_level_name: '10' },
  ],
])('a chart is set up with %s', async (_case, changes, members) => {
  const graph = await open_graph(sales, [], changes);
  expect(graph).toMatchObject(members);
  // The same holds after the view was loaded again.
  await graph.reinitialize();
  // Waits for the setup that the new definition started, so the members are read in their final
  // state.
  await graph.running_setup;
  expect([graph.data.pagination_enabled, graph.data.show_records_count]).toEqual([false, false]);
});

test('a chart of an unknown type is refused and leaves no screen behind', async () => {
  const group = new ScreenGroup(connection, true);
  const view = { id: sales, type: 'graph', model: 'sale', graph_type: 'radar' };
  // The error is thrown by add_screen itself, before any request for rows could fail.
  expect(() => add_screen(group, view, {})).toThrow('Graph type not supported: radar');
  expect(group.screens.size).toBe(0);
});

test('tooltips show the values of a row, and their actions apply to its records', async () => {
  const graph = await open_graph();
  const [row] = graph.data.records as Record[];
  const name = server.world.db.rec_name(
    'employee',
    server.world.db.get('employee', row!.get_value('employee')),
  );
  // The employee appears by name and the count as it is in the record.
  expect(graph.get_tooltip_rows(row!._values).map(({ key, value }) => [key, value])).toEqual([
    ['By', name],
    ['count', row!.get_value('count')],
  ]);
  const menu = new ContextMenuHandler();
  // The handler has to be on the group before the menu opens, because the options are read from it
  // below.
  graph.group.context_menu_handler = menu;
  expect(graph.open_tooltip_context_menu(row, { target: 'bar' })).toBe(true);
  expect([menu.options.map(({ label }) => label), graph.context_menu_open]).toEqual([
    ['Mark as checked'],
    true,
  ]);

  expect(graph.data_list_button_actions.map(({ name }) => name)).toEqual(['check']);
  // Every action that is visible on the chart has to be one for groups.
  expect(graph.visible_button_actions.filter(each => !each.group_action)).toEqual([]);
  // Both the board's condition and the search apply on top of the row's own domain. The 'OR' stays
  // nested as a single condition, so its alternatives don't spread to the others.
  graph.context = { board_widget_domain: ['OR', ['cost', '>', 1], ['cost', '<', 0]] };
  graph.current_search = [['checked', '=', true]];
  expect(graph.tooltip_action_domain(row!)).toEqual([
    ['OR', ['cost', '>', 1], ['cost', '<', 0]],
    ['checked', '=', true],
    ...row!.groupby_childs_domain!,
  ]);
});
