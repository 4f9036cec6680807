/*
 * Lets designers read and change views: their fields, layouts, filters, actions and widgets. The
 * views are held in world.designs, and the handlers change them either through its save and remove
 * or directly on the definition that edit returns. Single records arrive in values under their id,
 * where a positive id means a stored item and any other a new one. Several attributes have one
 * name in the editor's forms and another in storage, so the reading and saving handlers convert in
 * opposite directions. Every route passes through for_designers, which checks the user before the
 * handler runs.
 */
import { shapes } from '../db/model.ts';
import { type Call, Refusal, structured, type Values } from '../http.ts';
import { type Handler, routes } from '../router.ts';
import { server_only, type View } from '../views/build.ts';
import { designer_views } from '../views/designer.ts';
import { action_form, action_types, field_types, filter_form, palette } from './contracts.ts';
import { companion } from './rows.ts';

/** The single record in the `values` of a request: its id there and its values. */
function sent({ args }: Call): [key: string, values: Values] {
  // The defaults make an empty request yield an empty key and no values, so callers can test for a
  // missing name. Entries after the first are ignored.
  const [[key = '', values = {}] = []] = Object.entries(structured<Values>(args.values, {}));
  return [key, values];
}
const as_object = (value: unknown) =>
  typeof value === 'string' ? structured<Values | null>(value, null) : value;

// Fields

/** Values of the field editor's form that a field keeps under another name or in another form. */
const stored_as: { [name: string]: (value: any) => Values } = {
  // Each function returns what to store in place of the form's value: default_html_value "Hi" is
  // stored as content "Hi".
  default_html_value: content => ({ content }),
  default_width_expr: width => ({ width }),
  group_view_layout: layout => ({ view_layout: as_object(layout) }),
  widget_context: context => ({ widget_context: as_object(context) }),
  mobile_settings: settings => ({ mobile_settings: as_object(settings) }),
  // A cleared parent is stored as false. get_field turns it back into null for the form.
  parent_widget: id => ({ parent_widget: id || false }),
};

function attributes_of(values: Values): Values {
  // Names that end in a dot carry linked records for display only. The id, the view, the model's
  // field and the position are dealt with by the callers.
  const kept = Object.entries(values).filter(
    ([name]) => !name.endsWith('.') && !['id', 'view', 'db_field', '_idx'].includes(name),
  );
  return Object.assign({}, ...kept.map(([name, value]) => stored_as[name]?.(value) ?? { [name]: value }));
}

/** What a new field of a view takes over from the model's field that it shows. */
function shown_field({ world }: Call, { model, definition }: View, values: Values): Values {
  // Shapes and the fields of computed views have no field of a model behind them, so there is
  // nothing to take over.
  if (shapes.has(values.type) || definition.data_origin === 'computed') return {};
  // The chosen model field decides. The sent name is used only if db_field leads to no row.
  const chosen = world.db.get('ir.model.field', values.db_field)?.name ?? values.name;
  const field = world.db.model(model)?.fields[chosen];
  if (!field) throw new Refusal(400, `The database has no field "${chosen}"`);
  // Attributes listed in server_only stay with the model and don't get into the view.
  const shown = Object.entries(field).filter(([name]) => !server_only.includes(name));
  return { ...Object.fromEntries(shown), name: chosen };
}

function save_field(call: Call) {
  const { designs } = call.world;
  const [key, values] = sent(call);
  const view = designs.edit(call.args.view_id);
  if (!values.name) throw new Refusal(400, 'A field needs a name');
  // A negative id is temporary. Once stored, it would point to nothing.
  if (Number(values.parent_widget) < 0) throw new Refusal(400, 'What the field lies in is not stored');
  const id = Number(key);
  const own = attributes_of(values);
  // A stored field takes just the attributes that were sent. The model is consulted for new fields
  // only.
  if (id > 0) return { [key]: designs.save('fields', view.id, { ...own, id }) };
  const { name, ...shown } = shown_field(call, view, values);
  // Later parts win: the defaults, then the model's attributes, then the form's values. If the
  // model says "Date" and the form says "Delivery", the description is "Delivery". The name is the
  // exception, as the model's comes last so that the field stays tied to its data. Shapes have no
  // such name and keep their own.
  const field = { visible: true, ...shown, ...own, ...(name && { name }) };
  const saved = designs.save('fields', view.id, { ...field, original_name: field.name });
  return { [key]: saved };
}

