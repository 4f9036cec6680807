/*
 * Opens the form in which design mode edits an element of a host screen. open_element finds the
 * element or adds it, makes it the edited one, and shows either the form that the element already
 * holds or a new one from open_server_form. The result is undefined if the host has no elements,
 * or if the definition, the element or the form can't be had.
 */
import type { Field } from '../fields/field/field';
import type { Attributes, FieldId } from '../fields/types';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { open_server_form } from './edition-forms';
import type { ScreenEditor } from './screen-editor';
import { toolbar_buttons } from './toolbar-buttons';

export interface ElementOptions {
  field_type?: string | null;
  element_id?: FieldId | false | null;
  parent?: FieldId | false;
  all_attributes?: Attributes;
}

type EditedLikeFields =
  | 'id'
  | 'visible'
  | 'set_visible'
  | 'set_in_editor'
  | 'edition_screen'
  | 'edition_record'
  | 'set_edition_screen'
  | 'undo_changes'
  | 'save';

/** An element of a report. Design mode edits it like a field. */
interface ReportElement extends Pick<Field, EditedLikeFields> {
  set_parent_widget(parent: FieldId): void;
  on_load_element_callback(record: Record, form: Screen, id?: FieldId): unknown;
}

/** A host's screen for reports, with elements in place of fields. */
interface ElementScreen extends Screen {
  get_element_by_id(id: FieldId | false | null): ReportElement | undefined;
  add_element(
    type: string | null,
    id: number,
    parent: FieldId | false,
    attributes: Attributes,
  ): ReportElement;
}
/**
 * Tests for one method only. A host that has it must have add_element too, since open_element
 * relies on both.
 */
const holds_elements = (screen: Screen): screen is ElementScreen => 'get_element_by_id' in screen;

export const find_element = (screen: Screen, id: FieldId) =>
  holds_elements(screen) ? screen.get_element_by_id(id) : undefined;

export interface ElementForm {
  element_screen: Screen;
  new_field: ReportElement;
}

export function open_element(
  editor: ScreenEditor,
  { field_type = null, element_id = false, parent = false, all_attributes = {} }: ElementOptions,
): ElementForm | undefined {
  const definition = editor.config.get_definition?.(editor.default_element_view);
  const host = editor.main_screen;
  // Stands before the steps that take an id or add an element, so a host without elements gets
  // neither.
  if (!definition || !holds_elements(host)) return undefined;
  const next_id = editor.getNextFieldId();
  const element =
    host.get_element_by_id(element_id) || host.add_element(field_type, next_id, parent, all_attributes);
  if (!element) return undefined;
  editor.set_field_in_edition(element);
  if (!element.visible) element.set_visible(true);
  // Also runs for an element that was found, so an existing one gets the given parent too.
  if (parent) element.set_parent_widget(parent);

  // A text is a temporary key that the host gave to an unsaved element.
  const id = !element_id || typeof element_id === 'string' ? next_id : element_id;
  let form = element.edition_screen;
  // A form that is used again may have another record active, so the element's own is chosen
  // before the form is shown.
  if (form && element.edition_record) form.set_active_record(element.edition_record);
  if (!form) {
    // Id 12 gives the key element_12 and a search for that record. An id of 0 or less gives an
    // empty search.
    const opened = open_server_form({
      definition,
      key: `element_${id}`,
      host,
      search: id > 0 ? [['id', '=', id]] : [],
      modal: 'left',
    });
    if (!opened) return undefined;
    // Hands on just the first loaded record, and does nothing if there is none.
    opened.on_load_data = (_screen, [record]) =>
      record && element.on_load_element_callback(record, opened, id);
    form = opened;
  }
  // Relies on the cancelling button being first; a renamed copy of it is shown below.
  const [cancel, ...others] = toolbar_buttons(
    editor,
    () => element,
    () => element.save({ apply_change: true }),
  );
  editor.show_form(form, [{ ...cancel, name: 'Cancel' }, ...others]);
  editor.set_field_in_edition(element);
  element.set_edition_screen(form);
  return { element_screen: form, new_field: element };
}
