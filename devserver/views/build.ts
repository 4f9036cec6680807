import { models } from '../data/models.ts';
import type { Values } from '../http.ts';

type Order = [field: string, direction: string][];

/** A field of a view: the name of a model's field, perhaps with changes, or a field of this view alone. */
export type FieldSource =
  string | [name: string, changes: Values] | (Values & { name: string; type: string });

/**
 * A view as the files in this folder describe it. Names stand where clients expect ids: keys of views in
 * `target_view` and `display_view`, names of fields in `parent_widget` and in filters, names of actions in a
 * button's `action`. `build` replaces them by ids.
 */
export interface ViewSource extends Values {
  id: number;
  key: string;
  /** Label in the menu; also the name of its route. */
  name: string;
  type: string;
  model?: string;
  fields?: FieldSource[];
  actions?: Values[];
  widgets?: Values[];
  /** The order of the records, if it isn't the model's. */
  order?: Order;
  /** The fields on a record's card on phones, row by row. A row has two columns, as in `'date:1 total:1'`. */
  card?: string[];
}

export interface View {
  id: number;
  key: string;
  model: string;
  order?: Order;
  /** Where the view appears: in the menu, after a link from another view ("hidden"), or inside a form. */
  place: 'menu' | 'hidden' | 'embedded';
  definition: Values;
  fields: Values[];
  actions: Values[];
  widgets: Values[];
}

export const server_only = ['target', 'back', 'compute'];

function field_of(view: ViewSource, source: FieldSource, index: number): Values {
  const [name, changes] =
    typeof source === 'string' ? [source, {}] : Array.isArray(source) ? source : [source.name, source];
  const model_field = models.get(view.model ?? '')?.fields[name];
  if (!model_field && !changes.type) throw new Error(`${view.key}: ${view.model} has no field "${name}"`);
  const field: Values = {
    id: view.id * 1000 + index + 1,
    name,
    original_name: name,
    visible: true,
    sequence: index + 1,
    ...model_field,
    ...changes,
  };
  for (const key of server_only) delete field[key];
  return field;
}

export function build(sources: ViewSource[]): Map<number, View> {
  const views = new Map<number, View>();
  const by_key = new Map<string, View>();
  for (const source of sources) {
    const { fields = [], actions = [], widgets = [], place = 'menu', order, card, ...definition } = source;
    const view: View = {
      id: source.id,
      key: source.key,
      model: source.model ?? '',
      order,
      place,
      definition: {
        title: source.name,
        data_origin: 'standard',
        // A list inside a form shows the number of its rows.
        ...(place === 'embedded' && source.type === 'list' && { show_records_count: true }),
        ...(card && { view_layout: card_layout(card) }),
        ...definition,
      },
      fields: fields.map((field, index) => ({
        ...field_of(source, field, index),
        ...(card && !names_of(card).has(name_of(field)) && { mobile_settings: { visible: false } }),
      })),
      // Forms have a "Save" button. Lists hide it, because each change of a row saves the row. An embedded
      // form doesn't say "Saved", because it is saved with its record. Actions on selected rows are buttons
      // above the list.
      actions: actions.map((action, index) => ({
        id: source.id * 100 + index + 1,
        ...(action.default_save && (source.type === 'form' ? { show_button: true } : { invisible: true })),
        ...(action.default_save && source.type === 'form' && place !== 'embedded' && says('Saved')),
        ...(action.visible_on_select && action.type !== 'delete_record' && { show_button: true }),
        ...action,
      })),
      widgets: widgets.map((widget, index) => ({ id: source.id * 100 + index + 1, ...widget })),
    };
    if (views.has(view.id) || by_key.has(view.key)) throw new Error(`Two views ${view.id} ${view.key}`);
    views.set(view.id, view);
    by_key.set(view.key, view);
  }

  const view_of = (key: unknown) => {
    const view = by_key.get(String(key));
    if (!view) throw new Error(`No view "${key}"`);
    return view;
  };
  const named = (list: Values[], name: unknown) => {
    const found = list.find(each => each.name === name);
    if (!found) throw new Error(`Nothing is named "${name}"`);
    return found.id;
  };
  const resolve = (target: Values, keys: string[], find: (name: string) => unknown) => {
    for (const key of keys) if (typeof target[key] === 'string') target[key] = find(target[key]);
  };

  for (const { definition, fields, actions, widgets } of views.values()) {
    for (const field of fields) {
      if (field.relate_field)
        field.relate_field = named(view_of(field.display_view).fields, field.relate_field);
      resolve(field, ['display_view', 'display_form_view'], key => ({ ...view_of(key).definition }));
      resolve(field, ['edition_view', 'selection_view', 'value_edition_view'], key => view_of(key).id);
      resolve(field, ['parent_widget'], name => named(fields, name));
      resolve(field, ['action'], name => named(actions, name));
    }
    for (const action of actions) {
      resolve(action, ['target_view'], key => view_of(key).id);
      resolve(action, ['target_view_definition'], key => ({ ...view_of(key).definition }));
      resolve(action, ['batch_records_field'], name => named(fields, name));
    }
    for (const widget of widgets) {
      resolve(widget, ['widget_view'], key => view_of(key).definition);
      resolve(widget, ['action'], name => actions.find(action => action.name === name));
    }
    resolve(definition, ['x_field'], name => named(fields, name));
    for (const entry of definition.graph_tooltip_data ?? [])
      resolve(entry, ['action'], name => named(actions, name));
    for (const filter of definition.default_filters ?? [])
      resolve(filter, ['field'], name => named(fields, name));
    const { group, group_info } = definition;
    delete definition.group;
    delete definition.group_info;
    if (group) Object.assign(definition, group_of(group.map(view_of), view_of(group[0]).id, group_info));
  }
  return views;
}

