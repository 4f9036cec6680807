/*
 * Turns records into positioned nodes and edges that a host can draw as a flow chart. Loaded
 * records arrive through on_load_data, and lay_out sorts them into rows while it calls back into
 * this screen for parents, nodes and edges. A click changes the selection first and then adds or
 * removes complementary nodes around the existing layout. Switching complementary_enabled lays
 * everything out again instead.
 */
import { action, observable, observableRef } from 'mobx';
import { evalExpr, filled_text } from '../../expr/templates';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { SpreadsheetScreen } from '../../screens/spreadsheet';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { own_arguments, type ScreenArguments } from '../arguments';
import { lay_out, without_complementary } from './layout';
import type { FlowchartEdge, FlowchartMove, FlowchartNode } from './types';

/** A flow chart: each record stands below the ones that lead to it. */
export class FlowChartScreen extends SpreadsheetScreen {
  /**
   * Observed by reference only: a change shows when a new array is assigned, not when this one is
   * modified.
   */
  @observableRef accessor nodes: readonly FlowchartNode[] = [];
  @observableRef accessor edges: readonly FlowchartEdge[] = [];
  /** All nodes show their complementary nodes, not only the selected one. */
  @observable accessor complementary_enabled = false;
  /**
   * Distance between neighbours in a row. Half of it separates a record from its first
   * complementary node.
   */
  readonly x_step = 200;
  /**
   * Distance between rows. Complementary nodes stand half of it above their record.
   */
  readonly y_step = 200;

  constructor(...given: ScreenArguments) {
    super(...own_arguments(given, 13));
    this.on_load_data = (screen, records) => this.set_initial_nodes(screen, records);
  }

  /**
   * Template for the labels, evaluated with the values of the record.
   */
  get node_name(): string {
    return this.view.flowchart_node_name || '{rec_name}';
  }
  get parent_field(): string | undefined {
    return this.view.flowchart_parent_field;
  }
  get moves_field(): string | undefined {
    return this.view.flowchart_moves_field;
  }
  /**
   * Names the field inside a move, not in the record, that holds the id of the step where the move
   * starts.
   */
  get moves_field_from(): string | undefined {
    return this.view.flowchart_moves_field_from;
  }
  get moves_field_to(): string | undefined {
    return this.view.flowchart_moves_field_to;
  }
  /**
   * Template that is evaluated with the values of the move.
   */
  get moves_field_label(): string | undefined {
    return this.view.flowchart_moves_field_label;
  }
  get complementary_nodes(): string | undefined {
    return this.view.flowchart_complementary_nodes_field;
  }

  /**
   * Starts from the loaded records, so nodes that a click had opened go away with the old layout.
   */
  @action toogle_complementary(): void {
    this.complementary_enabled = !this.complementary_enabled;
    this.set_initial_nodes(this, this.data.records);
  }

  /**
   * The x given by the layout counts from 0 for each row; centring shifts it afterwards in a copy
   * of the node.
   */
  create_node(record: Record, x: number, y: number): FlowchartNode {
    const label = filled_text(evalExpr(record.get_all_values(), this.node_name));
    return { id: String(record.id), position: { x, y }, type: 'base', data: { label, record } };
  }
  create_complementary_node(
    related: RecordValues,
    x: number,
    y: number,
    label: string,
    { id: parent_record }: Record,
  ): FlowchartNode {
    // The internal type is what without_complementary and the click handlers go by. The prefix in
    // the id keeps related record 3, as comp_3, apart from the chart's own record 3.
    const marks = { classname: 'bg-green-300', internal_type: 'complementary' as const };
    const data = { label, record: related, ...marks, parent_record };
    return { id: `comp_${related.id}`, position: { x, y }, type: 'base', data };
  }
  /** Places the related records above the record, from its left corner to the left. */
  create_complementary_nodes(
    record: Record,
    x: number,
    y: number,
  ): { nodes: FlowchartNode[]; edges: FlowchartEdge[]; last_x?: number } {
    if (!this.complementary_nodes) return { nodes: [], edges: [] };
    const half = this.x_step / 2;
    const nodes = related_objects(record, this.complementary_nodes).map((related, place) => {
      // With x = 100 and a step of 200, the related records land at 0, -110 and -220.
      const left = x - half - place * (half + 10);
      return this.create_complementary_node(
        related,
        left,
        y - this.y_step / 2,
        String(related.rec_name ?? ''),
        record,
      );
    });
    // Marks the edges too, so that they disappear together with their nodes.
    const extra = { internal_type: 'complementary' as const };
    const edges = nodes.map(({ id }) => this.create_edge(id, record.id, '', extra));
    // The leftmost position, from which the layout continues with the neighbour on the left.
    return { nodes, edges, last_x: nodes.at(-1)?.position.x ?? x };
  }
  create_edge(
    source: unknown,
    target: unknown,
    label = '',
    extra: Partial<FlowchartEdge['data']> = {},
  ): FlowchartEdge {
    // Both ends become text because node ids are text, while records and moves may give numbers.
    return {
      id: `${source}${target}`,
      source: String(source),
      target: String(target),
      type: 'floating',
      sourceHandle: 'c',
      targetHandle: 'a',
      data: { label, screen: this, ...extra },
    };
  }

