import type { Clause, Domain, Json } from '../expr/types';
import type { Record } from '../records/record/record';
import type { Screen } from './screen/screen';

export type ViewId = number | string;
export type Direction = 'ASC' | 'DESC';
export type Order = [field: string, direction: Direction][];

/** The server's description of a view. A route is a shortened one. */
export interface ViewDefinition {
  id: ViewId;
  type: string;
  model?: string;
  title?: string;
  /** Registration key within a screen group, set by the client on a copy. */
  custom_id?: string | false;
  custom_package?: CustomPackage | null;
  multi_model_view?: boolean;
  pivot_table?: boolean;
  singleton?: boolean;
  public?: boolean;
  readonly?: boolean;
  allow_create?: boolean;
  allow_delete?: boolean;
  view_states?: string;
  filterable?: boolean;
  free_text_search?: boolean;
  default_filters?: FilterDefinition[];
  default_filters_open?: boolean;
  filters_layout?: LayoutDefinition;
  smart_filters?: SmartFilter[];
  start_empty?: boolean;
  data_origin?: 'standard' | 'computed' | 'custom_table' | 'model_mixin' | 'none';
  use_view_layout?: boolean;
  view_layout?: LayoutDefinition;
  view_group?: ViewId[];
  view_group_info?: ViewGroupInfo | false;
  list_type?: string;
  smart_sort_options?: SmartSortOption[];
  [key: string]: Json;
}

export interface CustomPackage {
  id: ViewId;
  key: string;
  record_mode?: string;
  [key: string]: Json;
}

/** Carried in route parameters and in screen addresses. */
export interface SearchState {
  current_search?: Domain;
  action_id?: ViewId | false;
  action_params?: Clause[];
  order?: Order;
  group_by?: string[];
  search_text?: string;
  custom_filter?: Json;
  custom_filter_name?: string;
  [key: string]: Json;
}

export interface SmartFilter {
  id: number;
  name: string;
  /** Passed on as the server sent it. */
  domain: Json;
  default?: boolean;
  tab_domain?: boolean;
  style?: Json;
}

/** The query of one data request, before paging and options are merged in. */
export interface SearchArgs {
  view_id: ViewId;
  search: Domain;
  order: Order;
  group_by: string[];
  model: string;
  base_domain?: Json;
  base_domain_search?: string;
  _view_context?: Json;
  custom_filter?: Json;
  action_id?: ViewId | '';
  action_params?: Clause[];
  search_text?: string;
  [key: string]: Json;
}

/** Options of one search. Every member also reaches the request. */
export interface SearchOptions {
  _skip_restore?: boolean;
  _keep_page?: boolean;
  _preserve_groups?: boolean;
  custom_filter?: Json;
  [key: string]: Json;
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
  /** The element's `original_name`. */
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
  default_value?: Json;
}

export interface SmartSortOption {
  name: string;
  value: Direction;
  field: { rec_name: string };
}

/** What a relation field answers to the list that it embeds. */
export interface FieldDomain {
  current_search?: Clause[];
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

/** Steps through a result set: the group's navigation session, or one of an embedded list. */
export interface FlipSession {
  count: number;
  /** Where the shown record stands. */
  index: number;
  has_next(): boolean;
  has_prev(): boolean;
  next(): Promise<number | null> | number | null;
  prev(): Promise<number | null> | number | null;
  locate(id: number): number;
}

export type FlipDirection = 'next' | 'prev';

/** Opens a view in the host: an address in the browser, a route with its parameters on the phone. */
export type Navigate = ((...args: Json[]) => Json) | false;
export type FileHandler = ((file: Json, ...rest: Json[]) => Json) | false;
export type ScreenCallback = ((screen: Screen) => unknown) | false;
export type DataCallback = ((record: Record) => unknown) | false;
export type LoadCallback = ((screen: Screen, records: readonly Record[]) => unknown) | false;
/** Callers without a search pass an empty list or false. */
export type MaybeSearch = SearchState | [] | false | null | undefined;
