/*
 * Builds, shows and saves the form for one field of a view. The field type selects a contract,
 * whose inputs are adapted to the kind of view; a field that doesn't exist yet is first added to
 * the editor. The form is kept on the field as edition_screen, which is how a later build finds it
 * again and how save gets at its record. A negative field id marks a field that isn't stored yet
 * and decides whether the form starts from defaults or from a server read. After a save, the
 * stored definition takes the field's place in the layout.
 */
import type { Field } from '../fields/field/field';
import { read_stored_fields } from '../fields/stored-fields';
import type { Attributes, FieldDefinition, FieldId } from '../fields/types';
import type { Screen } from '../screens/screen/screen';
import { remove_screen } from '../session/open-screens/screen-group';
import { is_object, same_id } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { description, is_id, is_text, object_with } from '../session/requests/reading';
import { build_form, default_values, post_record, read_stored, save_once } from './edition-forms';
import type { FieldContractType } from './editor-config';
import { add_new_field, current } from './field-edition';
import type { ScreenEditor } from './screen-editor';
import { toolbar_buttons } from './toolbar-buttons';
import { adopt_members } from './unsaved';

export interface ContractFieldOptions {
  existing_field?: Field | null;
  field_type?: string | null;
  all_attributes?: Attributes;
  parent?: FieldId | false;
  host?: Screen;
}

export interface FieldForm {
  field_screen: Screen | false;
  new_field: Field | false;
}

const prefix = 'contract_field_edit_';
/**
 * Forms are recognised by their id alone, so build has to use the same prefix: field -3 gets
 * contract_field_edit_-3.
 */
export const is_contract_form = (form: Screen | false) => !!form && String(form.id).startsWith(prefix);

/** The inputs of a field's form. Some don't apply to every kind of view, or to every subtype of the field. */
export function inputs_for(
  { form_view, subtypes = [] }: FieldContractType,
  main_screen: Screen,
  subtype: unknown,
  is_new: boolean,
): FieldDefinition[] {
  const { data_origin = '', model } = main_screen;
  const hidden = new Set(subtypes.find(({ key }) => key === subtype)?.hides);
  // These rules add to what the subtype hides. A 'standard' view keeps db_field and loses the
  // other two, 'custom_table' loses only db_field, and 'computed' loses all three.
  if (data_origin !== 'standard') hidden.add('db_field');
  if (['standard', 'computed'].includes(data_origin)) hidden.add('track_changes');
  if (!['custom_table', 'model_mixin'].includes(data_origin)) hidden.add('default_method');
  const shown = form_view.fields.filter(({ name }) => !hidden.has(name));
  return shown.map(input => {
    // Inputs are copied before they are changed, because the originals belong to the contract in
    // the editor's configuration.
    if (input.name === 'db_field' && model)
      return { ...input, domain: JSON.stringify([['model.model', '=', model]]) };
    return input.name === 'name' && !is_new ? { ...input, readonly: true } : input;
  });
}

export function build(editor: ScreenEditor, given: ContractFieldOptions): FieldForm {
  const { existing_field, all_attributes = {}, parent = false, host = editor.main_screen } = given;
  const field_type = given.field_type ?? existing_field?.type ?? '';
  const contract = editor.config.field_contract?.types?.find(({ key }) => key === field_type);
  // Checked before add_new_field, so that a type without a form doesn't leave a new field behind
  // in the view.
  if (!contract?.form_view?.fields) {
    console.warn(`There is no form for fields of type "${field_type}"`);
    return { field_screen: false, new_field: existing_field || false };
  }
  const field = existing_field || add_new_field(editor, field_type, parent, all_attributes);
  if (field.edition_screen) return { field_screen: field.edition_screen, new_field: field };

  const subtype = existing_field ? existing_field.attributes.subtype : all_attributes.subtype;
  // Not the same as having no existing_field: a field that was added earlier but never saved is
  // passed in as existing and still counts as new.
  const is_new = Number(field.id) < 0;
  const inputs = inputs_for(contract, editor.main_screen, subtype, is_new);
  const container = field.parent_widget_id;
  // Later entries win: all_attributes can override a default, but not type, view or id. With { id:
  // 9 } given for field -3, the id stays -3.
  const new_values = () => ({
    ...default_values(inputs),
    ...all_attributes,
    type: field_type,
    view: editor._editedViewId,
    ...(container && { parent_widget: container }),
    id: Number(field.id),
  });
  const form = build_form({
    id: `${prefix}${field.id}`,
    model: 'portal.view.field',
    title: 'Field',
    host,
    description: contract.form_view,
    inputs,
    modal: 'left',
    read: async () => (is_new ? new_values() : read_stored(editor, 'field', field.real_id)),
    ready: (form, record) => {
      // The field is looked up again here, since it may have been replaced while the form's values
      // were being read.
      current(field).set_edition_record(record);
      if (is_new && container) void form.get_field_by_name('parent_widget')?.extend_value(record);
    },
    unreadable: form => {
      // Forget the form, so that the next attempt reads the field again.
      field.edition_screen = false;
      remove_screen(form);
      // The toolbar is reset only if it still shows this form; by now the user may have opened
      // something else there.
      if (editor.config.left_toolbar_args?.screen === form) leave(editor);
    },
  });
  if (!form) return { field_screen: false, new_field: field };
  form.editor_attributes = { _editing_screen: editor.screen };
  field.set_edition_screen(form);
  return { field_screen: form, new_field: field };
}

