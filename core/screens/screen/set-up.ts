import { runInAction, when } from 'mobx';
import { environment } from '../../expr/environment';
import { AttachmentsHandler } from '../../fields/attachments';
import { createField } from '../../fields/create-field';
import { DynamicOne2Many } from '../../fields/dynamic-one2many';
import { with_labels } from '../../fields/field/labels';
import type { FieldDefinition } from '../../fields/types';
import { own } from '../../records/by-name';
import { lacks_record, wanted_id } from '../../records/group/loading';
import { fields_read } from '../../records/record/presentation';
import { Record } from '../../records/record/record';
import { latest_record } from '../../records/record/replacing';
import { RecordGroup } from '../../records/record-group';
import { known_to_server } from '../../records/record-ids';
import { is_same_record } from '../../records/same-record';
import { is_searched, seedsActiveRecord } from '../../records/single-record';
import type { RecordValues } from '../../records/types';
import { Workflow } from '../../records/workflow/transitions';
import { missing_in } from '../../session/connection/recovery';
import type { DispatchOptions } from '../../session/connection/requests';
import { given_search } from '../../session/open-screens/search-state';
import type { Ahead } from '../../session/requests/ahead';
import { in_background } from '../../session/requests/background';
import { Cache } from '../../session/requests/cache';
import { Failure, is_lost, tell_refusal } from '../../session/requests/failures';
import { ask, description, list_of, object_with } from '../../session/requests/reading';
import { begin_in_session } from '../../session/session-owner';
import { has_edits } from '../../session/unsaved-work';
import { Filters } from '../filters';
import { ScreenLayout } from '../layout';
import type {
  ActionTitles,
  LayoutDefinition,
  MaybeSearch,
  ScreenContext,
  SearchState,
  SmartFilter,
  ViewDefinition,
  ViewId,
} from '../types';
import { return_edits } from './carried-edits';
import { set_fields } from './hooks';
import type { Screen } from './screen';
import { is_way_back, names_records } from './search';
import type { ChosenSearch } from './state';

const are_fields = description(list_of(object_with<FieldDefinition>({})));
const are_members = description(object_with<{ [field_id: string]: unknown }>({}));

/** Creates the objects that a screen needs before its view is loaded. */
export function create_companions(screen: Screen): void {
  const { group, connection } = screen;
  begin_in_session(screen);
  // biome-ignore lint/suspicious/noExplicitAny: a bare object, which only a script can give, has no children to give
  const children = () => (group.createGroup ? group.createGroup(connection, true) : ([] as any));
  screen.field_childs = children();
  screen.modal_childs = children();
  screen.attachment_handler = new AttachmentsHandler(screen);
}

export function setup(
  screen: Screen,
  view: ViewDefinition,
  given: MaybeSearch,
  titles: ActionTitles,
  type: string | false,
  again: boolean,
  bypass_cache: boolean,
): void {
  copy_view(screen, view);
  screen.title = titles?.title || view.title || '';
  screen.type = type || screen.presentation_type || view.type;
  screen.first_search = first_state(given, screen.group_by);
  if (!again) screen.unopened_link = screen.first_search;
  screen.search_text = screen.first_search.search_text || '';
  screen.workflow = view.workflow ? new Workflow(view.workflow, screen, createField) : false;
  const { pagination_enabled, default_page_size, page_size_options, show_records_count } = view;
  const paging = { pagination_enabled, default_page_size, page_size_options, show_records_count };
  screen.data = new RecordGroup(screen.connection, paging, screen);
  screen.local_cache = new Cache();
  screen.sub_screens = {};
  screen.retry_load = () => screen.initialize(screen.first_search, view.view_layout, again, bypass_cache);
  screen.running_setup = screen.retry_load();
  in_background(screen.running_setup);
  screen.filters = screen.filterable ? new Filters({ view_layout: view.filters_layout }, screen) : false;
  in_background(screen.loadActions(false));
  in_background(screen.loadReports());
}

/** Copies the search with which a screen opens, because it may belong to the parameters of a route. */
function first_state(given: MaybeSearch, group_by: string[]): SearchState {
  const state = { ...given_search(given) };
  state.group_by ??= group_by;
  return state;
}

