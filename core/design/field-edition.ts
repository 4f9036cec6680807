/*
 * Creates fields in design mode and opens the forms in which their attributes are edited. With a
 * field contract the editor builds the form; otherwise the server's form is loaded, and its record
 * arrives later through on_load_data. Code that fills a server form therefore runs in callbacks,
 * while the caller already holds the field. The field itself keeps the open form and its record,
 * so a later call finds and reuses them. A new field is a pending change from the start, and
 * moving it replaces its object, so delayed code has to look it up again.
 */
import { when } from 'mobx';
import { method_named } from '../expr/scripts/visible';
import type { Field } from '../fields/field/field';
import type { Attributes, FieldId } from '../fields/types';
import type { Record } from '../records/record/record';
import { ui_defaults } from '../screens/layout';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import { same_id } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import type { FieldForm } from './contract-field';
import { open_server_form } from './edition-forms';
import { type ElementForm, find_element } from './element-edition';
import type { ScreenEditor } from './screen-editor';
import { toolbar_buttons } from './toolbar-buttons';

/**
 * With create_field the server form makes a new field and ignores field_id. A set element_id hands
 * the loaded record to that element instead of filling in attributes. contract asks for the
 * contract form even where the configuration has not enabled it.
 */
export interface OpenFieldOptions {
  field_id?: FieldId | false | null;
  field_type?: string | null;
  field_template_id?: ViewId | false;
  create_field?: boolean;
  element_id?: FieldId | false | null;
  parent?: FieldId | false;
  all_attributes?: Attributes;
  contract?: boolean;
}

/** Renames attributes to the names of the form's inputs. Attributes without an input get the prefix. */
export function map_to_fields(form: Screen, attributes: Attributes, prefix: string): Attributes {
  // With the prefix "7_", an attribute "color" that matches no input becomes "7_color", while one
  // that matches an input takes that input's own name. If two attributes lead to the same name,
  // the later one wins.
  return Object.fromEntries(
    Object.entries(attributes).map(([name, value]) => [
      form.get_field_by_any_name(name)?.name ?? `${prefix}${name}`,
      value,
    ]),
  );
}

/** Adds a new field below all others. It is a pending change at once, even if the user edits nothing. */
export function add_new_field(
  editor: ScreenEditor,
  type: string,
  parent: FieldId | false = false,
  attributes: Attributes = {},
): Field {
  const { screen, main_screen } = editor;
  const id = editor.getNextFieldId();
  // Fields that are added to a part of a screen get that part as their parent.
  const field = parent ? main_screen.add_field(type, id, parent) : screen.add_field(type, id);
  // A type without a size of its own gets the default size.
  const sizes: { [type: string]: { h: number; w: number } } = ui_defaults.field_default_meassures;
  field.layout_screen?.place_field(field, sizes[type] ?? ui_defaults.field_default_meassures.default);
  field.ai_created = !!attributes.ai_created;
  field.ai_modified = !!attributes.ai_modified;
  // Show the attributes now. The field's form may load slowly.
  in_background(field.update_field_attributes(attributes, true, false));
  field.set_pending_changes(true);
  // The change refers to its methods by name: "save" stores the field and
  // "validate_edition_record" is the check that goes with it.
  editor.add_pending_change(field, 'save', {}, 'validate_edition_record');
  return field;
}

/** The field object that the screen has now. Moving a field replaces its object. */
export const current = (field: Field): Field => field.layout_screen?.get_field_by_id?.(field.id) ?? field;

/**
 * Opens the server's form for a field. `fill` runs only for the first record: a reload of the form brings a new one.
 */
function field_form(editor: ScreenEditor, field: Field, fill: (record: Record, form: Screen) => unknown) {
  // Without a definition or a form the result is undefined, and the field stays unbound.
  const definition = editor.config.get_definition?.(editor.default_element_view);
  if (!definition) return undefined;
  // A stored field is looked up by its id: real_id 42 gives the search id = 42. A new field, for
  // instance with -1, has no row on the server and gets an empty search.
  const form = open_server_form({
    definition,
    key: `field_${field.id}`,
    host: editor.main_screen,
    modal: 'left',
    search: Number(field.real_id) > 0 ? [['id', '=', field.real_id]] : [],
  });
  if (!form) return undefined;
  let is_filled = false;
  // A reload brings another record object, so the field is bound to it again. Otherwise edits in
  // the form would go to a record that the field no longer uses. Without a record nothing happens,
  // and the next load can still be the one that is filled.
  form.on_load_data = (_screen, [record]) => {
    if (!record) return;
    field.set_edition_record(record);
    if (!is_filled) fill(record, form);
    is_filled = true;
  };
  form.editor_attributes = { _editing_screen: editor.screen };
  field.set_edition_screen(form);
  return form;
}

/** Sets a link field of the form and loads the text that it shows. */
async function choose(form: Screen, record: Record, name: string, value: unknown): Promise<void> {
  // The value alone is only an id. If the form lacks this input, the value is still set but no
  // text is loaded.
  record.set_value(name, value);
  await form.get_field_by_name(name)?.extend_value(record);
}
/**
 * The change handler gets the related row under "template.", which is why choose has to finish
 * first.
 */
async function apply_template(form: Screen, record: Record, template: ViewId): Promise<void> {
  await choose(form, record, 'template', template);
  const field = form.get_field_by_name('template');
  field?.custom_on_change({ value: record.get_value('template.'), record });
}

