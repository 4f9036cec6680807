/*
 * Builds the views for developer tools as plain data, once, when the module loads. `editor` makes
 * the nine editors from a short row each, and `with_list` then turns every editor into a pair: a
 * list for the menu and the editor itself, hidden. Two views without a model follow the pairs. The
 * menu refers to all of these by key, so a changed id or key here must be changed there too.
 */
import { agents } from '../data/agents.ts';
import { create, type FieldSource, remove, save, type ViewSource } from './build.ts';

/**
 * `name` always comes first in `fields`, so an empty list still gives one field. `more` is spread
 * last and can therefore replace any default.
 */
const editor = (
  id: number,
  type: string,
  name: string,
  model: string,
  fields: FieldSource[],
  more: Partial<ViewSource> = {},
): ViewSource => ({
  id,
  key: `code.${id}`,
  name,
  type,
  model,
  fields: ['name', ...fields],
  actions: [save],
  ...more,
});

/** Editors for developers, which only the browser host has. */
const editors = [
  editor(300, 'code_editor', 'Methods of models', 'portal.model', []),
  editor(301, 'code_editor', 'Methods of views', 'portal.view', []),
  editor(302, 'code_editor', 'Data transformers', 'portal.transformer', []),
  editor(303, 'agent_tool_editor', 'Agent tools', 'portal.agent.tool', ['custom_tool', 'tool_code']),
  editor(304, 'scenario_editor', 'Test scenarios', 'portal.scenario', ['description']),
  editor(305, 'package_editor', 'Packages', 'portal.package', ['kind', 'import_name']),
  editor(306, 'report_editor', 'Reports', 'portal.report', ['output_type', 'test_ids']),
  editor(307, 'custom_view_editor', 'Custom views', 'portal.custom.view', [
    'key',
    'record_mode',
    'scaffold_mode',
    'preview_view',
    'views',
  ]),
  editor(
    308,
    'computed_view_editor',
    'Computed views',
    'portal.computed.view',
    ['title', 'type', 'transformer_apply_modifiers', 'role_parent', 'source_transformer'],
    { computed_disallowed_ftypes: ['one2many', 'attachments'] },
  ),
];

/** An editor and the list of its records. The menu shows the list, which opens the editor. */
const with_list = (view: ViewSource): ViewSource[] => {
  // The list takes the editor's id plus 30: editor 303 gets list 333 with the key `code_list.303`.
  // Ids from 340 on belong to the workflow views, so an editor numbered 310 would clash.
  const { id, key, name, model } = view;
  const list = `code_list.${id}`;
  // `group` holds keys, while `group_info` holds ids. Both views carry the same links, and the
  // menu sends the hidden editor only because its group contains a list that the menu shows.
  const links = {
    group: [list, key],
    group_info: { default_open_view: id, default_new_view: id },
  };
  // Only the list gets these; the editor keeps its single `save`.
  const actions = [create(key), save, remove];
  return [
    { id: id + 30, key: list, name, type: 'list', model, fields: ['name'], actions, ...links },
    { ...view, place: 'hidden', ...links },
  ];
};

export const code_views: ViewSource[] = [
  ...editors.flatMap(with_list),
  { id: 309, key: 'dev_workspace', name: 'Workspace', type: 'dev_workspace', data_origin: 'none' },
  {
    id: 310,
    key: 'app_manager',
    name: 'App Center',
    type: 'app_manager',
    data_origin: 'none',
    agents: { operation_mode_agent: agents[0] },
  },
];
