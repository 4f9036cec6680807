import { join } from 'node:path';
import { API, isUnionType, SignatureKind, SymbolFlags, type Type } from 'typescript/sync';
import { expect, test } from 'vitest';
import { users } from '../data/users.ts';
import { structured, type Values } from '../http.ts';
import { World } from '../world.ts';
import { views } from './index.ts';
import { menu_of } from './menu.ts';

const all = [...views.values()];
const world = new World();
/** The types in which `core` writes down what servers may say, each with all that this server says of it. */
const descriptions: [file: string, type: string, sent: Values[]][] = [
  ['session/types.ts', 'MenuAnswer', users.map(user => menu_of(world.session_for(user, '', {}), 'web'))],
  ['screens/types.ts', 'ViewDefinition', all.map(view => view.definition)],
  ['fields/types.ts', 'FieldDefinition', all.flatMap(view => view.fields)],
  ['records/types.ts', 'ActionDefinition', all.flatMap(view => view.actions)],
  ['views/board/widgets.ts', 'BoardWidgetDefinition', all.flatMap(view => view.widgets)],
];

/** Options that are on where the server leaves them out. */
const on_by_default = new Set(['visible', 'editable', 'allow_create', 'allow_delete', 'free_text_search']);
const matters = (name: string, value: unknown) =>
  on_by_default.has(name)
    ? value === false
    : value !== undefined && !['null', 'false', '""', '[]', '{}'].includes(JSON.stringify(value));

/** The names of all options, each with whether a view sends a value that matters. */
function read_options(): Map<string, boolean> {
  const api = new API();
  const rootFiles = descriptions.map(([file]) => join(import.meta.dirname, '../../core', file));
  const snapshot = api.createSnapshot({ createPrograms: [{ rootFiles, compilerOptions: {} }] });
  const { checker } = snapshot.getProjects()[0]!;

  const parts = (type: Type) => (isUnionType(type) ? type.getTypes() : [type]);
  /** Functions and objects with methods come from the client itself. */
  const is_data = (type: Type) =>
    !((type.getSymbol()?.flags ?? 0) & SymbolFlags.Class) &&
    !checker.getSignaturesOfType(type, SignatureKind.Call).length;
  function read_type(type: Type) {
    const symbol = type.getSymbol();
    const members = !symbol || checker.isArrayLikeType(type) ? [] : checker.getPropertiesOfType(type);
    const typed = members.map(({ name }, at) => ({ name, type: checker.getTypeOfSymbol(members[at]!) }));
    return {
      name: symbol?.name.startsWith('__') ? undefined : symbol?.name,
      options: typed.filter(option => parts(option.type).every(is_data)),
      entries: symbol ? checker.getIndexInfosOfType(type).map(({ valueType }) => valueType) : [],
    };
  }

  const options = new Map<string, boolean>();
  const known = new Map<number, ReturnType<typeof read_type>>();
  function look(type: Type, value: unknown, path: string) {
    const given = structured<Values>(value, {});
    for (const part of parts(type)) {
      const is_new = !known.has(part.id);
      if (is_new) known.set(part.id, read_type(part));
      const { name = path, options: own, entries } = known.get(part.id)!;
      for (const option of own) {
        const full_name = `${name}.${option.name}`;
        options.set(full_name, options.get(full_name) || matters(option.name, given[option.name]));
        if (is_new || given[option.name]) look(option.type, given[option.name], full_name);
      }
      for (const entry of entries)
        for (const each of is_new ? [{}, ...Object.values(given)] : Object.values(given))
          look(entry, each, path);
    }
  }

  for (const [index, [, name, sent]] of descriptions.entries()) {
    const exported = [...checker.getSymbolOfSourceFile(rootFiles[index]!)!.getExports().values()];
    const type = checker.getDeclaredTypeOfSymbol(exported.find(symbol => symbol.name === name)!);
    for (const each of sent) look(type, each, name);
  }
  api.close();
  return options;
}

/** No view sends these yet: whoever gives one a place in "Samples" takes it off the list. */
const not_yet: { [type: string]: string } = {
  ActionDefinition: `
    batch_records_field button_color custom_method_args custom_method_op custom_path floating_button
    floating_position group_action include_current_search inline_loading is_async keep_field_values
    loading_message modal modal_style post_action report_data return_action sao_include_current_search
    send_to_queue target_view_definition target_view_field`,
  BoardWidgetDefinition: `
    compact_numbers container_style content_style decimals has_image icon_color indicator_metric prefix
    suffix superset_dashboard_uuid text_color title_style`,
  ColumnDescriptor: `childs_domain grouped_by`,
  CustomPackage: `id key record_mode`,
  FieldDefinition: `
    ai_created ai_modified background_color char_search colspan column_start
    container_style content_only default_collapsed display display_as_view editable external_label
    filter_operators floating_position formula_field_widget formula_value freeze group_options headless
    height hide_label include_in_template lazy metric_id metric_key mobile_available navigation_mode
    no_cache no_wrap o2m_mode open_in_lims original_id pages.icon pages.visible predefined_style
    pyson_invisible_expr rec_name_field record_style sortable states storage_mode style subtype
    target_model_string text_color transition_condition value_edition_view value_editor
    value_editor_style value_field values_category values_category.score_category width workflow`,
  FieldTooltip: `template`,
  FilterDefinition: `debounce_time hide_modifiers quick_filter readonly_field readonly_operator required`,
  GraphLevel: `operations`,
  KanbanColumnEntry: `color sequence value`,
  KanbanConfig: `readonly`,
  LayoutDefinition: `allow_overlap breakpoints inherited_breakpoints`,
  LayoutItem: `moved static`,
  MenuAnswer: `custom_home_view tree_breaks`,
  MenuItem: `
    child_records_action child_records_action.id child_records_rec_name child_records_view icon key line
    view view_id`,
  RecordFormAction: `modal_style`,
  SharedViewAttributes: `record_id view`,
  Style: `_fields`,
  TransitionDefinition: `hide_button transition_id visible`,
  UploadRules: `allowed_mime_types`,
  ViewDefinition: `
    accepted_templates_type color_scheme color_scheme.colors custom_id custom_package data_source_type
    default_filters_open extended_models_fname filters_layout flowchart_parent_field free_text_search
    html.template_field kanban_columns line_graph_areas list_type master_breakpoint multi_model_view
    pivot_table public shared_view_attributes show_as_percentage sidebar sidebar.title singleton
    tick_qty tooltip_field view_edition_access view_states y_max y_min`,
  ViewGroupInfo: `new_mode`,
  ViewGroupMember: `custom_package`,
  ViewPermissions: `new_field view_edition`,
  WidgetContext: `options_endpoint target_view_expr`,
  WorkflowDefinition: `id name`,
};

test('some view sends each option that the app reads', () => {
  const unsent = [...read_options()].flatMap(([name, is_sent]) => (is_sent ? [] : name));
  const expected = Object.entries(not_yet).flatMap(([type, names]) =>
    names
      .trim()
      .split(/\s+/)
      .map(name => `${type}.${name}`),
  );
  expect(unsent.sort()).toEqual(expected.sort());
});