function leave(editor: ScreenEditor): void {
  editor.show_default_toolbar();
  editor.set_field_in_edition(false);
}

export function open(
  editor: ScreenEditor,
  given: ContractFieldOptions & { field_id?: FieldId | false | null },
): FieldForm | undefined {
  const { screen } = editor;
  if (!screen.editable_view) return undefined;
  const { field_id, field_type, all_attributes, parent } = given;
  // An id of 0 counts as asked for. An id that isn't found ends the call, even if a field_type is
  // given, instead of creating a field.
  const asked = field_id !== null && field_id !== undefined && field_id !== false;
  const existing_field = asked ? screen.get_field_by_id(field_id) : undefined;
  if (asked ? !existing_field : !field_type) return undefined;
  const made = build(editor, { existing_field, field_type, all_attributes, parent });
  const { field_screen: form, new_field: field } = made;
  if (!form || !field) return undefined;
  // Both callbacks call current when they run, so the buttons keep working on the right field
  // after it has been replaced.
  editor.show_form(
    form,
    toolbar_buttons(
      editor,
      () => current(field),
      () => editor.saveContractField(current(field)),
    ),
  );
  editor.set_field_in_edition(field);
  return made;
}

export async function save(editor: ScreenEditor, field: Field): Promise<boolean> {
  const form = field.edition_screen;
  return !!form && save_once(form, () => save_field(editor, form, field));
}

const is_definition = object_with<FieldDefinition>({ id: is_id, type: is_text });
/** The answer holds the stored field, under the id that was sent. */
const has_definition = description(
  (answer): answer is { [key: string]: FieldDefinition } =>
    is_object(answer) && !answer.error && is_definition(Object.values(answer)[0]),
);

async function save_field(editor: ScreenEditor, form: Screen, field: Field): Promise<boolean> {
  const record = form.active_record;
  const screen = field.layout_screen;
  if (!record || !screen || !record.validate()) return false;
  const key = record.id || field.id;
  const view_id = editor.screen.view?.id ?? editor.main_screen.view?.id ?? null;
  const { type, description } = record.get_all_values();
  const answer = await post_record(screen, record, {
    path: '/view_handler/field/new_save',
    view_id,
    key,
    fits: has_definition,
    known: () => screen.fields.map(({ id }) => id),
    look: async () => {
      const fields = await read_stored_fields(screen);
      const is_same = (each: FieldDefinition) => each.type === type && each.description === description;
      return fields instanceof Failure
        ? fields
        : fields.map(each => ({ id: each.id, is_same: is_same(each) }));
    },
  });
  if (answer instanceof Failure) return false;
  // The answer is keyed by the id that was sent, while the definition may carry a new one: key -3
  // can hold a field with id 41. If the key is missing, the first entry is used, which is the one
  // has_definition checked.
  const saved = answer[key] ?? Object.values(answer)[0];

  const shown = current(field);
  // A field with its own on_field_saved handles the stored definition itself; otherwise the shown
  // field is replaced and the new one goes to adopt_members.
  if (field.on_field_saved) field.on_field_saved(field, saved);
  else adopt_members(screen, shown, screen.replace_field(shown, saved).new_field);
  remove_screen(form);
  const pending = editor.get_pending_change(field, 'save');
  if (pending) editor.remove_pending_change(pending.id);
  field.set_pending_changes(false);
  // Runs when the id changed, as from -3 to 41. The field's own pending 'save' has been removed by
  // then, so it isn't among the changes written here.
  if (!same_id(key, saved.id)) await editor.save_view_pending_changes();
  screen.reset_local_cache();
  return true;
}
