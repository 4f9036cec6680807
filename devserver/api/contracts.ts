/*
 * Describes the forms in which a designer edits fields, filters and actions, and the palette from
 * which new fields are picked. Everything is built once, when the module is loaded, from the small
 * helpers `input`, `link` and `choice`. `labels` drives both the list of field types and the
 * palette, so a type added there appears in both, in the same order.
 */
import type { Values } from '../http.ts';
import { grid } from '../views/build.ts';

/**
 * Shared by all forms here, so no two inputs get the same id. The first input gets 900001, and ids
 * shift if a form is added before others.
 */
let last_id = 900_000;
/** Describes a field of a designer's form. Clients build these forms by themselves. */
const input = (name: string, type: string, description: string, more: Values = {}): Values => {
  last_id++;
  // `more` is spread last and can replace any default, even `visible`.
  return { id: last_id, name, original_name: name, type, description, visible: true, ...more };
};
/**
 * The options come from the `search_read` route of the data API, for example
 * `/data/ir.model.field/search_read`.
 */
const link = (name: string, description: string, model: string) =>
  input(name, 'many2one', description, {
    target_model: model,
    widget_context: { options_endpoint: `/data/${model}/search_read` },
  });
/**
 * Each option serves as its own label: `report` becomes `{ value: 'report', label: 'report' }`.
 */
const choice = (name: string, description: string, options: string[], more: Values = {}) =>
  input(name, 'selection', description, {
    selection_options: options.map(value => ({ value, label: value })),
    ...more,
  });

const labels: { [name: string]: string } = {
  char: 'Text',
  text: 'Long text',
  integer: 'Whole number',
  float: 'Number',
  boolean: 'Yes or no',
  date: 'Day',
  datetime: 'Day and time',
  time: 'Time',
  selection: 'Choice',
  many2one: 'Link',
  multi_link: 'Links',
  html: 'Page',
  divider: 'Section',
  group: 'Group',
  notebook: 'Pages',
  content_text: 'Text of the view',
  content_attachment: 'Picture of the view',
};

/**
 * Inputs that only some types have, added after the common ones. They are functions so that an
 * input is made, and an id used up, when the form is built. A key that is not in `labels` has no
 * effect.
 */
const extra: { [name: string]: () => Values[] } = {
  // The text typed here holds one option a line, unlike the structured `selection_options` that
  // `choice` makes.
  selection: () => [input('selection_options', 'text', 'Options, one "value:label" a line')],
  content_text: () => [input('default_html_value', 'html', 'Content')],
  content_attachment: () => [input('widget_context', 'text', 'Settings')],
};

/** The types of fields, each with the form in which a designer edits such a field. */
export const field_types = Object.keys(labels).map(key => ({
  key,
  form_view: {
    fields: [
      input('name', 'char', 'Technical name', { required: true }),
      input('description', 'char', 'Label', { required: true }),
      link('db_field', 'Field of the database', 'ir.model.field'),
      link('parent_widget', 'Lies in', 'portal.view.field'),
      input('visible', 'boolean', 'Visible', { default_value: true }),
      input('required', 'boolean', 'Required'),
      input('readonly', 'boolean', 'Read-only'),
      input('track_changes', 'boolean', 'Keep a history'),
      input('default_method', 'char', 'Method for the default'),
      input('default_value', 'char', 'Default', { default_value: '{nothing}' }),
      ...(extra[key]?.() ?? []),
    ],
    view_layout: grid([
      'name:6 description:6',
      'db_field:6 parent_widget:6',
      'visible:4 required:4 readonly:4',
    ]),
  },
  ...(key === 'boolean' && { filter_operators: ['='] }),
  ...(key === 'char' && { subtypes: [{ key: 'email', hides: ['default_value'] }] }),
}));

/**
 * The category itself has id 1, so its children start at 2: `char` gets 2, `text` gets 3. These
 * ids are separate from those of the inputs.
 */
export const palette = [
  {
    id: 1,
    type: 'category',
    name: 'Fields',
    title: 'Fields',
    icon: 'list',
    childs: Object.entries(labels).map(([key, name], index) => ({
      id: index + 2,
      key,
      name,
      title: name,
    })),
  },
];

/**
 * The operator starts with an empty list of options, so this form offers none by itself.
 */
export const filter_form = {
  fields: [
    input('description', 'char', 'Label'),
    link('filter_field', 'Searches in', 'portal.view.field'),
    choice('filter_operator', 'Compares', []),
    input('quick_filter', 'boolean', 'Always shown'),
    input('required', 'boolean', 'Required'),
  ],
};

/**
 * Also supplies the options of `type` in `action_form`, so a new action type needs to be added
 * only here. That form takes the values and not these labels.
 */
export const action_types = [
  { value: 'link', label: 'Opens a view' },
  { value: 'create_update', label: 'Saves' },
  { value: 'report', label: 'Prints' },
];
export const action_form = {
  fields: [
    input('name', 'char', 'Technical name', { required: true }),
    input('description', 'char', 'Label', { required: true }),
    choice(
      'type',
      'Does',
      action_types.map(({ value }) => value),
      { default_value: 'report' },
    ),
    input('show_button', 'boolean', 'As a button', { default_value: true }),
    input('target_view', 'integer', 'View'),
  ],
};
