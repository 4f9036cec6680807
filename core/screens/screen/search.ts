import { runInAction } from 'mobx';
import { searched_field } from '../../expr/domain/join';
import type { Clause, Domain } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import { given_search, with_ids } from '../../session/open-screens/search-state';
import { in_background } from '../../session/requests/background';
import { is_done } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import type {
  Direction,
  MaybeSearch,
  RecordPlacement,
  SearchArgs,
  SearchOptions,
  SearchState,
  SmartFilter,
} from '../types';
import { keeping_edits } from './carried-edits';
import { retry_actions } from './loading';
import { place_of } from './navigation-state';
import type { Screen } from './screen';

/** The server expects each kind of filter separately, so don't combine them. */
export function get_search_args(screen: Screen): SearchArgs {
  const { base_domain, base_domain_search, active_tab_domain, active_smart_filter } = screen;
  const custom_filter =
    (active_tab_domain && active_tab_domain.domain) || (active_smart_filter && active_smart_filter.domain);
  return {
    view_id: screen.id,
    search: screen.current_search,
    order: screen.order,
    group_by: screen.group_by,
    model: screen.model,
    ...(base_domain?.length && { base_domain }),
    ...(base_domain?.length &&
      base_domain_search.length && { base_domain_search: JSON.stringify(base_domain_search) }),
    ...(screen.context && { _view_context: screen.context }),
    ...(custom_filter && { custom_filter }),
    ...(!screen.headless && { action_id: screen.action_id || '', action_params: screen.action_params }),
    ...(screen.free_text_search && screen.search_text && { search_text: screen.search_text }),
  };
}

export async function do_search(
  screen: Screen,
  given: MaybeSearch,
  options: SearchOptions,
): Promise<unknown> {
  const left = list_as_left(screen, given, options);
  if (left) return left.restore_into(screen);

  runInAction(() => {
    begin_search(screen, given ? (given_search(given) ?? {}) : undefined);
    put_grouping_first(screen);
  });
  const to_first_page = !!given && !options._keep_page;
  const grouped = screen.group_by.length > 0 || screen.data.records.some(record => record.grouped_by);
  const answer = await (options._preserve_groups && grouped
    ? screen.data.reloadPreservingGroups(false, to_first_page, options)
    : screen.data.loadData(false, to_first_page, options));
  // After a failure the form still shows the former record, and the next step must start there. On the way to another
  // record, the former one may be read again: only the step itself moves the place then.
  if (answer && !screen.data.step) locate_in_session(screen);
  return answer;
}

/** Without a state, the former search is repeated. */
export function begin_search(screen: Screen, state: SearchState | undefined): void {
  retry_actions(screen);
  runInAction(() => {
    if (state) take_over(screen, state);
    if (screen.filters) screen.filters.setInitialFilters();
  });
}

const narrowing = [
  'current_search',
  'action_params',
  'group_by',
  'order',
  'custom_filter',
  'search_text',
] as const;

/** Where the user has left this list by a link. Undefined if they have been back since. */
function place_left({ connection, id, is_childed, modal, view_group_info: info }: Screen) {
  if (!info || !info.linked_navigation || modal || is_childed) return undefined;
  const session = connection.getNavigationSession(info.id);
  return session && session.should_restore(id) ? session : undefined;
}

/**
 * True if a link returns to a list, which is then restored as it was. If the link has a search of its own, that search
 * is used.
 */
export function is_way_back(screen: Screen, given: MaybeSearch): boolean {
  const place = place_left(screen);
  const state = given_search(given) ?? {};
  // A menu entry names no action. If a link had narrowed the list, the entry must show all records again.
  const is_narrowed = !!place?.list_snapshot?.search_state.action_params?.length;
  const is_menu = !!given && !('action_id' in state);
  return !!place && !narrowing.some(name => state[name]?.length) && !(is_menu && is_narrowed);
}

/** The saved state of a list to which the user returns. A search of its own drops that state. */
function list_as_left(screen: Screen, given: MaybeSearch, options: SearchOptions) {
  const place = place_left(screen);
  if (!place) return undefined;
  if ((options._keep_page || is_way_back(screen, given)) && !options._skip_restore) return place;
  place.pending_restore = false;
  return undefined;
}

/** In an address, all ids are texts. Converts those of related records back to numbers. */
function with_relations({ fields }: Screen, domain: Domain): Domain {
  const relations = new Set(fields.filter(({ type }) => type === 'many2one').map(({ name }) => name));
  return domain.map(item => (relations.has(searched_field(item) ?? '') ? with_ids(item as Clause) : item));
}