  /**
   * Without a label field the key is left out, and create_edge falls back to its empty label.
   */
  get_moves_data(record: Record): FlowchartMove[] {
    const { moves_field, moves_field_from, moves_field_to, moves_field_label } = this;
    return related_objects(record, moves_field).map(move => ({
      from: own(move, moves_field_from ?? ''),
      to: own(move, moves_field_to ?? ''),
      ...(moves_field_label && { label: filled_text(evalExpr(move, moves_field_label)) }),
    }));
  }
  /**
   * Decides the row of a record. Without a parent field, the starting points of its moves count as
   * parents. A single value becomes a list of one, and null gives an empty list.
   */
  get_record_parents(record: Record): unknown[] {
    if (!this.parent_field) return this.get_moves_data(record).map(({ from }) => from);
    const parents = record.get_value(this.parent_field);
    if (Array.isArray(parents)) return parents;
    return parents ? [parents] : [];
  }

  /**
   * As one action, nodes and edges change together, so observers don't see new nodes with old
   * edges.
   */
  @action set_initial_nodes(_screen: Screen, records: readonly Record[]): void {
    const { nodes, edges } = lay_out(this, records);
    this.nodes = nodes;
    this.edges = edges;
  }
  /**
   * Leaves the edges alone. They refer to nodes by id, so the given nodes have to keep their ids
   * to stay connected.
   */
  @action set_nodes(nodes: readonly FlowchartNode[]): void {
    this.nodes = nodes;
  }

  on_node_click(node: FlowchartNode): void {
    if (node.data.internal_type === 'complementary') return;
    // Has to come before the next call, which reads the selection to decide between showing and
    // hiding.
    this.changeSelection({ id: node.data.record.id, toogle: true });
    this.open_complementary_nodes(node);
  }
  on_node_double_click({ data: { internal_type, record } }: FlowchartNode): void {
    if (internal_type === 'complementary' || !record || !this.default_action) return;
    in_background(this.default_action.execute([record as Record]));
  }
  /**
   * Removes the complementary nodes of all records before it adds those of this one, so repeated
   * clicks don't pile them up. If the record is no longer selected, only the removal takes place.
   */
  @action open_complementary_nodes({ data, position: { x, y } }: FlowchartNode): void {
    const record = data.record as Record;
    const shown = this.is_selected(record.id) && this.create_complementary_nodes(record, x, y);
    this.nodes = [...without_complementary(this.nodes), ...(shown ? shown.nodes : [])];
    this.edges = [...without_complementary(this.edges), ...(shown ? shown.edges : [])];
  }
}

/** The full objects that a relation of a record holds. */
function related_objects(record: Record, field: string | undefined): RecordValues[] {
  // A missing field, a value that is not a list and entries that are not objects all end up as
  // nothing, so callers can map over the result directly.
  const related = field && record.get_value(`${field}.`);
  return Array.isArray(related) ? related.filter(is_object) : [];
}
