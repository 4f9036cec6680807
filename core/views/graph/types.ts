import type { Style } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { ChartMarker, RecordId, RecordValues } from '../../records/types';

/** One level of the grouping. */
export interface GraphLevel {
  /** The rows of this level have this id in `_grouped_by`. */
  id: number | string;
  /**
   * The grouped fields, joined by ";". In stacked bars, the first field makes the bars, and the others make their
   * segments.
   */
  name: string;
  sequence?: number;
  /** In a line chart, each group has a line through the rows below it. */
  drilldown?: boolean;
  /** Not used here; hosts read it. */
  operations?: unknown;
}
/** Levels by key, in the order of an object's keys: whole numbers come first, in rising order. */
export type GraphLevels = { readonly [key: string]: GraphLevel };

export interface GraphMetric {
  /** The name of the row's value. If a field has this name, the value belongs to it. */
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

/** One bar. `__idx` is its key; the other members are the lengths of its segments, by name. */
type StackedBar = { __idx: string } & { [stack_key: string]: number | string };

export interface StackedData {
  rows: StackedBar[];
  keys: string[];
  colorMap: { [stack_key: string]: string };
  indexLabels: { [index_key: string]: string };
  /** For each segment, named "index||stack", the id of the row behind it. */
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

/** Hosts may pass a row of the chart before it is loaded. */
export type MaybeRecord = Record | false | null | undefined;
