/*
 * Changes a field's attributes, saves or deletes the field, and offers the menu from which a
 * designer does this. Input in the edition form reaches `live_update`, which shows it on the
 * screen at once and registers one pending save with the editor. `save` later stores the form's
 * record and puts a new field object in place of the old one, whereas `undo_changes` resets the
 * field and drops the pending save. Menu entries skip the form and go through
 * `update_field_attributes`, which changes the screen first and restores it if the server refuses.
 */
import type { OpenFieldOptions } from '../../design/field-edition';
import { method_named } from '../../expr/scripts/visible';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { ContainerTarget } from '../../screens/screen/design';
import { ask_person } from '../../session/notices/questions';
import { remove_screen } from '../../session/open-screens/screen-group';
import { same_id, succeeded } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { write_design } from '../../session/requests/design-write';
import { Failure } from '../../session/requests/failures';
import { is_divider, is_group, is_notebook } from '../kinds';
import type { NotebookPage } from '../notebook';
import { related_row } from '../related';
import { read_stored_fields } from '../stored-fields';
import type { Attributes, AttributesUpdate, ContextMenuOption, FieldDefinition, Style } from '../types';
import type { Field } from './field';

/** The view designer's operations on a field. Only the browser host has a designer. */

/** The attributes that metric columns support, with their names in the request. */
const metric_columns: { [name: string]: string } = {
  visible: 'column_visible',
  default_width_expr: 'column_width',
  _idx: '_idx',
};

/**
 * This is markup, so `ask_to_delete` has to pass `html` along with it.
 */
const delete_warning =
  '<p>¿Está seguro que desea eliminar este campo? <strong><span style="color:#e03e2d;">' +
  'Se perderán todos los datos.</span></strong></p><p><strong>Esta operación no se puede deshacer.</strong></p>';

const post = (field: Field, path: string, body: AttributesUpdate): Promise<unknown> =>
  write_design(field.layout_screen!, path, body);

/** Negative ids mark fields that are not stored on the server yet. */
const is_new = ({ id }: Field) => Number(id) < 0;

/** Copies a style chosen in the designer into the field's edition form. */
export function write_back_style(field: Field, style: Style | '') {
  // Without an open edition form there is nothing to copy into. The form holds the style as JSON
  // text, hence the conversion.
  const { edition_screen, edition_record } = field;
  if (!edition_screen || !edition_record) return;
  edition_screen.get_field_by_any_name('style')?.set_value(JSON.stringify(style), edition_record);
}

/**
 * Runs the other way from `write_back_style`: it takes the style chosen in the form and sets it on
 * the field. With no chosen row, or a row without a style, the field gets an empty style.
 */
export function set_widget_style(field: Field) {
  const { edition_screen, edition_record } = field;
  if (!edition_screen || !edition_record) return;
  const chooser = edition_screen.get_field_by_any_name('widget_style');
  // The name with a dot at the end is the key of the related row, not of the plain value.
  const chosen = chooser && related_row(edition_record.get_value(`${chooser.name}.`));
  field.set_predefined_style(chosen?.style || {});
}

/** The current value of an attribute, in the form that its setter takes. */
const value_of = (field: Field, attribute: string): unknown => {
  // For these two, the property that matches the setter has another name. `set_visible` is undone
  // with the value of `default_visible`, while `required` is read under its own name.
  const names: { [attribute: string]: string } = { visible: 'default_visible', style: 'custom_style' };
  return Reflect.get(field, own(names, attribute) ?? attribute);
};

/**
 * The result is empty for an attribute that has no setter, and both callers then pass over it.
 */
const setter_of = (field: Field, attribute: string) => method_named(field, `set_${attribute}`);

/**
 * Returns the former values under the names that the setters use, so that the caller can give them
 * back. Attributes without a setter are missing from the result.
 */
