import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { FlowChartScreen } from './flowchart';

/**
 * A node as hosts draw it. Complementary nodes stand for the related records that a field of another node's record
 * holds.
 */
export interface FlowchartNode {
  id: string;
  position: { x: number; y: number };
  type: 'base';
  data: {
    label: string;
    record: Record | RecordValues;
    internal_type?: 'complementary';
    /** The CSS class of complementary nodes. */
    classname?: string;
    parent_record?: number;
  };
}

export interface FlowchartEdge {
  id: string;
  source: string;
  target: string;
  type: 'floating';
  /** Connection points of the host's node shape. */
  sourceHandle: 'c';
  targetHandle: 'a';
  data: { label: string; internal_type?: 'complementary'; screen: FlowChartScreen };
}

export interface FlowchartMove {
  from: unknown;
  to: unknown;
  label?: string;
}
