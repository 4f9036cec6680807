/*
 * Keeps a diagram and the rows of two one2many fields in step. A reaction compares a signature of
 * the rows and, when it changes, has the nodes and edges follow the rows. The screen holds the
 * observable state, while the helper modules do the work: they receive the screen itself, read the
 * diagram from it and can write back through its setters. Saving is rerouted at start, so that the
 * default save action ends in the workflow's own save. The lists of action kinds come from the
 * server separately and stay empty until a load succeeds.
 */
import { action, compareShallow, computed, observable, observableRef, reaction } from 'mobx';
import type { Field } from '../../fields/field/field';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { ContextMenuOption } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { FormScreen } from '../../screens/form';
import type { Screen } from '../../screens/screen/screen';
import type { ViewId } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import {
  type AskOptions,
  ask,
  is_anything,
  is_number,
  list_of,
  object_with,
  type Shape,
} from '../../session/requests/reading';
import type { Crossing, DiagramEdge, DiagramNode, Point, Size } from './diagram';
import * as diagram from './diagram';
import * as editing from './editing';
import * as forms from './forms';
import * as menu from './menu';
import * as rows from './rows';

/** A kind of action from the server's list. */
export interface ActionTypeDefinition {
  id: number;
  name?: string;
  rec_name?: string;
  /** The view that edits the settings of such an action. */
  edition_view?: ViewId;
  icon?: { id: number | string } | null;
  /** "trigger" for actions that start the workflow. These can't be inside a loop. */
  node_type?: string;
  key?: string;
}

/**
 * Checks only that the answer is a list. Its entries are passed on as unknown, so a reader has to
 * check them before use.
 */
const is_list = list_of(is_anything);
/**
 * A numeric id is the only thing checked in each entry. The other properties are optional in the
 * type, and code that uses them must cope with their absence.
 */
const is_action_types = list_of(object_with<ActionTypeDefinition>({ id: is_number }));

/**
 * Edits a workflow as a diagram: its states are the nodes, its transitions the edges, and a loop is a node that
 * contains others. Edits stay on the workflow's rows until it is saved.
 */
export class WorkflowEditorScreen extends FormScreen {
  readonly nodes_fname = 'states';
  readonly transitions_fname = 'transitions';
  readonly nodes_rec_name = 'name';
  readonly nodes_rec_color = 'color';

  /** Immutable, like the nodes in it. A loop precedes the nodes that it contains. */
  @observableRef accessor nodes: readonly DiagramNode[] = [];
  /**
   * Tracked by reference, so changing an edge or the array in place would notify nobody. Pass a
   * new array to set_transitions instead.
   */
  @observableRef accessor transitions: readonly DiagramEdge[] = [];
  @observable accessor current_view = 'workflow';
  @observableRef accessor action_categories: readonly unknown[] = [];
  @observableRef accessor action_types: ActionTypeDefinition[] = [];

  override start(): void {
    super.start();
    this.prompt_open = true;
    // The default save action is found only once the actions are loaded. Its name becomes the key
    // of the override; if there is no such action, nothing is overridden.
    this.on_load_actions = () => {
      const save = this.default_save_action;
      if (save) this.set_actions_map({ [save.name]: (records: Record[]) => this.save_workflow(records) });
    };
    this.on_load_data = () => editing.load_rows(this);
    // The effect does not run for the first signature, only when a later one differs. The shallow
    // comparison matters if the signature is a new collection each time: equal entries then count
    // as no change and the diagram is left alone.
    reaction(
      () => rows.signature(this),
      () => this.follow_rows(),
      { equals: compareShallow },
    );
    // The start does not wait for this request. If it fails, the categories stay an empty list and
    // the diagram can still be used.
    in_background(this.load_action_categories());
  }

  // The diagram