/** Lets an agent add a field. Its form is loaded but not shown. */
export function add_field(editor: ScreenEditor, type: string, attributes: Attributes): Field | false {
  // On this route false means that no form could be made. The other route returns the field at
  // once and fills its form when the record arrives.
  if (editor.config.field_contract_enabled) {
    const made = editor.buildContractFieldScreen({
      field_type: type,
      all_attributes: attributes,
      host: editor.main_screen,
    });
    return made.field_screen ? made.new_field : false;
  }
  const field = add_new_field(editor, type, false, attributes);
  const template = editor.config.get_field_template?.(type) || false;
  field_form(editor, field, (record, form) =>
    in_background(fill_new(form, record, field, template, attributes)),
  );
  return field;
}

/**
 * Templates apply only while the field is unsaved, that is, while its id is negative. The
 * template's inputs are loaded before the names are mapped, because map_to_fields can only match
 * inputs that the form has. For template 12, an unmatched "color" becomes "12_color". A type among
 * the attributes overrides the field's own.
 */
async function fill_new(
  form: Screen,
  record: Record,
  { id, type }: Field,
  template_id: ViewId | false,
  attributes: Attributes,
) {
  const template = Number(id) < 0 && template_id;
  if (template) await form.loadFields({}, [template]);
  const values = map_to_fields(form, { type, ...attributes }, template ? `${template}_` : '');
  record.set_values(values, true, true);
  if (template) await apply_template(form, record, template);
}

/**
 * Returns the field itself if its record was already there and the values are written. Otherwise
 * it returns the form, and the values follow once the record has loaded.
 */
export function edit_field(editor: ScreenEditor, field: Field, attributes: Attributes): Field | FieldForm {
  const { edition_record } = field;
  // This only ever sets the mark; attributes without it leave an earlier mark in place.
  if (attributes.ai_modified) field.ai_modified = true;
  const form: Screen | false | undefined =
    field.edition_screen ||
    (editor.config.field_contract_enabled
      ? editor.buildContractFieldScreen({ existing_field: field }).field_screen
      : field_form(editor, field, () => {}));
  if (!form) return { field_screen: false, new_field: field };
  // Reads edition_record when it runs, since the record may not exist yet when the form is opened.
  const write = () => {
    if (field.edition_record)
      field.edition_record.set_values(map_to_fields(form, attributes, ''), true, true);
  };
  if (edition_record) {
    write();
    return field;
  }
  // MobX runs this once, as soon as the form's active record is the one of this field. Writing
  // earlier would find no record and lose the attributes.
  when(() => !!form.active_record && same_id(form.active_record.id, field.real_id), write);
  return { field_screen: form, new_field: field };
}

/**
 * Tries the contract form first, then the editor method named by element_editor, and last the
 * server's form. If the named method does not exist, the error is logged and the server's form
 * opens instead.
 */
export function open_field(
  editor: ScreenEditor,
  given: OpenFieldOptions,
): FieldForm | ElementForm | undefined {
  const { screen, config, element_editor } = editor;
  const { field_id, field_type, field_template_id = false, create_field, element_id = false } = given;
  const { parent = false, all_attributes = {} } = given;
  if (!screen.editable_view) return undefined;
  if (given.contract || config.field_contract_enabled) {
    return editor.openContractFieldScreen({ field_id, field_type, all_attributes, parent });
  }
  if (element_editor) {
    const open = method_named(editor, element_editor);
    const wanted = {
      field_id,
      field_type,
      field_template_id,
      create_field,
      element_id,
      parent,
      all_attributes,
    };
    if (open) return open(wanted) as FieldForm | ElementForm | undefined;
    console.error(`Element editor function '${element_editor}' not found`);
  }
  // Checked before the field is made, because add_new_field registers a pending change at once and
  // would leave a field without a form.
  if (!config.get_definition?.(editor.default_element_view)) return undefined;
  const field = create_field
    ? add_new_field(editor, field_type || 'char', parent, all_attributes)
    : screen.get_field_by_id(field_id || '');
  if (!field) return undefined;

  // Runs for the first record of a newly opened form, not when the field's existing form is shown
  // again.
  const on_record = async (record: Record, form: Screen) => {
    if (element_id) {
      find_element(editor.main_screen, element_id)?.on_load_element_callback(record, form);
      return;
    }
    if (create_field) record.set_values({ type: field.type, ...map_to_fields(form, all_attributes, '') });
    // The template comes after the plain attributes, and the parent last. Both are link inputs, so
    // their texts have to be loaded too.
    if (field_template_id && Number(field.id) < 0) await apply_template(form, record, field_template_id);
    if (create_field && field.parent_widget_id)
      await choose(form, record, 'parent_widget', field.parent_widget_id);
  };
  const form =
    field.edition_screen ||
    field_form(editor, field, (record, form) => in_background(on_record(record, form)));
  if (!form) return undefined;
  // The callbacks look the field up at the moment of the click. A field object captured here would
  // be outdated after a move.
  editor.show_form(
    form,
    toolbar_buttons(
      editor,
      () => current(field),
      () => current(field).save({ apply_change: true }),
    ),
  );
  editor.set_field_in_edition(field);
  return { field_screen: form, new_field: field };
}
