/*
 * Holds the state of a chart over grouped records and of the charts opened below it for deeper
 * levels. Setup reads the view's settings into fields and builds the graph object; a search then
 * loads the groups, and getters derive rows, stacks and percentages from them. Many members pass
 * the screen itself to functions in the series, levels and tooltips modules, which read its state
 * and call its actions in turn. Setup must come before a search, because without a graph object
 * the search returns at once. Charts below share the group and the map of screens of the topmost
 * chart.
 */
import { action, computed, observable, observableRef } from 'mobx';
import type { Domain } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { ContextMenuOption } from '../../fields/types';
import type { Action } from '../../records/action/action';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { begin_search } from '../../screens/screen/search';
import { SpreadsheetScreen } from '../../screens/spreadsheet';
import type { MaybeSearch, Navigate, ScreenContext, ViewDefinition } from '../../screens/types';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import { given_search } from '../../session/open-screens/search-state';
import { in_background } from '../../session/requests/background';
import type { ScreenArguments } from '../arguments';
import { BarPieGraph } from './bar-pie-graph';
import * as levels from './levels';
import { LineGraph } from './line-graph';
import * as series from './series';
import * as settings from './settings';
import * as tooltips from './tooltips';
import type {
  ActionId,
  GraphLevel,
  GraphLevels,
  GraphMarker,
  GraphMetric,
  GraphTooltipEntry,
  MaybeRecord,
  SelectedArea,
  StackedData,
  TooltipData,
  ValueBounds,
} from './types';

/**
 * Bar and pie share one class, which learns the type from its options. A type that is not a key
 * here is refused by graph_class.
 */
export const graph_types = new Map<string, typeof BarPieGraph | typeof LineGraph>([
  ['bar', BarPieGraph],
  ['pie', BarPieGraph],
  ['line', LineGraph],
]);

/**
 * Throws for an unknown type. graph_setup calls it before it assigns any field, so a view with a
 * bad type leaves the former chart settings in place.
 */
function graph_class(type: string) {
  const found = graph_types.get(type);
  if (!found) throw new Error(`Graph type not supported: ${type}`);
  return found;
}

/** A chart of records that the server has grouped, with the list of those records. */
export class GraphScreen extends SpreadsheetScreen {
  /**
   * A plain field, so a change to it alone does not make MobX run anything again. graph_setup sets
   * it together with observable fields.
   */
  graph_type = 'bar';
  @observable accessor stacked = false;
  @observable accessor show_as_percentage = false;
  @observable accessor compact_numbers = false;
  /**
   * Tracked by reference: a change inside the list goes unnoticed, so the list has to be replaced
   * as a whole. The same holds for the other fields with observableRef.
   */
  @observableRef accessor metrics: readonly GraphMetric[] = [];
  /**
   * The order of the keys is the order of the drill-down. The first key is active after setup, and
   * next_levels lists those that follow the active one.
   */
  @observableRef accessor grouping_levels: GraphLevels = {};
  /** The key of the level that this chart shows; "last_level" for the list of records below all levels. */
  @observable accessor active_level_fname: string | false = false;
  /** The chart from which this one was opened. */
  graph_parent: GraphScreen | false = false;
  /**
   * Filled in the topmost chart, since a chart with a parent passes additions and removals up.
   * With deep off, MobX tracks which screens are in the map but leaves the screens themselves
   * alone.
   */
  readonly child_level_screens = observable.map<string, GraphScreen>(undefined, { deep: false });
  /**
   * Set by graph_setup. The topmost chart creates the group and each chart below takes over its
   * parent's, so the whole chain uses one group.
   */
  child_level_screens_group!: ScreenGroup;
  @observableRef accessor graph_props: ValueBounds = { minValue: 'auto', maxValue: 'auto' };
  @observableRef accessor color_scheme: readonly string[] = [];
  @observableRef accessor tooltip_definition: readonly GraphTooltipEntry[] = [];
  /**
   * False until set_graph has run; do_search loads nothing as long as it is.
   */
  @observableRef accessor active_graph: BarPieGraph | LineGraph | false = false;
  @observableRef accessor selected_area: SelectedArea | false = false;
  /** Shows the list in place of the chart. */
  @observable accessor show_data = false;
  /** Set by hosts: how charts of deeper levels navigate. */
  history?: Exclude<Navigate, false>;
  /**
   * Shared by overlapping calls of open_record: calls counts those still running, and former is
   * the value of force_modal_navigation before the first of them.
   */
  private opening = { calls: 0, former: false };