  @computed get nodes_field(): One2ManyField | undefined {
    return this.get_field_by_name(this.nodes_fname) as One2ManyField | undefined;
  }
  @computed get transitions_field(): One2ManyField | undefined {
    return this.get_field_by_name(this.transitions_fname) as One2ManyField | undefined;
  }
  /**
   * The color is a field of the rows, so it is looked up on the screen inside the nodes field and
   * not on this one. It is undefined while either is absent.
   */
  get nodes_color_field(): Field | undefined {
    return this.nodes_field?.screen?.get_field_by_name(this.nodes_rec_color);
  }
  /**
   * Nodes at x 40 and 300 give 300. Without nodes the result is -Infinity, so check for an empty
   * diagram before calculating with it.
   */
  get max_x(): number {
    return Math.max(...this.nodes.map(({ position }) => position.x));
  }
  /**
   * Only a selected loop counts. Selecting a node inside a loop does not make that loop active,
   * and of several selected loops the first in node order is taken.
   */
  @computed get active_for_each(): DiagramNode | null {
    return this.nodes.find(({ selected, type }) => selected && type === 'for_each') ?? null;
  }
  @action set_nodes(nodes: readonly DiagramNode[]): void {
    this.nodes = nodes;
  }
  @action set_transitions(transitions: readonly DiagramEdge[]): void {
    this.transitions = transitions;
  }
  follow_rows(): void {
    rows.follow_rows(this);
  }
  record_to_node(row: Record, index: number): DiagramNode {
    return rows.node_of(this, row, index);
  }
  /**
   * Rows are converted before they are sorted, so the index given to each node is its place among
   * the records, not its place in the returned list.
   */
  records_to_nodes(records: readonly Record[]): DiagramNode[] {
    return diagram.parent_first(records.map((row, index) => this.record_to_node(row, index)));
  }
  record_to_transition(row: Record): DiagramEdge {
    return rows.edge_of(this, row);
  }
  records_to_transitions(records: readonly Record[]): DiagramEdge[] {
    return records.map(row => this.record_to_transition(row));
  }

  _node_size(node: DiagramNode): Size {
    return diagram.size_of(node);
  }
  _for_each_dimensions(loop: DiagramNode): Size {
    return diagram.size_of_loop(loop);
  }
  _node_absolute_position(node: DiagramNode): Point {
    return diagram.absolute_position(this.nodes, node);
  }
  _default_body_position(loop: DiagramNode): Point {
    return editing.body_position(this, loop);
  }
  @action _resize_for_each_to_fit(loop_id: number | string): void {
    editing.fit_loop(this, loop_id);
  }
  @action update_node_dimensions(node_id: string, width: number, height: number): void {
    editing.resize(this, node_id, { width, height });
  }
  _apply_active_for_each(values: RecordValues): RecordValues {
    return editing.into_active_loop(this, values);
  }
  /**
   * An edge gets 1 as soon as one of its ends lies in a loop, which puts it above edges at 0. An
   * end that is not found counts as lying outside.
   */
  _transition_z_index(source: string, target: string): number {
    return [source, target].some(id => diagram.find_node(this.nodes, id)?.parentId) ? 1 : 0;
  }
  @action _refresh_transition_z_indexes(): void {
    const edges = this.transitions.map(edge => {
      const zIndex = this._transition_z_index(edge.source, edge.target);
      // An edge whose value is right keeps its identity, which is what the comparison below relies
      // on.
      return zIndex === edge.zIndex ? edge : { ...edge, zIndex };
    });
    // Assigning a new array would notify observers even if nothing differs, so the array is
    // replaced only if at least one edge was.
    if (edges.some((edge, at) => edge !== this.transitions[at])) this.set_transitions(edges);
  }
  _sort_nodes_parent_first(nodes: readonly DiagramNode[]): DiagramNode[] {
    return diagram.parent_first(nodes);
  }
  /**
   * The order of the arguments matters: for a node A in a loop B, (A, B) is true and (B, A) is
   * false. A node also counts as its own descendant here.
   */
  _is_self_or_descendant(candidate: DiagramNode, node: DiagramNode): boolean {
    return [candidate, ...diagram.loops_around(this.nodes, candidate)].some(({ id }) => id === node.id);
  }
  _transitions_crossing_after_move(node: DiagramNode, loop_id?: string): Crossing[] {
    return diagram.crossings(this.nodes, this.transitions, node, loop_id);
  }

  // Editing

