import type { Json } from '../../expr/types';
import type { Record } from '../../records/record/record';
import type { RecordId, RecordValues } from '../../records/types';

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
  operations?: Json;
}
export type GraphLevels = { readonly [key: string]: GraphLevel };

export interface GraphMetric {
  /** The name of the row's value, and of the field when it is one. */
  key: string;
  operation?: string;
  description?: string;
}

export interface GraphTooltipEntry {
  /** A path through a row's values. */
  expression?: string;
  tooltip_display?: boolean;
  action?: number | string;
  expression_context: { expression_label?: string; [member: string]: Json } | false;
}

export interface GraphMarker {
  axis: string;
  legend?: string;
  textStyle: { fontSize: number };
  lineStyle: Json;
  [member: string]: Json;
}

export interface ValueBounds {
  minValue: number | 'auto';
  maxValue: number | 'auto';
}

/** What the user has selected in the chart: the row behind it, and the segment of a stacked bar. */
export interface SelectedArea {
  id?: Json;
  data: RecordValues;
  _stack_segment?: { indexKey: string; stackKey: string };
}

export interface StackedData {
  rows: { __idx: string; [stack_key: string]: Json }[];
  keys: string[];
  colorMap: { [stack_key: string]: string };
  indexLabels: { [index_key: string]: string };
  /** From "index||stack" to the row behind the segment. */
  segmentRecords: { [segment: string]: RecordId };
}

/** One plotted row as the chart reports it. */
export interface Datum {
  id?: Json;
  [name: string]: Json;
}

export interface LineSeries {
  id: Json;
  data: RecordValues[];
  _graph_color: string | undefined;
  [name: string]: Json;
}

export type TooltipData = { [label: string]: { value: Json; action: GraphTooltipEntry['action'] } };

/** A row of a chart may be given to its operations before it is there. */
export type MaybeRecord = Record | false | null | undefined;