const name_of = (field: FieldSource) =>
  typeof field === 'string' ? field : Array.isArray(field) ? field[0] : field.name;
const names_of = (card: string[]) =>
  new Set(card.flatMap(row => row.split(' ').map(cell => cell.split(':')[0]!)));

/** The layout of cards, which only phones use. Wide screens show the list as a table. */
function card_layout(card: string[]): Values {
  const mobile = card.flatMap((row, y) => {
    const cells = row.split(' ').map(cell => cell.split(':'));
    return cells.map(([i, w = '2'], x) => ({ i, x, y, w: Number(w), h: 1 }));
  });
  return { layouts: { mobile }, cols: { default: 12, mobile: 2 } };
}

/** Joins views of the same records, such as a list and its form, so that users can go from one to another. */
function group_of(members: View[], id: number, more: Values = {}) {
  const form = members.find(view => view.definition.type === 'form')?.id;
  return {
    view_group: members.map(view => view.id),
    view_group_info: {
      id,
      members: members.map(view => ({ id: view.id, type: view.definition.type })),
      linked_navigation: true,
      navigation_mode: 'inline',
      default_open_view: form,
      default_new_view: form,
      primary_view: id,
      ...more,
    },
  };
}

/**
 * A layout from its rows, such as `'number:4/1 party:8'`. The first number is the width on a wide screen, in
 * twelfths. The second is the width on a phone, in halves. Without a number, the field takes the full width.
 */
export function grid(rows: string[], heights: Values = {}): Values {
  const desktop: Values[] = [];
  const phone: Values[] = [];
  let [y, phone_y, phone_x] = [0, 0, 0];
  for (const row of rows) {
    let x = 0;
    let tallest = 1;
    for (const cell of row.split(' ')) {
      const [, i, w, narrow] = /^(\w+)(?::(\d+))?(?:\/(\d))?$/.exec(cell)!;
      const h = heights[i!] ?? 1;
      const width = Number(w ?? 12);
      desktop.push({ i, x, y, w: width, h });
      x += width;
      tallest = Math.max(tallest, h);
      const columns = Number(narrow ?? 2);
      if (phone_x + columns > 2) {
        phone_x = 0;
        phone_y++;
      }
      phone.push({ i, x: phone_x, y: phone_y, w: columns, h });
      phone_x += columns;
    }
    y += tallest;
  }
  return { layouts: { default: desktop, mobile: phone }, cols: { default: 12, mobile: 2 }, margin: [10, 10] };
}

export const save = {
  name: 'save',
  description: 'Save',
  type: 'create_update',
  default_save: true,
  button_icon: 'save',
};
/** The message that appears when an action has succeeded. */
export const says = (success_message: string) => ({
  show_success_message: true,
  success_message_type: 'snack',
  success_message,
});

export const remove = {
  name: 'delete',
  description: 'Delete',
  type: 'delete_record',
  button_icon: 'delete',
  multiple_records: true,
  requires_confirmation: true,
  confirmation_message: '<p>Delete for good?</p>',
};

/** Settings of a list that loads page by page. */
export const pages = {
  pagination_enabled: true,
  default_page_size: 20,
  page_size_options: [20, 50, 100].map(value => ({ label: String(value), value })),
};

/** A button above a list that opens an empty form. */
export const create = (target_view: string) => ({
  name: 'create',
  description: 'New',
  type: 'link',
  target_view,
  show_button: true,
  button_icon: 'add',
});

/** The functions below write conditions on a record's values in the JSON form that clients evaluate. */
const value_of = (name: string, otherwise: unknown = '') => ({ __class__: 'Eval', v: name, d: otherwise });
export const is = (name: string, value: unknown) =>
  JSON.stringify({
    __class__: 'Equal',
    s1: value_of(name, typeof value === 'string' ? '' : value),
    s2: value,
  });
export const is_not = (name: string, value: unknown) => `{"__class__":"Not","v":${is(name, value)}}`;
export const is_in = (name: string, values: unknown[]) =>
  JSON.stringify({ __class__: 'In', k: value_of(name), v: values });
export const not_in = (name: string, values: unknown[]) => `{"__class__":"Not","v":${is_in(name, values)}}`;
