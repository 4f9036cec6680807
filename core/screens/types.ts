import type { AgentDefinition } from '../agents/types';
import type { Clause, Domain } from '../expr/types';
import type { GivenStyle, Style } from '../fields/types';
import type { Record } from '../records/record/record';
import type { RecordGroupOptions, WorkflowDefinition } from '../records/types';
import type { DownloadedFile } from '../session/types';
import type { GraphLevels, GraphMetric, GraphTooltipDefinition } from '../views/graph/types';
import type { KanbanColumnEntry, KanbanConfig } from '../views/kanban/types';
import type { Screen } from './screen/screen';

export type ViewId = number | string;
export type Direction = 'ASC' | 'DESC';
export type Order = [field: string, direction: Direction][];

/** The server's description of a view. A route contains only a part of it. */
export interface ViewDefinition extends RecordGroupOptions {
  id: ViewId;
  type: string;
  name?: string;
  key?: string;
  model?: string;
  title?: string;
  /** Id under which a screen group stores the screen. The app sets it on a copy of the definition. */
  custom_id?: string | false;
  custom_package?: CustomPackage | null;
  multi_model_view?: boolean;
  pivot_table?: boolean;
  singleton?: boolean;
  public?: boolean;
  readonly?: boolean;
  allow_create?: boolean;
  allow_delete?: boolean;
  /** A condition on the active record. If it is true, the view is read-only. */
  view_states?: string;
  data_origin?: 'standard' | 'computed' | 'custom_table' | 'model_mixin' | 'none';
  data_source_type?: string;
  sequence_ordered?: boolean;
  sequence_fname?: string;
  extended_models_fname?: string;
  accepted_templates_type?: string;
  workflow?: WorkflowDefinition | false | null;
  record_metadata?: RecordMetadata | false | null;
  agents?: ViewAgents | false | null;
  view_group?: ViewId[] | false;
  view_group_info?: ViewGroupInfo | false;

  // Search.
  filterable?: boolean;
  free_text_search?: boolean;
  default_filters?: FilterDefinition[];
  default_filters_open?: boolean;
  filters_layout?: LayoutDefinition;
  smart_filters?: SmartFilter[];
  smart_sort_options?: SmartSortOption[];
  start_empty?: boolean;

  // Appearance.
  list_type?: string;
  use_view_layout?: boolean;
  view_layout?: LayoutDefinition;
  master_breakpoint?: string | false;
  default_columns?: number;
  view_template?: string;
  record_style?: string;
  mobile_record_title?: string;
  mobile_record_header_image?: string;

  // Routes.
  /** Set if this is only a part of the definition. The rest is loaded when the view opens. */
  __manifest?: boolean;
  icon?: number | string;
  path?: string;
  sidebar?: { title?: string };
  visible_menu?: boolean;
  offline_master?: boolean;
  offline_available?: boolean;

  // Design mode.
  view_edition_access?: ViewPermissions;
  shared_view_attributes?: SharedViewAttributes | false | null;

  // Boards and charts.
  kanban?: KanbanConfig;
  kanban_columns?: KanbanColumnEntry[];
  grouping_levels?: GroupingLevels | null;
  graph_type?: string;
  stacked?: boolean;
  show_as_percentage?: boolean;
  compact_numbers?: boolean;
  color_scheme?: { colors?: string[] };
  graph_tooltip_data?: GraphTooltipDefinition[];
  x_field?: number | string;
  x_tick_uom?: string;
  tick_qty?: number;
  line_graph_areas?: boolean;
  y_min?: number | string;
  y_max?: number | string;

  // Calendars, flowcharts and pages.
  event_title?: string;
  event_start_date?: string;
  event_end_date?: string;
  tooltip_field?: string;
  flowchart_node_name?: string;
  flowchart_parent_field?: string;
  flowchart_moves_field?: string;
  flowchart_moves_field_from?: string;
  flowchart_moves_field_to?: string;
  flowchart_moves_field_label?: string;
  flowchart_complementary_nodes_field?: string;
  html?: { template_source?: string; template_field?: string };

  [key: string]: unknown;
}

export interface ViewPermissions {
  view_edition?: boolean;
  new_field?: boolean;
}

/** A form for attributes that several views share. */
export interface SharedViewAttributes {
  view: ViewDefinition;
  record_id?: ViewId;
}

export interface RecordMetadata {
  enabled?: boolean;
  log?: { origin_model_name?: string };
}

export interface ViewAgents {
  edition_mode_agent?: AgentDefinition;
  operation_mode_agent?: AgentDefinition;
}

/** How the server groups the rows of a board or chart. */
interface GroupingLevels {
  levels?: GraphLevels;
  metrics?: GraphMetric[];
  time_grain?: [unknown, { name: string; format: string }];
}

export interface CustomPackage {
  id: ViewId;
  key: string;
  record_mode?: string;
  [key: string]: unknown;
}

/** Part of the address of a screen, or of a route's parameters. */
export interface SearchState {
  current_search?: Domain;
  action_id?: ViewId | false;
  action_params?: Clause[];
  order?: Order;
  group_by?: string[];
  custom_filter?: FilterDomain;
  custom_filter_name?: string;
  search_text?: string;
  // Things that a link opens besides the records.
  chat_session?: string | null;
  chat_message?: string | null;
  human_input_token?: string;
  knowledge?: { mode?: string | null; path?: string | null };
  workspace?: { open?: string; line?: string };
  [key: string]: unknown;
}

