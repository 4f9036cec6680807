/*
 * Works out the axis, the ticks and the points of a line chart from the GraphScreen that it is
 * given. Settings are taken from the view once, on construction, while records, metrics and
 * colours are read from the screen each time. The type of the x field decides the rest: dates get
 * a time scale and formatted texts as x values, other types get a scale of points with the display
 * texts. Both the scale and the x values depend on x_format and have to agree on it.
 */
import { observableRef } from 'mobx';
import { dated_as } from '../../expr/field-types';
import { is_temporal } from '../../expr/temporal';
import type { Field } from '../../fields/field/field';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { ViewId } from '../../screens/types';
import { is_object, same_id } from '../../session/requests/answers';
import { Chart, type GraphOptions, record_of } from './chart';
import type { GraphScreen } from './graph';
import type { Datum, LineSeries, MaybeRecord } from './types';

/** Formats of the dates on the axis, if the view has no time grain. */
export const graph_time_formats = new Map([
  ['datetime', '%Y-%m-%d %H:%M:%S'],
  ['date', '%Y-%m-%d'],
]);

/** A line chart over dates or texts. */
export class LineGraph extends Chart {
  @observableRef accessor x_field_id: ViewId | undefined;
  readonly time_grain: { name: string; format: string } | false;
  readonly tick_qty: number;
  readonly tick_uom: string;
  readonly enable_area: boolean;

  constructor(options: GraphOptions, screen: GraphScreen) {
    super(options, screen);
    // Later changes of these view settings do not reach this object; set_graph has to build a new
    // one.
    const { x_field, grouping_levels, tick_qty, x_tick_uom, line_graph_areas } = screen.view;
    // The grain is stored among the levels under the key "time_grain", as the second item of its
    // entry. Anything there that is not an object counts as no grain.
    const grain = grouping_levels?.time_grain?.[1];
    this.x_field_id = x_field;
    this.time_grain = is_object(grain) ? grain : false;
    // A quantity of 0 falls back to 1, too. With neither quantity nor unit in the view,
    // tick_values is "every 1 day".
    this.tick_qty = tick_qty || 1;
    this.tick_uom = x_tick_uom || 'day';
    this.enable_area = !!line_graph_areas;
  }

  get x_field(): Field | undefined {
    // Found by original_id and not by name. If no field matches, the points get null as their x.
    return this.screen.fields.find(({ original_id }) => same_id(original_id, this.x_field_id));
  }
  private get date_type(): 'date' | 'datetime' | undefined {
    // Undefined for a field that is no date, which turns off the time scale, the tick settings and
    // the precision of labels.
    return dated_as(this.x_field?.type);
  }
  private get precision(): string | undefined {
    // A grain named "Month" gives the precision "month".
    return this.time_grain ? this.time_grain.name?.toLowerCase() : undefined;
  }

  // The axis of dates.
  get x_format(): string | false {
    const { date_type, time_grain } = this;
    if (!date_type) return false;
    // The format of the grain goes first. The map has an entry for both possible date types, so
    // the lookup cannot fail.
    return (time_grain && time_grain.format) || graph_time_formats.get(date_type)!;
  }
  get x_format_prop(): string | null {
    return this.x_format ? `time:${this.x_format}` : null;
  }
  get x_scale() {
    const { x_format: format, precision } = this;
    // The time scale reads the x texts by this format, so get_x_value has to write them to match.
    // With useUTC off they are taken as local times.
    return format ? { type: 'time', format, precision, useUTC: false } : { type: 'point' };
  }
  get tick_values(): string | null {
    return this.date_type ? `every ${this.tick_qty} ${this.tick_uom}` : null;
  }
  get tick_format(): string | null {
    const { date_type, tick_uom, screen } = this;
    // Null without a locale as well; axis_bottom then leaves the format out altogether.
    return date_type ? (screen.locale?.adjustFormatByPrecision(false, tick_uom, date_type) ?? null) : null;
  }
  get axis_bottom() {
    const { tick_format: format, tick_values: tickValues } = this;
    return {
      legend: this.x_legend,
      legendOffset: 36,
      legendPosition: 'middle',
      legendOrientation: 'horizontal',
      ...(format && { format }),
      ...(tickValues && { tickValues }),
    };
  }

  // Points.
  get_x_value(given: MaybeRecord, id?: unknown): string | null {
    // The id matters only if no record is given.
    const record = given || record_of(this.screen, id);
    const field = this.x_field;
    if (!record || !field) return null;
    const { x_format } = this;
    if (!x_format) return field.get_string_value(record);
    const date = field.get_value(record, this.precision);
    // The locale translates the axis format, which uses % codes, into the one for date.format. A
    // value that is no date gives null instead of an x.
    return is_temporal(date) ? date.format(this.screen.locale?.moment_format(x_format)) : null;
  }
  formatted_x_value(datum: Datum, id: unknown = datum.id): unknown {
    const record = record_of(this.screen, id);
    const field = this.x_field;
    // If the row or the x field is missing, the id serves as the label.
    if (!record || !field) return id;
    // The date type is tested first, so a text field gets no precision even if the view has a time
    // grain.
    const precision = this.date_type && this.precision;
    return field.get_string_value(record, undefined, precision) || 'None';
  }
  private point(record: Record): RecordValues {
    const { default_metric } = this.screen;
    const value = default_metric ? record.get_value(default_metric.key) : undefined;
    // Computed values may arrive as text.
    const y = typeof value === 'string' && value ? Number(value) : value;
    // x and y come last and so replace values of the record that have the same names.
    return { ...record._values, x: this.get_x_value(record), y };
  }
  /** One line through all records, or one for each group. */
  get graph_values(): LineSeries[] {
    const { active_level, data_values, default_metric, color_scheme, data } = this.screen;
    if (!active_level) {
      const points = data.records.map(record => this.point(record));
      const id = default_metric && (default_metric.description || default_metric.key);
      // Without records there is no line at all, rather than one with no points. The line is named
      // by the metric's description or else its key.
      return points.length ? [{ id, data: points, _graph_color: color_scheme[0] }] : [];
    }
    // Keys are turned into text here and in the lookup below, so that a parent 7 and a row id "7"
    // still meet.
    const below = new Map<string, RecordValues[]>();
    // do_search asks for the records inside the groups only if the level has drilldown. Without it
    // the map stays empty and each line has an empty list.
    for (const record of active_level.drilldown ? data.records : []) {
      // The rows of the groups are among the records, too. Having no parent, they are no points.
      if (!record.groupby_parent) continue;
      const points = below.get(String(record.groupby_parent)) ?? [];
      points.push(this.point(record));
      below.set(String(record.groupby_parent), points);
    }
    // Lines follow the groups, so a group without points keeps its line. The list of points
    // replaces the data that extend_record_values has put into the row, and the label takes the
    // place of the id after the lookup.
    return data_values.map(row => ({
      ...row,
      _graph_color: row._graph_color,
      id: row._label,
      data: below.get(String(row.id)) ?? [],
    }));
  }
  get graph_props() {
    // The bounds come from the view by way of the screen's property of the same name, and are
    // "auto" by default.
    const { minValue: min, maxValue: max } = this.screen.graph_props;
    return {
      xScale: this.x_scale,
      ...(this.x_format && { xFormat: this.x_format_prop }),
      axisBottom: this.axis_bottom,
      yScale: { type: 'linear', min, max, stacked: false, reverse: false },
      enableArea: this.enable_area,
    };
  }
}