function get_field({ world, args }: Call) {
  const found = world.designs.find('fields', args.field_id);
  if (!found) throw new Refusal(400, 'This field is gone');
  const { item: field, view } = found;
  // The link to the model's field isn't stored, since attributes_of drops it. It is found again by
  // the field's name and the view's model, and is null for a field without a counterpart.
  const db_field = world.db
    .all('ir.model.field')
    .find(row => row.name === field.name && world.db.get('ir.model', row.model)?.model === view.model);
  // The stored attributes come first, so that the form's versions below replace them. This
  // reverses stored_as for the content, the widget context and the parent.
  return {
    ...field,
    default_html_value: field.content,
    widget_context: JSON.stringify(field.widget_context ?? {}),
    db_field: db_field?.id ?? null,
    'db_field.': companion(world, 'ir.model.field', db_field?.id),
    parent_widget: field.parent_widget || null,
    'parent_widget.': companion(world, 'portal.view.field', field.parent_widget),
  };
}

function update_fields({ world, args }: Call) {
  const changes = Object.entries(structured<Values>(args.values, {}));
  // All ids are checked before the first save, so one unknown field leaves the others unchanged.
  for (const [id] of changes)
    if (!world.designs.find('fields', id)) throw new Refusal(400, `There is no field ${id}`);
  // The id is added from the key, because attributes_of removes it from the values.
  for (const [id, values] of changes) world.designs.save('fields', null, { ...attributes_of(values), id });
  if (args.order_change && changes[0]) {
    // The first field determines the view, so a new order applies to fields of one view.
    const { view } = world.designs.find('fields', changes[0][0])!;
    // Keys of an object are text while field ids are numbers, and a Map tells "5" from 5. Without
    // the conversion no field would be found.
    const place = new Map(changes.map(([id, { _idx }]) => [Number(id), Number(_idx)]));
    const moved = view.fields
      .filter(({ id }) => place.has(id))
      .sort((a, b) => place.get(a.id)! - place.get(b.id)!);
    // Only the places of the sent fields are filled anew. If the view has a, b, c, d and the
    // request puts d before b, the result is a, d, c, b. Fields that weren't sent don't move.
    view.fields = view.fields.map(field => (place.has(field.id) ? moved.shift()! : field));
  }
  return { done: true };
}

function delete_fields({ world, args }: Call) {
  for (const id of Object.keys(structured<Values>(args.values, {})))
    if (!world.designs.remove('fields', id)) throw new Refusal(400, 'No such field');
  return { done: true };
}

// Layouts

const unsaved = /^-\d+$/;

/** Refuses a layout with unsaved fields: their temporary ids mean nothing after the client restarts. */
function read_layout(text: unknown): Values {
  const layout = structured<Values>(text, {});
  const items = Object.values(layout.layouts ?? {}).flat() as Values[];
  // Items of all breakpoints are tested together, so one unsaved field in any of them refuses the
  // whole layout: "-3" is refused, "3" passes.
  if (items.some(({ i }) => unsaved.test(i)))
    throw new Refusal(400, 'The layout names a field that is not stored');
  return layout;
}

function save_layout({ world, args }: Call) {
  const layout = read_layout(args.layout);
  // Nested layouts are read before the view is touched, so a refusal in one of them leaves
  // everything as it was.
  const nested = Object.entries(structured<Values>(args.nested_layouts, {})).map(
    ([id, text]) => [Number(id), read_layout(text)] as const,
  );
  const view = world.designs.edit(args.view_id);
  view.definition.view_layout = layout;
  for (const [id, inner] of nested) {
    const field = view.fields.find(each => each.id === id);
    // Ids that don't belong to a group of this view are skipped without an error.
    if (field?.type === 'group') field.view_layout = inner;
  }
  return {};
}

