/*
 * Turns the records of the active level into plain rows, stacked bars, totals and percentages, and
 * formats single values for display. GraphScreen calls these functions from its getters and passes
 * itself, so one result feeds the next: level_rows gives the rows, metric_totals sums them, and
 * in_percent divides them by those sums. Stacked bars take their own path straight from the
 * records. Neither the records nor the screen are changed.
 */
import { with_few_accents } from '../../expr/common/accents';
import { formatCompactNumber } from '../../expr/common/numbers';
import { holds_number } from '../../expr/field-types';
import type { Field } from '../../fields/field/field';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { same_id } from '../../session/requests/answers';
import { numberLocale } from '../board/indicator';
import type { GraphScreen } from './graph';
import type { GraphMetric, MaybeRecord, StackedData } from './types';

/** Computes what a chart plots from the rows that the server has grouped. */

const PLOTTABLE_OPERATIONS = new Set([
  'count',
  'nunique',
  'sum',
  'mean',
  'median',
  'std',
  'var',
  'sem',
  'skew',
  'cov',
  'prod',
  'quantile',
]);

/** Values that are no numbers count as 0. */
const as_number = (value: unknown): number => Number(value) || 0;
/**
 * The total must not be 0, which both callers check first. A value of 25 in a total of 200 gives
 * 12.5.
 */
const percentage = (value: unknown, total: number): number => (as_number(value) / total) * 100;
const text_of = (field: Field, record: Record): string => field.get_string_value(record) || 'None';
/**
 * A field without a text still takes its place in the label: "North" and an unset city give
 * "North-None".
 */
const label_of = (fields: readonly Field[], record: Record): string =>
  fields.map(field => text_of(field, record)).join('-');

/**
 * The operation is tested first, because counting a text field yields a number as well. With
 * another operation, such as "max", the field itself has to hold numbers.
 */
export function is_plottable(graph: GraphScreen, { key, operation }: GraphMetric): boolean {
  if (operation && PLOTTABLE_OPERATIONS.has(operation)) return true;
  return holds_number(graph.get_field_by_name(key)?.type ?? '');
}

export const group_label = (graph: GraphScreen, record: MaybeRecord): string =>
  record ? label_of(graph.grouped_by_fields, record) : '';

/** The records of the level that the chart shows. */
function level_records({ active_level, data }: GraphScreen): Record[] {
  if (!active_level) return [];
  // The data can also hold records from inside the groups, so a row counts only if its _grouped_by
  // is the id of the active level.
  return data.records.filter(record => same_id(record.get_value('_grouped_by'), active_level.id));
}

/**
 * The label is added to a copy and does not get into the record. LineGraph uses it as the id of a
 * line.
 */
export const level_rows = (graph: GraphScreen): RecordValues[] =>
  level_records(graph).map(record => ({ ...record._values, _label: graph.get_group_label(record) }));

/**
 * The data of stacked bars. Objects are made from lists of entries, because a name from the server may be "__proto__".
 */
export function stacked(graph: GraphScreen): StackedData {
  const { is_stacked, index_field, stack_fields, default_metric, color_scheme } = graph;
  // An unstacked chart gets empty parts rather than undefined, so that readers such as
  // segment_record need no test of their own.
  if (!is_stacked || !index_field || !default_metric)
    return { rows: [], keys: [], colorMap: {}, indexLabels: {}, segmentRecords: {} };
  const bars = new Map<string, Map<string, number>>();
  const labels: [string, string][] = [];
  const segments: [string, number][] = [];
  for (const record of level_records(graph)) {
    // Bars are told apart by the raw value and not by the label, so two values with the same label
    // stay two bars. A value of 0 gives the bar "0", while null and undefined go to "None".
    const index = String(record.get_value(index_field.name) ?? '') || 'None';
    const stack = label_of(stack_fields, record);
    let bar = bars.get(index);
    if (!bar) {
      bar = new Map();
      bars.set(index, bar);
      labels.push([index, text_of(index_field, record)]);
    }
    // Records with the same bar and segment are added up: 3 and 4 become 7.
    bar.set(stack, (bar.get(stack) ?? 0) + as_number(record.get_value(default_metric.key)));
    // If a pair occurs twice, Object.fromEntries keeps the later id, so the segment leads to the
    // last of its records.
    segments.push([`${index}||${stack}`, record.id]);
  }
  // Collected over all bars, because a bar has only the segments for which it has records.
  const keys = [...new Set([...bars.values()].flatMap(bar => [...bar.keys()]))];
  // Sorted before the colours are given out by position, so the order in which the records arrive
  // does not decide the colours.
  keys.sort((one, other) => with_few_accents(one).localeCompare(with_few_accents(other)));
  const row_of = ([index, bar]: [string, Map<string, number>]) => {
    // The total is that of one bar: 30 and 10 become 75 and 25. It is 0 outside percentage mode,
    // and the values then stay as they are.
    const total = graph.is_percentage ? [...bar.values()].reduce((sum, value) => sum + value, 0) : 0;
    const values = [...bar].map(([key, value]) => [key, total ? percentage(value, total) : value]);
    // __idx comes last, so a segment of that name cannot replace the key of the bar.
    return [index, { ...Object.fromEntries(values), __idx: index }];
  };
  // Passing the rows through an object gives them the order of its keys, whole numbers first and
  // ascending: "b", "10", "2" become 2, 10, b.
  return {
    rows: Object.values(Object.fromEntries([...bars].map(row_of))),
    keys,
    colorMap: Object.fromEntries(keys.map((key, place) => [key, color_scheme[place % color_scheme.length]])),
    indexLabels: Object.fromEntries(labels),
    segmentRecords: Object.fromEntries(segments),
  };
}

export function metric_totals({ plottable_metric_keys: keys, data_values: rows }: GraphScreen): {
  [key: string]: number;
} {
  const total = (key: string) => rows.reduce((sum, row) => sum + as_number(own(row, key)), 0);
  // Only plottable metrics get a total. in_percent goes by these keys and so leaves the values of
  // the other metrics untouched.
  return Object.fromEntries(keys.map(key => [key, total(key)]));
}

export function in_percent({ metric_totals: totals, data_values: rows }: GraphScreen): RecordValues[] {
  // Shares are taken down the rows: if a metric adds up to 200, a row with 50 gets 25. A total of
  // 0 gives 0 and avoids a division by zero.
  const shares = (row: RecordValues) =>
    Object.entries(totals).map(([key, total]) => [key, total ? percentage(own(row, key), total) : 0]);
  return rows.map(row => ({ ...row, ...Object.fromEntries(shares(row)) }));
}

export function format_value(graph: GraphScreen, value: unknown): unknown {
  // Missing values are returned as they are, since the number format would show them as "0.0%".
  if (value === null || value === undefined || value === '') return value;
  // The value is a percentage already and is only rounded: 12.345 gives "12.3%". This takes
  // precedence over compact numbers.
  if (graph.is_percentage) return `${as_number(value).toFixed(1)}%`;
  return graph.compact_numbers ? formatCompactNumber(value, numberLocale(graph.locale?.lang)) : value;
}