export function take_over(screen: Screen, state: SearchState): void {
  screen.current_search = state.current_search
    ? with_relations(screen, state.current_search)
    : screen.current_search;
  screen.action_params = state.action_params ?? screen.action_params;
  screen.order = state.order ?? screen.order;
  screen.chosen_order = false;
  screen.group_by = state.group_by ?? screen.group_by;
  screen.action_id = state.action_id || false;
}

function put_grouping_first(screen: Screen): void {
  if (!screen.group_by.length) return;
  const fields = [...screen.fields];
  screen.group_by.forEach((name, position) => {
    const from = fields.findIndex(field => field.name === name);
    if (from >= 0) fields.splice(position, 0, ...fields.splice(from, 1));
  });
  if (fields.some((field: Field, i) => field !== screen.fields[i])) screen.fields = fields;
}

/** Tells the navigation session which record the form shows, for "next", "previous" and "back". */
export function locate_in_session(screen: Screen): void {
  const { active_record: record } = screen;
  if (screen.single_record && record && !screen.is_childed) place_of(screen)?.arrive(screen, record.id);
}

/** Whether a link leads to certain records. The filters of the list itself would hide some of them. */
export const names_records = ({ current_search, action_params, custom_filter }: SearchState): boolean =>
  !!current_search?.length || !!action_params?.length || !!custom_filter;

export function default_smart_filter_for(screen: Screen, given: MaybeSearch): SmartFilter | false {
  // An embedded list doesn't show active filters, so rows would be missing without a visible reason.
  if (names_records(given_search(given) ?? {}) || screen.field_instance) return false;
  return screen.smart_filters.find(filter => filter.default) || false;
}

/** Applies a smart filter, which replaces the filter of the active tab. Without a filter, the tab stays active. */
export function apply_smart_filter(screen: Screen, filter: SmartFilter | false | null | undefined): void {
  screen.active_smart_filter = filter || false;
  if (filter) screen.active_tab_domain = false;
  // Keep unsaved edits, because an agent may apply the filter while the user is typing.
  in_background(keeping_edits(screen, () => search_here(screen, screen.search_state)));
}

/** Choosing the active tab again clears it. */
export function apply_tab_domain(screen: Screen, filter: SmartFilter | false | null | undefined): void {
  screen.active_tab_domain = (filter !== screen.active_tab_domain && filter) || false;
  in_background(search_here(screen, screen.search_state));
}

/** A search that the user starts in the list. It begins on the first page, in the order chosen for the next search. */
export function search_here(screen: Screen, given: SearchState): Promise<unknown> {
  const state = screen.chosen_order ? { ...given, order: screen.chosen_order } : given;
  return screen.do_search(state, false, { _skip_restore: true });
}

export function quick_search(screen: Screen, text: string | undefined): void {
  screen.search_text = (text || '').trim();
  in_background(search_here(screen, screen.search_state));
}

export async function set_order(
  screen: Screen,
  name: string,
  given: Direction | false | undefined,
  run: boolean,
  through_url: boolean,
): Promise<void> {
  const direction = given || (screen.ordered_column.order === 'ASC' ? 'DESC' : 'ASC');
  if (!run) {
    // The list keeps its order until then: its next page must go on where this one ends.
    screen.chosen_order = [[name, direction]];
    return;
  }
  screen.set_ordered_column(name, direction);
  start_search(screen, screen.search_state, through_url);
}

export async function set_group_by(
  screen: Screen,
  names: readonly string[],
  run: boolean,
  through_url: boolean,
): Promise<void> {
  if (run) start_search(screen, { ...screen.search_state, group_by: [...new Set(names)] }, through_url);
}

/** In a browser host, a search opens its own address. */
function start_search(screen: Screen, state: SearchState, through_url: boolean): void {
  const searched = { ...state, search: state.current_search };
  if (through_url && screen.navigate) screen.navigate(screen.connection.createUrl(searched));
  else in_background(search_here(screen, searched));
}

/** Moves a saved record within a manually sorted list. */
export async function reorder_record(
  screen: Screen,
  record: Record | false | undefined,
  { before, after, to_end }: RecordPlacement,
): Promise<unknown> {
  if (!record || !known_to_server(record.id) || !screen.sequence_ordered) return false;
  const saved_id = (neighbour: Record | false | undefined) =>
    neighbour && known_to_server(neighbour.id) ? neighbour.id : null;
  const body = {
    view_id: screen.id,
    id: record.id,
    before_id: saved_id(before),
    after_id: saved_id(after),
    ...(to_end && { to_end: true, domain: screen.get_search_args().search || [] }),
  };
  return write(record.screen, 'POST', '/data/reorder', body, is_done);
}

export function disable_filters(screen: Screen): void {
  screen.filterable = false;
  if (screen.smart_filters.length) screen.smart_filters = [];
  screen.active_smart_filter = false;
  screen.active_tab_domain = false;
}