function copy_layout({ world, args }: Call) {
  const { definition } = world.designs.edit(args.view_id);
  const layouts = definition.view_layout?.layouts;
  if (!layouts?.[args.from_breakpoint]) throw new Refusal(400, 'There is nothing to copy');
  // A clone, because with a shared array a later change to one breakpoint would show in the other.
  layouts[args.to_breakpoint] = structuredClone(layouts[args.from_breakpoint]);
  return { main_layout: { layouts } };
}

function update_view({ world, args }: Call) {
  // The values are merged, so attributes that aren't sent remain. The filters' layout is taken out
  // because it may arrive as text, and an empty one leaves the stored layout alone.
  for (const [id, { filters_layout, ...values }] of Object.entries(structured<Values>(args.values, {})))
    Object.assign(
      world.designs.edit(id).definition,
      values,
      filters_layout && { filters_layout: as_object(filters_layout) },
    );
  return { done: true };
}

/** Stores the order and settings of a board's columns, for all users. */
function set_extended_attribute({ world, args }: Call) {
  if (args.key !== 'kanban_columns') throw new Refusal(400, `Views have no "${args.key}"`);
  const { definition } = world.designs.edit(args.view_id);
  const entries = structured<Values[]>(args.value, []);
  definition.kanban_columns = entries;
  const entry_of = (column: Values) => entries.find(({ value }) => value === column.value);
  // Settings are matched to columns by value. A column without an entry keeps its own, because
  // spreading undefined adds nothing, and an entry without a column creates none. The columns are
  // then put in the order of their sequence.
  definition.kanban.columns = (definition.kanban.columns ?? [])
    .map((column: Values) => ({ ...column, ...entry_of(column) }))
    .sort((a: Values, b: Values) => a.sequence - b.sequence);
  return { done: true };
}

// Filters

function find_filter({ world }: Call, id: unknown) {
  // Requests name a filter by its id alone, so all views are searched for it.
  for (const view of world.designs.all) {
    const filter = view.definition.default_filters?.find((each: Values) => each.filter_id === Number(id));
    if (filter) return { view, filter };
  }
  throw new Refusal(400, 'This filter is gone');
}

function get_filter(call: Call) {
  const { filter } = find_filter(call, call.args.filter_id);
  const field = call.world.designs.find('fields', filter.field)?.item;
  // Filters are stored with field and operator, but the form calls them filter_field and
  // filter_operator. save_filter renames them back.
  const { field: filter_field, operator: filter_operator, ...others } = filter;
  const shown = field && { ...field, rec_name: field.description };
  return { ...others, filter_field, filter_operator, 'filter_field.': shown ?? null };
}

function save_filter(call: Call) {
  const { designs } = call.world;
  const [key, values] = sent(call);
  const { filter_field: field, filter_operator: operator, description, quick_filter, required } = values;
  const view = designs.edit(call.args.view_id);
  // The field must lie in the view being edited, not merely exist.
  if (!view.fields.some(({ id }) => id === Number(field)))
    throw new Refusal(400, 'Choose a field of the view');
  // The assignment puts a new list into the definition as well. With a plain fallback, the push
  // below would be lost for a view without filters.
  const filters: Values[] = (view.definition.default_filters ??= []);
  const own = { field: Number(field), operator: operator || '=', description, quick_filter, required };
  if (Number(key) > 0) {
    const kept = filters.find(({ filter_id }) => filter_id === Number(key));
    if (!kept) throw new Refusal(400, 'This filter is gone');
    // Changed in place, so the filter keeps its id and its position in the list.
    Object.assign(kept, own);
  } else filters.push({ ...own, filter_id: designs.new_id() });
  return { done: true };
}

function delete_filters(call: Call) {
  for (const id of structured<number[]>(call.args.ids, [])) {
    // The view is looked up for each id, so one request may delete filters of several views.
    const { definition } = call.world.designs.edit(find_filter(call, id).view.id);
    definition.default_filters = definition.default_filters.filter((each: Values) => each.filter_id !== id);
  }
  return { done: true };
}

function reorder_smart_filters({ world, args }: Call) {
  const orders = structured<Values>(args.orders, {});
  // The first id leads to the view, so all the ids have to come from the same one.
  const found = world.designs.find('smart_filters', Object.keys(orders)[0]);
  if (!found) throw new Refusal(400, 'These filters are gone');
  const { definition } = world.designs.edit(found.view.id);
  // Orders must name every smart filter of the view, because a missing position makes the
  // comparison NaN. With orders 3 for a and 1 for b, b comes first.
  definition.smart_filters.sort((a: Values, b: Values) => orders[a.id] - orders[b.id]);
  return { done: true };
}