/** A search domain, or its text as sent by the server. */
export type FilterDomain = Domain | string;

export interface SmartFilter {
  id: number;
  name: string;
  domain: FilterDomain;
  default?: boolean;
  tab_domain?: boolean;
  style?: GivenStyle;
}

/** The query of a data request, without paging and other options. */
export interface SearchArgs {
  view_id: ViewId;
  search: Domain;
  order: Order;
  group_by: string[];
  model: string;
  base_domain?: FilterDomain;
  base_domain_search?: string;
  _view_context?: ScreenContext;
  custom_filter?: FilterDomain;
  action_id?: ViewId | '';
  action_params?: Clause[];
  search_text?: string;
  [key: string]: unknown;
}

/** Options of a search. All of them are also sent to the server. */
export interface SearchOptions {
  _skip_restore?: boolean;
  _keep_page?: boolean;
  _preserve_groups?: boolean;
  custom_filter?: FilterDomain;
  [key: string]: unknown;
}

export interface ViewGroupMember {
  id: ViewId;
  type: string;
  custom_package?: CustomPackage | null;
}

export interface ViewGroupInfo {
  id: ViewId;
  members?: ViewGroupMember[];
  linked_navigation?: boolean;
  navigation_mode?: 'inline' | 'modal';
  default_open_view?: ViewId;
  default_new_view?: ViewId;
  default_open_view_field?: string;
  default_open_view_domain?: string;
  primary_view?: ViewId;
  new_mode?: string;
}

export interface LayoutItem {
  /** The `original_name` of the element. */
  i: string;
  x: number;
  y: number;
  w: number;
  h: number;
  moved?: boolean;
  static?: boolean;
}

export type Layouts = { [breakpoint: string]: LayoutItem[] };

export interface LayoutDefinition {
  layouts: Layouts;
  breakpoints?: { [breakpoint: string]: number };
  cols?: { [breakpoint: string]: number };
  margin?: [number, number];
  inherited_breakpoints?: string[];
  allow_overlap?: boolean;
}

export interface FilterDefinition {
  description?: string;
  field: number;
  operator: string;
  required?: boolean;
  readonly_field?: boolean;
  readonly_operator?: boolean;
  hide_modifiers?: boolean;
  quick_filter?: boolean;
  debounce_time?: number;
  filter_id?: number;
  key?: string;
  default_value?: unknown;
}

export interface SmartSortOption {
  name: string;
  value: Direction;
  field: { rec_name: string };
}

/** The search that a field gives to its embedded list. */
export interface FieldDomain {
  current_search?: Domain;
  custom_filter?: Domain;
  empty?: boolean;
}

export interface SaveOptions {
  with_childs?: boolean;
}

export interface RecordPlacement {
  before?: Record | false;
  after?: Record | false;
  to_end?: boolean;
}

/** Steps through a list of records: either the navigation session of a view group, or the rows of an embedded list. */
export interface FlipSession {
  count: number;
  /** False while only the records that were read so far are counted. */
  is_counted: boolean;
  /** Position of the record that is shown or loading. */
  index: number;
  has_next(): boolean;
  has_prev(): boolean;
  next(): Promise<number | null> | number | null;
  prev(): Promise<number | null> | number | null;
  locate(id: number): number;
}

export type FlipDirection = 'next' | 'prev';

/** Opens a view. Browser hosts get an address, the phone gets a route with parameters. */
export type Navigate = ((target: string, parameters?: SearchState) => unknown) | false;
/** Receives a downloaded file, or the URL of one. */
export type FileHandler = ((file: DownloadedFile | false, url?: string, name?: string) => unknown) | false;
export type ScreenCallback = ((screen: Screen) => unknown) | false;
export type DataCallback = ((record: Record) => unknown) | false;
export type LoadCallback = ((screen: Screen, records: readonly Record[]) => unknown) | false;
/** Callers without a search pass an empty list or false. */
export type MaybeSearch = SearchState | [] | false | null | undefined;

/** Where a screen is shown, such as a tile of a dashboard or a dialog over a record. It is sent with data requests. */
export interface ScreenContext {
  start_empty?: boolean;
  board_widget_id?: ViewId;
  board_tile?: boolean;
  board_widget_domain?: FilterDomain | false;
  [name: string]: unknown;
}
/** Titles of the views that actions open, by action id. */
export interface ActionTitles {
  title?: string;
  [action_id: string]: string | { title?: string } | undefined;
}
/** Functions that replace server actions, by the name of the action. */
export type ActionsMap = { [action_name: string]: (records: Record[], screen: Screen) => unknown };

/** Position and style of a dialog. */
export interface ModalAttributes {
  position?: unknown;
  custom_style?: Style;
  /** True if the dialog opens by itself, while the user may be doing something else. */
  interrupts?: boolean;
  /** What the user must know before they answer. */
  notice?: string;
  /** The record that the dialog is about, with the fields that its list shows. */
  row?: Record;
}
/** Styles and class names for the parts of a screen, read by the hosts. */
export interface StyleModifiers {
  styles: { [part: string]: Style | string };
  classnames: { [part: string]: string };
}
/** A button that a field adds to the header of its embedded list. */
export interface HeaderControl {
  key: string;
  icon: string;
  title: string;
  color?: string;
  requires_selection?: boolean;
  on_click(): unknown;
}
export interface AddRecordButton {
  execute(): unknown;
  [member: string]: unknown;
}
