/*
 * Describes the embedded views for editing fields, view settings, tiles, smart filters and
 * actions. Four come from `form`; the last is written out because it is a list.
 */
import { type FieldSource, save, type ViewSource } from './build.ts';

/**
 * The three forms that create parts of a view share this field. It is invisible, so its value
 * comes from the default and not from the user.
 */
const hidden_view: FieldSource = ['view', { visible: false, default_value: '{_parent_view}' }];

/**
 * Being embedded, these forms are left out of the menu's routes.
 */
const form = (id: number, key: string, name: string, model: string, fields: FieldSource[]): ViewSource => ({
  id,
  key,
  name,
  type: 'form',
  model,
  place: 'embedded',
  fields,
  actions: [save],
});

/** The forms in which designers change other views. Clients look for them by these keys. */
export const designer_views: ViewSource[] = [
  form(320, 'new_field', 'Field', 'portal.view.field', [
    hidden_view,
    'name',
    'description',
    'type',
    'template',
    'parent_widget',
    'visible',
    'required',
    'readonly',
  ]),
  form(321, 'view_edition', 'View', 'portal.view.settings', ['title', 'filterable']),
  form(322, 'board_widget_edit_form', 'Tile', 'portal.board.widget', [
    hidden_view,
    'name',
    'type',
    'text',
    'colspan',
  ]),
  form(323, 'new_smart_filter', 'Smart filter', 'portal.view.smart_filter', [
    hidden_view,
    'name',
    'domain',
    'tab_domain',
  ]),
  {
    id: 324,
    key: 'actions_edit_list',
    name: 'Actions',
    type: 'list',
    model: 'portal.view.action',
    place: 'embedded',
    fields: ['name', 'description', 'type'],
    actions: [save],
  },
];
