import { observable } from 'mobx';
import type { Field } from '../../fields/field/field';
import type { Record } from '../../records/record/record';
import type { ViewId } from '../../screens/types';
import { same_id } from '../../session/requests/answers';
import type { GraphScreen } from './graph';
import type { GraphMarker } from './types';

export interface GraphOptions {
  id?: string;
  type: string;
  groupby?: string;
  action?: ViewId;
  graph_markers?: GraphMarker[];
}

/** The record behind a row of the chart. */
export const record_of = (screen: GraphScreen, id: unknown): Record | undefined =>
  screen.data.records.find(record => same_id(record.id, id));

/** What a chart component reads of a graph screen. Everything is computed from the screen's records. */
export abstract class Chart {
  @observable accessor type: string;

  constructor(
    { type }: GraphOptions,
    readonly screen: GraphScreen,
  ) {
    this.type = type;
  }

  abstract get x_field(): Field | undefined;
  get x_legend(): string {
    return this.x_field?.description ?? '';
  }
  get value_field(): Field | undefined {
    return this.screen.value_field;
  }
  get y_legend(): string {
    return this.value_field?.description ?? '';
  }
}
