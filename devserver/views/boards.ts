/*
 * Describes boards, charts and a flowchart as plain data, in the shape that `build` accepts. Names
 * stand for ids here: in view 74, `x_field` "date" becomes 74001, its first field, and in view 52
 * the tooltip's "check" becomes 5202, its second action. `build` throws if such a name, a key in
 * `group` or a field of the model doesn't exist, or if an id or key occurs twice. None of these
 * views is a form, so `build` makes their `save` action invisible.
 */
import { sale_states } from '../data/sales.ts';
import { remove, save, type ViewSource } from './build.ts';

/**
 * Fits `map` directly, which passes the index as second argument, so the order of the states is
 * the order of the columns. The second task state becomes key and value "blocked", label
 * "Blocked", sequence 1. Without a colour in the tuple, `color` is undefined. The task board
 * copies its `as const` tuples first, because a readonly tuple doesn't fit this parameter.
 */
const column = ([value, label, color]: [value: string, label: string, color?: string], index: number) => ({
  key: value,
  value,
  label,
  sequence: index,
  color,
});

/**
 * One move that a board offers, listed under the state in which a record is now: "confirm" under
 * `draft` leads to "checking". A move with `authorized` false is still sent to the client, as
 * "reopen" is for confirmed sales. States without a list, such as "checking" and "done", have no
 * moves.
 */
const transition = (transition_id: string, target_state_id: string, authorized = true) => ({
  transition_id,
  target_state_id,
  authorized,
});

/**
 * The same object stands in the lists of three states, so a change to it would affect them all.
 */
const cancel = transition('cancel', 'cancelled');
/**
 * Shared by the three kanban boards, which load ten cards at a time and offer no other page size.
 * `build` takes `place` out of the definition and keeps it on the view itself. The spread is
 * shallow, so the boards share one `page_size_options` array.
 */
const cards = { pagination_enabled: true, default_page_size: 10, page_size_options: [], place: 'embedded' };

/** Kanban boards, charts and flowcharts, which only the browser host can draw. */
export const board_views: ViewSource[] = [
  {
    id: 46,
    key: 'task.kanban',
    name: 'Tasks by state',
    type: 'kanban',
    model: 'task',
    group: ['task.list', 'task.form'],
    ...cards,
    filterable: true,
    sequence_ordered: true,
    sequence_fname: 'sequence',
    kanban: {
      mode: 'field_value',
      group_field: 'state',
      columns: [
        ['open', 'Open', '#1f6f78'] as const,
        ['blocked', 'Blocked', '#b3261e'] as const,
        ['done', 'Done', '#3b7d3b'] as const,
      ].map(([...texts], index) => column(texts, index)),
    },
    fields: ['title', 'assignee', 'due', 'state'],
    actions: [save, remove],
  },
  {
    id: 47,
    key: 'task.people',
    name: 'Tasks by person',
    type: 'kanban',
    model: 'task',
    group: ['task.list', 'task.form'],
    ...cards,
    kanban: { mode: 'grouping' },
    grouping_levels: { levels: { 1: { id: 471, name: 'assignee;people', sequence: 1 } } },
    fields: ['title', 'assignee', 'state'],
    actions: [save],
  },
  {
    id: 26,
    key: 'sale.kanban',
    name: 'Sales by state',
    type: 'kanban',
    model: 'sale',
    group: ['sale.list', 'sale.form'],
    ...cards,
    kanban: {
      mode: 'workflow',
      group_field: 'state',
      columns: sale_states.map(column),
      transitions: {
        draft: [transition('confirm', 'checking'), cancel],
        waiting: [transition('answer', 'confirmed'), cancel],
        confirmed: [transition('deliver', 'done'), transition('reopen', 'draft', false), cancel],
      },
    },
    fields: ['number', 'party', 'date', 'total', 'state'],
    actions: [save],
  },
  {
    id: 72,
    key: 'sale.chart',
    name: 'Sales by month',
    type: 'graph',
    model: 'sale',
    place: 'embedded',
    graph_type: 'bar',
    compact_numbers: true,
    grouping_levels: {
      levels: {
        month: { id: 721, name: 'date', sequence: 1 },
        state: { id: 722, name: 'state', sequence: 2 },
      },
      metrics: [
        { key: 'total', operation: 'sum', description: 'Total' },
        { key: 'count', operation: 'count', description: 'Sales' },
      ],
    },
    fields: ['date', 'total', 'state', 'number', 'party', 'priority'],
  },
  {
    id: 74,
    key: 'sale.line_chart',
    name: 'Sales by salesperson',
    type: 'graph',
    model: 'sale',
    place: 'embedded',
    graph_type: 'line',
    x_field: 'date',
    x_tick_uom: 'month',
    grouping_levels: {
      levels: { person: { id: 741, name: 'salesperson', sequence: 1, drilldown: true } },
      metrics: [{ key: 'total', operation: 'sum', description: 'Total' }],
      time_grain: [null, { name: 'Day', format: '%Y-%m-%d' }],
    },
    fields: ['date', 'total', 'salesperson'],
  },
  {
    id: 52,
    key: 'movement.chart',
    name: 'Movements by person',
    type: 'graph',
    model: 'movement',
    group: ['movement.list', 'movement.form'],
    place: 'embedded',
    graph_type: 'bar',
    stacked: true,
    grouping_levels: {
      levels: {
        people: { id: 521, name: 'employee;direction', sequence: 1 },
        product: { id: 522, name: 'product', sequence: 2 },
      },
      metrics: [
        { key: 'quantity', operation: 'sum', description: 'Pieces' },
        { key: 'count', operation: 'count', description: 'Movements' },
      ],
    },
    graph_tooltip_data: [
      {
        expression: 'employee.rec_name',
        tooltip_display: true,
        expression_context: '{"expression_label":"By"}',
      },
      { expression: 'count', tooltip_display: true },
      { action: 'check' },
    ],
    fields: ['reference', 'employee', 'direction', 'product', 'quantity', 'date', 'checked'],
    actions: [
      save,
      {
        name: 'check',
        description: 'Mark as checked',
        type: 'classmethod',
        key_fields: 'ids',
        multiple_records: true,
        show_button: true,
        button_icon: 'check',
      },
    ],
  },
  {
    id: 75,
    key: 'process.flow',
    name: 'How goods come in',
    type: 'flowchart',
    model: 'process.step',
    place: 'embedded',
    flowchart_node_name: '{id}. {name}',
    flowchart_moves_field: 'moves',
    flowchart_moves_field_from: 'from_step',
    flowchart_moves_field_to: 'to_step',
    flowchart_moves_field_label: '{rec_name}',
    flowchart_complementary_nodes_field: 'people',
    fields: ['name', 'after', 'moves', 'people'],
    actions: [save],
  },
];