  constructor(...given: ScreenArguments) {
    const taken: ScreenArguments = [...given];
    taken[16] = false;
    super(...taken);
    this.single_breakpoint = true;
    // An arrow function, so that the actions are handled by this chart's method whatever way the
    // callback is called.
    this.on_load_actions = screen => this.stash_data_list_actions(screen);
  }

  /** Turns paging off: all groups are loaded at once. */
  override setup(...[view, ...others]: Parameters<SpreadsheetScreen['setup']>): void {
    const paging = { pagination_enabled: false, default_page_size: 1000, page_size_options: [] };
    // The order of the spreads matters: the paging settings come after the view's own and win over
    // them.
    const unpaged = { ...view, ...paging, show_records_count: false };
    // Runs before the base setup, so the chart's fields and its graph object are in place by the
    // time that one starts.
    this.graph_setup(unpaged);
    super.setup(unpaged, ...others);
  }
  /**
   * One action for all fields, so that observers see the new settings together and not a mix of
   * old and new.
   */
  @action graph_setup(view: ViewDefinition): void {
    const type = view.graph_type || 'bar';
    graph_class(type);
    this.view = view;
    // A parent of another kind gives false, which makes this chart the topmost of its chain.
    this.graph_parent = this.parent instanceof GraphScreen && this.parent;
    this.graph_type = type;
    // Stacking is for bars, and percentages are for bars and pies. A line view that asks for both
    // gets neither.
    this.stacked = type === 'bar' && !!view.stacked;
    this.show_as_percentage = type !== 'line' && !!view.show_as_percentage;
    this.compact_numbers = !!view.compact_numbers;
    this.metrics = settings.read_metrics(view);
    this.grouping_levels = settings.read_levels(view);
    this.child_level_screens_group = this.graph_parent
      ? this.graph_parent.child_level_screens_group
      : this.group.createGroup(this.connection, true);
    this.child_level_screens.clear();
    this.graph_props = settings.read_bounds(view);
    this.color_scheme = settings.read_colors(view);
    // A view without levels keeps the key it had, which is false at first. For a chart opened
    // below another, add_level_screen sets the key of its own level afterwards.
    this.active_level_fname = Object.keys(this.grouping_levels)[0] ?? this.active_level_fname;
    this.tooltip_definition = settings.read_tooltips(view);
    // Has to follow the assignment of view, because the constructor of LineGraph reads its
    // settings from there.
    this.set_graph(type);
  }
  @action set_graph(type = this.graph_type): void {
    // The lookup comes first, so an unsupported type throws while the former graph is still in
    // place.
    const Graph = graph_class(type);
    this.active_graph = new Graph({ type }, this);
  }

  /** Starts the search and resolves at once. The selection stays. */
  override async do_search(given?: MaybeSearch): Promise<unknown> {
    const graph = this.active_graph;
    if (!graph) return;
    const state = given_search(given);
    // The chart's levels define the groups.
    begin_search(this, state && { ...state, group_by: undefined });
    // explode_groups is true in two cases: for a line chart whose level has drilldown, as its
    // points are the records inside the groups, and for the list below the last level. Otherwise
    // it is undefined, not false.
    const drills = this.graph_type === 'line' && !!this.active_level?.drilldown;
    const explode_groups = drills || this.active_level_fname === levels.last_level || undefined;
    // Only the class for bars and pies adds a definition to the request; a line chart sends
    // undefined.
    const definition = graph instanceof BarPieGraph ? graph.definition : undefined;
    // Code that needs the rows has to wait for running_search, because the promise of do_search
    // resolves before they are loaded.
    this.running_search = this.data.loadData(false, false, { graph: definition, explode_groups });
    in_background(this.running_search);
  }
  /** Adds values to each row when it is loaded. Called by the group of records. */
  extend_record_values(_values: RecordValues, position: number): RecordValues {
    // Colours repeat when they run out: with 3 colours, the row at position 4 gets the one at
    // index 1. With no colours the index is NaN and the colour undefined.
    const { color_scheme } = this;
    return {
      _graph_color: color_scheme[position % color_scheme.length],
      data: [{ x: position, y: position }],
    };
  }