function copy_view(screen: Screen, view: ViewDefinition): void {
  screen.view = view;
  screen.id = view.id;
  screen.model = view.model as string;
  screen.custom_package = view.custom_package || null;
  screen.filterable = view.filterable;
  screen.free_text_search = view.free_text_search !== false;
  screen.data_origin = view.data_origin;
  screen.mobile_record_title = view.mobile_record_title;
  screen.mobile_record_header_image = view.mobile_record_header_image;
  // Ignore `start_empty` where the user can't search, as in a form or a calendar: the view would stay empty for ever.
  // Tiles are searched by their dashboard.
  const has_search = !seedsActiveRecord(view) && view.type !== 'calendar';
  screen.start_empty = view.start_empty && (has_search || !!screen.context.board_tile);
  screen.view_template = view.view_template;
  screen.default_filters = view.default_filters || [];
  screen.default_filters_open = view.default_filters_open;
  screen.smart_filters = view.smart_filters || [];
  screen.active_tab_domain = false;
  screen.active_smart_filter = false;
  screen.default_columns = view.default_columns || 4;
  screen.use_view_layout = !!view.use_view_layout;
  screen.master_breakpoint = view.master_breakpoint || false;
  screen.group_by = [];
  screen.fields_cache = !view.pivot_table;
  screen.record_style = view.record_style || '';
  if (view.accepted_templates_type) screen.accepted_templates_type = view.accepted_templates_type;
  screen.view_group = view.view_group || [];
  screen.view_group_info = view.view_group_info || false;
}

function fields_args(
  { id, model, context }: { id: ViewId; model?: string; context: ScreenContext },
  search: SearchState,
  pivot_values: object,
) {
  return {
    view_id: id,
    search: search.current_search || [],
    pivot_values,
    model,
    environment: environment(),
    _view_context: context,
    ...search,
  };
}

/** Requests the fields of a view whose definition is still being loaded. A board asks for them without its search. */
export function read_fields_ahead(ahead: Ahead, { id, type, model }: ViewDefinition, given: MaybeSearch) {
  const search = type === 'board' ? {} : first_state(given, []);
  const args = fields_args({ id, model, context: {} }, search, {});
  ahead.read('/view/fields', args, are_fields, true);
}

/** Returns false if the screen needs no fields or they couldn't be loaded. In the second case, `load_failed` is set. */
export async function load_fields(
  screen: Screen,
  state: MaybeSearch,
  pivot_values: object,
  bypass_cache: boolean,
  { reset_cache }: DispatchOptions,
): Promise<boolean> {
  if (!screen.initialize_fields) {
    screen.loadingFields = false;
    return false;
  }
  const search = given_search(state) ?? {};
  const is_latest = screen.field_loads();
  const args = fields_args(screen, search, pivot_values);
  const cached = screen.fields_cache && !bypass_cache;
  const again = missing_in(screen, 'fields', () => screen.load_failed && screen.retry_load());
  const options = { cached, reset_cache, again };
  const definitions = await ask(screen.connection, '/view/fields', args, are_fields, options);
  // A later request is under way and will set the fields.
  if (!is_latest()) return true;
  return runInAction(() => {
    // Reset this only after creating the fields, which throws if this app doesn't know a field type.
    screen.load_failed = true;
    if (definitions instanceof Failure) {
      tell_refusal(screen.connection, definitions);
      return false;
    }
    const former = screen.fields;
    screen.createFields(definitions);
    if (screen.editor) screen.editor.put_back_fields(former);
    screen.load_failed = false;
    screen.loadingFields = false;
    // The new list lacks the extra fields of the active record, so load them again.
    in_background(screen.on_set_active_record(screen.active_record));
    return true;
  });
}

export function create_fields(screen: Screen, definitions: readonly FieldDefinition[]): void {
  const fields = definitions.map(definition => createField(definition, screen));
  const buttons = screen.workflow ? screen.workflow.buttons : [];
  set_fields(screen, [...buttons, ...with_labels(fields)]);
}

export async function initialize(
  screen: Screen,
  given: MaybeSearch,
  layout: LayoutDefinition | undefined,
  again: boolean,
  bypass_cache: boolean,
): Promise<void> {
  screen.load_failed = false;
  await screen.loadFields(given, {}, bypass_cache);
  if (screen.load_failed) return;
  // Not `given`: while the fields were loading, the user may have opened another record.
  const state: SearchState = given_search(screen.first_search) ?? {};
  if (screen.use_view_layout)
    screen.set_view_layout(changed_layout(screen) || new ScreenLayout(screen, layout));

  const { unopened_link: link } = screen;
  const finish = async () => {
    await open_once(screen, link);
    if (screen.toogle_design_on_initialize && screen.editor && !screen.editor.design_mode) {
      screen.toogle_design_on_initialize = false;
      screen.editor.toogle_design_mode(true);
    }
    if (screen.initialize_callback) screen.initialize_callback(screen);
  };
  const wanted = runInAction(() => choose_first_search(screen, state));
  if (screen.initialize_data && wanted) {
    // An embedded list shows by itself that it could not be read. The app may have read it although its page is closed.
    const unasked = !!screen.field_instance;
    const searching = screen.do_search(state, false, { unasked }).catch(async error => {
      await return_edits(screen);
      throw error;
    });
    await after_search(screen, searching, finish);
  } else {
    screen.data.setInitialLoading(false);
    screen.data.setLoading(false);
    if (screen.filters) screen.filters.setInitialFilters();
    await finish();
  }
  if (!again) return;
  await return_edits(screen);
  screen.reinitialize_field_childs();
}