  @action switch_view(name?: string): void {
    // Without a name, or with an empty one, the view toggles: 'workflow' leads to 'form', and any
    // other view leads back to 'workflow'.
    this.current_view = name || (this.current_view === 'workflow' ? 'form' : 'workflow');
  }
  /**
   * The defaults apply only if no values are passed at all. They are not merged into values that
   * lack a name or a type.
   */
  add_node(values?: RecordValues): void {
    editing.add_node(this, values ?? { name: 'New Node', type: 'state' });
  }
  add_decision_node(): void {
    editing.add_node(this, { name: 'New Decision Node', type: 'decision' });
  }
  add_commit_node(): void {
    editing.add_node(this, { name: 'Commit', type: 'commit' });
  }
  add_for_each_node(): void {
    editing.add_loop(this);
  }
  add_action_node(type?: ActionTypeDefinition): void {
    editing.add_action(this, type);
  }
  duplicate_node(node: DiagramNode, position: Point): void {
    editing.duplicate(this, node, position);
  }
  /**
   * The promise does not wait for the user's answer, so once it resolves the node may still be
   * there.
   */
  async delete_node(node: DiagramNode): Promise<void> {
    editing.ask_to_delete_node(this, node);
  }
  async delete_transition(edge: DiagramEdge): Promise<void> {
    editing.ask_to_delete_transition(this, edge);
  }
  /**
   * Changes the edges of the diagram only, not the rows of the transitions. With edges 1-2, 2-3
   * and 1-3, removing those of node 2 leaves 1-3.
   */
  @action remove_node_transitions({ id }: DiagramNode): void {
    this.set_transitions(this.transitions.filter(({ source, target }) => source !== id && target !== id));
  }
  add_transition(connection: editing.Connection): void {
    editing.connect(this, connection);
  }
  @action update_node(node: DiagramNode, values: Partial<DiagramNode['data']>): void {
    editing.update_node(this, node, values);
  }
  @action update_transition(edge: DiagramEdge, changes: Partial<DiagramEdge>): void {
    editing.update_transition(this, edge, changes);
  }
  @action handle_node_drag_stop(node_id: number | string): void {
    editing.end_drag(this, node_id);
  }
  move_node_to_loop(node: DiagramNode, loop?: DiagramNode | null): void {
    editing.move_to_loop(this, node, loop);
  }
  /** Returns the result of the save, which callers need to know before they go on. */
  save_workflow(records: readonly Record[]): Promise<unknown> {
    return editing.save(this, records);
  }

  // Menu and forms

  get_node_container_targets(node: DiagramNode): ContextMenuOption[] {
    return menu.loops_to_move_to(this, node);
  }
  get_context_menu_options(node?: DiagramNode | false | null): ContextMenuOption[] {
    return menu.options_of(this, node);
  }
  open_node_context_menu(node: DiagramNode, event: { currentTarget?: unknown }): void {
    const handler = this.group.context_menu_handler;
    if (handler) handler.open(this, event.currentTarget, node, node.data.label || '', event);
  }
  close_node_context_menu(): void {
    const handler = this.group.context_menu_handler;
    if (handler) handler.close();
  }
  /**
   * The row decides which form opens. The node is ignored, so callers without one can pass false.
   */
  open_node_form(_node: DiagramNode | false, row: Record, event: forms.PressEvent | false = false): void {
    forms.open_node(this, row, event);
  }
  async open_node_action(
    _node: DiagramNode | false,
    row: Record,
    _event: forms.PressEvent | false = false,
  ): Promise<void> {
    await forms.open_settings(this, row);
  }
  open_transition_form(
    _edge: DiagramEdge | false,
    row: Record,
    event: forms.PressEvent | false,
    position: forms.Place | false = false,
  ): Screen | false {
    return forms.open_transition(this, row, event, position);
  }

  // Kinds of actions

  /** Returns false if the list can't be loaded. */
  private async read_list<T>(path: string, fits: Shape<T>, options?: AskOptions): Promise<T | false> {
    const list = await ask(this.connection, path, {}, fits, options);
    // An empty list is truthy, so callers that test the result tell "no entries" from a failure
    // and replace their old list.
    return !(list instanceof Failure) && list;
  }
  get_action_categories(): Promise<unknown[] | false> {
    return this.read_list('/workflow/action_categories', is_list);
  }
  get_action_types(): Promise<ActionTypeDefinition[] | false> {
    return this.read_list('/workflow/action_types', is_action_types);
  }
  get_action_types_by_category(category: string | number): Promise<ActionTypeDefinition[] | false> {
    return this.read_list(`/workflow/action_types/${category}`, is_action_types, { cached: true });
  }
  async load_action_categories(): Promise<void> {
    const categories = await this.get_action_categories();
    if (categories) this.set_action_categories(categories);
  }
  /**
   * Not part of the start, so the types stay empty until a caller asks for them. After a failure
   * the earlier types are kept.
   */
  async load_action_types(): Promise<void> {
    const types = await this.get_action_types();
    if (types) this.set_action_types(types);
  }
  @action set_action_categories(categories: unknown): void {
    this.action_categories = Array.isArray(categories) ? categories : [];
  }
  @action set_action_types(types: unknown): void {
    // One bad entry rejects the whole list: ids 1 and "2" together give an empty list, not a list
    // with one type.
    this.action_types = is_action_types(types) ? types : [];
  }
}
