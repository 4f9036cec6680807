import type { Style } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { ChartMarker, RecordId, RecordValues } from '../../records/types';

/** One step of the grouping. Keys that are whole numbers come first, in rising order. */
export interface GraphLevel {
  /** Tags the level's rows in their `_grouped_by`. */
  id: number | string;
  /** The grouped fields, joined by ";": of stacked bars the first gives the bars, the others their segments. */
  name: string;
  sequence?: number;
  /** A line runs through the rows below each group. */
  drilldown?: boolean;
  /** For hosts. */
  operations?: unknown;
}
export type GraphLevels = { readonly [key: string]: GraphLevel };

export interface GraphMetric {
  /** The name of the row's value, and of the field when it is one. */
  key: string;
  operation?: string;
  description?: string;
}

export type ActionId = number | string;

export interface GraphTooltipDefinition {
  /** A path through a row's values. */
  expression?: string;
  tooltip_display?: boolean;
  action?: ActionId;
  /** An object, or the JSON of one. */
  expression_context?: TooltipContext | string | false | null;
}
export interface GraphTooltipEntry extends GraphTooltipDefinition {
  expression_context: TooltipContext | false;
}
interface TooltipContext {
  expression_label?: string;
}

export interface GraphMarker extends ChartMarker {
  axis: string;
  legend?: string;
  textStyle: { fontSize: number };
  lineStyle: Style;
}

export interface ValueBounds {
  minValue: number | 'auto';
  maxValue: number | 'auto';
}

/** What the user has selected in the chart: the row behind it, and the segment of a stacked bar. */
export interface SelectedArea {
  id?: unknown;
  data: RecordValues;
  _stack_segment?: { indexKey: string; stackKey: string };
}

/** One bar: the length of each segment under its name. */
type StackedBar = { __idx: string } & { [stack_key: string]: number | string };

export interface StackedData {
  rows: StackedBar[];
  keys: string[];
  colorMap: { [stack_key: string]: string };
  indexLabels: { [index_key: string]: string };
  /** From "index||stack" to the row behind the segment. */
  segmentRecords: { [segment: string]: RecordId };
}

/** One plotted row as the chart reports it. */
export interface Datum {
  id?: unknown;
  [name: string]: unknown;
}

export interface LineSeries {
  id: unknown;
  data: RecordValues[];
  _graph_color: unknown;
  [name: string]: unknown;
}

export type TooltipData = { [label: string]: { value: unknown; action: GraphTooltipEntry['action'] } };

/** A row of a chart may be given to its operations before it is there. */
export type MaybeRecord = Record | false | null | undefined;
