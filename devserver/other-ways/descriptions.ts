/*
 * Rewrites descriptions of menus, views, fields and actions so that unset and empty members are
 * null. `described` walks a part at any depth and replaces empty texts and lists; `filled` lays
 * its result over a null for each optional name of that kind of part. The table picks the helper
 * by path, and the designer's changes reuse those for views and fields. New objects are built
 * throughout, so the parts passed in stay unchanged.
 */
import type { Values } from '../http.ts';
import type { OtherWay, OtherWays } from './index.ts';

// In descriptions, some servers send null for unset optional members, and for empty texts and lists.

const names = (text: string) => text.trim().split(/\s+/);

/**
 * A name added here is sent as null in views that lack it, including the views nested in a field.
 * Line breaks mean nothing, as the text is split at any white space.
 */
const of_views = names(`
  name key model title custom_package singleton multi_model_view pivot_table data_source_type view_states readonly
  workflow record_metadata agents view_group view_group_info default_filters default_filters_open filters_layout
  smart_filters smart_sort_options start_empty pagination_enabled default_page_size page_size_options
  show_records_count sequence_ordered sequence_fname list_type default_columns use_view_layout view_layout
  master_breakpoint view_template accepted_templates_type record_style mobile_record_title
  mobile_record_header_image icon path sidebar offline_available view_edition_access shared_view_attributes
  kanban_columns grouping_levels color_scheme graph_tooltip_data x_tick_uom tick_qty y_min y_max event_title
  event_end_date tooltip_field free_text_search allow_create allow_delete`);

/**
 * `display_view` and `display_form_view` are not in this list, so a field without them gets no
 * such member. Where they exist, `field_with_nulls` fills them as views.
 */
const of_fields = names(`
  description original_id original_name readonly required colspan parent_widget mobile_settings mobile_available
  floating_position invisible_if readonly_if required_if states on_change on_change_method default_value
  external_label hide_label hide_value prefix tooltip content_only no_wrap style predefined_style label_style
  container_style conditional_style conditional_style_dependencies widget widget_context searchable char_search
  filter_operators group_by sortable width height freeze decimals selection_options min_date max_date
  rec_name_field key_fields value_field group_options read_fields record_style no_cache target_model
  target_model_string edition_view selection_mode selection_view display_as_view domain values_category
  open_in_lims relate_field o2m_mode navigation_mode new_record_button record_form_action confirm_form_action
  action_type action method workflow button_variant underlying_field_type formula_field_widget formula_dependencies
  formula_value backend_method_name lookup_expression storage_mode filename_field upload_rules display collapsible
  default_collapsed completion_percentage headless view_layout pages content operation_mode_agent`);

const of_actions = names(`
  description default default_save invisible show_button floating_button visible_on_select group_action
  multiple_records modal inline_loading include_current_search sao_include_current_search send_to_queue is_async
  requires_confirmation show_success_message button_color button_icon floating_position key_fields target_view
  target_view_field target_view_domain target_view_definition target_title modal_style custom_path custom_method_op
  custom_method_args batch_records_field report_ids report_data report_filename workflow pre_action post_action
  keep_field_values return_action confirmation_message success_message_type success_message loading_message
  validation_function custom_frontend_function`);

const of_entries = names('name icon bg_color text_color view_id childs key line');

/** Members in which an empty text or list is a real value, so that null mustn't replace it. */
const values = new Set(['default_value', 'value', 'id']);

/**
 * Zero, false and an object without members don't count as empty and are sent as they are.
 */
const is_empty = (value: unknown) => value === '' || (Array.isArray(value) && !value.length);

/**
 * { title: '', value: '', tags: [] } becomes { title: null, value: '', tags: null }. Only named
 * members are tested, so an empty text that is an element of a list stays.
 */
function described(part: any): any {
  if (Array.isArray(part)) return part.map(described);
  if (!part || typeof part !== 'object') return part;
  const entries = Object.entries(part).map(([name, value]) => [
    name,
    is_empty(value) && !values.has(name) ? null : described(value),
  ]);
  return Object.fromEntries(entries);
}

/** Adds null for every optional member that a description lacks. */
const filled = (optional: string[], part: Values): Values => ({
  ...Object.fromEntries(optional.map(name => [name, null])),
  ...described(part),
});

export const view_with_nulls = (view: Values) => filled(of_views, view);
export function field_with_nulls(field: Values): Values {
  const { display_view, display_form_view } = field;
  // `filled` only runs `described` over the nested views, which doesn't add the optional names of
  // a view. The two spreads must therefore come after it to replace that result.
  return {
    ...filled(of_fields, field),
    ...(display_view && { display_view: view_with_nulls(display_view) }),
    ...(display_form_view && { display_form_view: view_with_nulls(display_form_view) }),
  };
}
/**
 * Unlike in a field, a view nested in an action only has its empty members replaced; names it
 * lacks are not added.
 */
export const action_with_nulls = (action: Values) => filled(of_actions, action);
/** Adds null in the same way to a form whose view, fields and actions come in one response. */
export const form_with_nulls = ({ view, fields, actions, ...more }: Values) => ({
  ...described(more),
  view: view_with_nulls(view),
  fields: fields.map(field_with_nulls),
  actions: actions.length ? actions.map(action_with_nulls) : null,
});

/**
 * Calls itself for `childs`, so that entries at each level get their optional names. An entry
 * without `childs` gets null there, and anything that is no object passes unchanged.
 */
const entry_with_nulls = (entry: any): any =>
  entry && typeof entry === 'object'
    ? { ...filled(of_entries, entry), childs: entry.childs?.map(entry_with_nulls) ?? null }
    : entry;

/**
 * The answer must still be a list here. For 'GET /view/actions', `empty_lists` may turn it into
 * null, on which `map` would throw, so that table has to come later in `tables`.
 */
const each =
  (change: (part: Values) => Values): OtherWay =>
  answer =>
    answer.map(change);

/**
 * In the menu, the two nulls stand before the spread and give way to values that the answer has.
 */
export const descriptions: OtherWays = {
  'GET /user/menu': ({ routes, tree, ...more }) => ({
    tree_breaks: null,
    custom_home_view: null,
    ...described(more),
    routes: routes.map(view_with_nulls),
    tree: tree.map(entry_with_nulls),
  }),
  'GET /user/context_view': answer => ({ ...answer, view: form_with_nulls(answer.view) }),
  'GET /view/definition': view_with_nulls,
  'GET /view/fields': each(field_with_nulls),
  'GET /view/actions': each(action_with_nulls),
  'GET /view/widgets': each(described),
  'GET /view/extended_fields': answer =>
    Object.fromEntries(
      Object.entries<Values[]>(answer).map(([id, fields]) => [id, fields.map(field_with_nulls)]),
    ),
};