function apply_attributes(field: Field, attributes: Attributes): Attributes {
  const former: Attributes = {};
  const editor_fields = field.edition_screen ? field.edition_screen.fields : [];
  for (const [name, value] of Object.entries(attributes)) {
    // The edition form may name its fields differently from the attributes. If its field 'x1' has
    // the `original_name` 'readonly', a change of 'x1' calls `set_readonly`.
    const attribute = editor_fields.find(candidate => candidate.name === name)?.original_name || name;
    const setter = setter_of(field, attribute);
    if (!setter) continue;
    // Must be read before the setter runs, or there would be nothing to restore.
    former[attribute] = value_of(field, attribute);
    setter(value);
  }
  return former;
}

/**
 * Changes attributes on the screen (`apply`) and on the server (`save`). If the server refuses, restores them and
 * returns false.
 */
export async function update_field_attributes(
  field: Field,
  attributes: Attributes,
  apply: boolean,
  save: boolean,
): Promise<boolean> {
  // Without `apply` this stays empty, so a refusal later restores nothing.
  const former = apply ? apply_attributes(field, attributes) : {};
  if (!save) return true;
  if (is_new(field)) {
    // A new field is stored as a whole, when its edition form is saved.
    if (field.edition_record) field.edition_record.set_values(attributes, false, true);
    return true;
  }
  let body: AttributesUpdate = { values: { [field.real_id]: attributes }, order_change: false };
  if (field.metric_id) {
    // A metric column takes only the names in `metric_columns`. From { visible: false, required:
    // true } just { column_visible: false } is sent. If no name is left, the screen keeps the
    // change and no request is made.
    const known = Object.entries(attributes).filter(([name]) => Object.hasOwn(metric_columns, name));
    if (!known.length) return true;
    const columns = Object.fromEntries(known.map(([name, value]) => [metric_columns[name], value]));
    body = { values: {}, metrics: { [field.metric_id]: columns }, order_change: false };
  }
  // Such a function replaces the request. Its result isn't looked at, so the screen isn't restored
  // after it.
  if (field.attributes_save_function) {
    await field.attributes_save_function(body);
    return true;
  }
  // Read back after the setters have run, since a setter may store a value in another form than it
  // was given.
  const applied = Object.keys(former).map(name => [name, value_of(field, name)] as const);
  const answer = await post(field, '/view_handler/update_view_fields', body);
  if (!(answer instanceof Failure)) {
    // Update the open edition form too, or its next save would restore the former value.
    if (field.edition_record) field.edition_record.store(attributes);
    return true;
  }
  // Restores an attribute only if it still has the value set above. If `visible` went from true to
  // false and is still false, it becomes true again. If the user has changed it during the
  // request, the newer value stays.
  for (const [name, value] of applied) {
    if (value_of(field, name) === value) setter_of(field, name)?.(former[name]);
  }
  return false;
}

/**
 * From now on each change that the record reports goes to `live_update`.
 */
export function set_edition_record(field: Field, record: Record) {
  record.set_on_change_callback((changed: Record, names: string[]) => field.live_update(changed, names));
  field.edition_record = record;
}

/**
 * Only the screen is changed here, and the server gets the values when the pending save runs.
 */
export function live_update(field: Field, edition_record: Record, names: string[]) {
  const values = Object.fromEntries(names.map(name => [name, edition_record.get_value(name)]));
  void field.update_field_attributes(values, true, false);
  // One pending save covers all later input too, because it stores the whole record. Without this
  // return, each further change would add another.
  if (field.pending_changes) return;
  field.set_pending_changes(true);
  const editor = field.layout_screen?.editor;
  // `save` and `drop_pending_save` look the entry up by the same 'save', so the three must agree.
  if (editor) editor.add_pending_change(field, 'save', {}, 'validate_edition_record');
}

export function validate_edition_record(field: Field): boolean {
  // Without a form there is nothing to validate, and the form isn't opened either. An invalid
  // record does open it, so that the user sees what to correct.
  if (!field.edition_record) return false;
  const valid = field.edition_record.validate();
  if (!valid) field.edit_field();
  return valid;
}

export function undo_changes(field: Field) {
  // `reset_field` runs first, while the edition form is still open.
  field.layout_screen?.reset_field(field);
  drop_pending_save(field);
}

