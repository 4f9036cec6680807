import type { Json } from '../expr/types';
import type { RecordValues } from '../records/types';
import { open_server_form } from './edition-forms';
import { toolbar_buttons } from './field-edition';
import type { ScreenEditor } from './screen-editor';

export interface ElementOptions {
  field_type?: string | null;
  element_id?: Json;
  parent?: Json;
  all_attributes?: RecordValues;
}

/** For screens of a host that hold elements of a report where others hold fields. */
export function open_element(
  editor: ScreenEditor,
  { field_type = null, element_id = false, parent = false, all_attributes = {} }: ElementOptions,
): Json {
  const definition = editor.config.get_definition?.(editor.default_element_view);
  const host: Json = editor.main_screen;
  const next_id = editor.getNextFieldId();
  const element: Json =
    host.get_element_by_id(element_id) || host.add_element(field_type, next_id, parent, all_attributes);
  if (!definition || !element) return undefined;
  editor.set_field_in_edition(element);
  if (!element.visible) element.set_visible(true);
  if (parent) element.set_parent_widget(parent);

  // Temporary keys of the host are texts.
  const id = !element_id || typeof element_id === 'string' ? next_id : element_id;
  let form = element.edition_screen;
  if (form && element.edition_record) form.set_active_record(element.edition_record);
  if (!form) {
    const search = id > 0 ? [['id', '=', id]] : [];
    form = open_server_form({ definition, key: `element_${id}`, host, search, modal: 'left' });
    if (!form) return undefined;
    form.on_load_data = (_screen: Json, [record]: Json[]) =>
      record && element.on_load_element_callback(record, form, id);
  }
  const [cancel, ...others] = toolbar_buttons(editor, element, element =>
    element.save({ apply_change: true }),
  );
  editor.show_form(form, [{ ...cancel!, name: 'Cancel' }, ...others]);
  editor.set_field_in_edition(element);
  element.set_edition_screen(form);
  return { element_screen: form, new_field: element };
}