/**
 * Finishes an opening after its search. If the request gets lost, a later one brings the record, and the opening is
 * finished then.
 */
async function after_search(screen: Screen, searching: Promise<unknown>, finish: () => Promise<void>) {
  const { data } = screen;
  // If the view was set up again meanwhile, that set-up finishes the opening.
  const go_on = async () => {
    if (screen.data === data) await finish();
  };
  try {
    await searching;
  } catch (error) {
    in_background(when(() => !data.loading && !lacks_record(data)).then(go_on));
    throw error;
  }
  await go_on();
}

/** An unsaved layout of the designer is kept when the screen is set up again. */
const changed_layout = ({ editor }: Screen): ScreenLayout | undefined =>
  editor ? editor.changed_layout : undefined;

/** Opens what a link names besides records. */
export async function open_linked(screen: Screen, given: MaybeSearch): Promise<void> {
  const state = given_search(given) ?? {};
  if (state.chat_session) await screen.open_chat_deeplink(state);
  if (state.human_input_token) in_background(screen.open_human_input_deeplink?.(state.human_input_token));
  if (state.knowledge) screen.open_knowledge_deeplink(state);
}

/** Does nothing if the link was opened already, or if the user has followed another one since. */
async function open_once(screen: Screen, link: SearchState | undefined): Promise<void> {
  if (screen.unopened_link !== link) return;
  screen.unopened_link = undefined;
  await screen.open_linked(link);
}

/** Whether the screen still shows what the latest link has named. The user can remove that like any filter. */
function shows_link({ first_search, current_search, action_params, active_smart_filter }: Screen): boolean {
  const link = given_search(first_search) ?? {};
  return (
    !!(link.current_search?.length && current_search.length) ||
    !!(link.action_params?.length && action_params.length) ||
    !!(link.custom_filter && active_smart_filter)
  );
}

function chosen_search(screen: Screen): ChosenSearch {
  const { active_tab_domain, active_smart_filter, search_text } = screen;
  const { current_search, action_params, order, group_by } = screen;
  return {
    active_tab_domain,
    active_smart_filter,
    search_text,
    current_search,
    action_params,
    order,
    group_by,
  };
}

/**
 * Opens a link that leads to a screen that exists already. If the link names records, earlier filters, tabs and search
 * texts are removed, since they could hide some of them. A link without any, such as the menu's, brings back what the user
 * has chosen, or else the filters of the view.
 */
export async function follow(screen: Screen, given: MaybeSearch, starts_empty: boolean): Promise<void> {
  const state = given_search(given) ?? {};
  screen.data.step = undefined;
  const searches = names_records(state) || !starts_empty;
  const was_linked = shows_link(screen);
  let wanted = given || undefined;
  if (given) {
    screen.first_search = state;
    screen.unopened_link = state;
  }
  if (searches && given && !is_way_back(screen, given)) {
    if (!was_linked && !screen.single_record) screen.left_for_link = chosen_search(screen);
    const { left_for_link: chosen } = screen;
    runInAction(() => {
      screen.active_tab_domain = false;
      screen.active_smart_filter = false;
      screen.search_text = state.search_text || '';
      if (names_records(state) || !chosen) choose_first_search(screen, state);
      else {
        Object.assign(screen, chosen);
        // `do_search` keeps what it isn't given.
        wanted = { ...state, current_search: undefined, action_params: undefined };
      }
    });
  }
  // `initialize` searches once the fields are there.
  if (screen.loadingFields) return;
  leave_record(screen, state);
  const { active_record: former } = screen;
  // The form keeps the lists and questions of the record that it showed last. If it shows the same one again, they may be
  // out of date.
  const read_again = async () => {
    if (!is_same_record(former, screen.active_record)) return;
    in_background(screen.on_set_active_record(screen.active_record));
    await screen.reload_field_childs();
  };
  const open = () => open_once(screen, state);
  if (searches) return after_search(screen, screen.do_search(wanted).finally(read_again), open);
  await open();
}