// Actions

function get_action({ world, args }: Call) {
  const found = world.designs.find('actions', args.action_id);
  if (!found) throw new Refusal(400, 'This action is gone');
  // The view's id goes along so that the form can send it back. save_action falls back on it when
  // the request has no view_id.
  return { ...found.item, view: found.view.id };
}

function save_action(call: Call) {
  // The view is separated from the values, so it serves to place the action and isn't stored as
  // one of its attributes.
  const [key, { view, ...values }] = sent(call);
  if (!values.name) throw new Refusal(400, 'An action needs a name');
  const kept = Object.fromEntries(Object.entries(values).filter(([name]) => !name.endsWith('.')));
  const { id } = call.world.designs.save('actions', call.args.view_id ?? view, { ...kept, id: Number(key) });
  return { [key]: { id } };
}

const removal =
  (part: 'actions' | 'widgets' | 'smart_filters'): Handler =>
  ({ world, args }) => {
    // The filter also does the removing. It runs through all ids before the check below, so a
    // refusal means that at least one was missing, while the others have been removed.
    const gone = structured<number[]>(args.ids, []).filter(id => !world.designs.remove(part, id));
    if (gone.length) throw new Refusal(400, 'This is gone already');
    return { done: true };
  };

/** The forms of the designer, by the keys under which clients look for them. */
const editor_definitions = ({ world }: Call) =>
  Object.fromEntries(designer_views.map(({ id, key }) => [key, world.designs.view(id)!.definition]));

/** Refuses changes by users who aren't designers. They may read, because that reveals nothing new. */
const for_designers = (table: { [name: string]: Handler }) =>
  Object.fromEntries(
    Object.entries(table).map(([path, handler]): [string, Handler] => [
      path,
      call => {
        const { user } = call.session;
        // Only the method tells reading from changing, so a handler that changes something must
        // not be registered under GET.
        if (!user.designer && call.method !== 'GET') throw new Refusal(400, 'You may not change views');
        return handler(call);
      },
    ]),
  );

export const design_routes = routes(
  for_designers({
    'GET /view_handler/editor_definitions': editor_definitions,
    'GET /view_handler/view_wizards': call => {
      const view = editor_definitions(call).view_edition;
      const settings = { id: 1, name: 'Settings', description: 'Title and filter bar', view };
      return [{ ...settings, available_for_views: ['list', 'form', 'board'], view_edition_wizard: true }];
    },
    'GET /view_handler/field_contract': ({ world }) =>
      world.designs.contracts
        ? { enabled: true, tree: palette, types: field_types, filter_form }
        : { enabled: false },
    'GET /view_handler/field_types': () => ({ tree: palette }),
    'GET /view_handler/action_contract': ({ world }) =>
      world.designs.contracts
        ? { enabled: true, form_view: action_form, list_view: {}, types: action_types }
        : { enabled: false },
    'GET /view_handler/field/get': get_field,
    'POST /view_handler/field/new_save': save_field,
    'POST /view_handler/field/delete': delete_fields,
    'POST /view_handler/update_view_fields': update_fields,
    'POST /view_handler/save_view_layout': save_layout,
    'POST /view_handler/copy_breakpoint_layout': copy_layout,
    'POST /view_handler/view/update': update_view,
    'POST /view_handler/view/set_extended_attribute': set_extended_attribute,
    'GET /view_handler/filter/get': get_filter,
    'POST /view_handler/filter/save': save_filter,
    'POST /view_handler/view/filter/delete': delete_filters,
    'POST /view_handler/view/smart_filter/delete': removal('smart_filters'),
    'POST /view_handler/view/smart_filter/reorder': reorder_smart_filters,
    'GET /view_handler/action/get': get_action,
    'POST /view_handler/action/save': save_action,
    'POST /view_handler/action/delete': removal('actions'),
    'POST /view_handler/board/widget/delete': removal('widgets'),
  }),
);
