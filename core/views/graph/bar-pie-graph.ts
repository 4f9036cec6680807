/*
 * Gives a bar or pie chart its rows, bounds and axis texts, and the getters that read the id,
 * value and label of a row. Only the chart's own options are stored here. Rows, metrics and
 * grouping are read from the graph screen at each access, so the results follow its current state.
 */
import { observableRef } from 'mobx';
import type { Field } from '../../fields/field/field';
import type { SelectionField } from '../../fields/selection';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { is_object } from '../../session/requests/answers';
import { Chart, type GraphOptions, record_of } from './chart';
import type { GraphScreen } from './graph';
import type { Datum, ValueBounds } from './types';

export class BarPieGraph extends Chart {
  readonly id: string | undefined;
  @observableRef accessor groupby: GraphOptions['groupby'];
  @observableRef accessor action: GraphOptions['action'];
  @observableRef accessor markers: GraphOptions['graph_markers'];

  constructor(options: GraphOptions, screen: GraphScreen) {
    super(options, screen);
    this.id = options.id;
    this.groupby = options.groupby;
    this.action = options.action;
    this.markers = options.graph_markers;
  }

  /** Sent with each request for the rows. */
  get definition() {
    // Options that are not set vanish when this is written as JSON: a chart with only a type
    // becomes {"type":"bar"}.
    const { id, type, groupby, action, markers } = this;
    return { id, type, groupby, action, markers };
  }
  get x_field(): Field | undefined {
    // Stacked charts have a separate index field for their bars; others use the field by which the
    // rows are grouped.
    const { is_stacked, index_field, grouped_by } = this.screen;
    return is_stacked ? index_field : this.screen.get_field_by_name(grouped_by || '');
  }
  /** Texts for the values of the x axis; false where they are texts already. */
  get x_labels(): { [value: string]: string } | false {
    const field = this.x_field;
    if (field?.type === 'selection') {
      const options = (field as SelectionField).selection_options;
      return Object.fromEntries(options.map(({ value, label }) => [value, label]));
    }
    if (field?.type !== 'many2one') return false;
    const name_of = (record: Record) => {
      const target = field.get_value(record);
      return String((is_object(target) && target.rec_name) || 'None');
    };
    // The keys are the ids of the row records here, not the values of the field as for a
    // selection.
    return Object.fromEntries(this.screen.data.records.map(record => [record.id, name_of(record)]));
  }
  get graph_props(): ValueBounds {
    // A copy, so assigning to the result leaves the bounds of the screen unchanged.
    return { ...this.screen.graph_props };
  }
  get is_percentage(): boolean {
    return this.screen.is_percentage;
  }
  get plot_data(): RecordValues[] {
    return this.screen.plot_data;
  }

  format_value(value: unknown): unknown {
    return this.screen.format_value(value);
  }
  label_getter(datum: Datum, id: unknown = datum.id): unknown {
    // An id without a record is returned as it is, so the row still has some label.
    const record = record_of(this.screen, id);
    return record ? this.screen.get_group_label(record) : id;
  }
  value_getter(datum: Datum): unknown {
    // Without a default metric there is no value to draw, and the result is undefined.
    const { default_metric } = this.screen;
    return default_metric ? own(datum, default_metric.key) : undefined;
  }
  id_getter(datum: Datum): unknown {
    return own(datum, this.screen.grouped_by || '');
  }
}