/** Also closes the field's edition form, whose input has been saved or discarded by now. */
function drop_pending_save(field: Field) {
  if (field.edition_screen) remove_screen(field.edition_screen);
  const editor = field.layout_screen?.editor;
  // The editor may have no such entry, for example when the field was deleted without being
  // edited.
  const pending = editor && editor.get_pending_change(field, 'save');
  if (pending) editor.remove_pending_change(pending.id);
}

/**
 * Runs twice for one pending change. The first call, with `apply_change`, finds the entry and
 * passes it to the editor. The second does the saving below. Returns undefined when there is no
 * screen or no edition form, and false when saving failed.
 */
export async function save(field: Field, apply_change: boolean): Promise<boolean | undefined> {
  const { layout_screen: screen, edition_screen, edition_record } = field;
  if (!screen || !edition_screen) return undefined;
  const { editor } = screen;
  const pending = apply_change && editor && editor.get_pending_change(field, 'save');
  // The designer validates the record, then calls `save` again without `apply_change`.
  if (pending) return succeeded(await editor.save_pending_change(pending.id, true));

  if (editor && editor.is_contract_form(edition_screen)) return editor.saveContractField(field);
  // Has to be read before the save, after which the record may no longer have its negative id.
  const was_new = edition_record && edition_record.id < 0;
  const edited = edition_screen.active_record;
  // Gives a falsy result when the form has no active record, and this is handled as a failed save.
  const saved = edited && (await edition_screen.default_save_action?.execute([edited], false, false, true));
  // On failure the form is opened again and the pending save is kept, so the user's input isn't
  // lost.
  if (!succeeded(saved) || !Array.isArray(saved)) {
    field.edit_field();
    screen.notifications.addSnack({
      message: `The field ${field.description} could not be saved, please check your configuration.`,
      level: 'error',
    });
    return false;
  }
  // One record was passed to the action, so the first of the result is the saved one.
  const record: Record = saved[0];
  if (field.on_field_saved) field.on_field_saved(field, record);
  else {
    // The screen now holds `new_field`. The members that the editor knew under the old object are
    // passed on in the next step.
    const { new_field } = screen.replace_field(field, definition_in(record));
    if (editor) editor.adopt_members(field, new_field);
  }
  // Comes before the view's pending changes are saved, so that this finished save isn't among
  // them.
  drop_pending_save(field);
  if (was_new && editor) await editor.save_view_pending_changes();
  screen.reset_local_cache();
  return true;
}

/** The server returns a saved field as a record. This converts it to a definition. */
function definition_in(record: Record): FieldDefinition {
  // The three keys after the spread replace those of the record, as a definition needs its name
  // and type as strings.
  const values = record.get_all_values();
  return { ...values, id: record.id, name: String(values.name), type: String(values.type) };
}

export function get_edition_context_menu(field: Field): ContextMenuOption[] {
  const entry = (label: string, icon: string, action: () => unknown): ContextMenuOption => ({
    label,
    icon: { name: icon },
    action,
  });
  const hide = entry('Ocultar', 'eye-off', () => field.update_field_attributes({ visible: false }));
  // Columns of metrics get only this entry, because `readonly` and `required` aren't in
  // `metric_columns` and would never be sent.
  if (field.metric_id) return [hide];
  const menu = [
    hide,
    entry('Ocultar en Mobile', 'smartphone', () =>
      field.update_field_attributes({ mobile_settings: JSON.stringify({ visible: false }) }),
    ),
    entry('Solo Léctura', 'lock', () => field.update_field_attributes({ readonly: !field.readonly })),
    entry('Requerido', 'asterisk', () => field.update_field_attributes({ required: !field.required })),
    entry('Editar...', 'pencil', () => field.edit_field()),
    entry('Eliminar campo', 'trash-2', () => ask_to_delete(field)),
  ];
  const children = field.get_container_targets();
  // The submenu is left out when there is nowhere to move the field.
  if (children.length) menu.push({ label: 'Enviar a', icon: { name: 'move' }, children });
  return menu;
}