  // What the chart shows.
  get active_level(): GraphLevel | undefined {
    // Undefined for the list below the last level, unless a level has that very key. LineGraph
    // then draws a single line, and the functions in series find no rows.
    return own(this.grouping_levels, this.active_level_fname || '');
  }
  get active_level_operations(): unknown {
    return this.active_level?.operations;
  }
  get default_metric(): GraphMetric | false {
    // The first metric is the one that stacked bars and line points plot; the others play no part
    // there.
    return this.metrics[0] ?? false;
  }
  get value_field(): Field | undefined {
    return this.default_metric ? this.get_field_by_name(this.default_metric.key) : undefined;
  }
  get metric_keys(): string[] {
    return this.metrics.map(({ key }) => key);
  }
  is_plottable_metric(metric: GraphMetric): boolean {
    return series.is_plottable(this, metric);
  }
  get plottable_metric_keys(): string[] {
    return this.metrics.filter(metric => this.is_plottable_metric(metric)).map(({ key }) => key);
  }
  get markers(): GraphMarker[] {
    // Works on copies, so the defaults do not get into the loaded markers. A marker without a
    // lineStyle gets a line of width 2 in its own color; a given lineStyle is used whole, without
    // being merged with the default.
    return this.data.markers.map(marker => ({
      ...marker,
      axis: marker.axis || 'y',
      legend: marker.name,
      textStyle: { fontSize: 10 },
      lineStyle: marker.lineStyle || { stroke: marker.color || 'rgba(0, 0, 0, .35)', strokeWidth: 2 },
    }));
  }
  @action set_active_level(key: string): void {
    this.active_level_fname = key;
  }
  @action switch_view(): void {
    this.show_data = !this.show_data;
  }

  // Series.
  get grouped_by(): string | false {
    return this.active_level?.name ?? false;
  }
  get grouped_by_fields(): Field[] {
    // A level can group by several fields: the name "region;city" gives two. Names for which there
    // is no field are dropped, so the result can be shorter than the list of names.
    const names = (this.grouped_by || '').split(';');
    return names.flatMap(name => this.get_field_by_name(name) ?? []);
  }
  get_group_label(record?: MaybeRecord): string {
    return series.group_label(this, record);
  }
  /**
   * MobX keeps a computed result while something observes it, so the totals, the percentages and
   * the plot can share the same rows.
   */
  @computed get data_values(): RecordValues[] {
    return series.level_rows(this);
  }
  get is_stacked(): boolean {
    // One field places the bar and at least one more divides it. A level "region" therefore stays
    // unstacked even if the view asks for stacks, while "region;city" is stacked if there is a
    // metric.
    const is_bar = this.stacked && this.graph_type === 'bar';
    return is_bar && this.grouped_by_fields.length > 1 && !!this.default_metric;
  }
  get index_field(): Field | undefined {
    return this.grouped_by_fields[0];
  }
  get stack_fields(): Field[] {
    // With "region;city;year", region places the bar, and city and year together name the segment,
    // as in "Bern-2020".
    return this.grouped_by_fields.slice(1);
  }
  @computed get stacked_data(): StackedData {
    return series.stacked(this);
  }
  get is_percentage(): boolean {
    // Checks the type once more, as is_stacked does, because the flags are public and can be
    // changed after setup.
    return this.show_as_percentage && this.graph_type !== 'line' && !!this.default_metric;
  }
  @computed get metric_totals(): { [key: string]: number } {
    return series.metric_totals(this);
  }
  @computed get percentage_data_values(): RecordValues[] {
    return series.in_percent(this);
  }
  get plot_data(): RecordValues[] {
    // These percentages are shares of a metric's total over all rows. Stacked bars do not pass
    // through here: stacked_data works out shares within each bar.
    return this.is_percentage ? this.percentage_data_values : this.data_values;
  }
  format_value(value: unknown): unknown {
    return series.format_value(this, value);
  }

  // Levels.
  get in_board(): boolean {
    return !!this.context.board_tile;
  }
  get board_context(): ScreenContext | false {
    const { board_widget_id, board_widget_domain } = this.context;
    // Handed to the charts opened from this one. It leaves out board_tile, since a chart that had
    // it would count as a tile and open yet another chart instead of drilling down.
    return !!board_widget_id && { board_widget_id, ...(board_widget_domain && { board_widget_domain }) };
  }
  get levels_group(): ScreenGroup {
    return this.child_level_screens_group;
  }
  /** This chart and the ones opened below it. They have the order of an object's keys: whole numbers come first. */
  @computed get level_screens(): GraphScreen[] {
    // Complete only in the topmost chart. One that has a parent puts nothing into its own map and
    // so lists just itself.
    return [this, ...Object.values(Object.fromEntries(this.child_level_screens))];
  }
  get next_level_name(): string | undefined {
    return levels.next_level_name(this);
  }
  get next_levels(): string[] {
    return levels.next_levels(this);
  }
  @action set_selected_area(area: SelectedArea | false): void {
    levels.select_area(this, area);
  }
  @action set_stacked_selected_area(segment: { indexValue: unknown; id: string }): void {
    levels.select_segment(this, segment);
  }
  resolve_stacked_segment(index_key: string, stack_key: string): Record | false {
    return levels.segment_record(this, index_key, stack_key);
  }
  @action add_level_screen(values: RecordValues): void {
    levels.add_level_screen(this, values);
  }
  /** Closes the charts of these levels. The topmost chart holds them all. */
  @action remove_next_levels(keys: readonly string[]): void {
    // Climbs from parent to parent up to the chart that holds the map. Keys without an open chart
    // do no harm, because deleting a missing key changes nothing.
    if (this.graph_parent) this.graph_parent.remove_next_levels(keys);
    else for (const key of keys) this.child_level_screens.delete(key);
  }
  @action add_child_screen(key: string, screen: GraphScreen): void {
    // Climbs like remove_next_levels. There is one screen for each key, so a second one for the
    // same level takes the place of the first.
    if (this.graph_parent) this.graph_parent.add_child_screen(key, screen);
    else this.child_level_screens.set(key, screen);
  }
  @action open_board_fullscreen(area: SelectedArea): void {
    levels.open_fullscreen(this, area);
  }
  @action replay_selected_area(area: SelectedArea): void {
    levels.replay(this, area);
  }