/** Removes the former record while the next one loads, so that the user can't save or delete the wrong one. */
function leave_record(screen: Screen, state: SearchState): void {
  const { active_record: former, single_record, data } = screen;
  if (!single_record || !former || !is_searched(state) || has_edits(screen)) return;
  // For some links, only the server knows to which record they lead.
  if (former.id === wanted_id(state.current_search)) return;
  runInAction(() => {
    data.clearRecords();
    screen.set_active_record(false);
  });
}

function linked_filter({ custom_filter, custom_filter_name }: SearchState): SmartFilter | false {
  return !!custom_filter && { domain: custom_filter, id: -1, name: custom_filter_name || 'AI Filter' };
}

/** Sets the filter that the link or the view starts with. Returns whether the screen should search at all. */
export function choose_first_search(screen: Screen, state: SearchState): boolean {
  const linked = linked_filter(state);
  if (linked) {
    screen.active_smart_filter = linked;
    return true;
  }
  const filter = screen.default_smart_filter_for(state);
  if (filter && filter.tab_domain) screen.active_tab_domain = filter;
  else if (filter) screen.active_smart_filter = filter;
  return !!filter || !screen.start_empty || names_records(state);
}

export function set_active_record(screen: Screen, record: Record | false): void {
  const former = screen.active_record;
  const is_new = !is_same_record(former, record);
  if (is_new && former && latest_record(former) !== record) leave_fields(screen);
  screen.active_record = record;
  if (is_new) in_background(screen.on_set_active_record(record));
  if (!record) return;
  in_background(record.get_resources_count());
  screen.apply_view_states(record);
}

/**
 * Runs when the server's values of the active record arrive. Edits, and offline changes that the server has refused,
 * don't make the form read-only: they could never be saved or corrected.
 */
export function apply_view_states(screen: Screen, record: Record): void {
  const { view_states, active_record } = screen;
  if (!view_states || record !== active_record) return;
  try {
    const names = fields_read(view_states);
    // A new record lacks the values that the rule reads until its defaults arrive. Offline, they come when the record is
    // sent. Keep it editable until then.
    const lacks_values =
      !known_to_server(record.id) && !!names?.length && names.every(name => record.get_value(name) == null);
    const { db_handler } = screen.connection;
    const is_typed = (name: string) =>
      own(record._changed, name) || db_handler?.refusals.has_value(screen.model, record.id, name);
    const is_open = lacks_values || names?.some(is_typed);
    screen.set_lock('rule', !is_open && record.eval_pyson_expr(view_states) === true);
  } catch (error) {
    console.warn(`The state rule of view ${screen.id} can't be read`, (error as Error).message);
  }
}

/**
 * Removes the focus when another record is shown, so that no keyboard or picker opens over it. Also removes the extra
 * fields of the former record.
 */
function leave_fields({ fields, view_layout }: Screen): void {
  view_layout?.set_focused_element(undefined);
  for (const field of fields) {
    field.set_focus(false);
    if (field instanceof DynamicOne2Many) field.set_childs([]);
  }
}

/** Loads the fields that depend on the record, such as the questions of a questionnaire. */
export async function load_record_fields(screen: Screen, record: Record | false): Promise<void> {
  const is_latest = screen.record_field_loads();
  if (!record || !screen.record_dependant_fields.length) return;
  const args = { view_id: screen.id, record: record.id };
  const again = missing_in(screen, 'record fields', () => load_record_fields(screen, screen.active_record));
  const answer = await ask(screen.connection, '/view/extended_fields', args, are_members, { again });
  if (!is_latest()) return;
  for (const field of screen.record_dependant_fields) {
    if (!(field instanceof DynamicOne2Many)) continue;
    field.is_missing = is_lost(answer) && !field.childs.length;
    if (answer instanceof Failure) continue;
    const given = own(answer, String(field.id));
    const definitions = Array.isArray(given) ? given : [];
    const shown = field.childs.map(({ attributes }) => attributes);
    // The user may be typing in these fields, and has folded their sections.
    if (JSON.stringify(definitions) !== JSON.stringify(shown)) field.set_childs(definitions);
  }
}

export function new_record(screen: Screen, values: RecordValues): Record {
  const record = new Record(values, screen);
  screen.records = [...screen.records, record];
  screen.set_active_record(record);
  return record;
}