function ask_to_delete(field: Field) {
  // Deleting starts only from the button of the question, and nothing waits for it.
  const run = () => in_background(field.delete_field());
  const { connection } = field.layout_screen!;
  ask_person(connection, delete_warning, [['Eliminar', 'transparent_border', run]], {
    html: true,
    back: true,
  });
}

/** Menu entries that move the field to the top level, to another container or to another notebook page. */
export function get_container_targets(field: Field): ContextMenuOption[] {
  const screen = field.layout_screen;
  if (!screen) return [];
  const current = field.parent_widget;
  const move = (label: string, icon: string, target: ContainerTarget): ContextMenuOption => ({
    label,
    icon: { name: icon },
    action: () => screen.move_field_to_container(field, target),
  });
  const targets: ContextMenuOption[] = [];
  // Offered only to a field that is in a container now.
  if (current) targets.push(move('Nivel superior', 'corner-left-up', { parent_widget_id: false }));
  // True only for a page of the notebook that the field is in, so pages of other notebooks are
  // still offered.
  const lies_on = (page: NotebookPage) =>
    is_notebook(current) && current.page_member_names(page).has(field.original_name);

  for (const container of screen.fields) {
    // A container can't be moved into itself or into something it contains, as the chain of
    // parents would then form a loop.
    if (field._contains_field(container)) continue;
    // A notebook becomes a submenu with its pages. For a field on page A of a notebook with pages
    // A and B, only B is listed, and a notebook with no page left is skipped.
    if (is_notebook(container)) {
      const children = container.pages
        .filter(page => container !== current || !lies_on(page))
        .map(page =>
          move(page.label || 'Page', 'layout-list', { parent_widget_id: container.id, page_id: page.id }),
        );
      if (!children.length) continue;
      targets.push({ label: container.description || 'Notebook', icon: { name: 'layout-list' }, children });
    } else if (container !== current && (is_group(container) || is_divider(container))) {
      const grouped = is_group(container);
      const label = container.description || (grouped ? 'Group' : 'Divider');
      targets.push(move(label, grouped ? 'layout-grid' : 'minus', { parent_widget_id: container.id }));
    }
  }
  return targets;
}

/** Whether `container` is the field itself or lies inside it. */
export function contains_field(field: Field, container: Field | undefined): boolean {
  // Walks from the container up through its parents. For a container in a group that is in this
  // field, the third comparison finds the field.
  let at = container;
  // The limit ends the walk if the parents form a loop. Nesting deeper than 50 steps gives false.
  for (let steps = 0; at && steps < 50; steps++) {
    if (at.id === field.id) return true;
    at = at.parent_widget;
  }
  return false;
}

export function edit_field(field: Field, options: OpenFieldOptions): unknown {
  const container = field.parent_widget;
  // A field in a group or notebook is edited by the editor of that container's own screen. The
  // layout screen is used only when there is no such part, and not when the part lacks an editor.
  const part = is_group(container) || is_notebook(container) ? container.sub_screen : undefined;
  const { editor } = part ?? field.layout_screen ?? {};
  // The options come last, so a `field_id` among them replaces this field's id.
  return editor ? editor.openFieldScreen({ field_id: field.real_id, ...options }) : undefined;
}

/** Whether the field is gone on the server. A request whose response was lost may have deleted it. */
async function is_gone({ layout_screen, real_id }: Field): Promise<boolean> {
  const stored = await read_stored_fields(layout_screen!);
  // If the list can't be read, the field counts as still there, and `delete_field` then reports
  // failure.
  return !(stored instanceof Failure) && !stored.some(({ id }) => same_id(id, real_id));
}

export async function delete_field(field: Field): Promise<boolean> {
  // A field that was never stored needs no request and is just taken off the view.
  if (!is_new(field)) {
    const answer = await post(field, '/view_handler/field/delete', { values: { [field.real_id]: {} } });
    // A failure counts only if the field is still on the server. After a lost response to a
    // deletion that worked, the function goes on and returns true.
    if (answer instanceof Failure && !(await is_gone(field))) return false;
  }
  // Dropped along with the field, or the editor would still hold a save for a field that has gone.
  drop_pending_save(field);
  field.remove_from_view();
  return true;
}