  // Tooltips.
  get has_tooltip_actions(): boolean {
    return this.tooltip_definition.some(entry => entry.action);
  }
  get context_menu_open(): boolean {
    const menu = this.group.context_menu_handler;
    return !!menu && !!menu.target_element;
  }
  get_tooltip_data(values: RecordValues): TooltipData {
    return tooltips.tooltip_data(this, values);
  }
  get_tooltip_rows(values: RecordValues): { key: string; value: unknown; action?: ActionId }[] {
    return Object.entries(this.get_tooltip_data(values)).map(([key, told]) => ({ key, ...told }));
  }
  get_tooltip_menu_options(record: MaybeRecord): ContextMenuOption[] {
    return tooltips.menu_options(this, record);
  }
  open_tooltip_context_menu(record: MaybeRecord, event: { target: unknown } | false = false): boolean {
    return tooltips.open_menu(this, record, event);
  }
  tooltip_action_domain(record: Record): Domain {
    return tooltips.action_domain(this, record);
  }
  execute_tooltip_action(record: MaybeRecord, action_id: ActionId | undefined): Promise<unknown> {
    return tooltips.run_action(this, record, action_id);
  }

  // The list behind the chart.
  /** Expands a group in the list, or opens a record over the chart. */
  override async open_record(record?: Record | false): Promise<unknown> {
    // Without a record, the first of the current records decides. If there is none, row is
    // undefined and the base class handles the call.
    const [row] = record ? [record] : this.current_records;
    if (row?.grouped_by) {
      row.set_groupby_expanded();
      return false;
    }
    const { opening } = this;
    // Only the first of overlapping calls saves the flag. A second one would find the true that
    // the first has set and save that as the former value.
    if (!opening.calls++) opening.former = this.force_modal_navigation;
    this.force_modal_navigation = true;
    try {
      // The await matters: without it, the finally block would reset the flag while the record is
      // still being opened.
      return await super.open_record(record);
    } finally {
      // The last call to end restores the flag, also after a failure. With two running, calls
      // drops from 2 to 1 and the flag stays true; at 0 it gets its former value back.
      if (!--opening.calls) this.force_modal_navigation = opening.former;
    }
  }
  /** Hides the actions on records from the chart, and notes in `_data_list` how the list shows them. */
  @action stash_data_list_actions(screen: Screen): void {
    for (const each of screen.actions) {
      // An action with a note has been hidden before. Taking it again would note it as neither
      // visible nor a button, and the list would lose it. Group actions stay on the chart.
      if (each.group_action || each._data_list) continue;
      // Must come before the next two assignments, which overwrite the fields that it reads.
      each._data_list = { visible: !each.invisible, button: !!each.show_button };
      each.invisible = true;
      each.show_button = false;
    }
  }
  get data_list_actions(): Action[] {
    // An action that was neither visible nor a button before it was hidden stays out of the list
    // as well.
    return this.actions.filter(({ _data_list: former }) => former && (former.visible || former.button));
  }
  get data_list_button_actions(): Action[] {
    return this.data_list_actions.filter(each => each._data_list?.button);
  }
  get data_list_menu_actions(): Action[] {
    // The counterpart of data_list_button_actions: each action of the list is in exactly one of
    // the two.
    return this.data_list_actions.filter(each => !each._data_list?.button);
  }
  get data_list_selected_records(): Record[] {
    // Rows of groups can be selected too. They are dropped here, so the chosen action gets plain
    // records.
    return this.selected_records.filter(record => !record.grouped_by);
  }
  async execute_data_list_action(chosen?: Action): Promise<unknown> {
    return chosen ? chosen.execute(this.data_list_selected_records) : false;
  }
}
