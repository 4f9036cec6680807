/*
 * Shows the rows of an embedded list in a modal screen over the parent, limited to one parent
 * record. `open` saves that record if needed, loads the view and describes the connection as a
 * `ParentLink`. The same link object then supplies the search, the context for new rows and the
 * label, and it is passed on whenever `open_member` swaps the screen for another view. Closing the
 * modal reloads the parent.
 */
import { when } from 'mobx';
import { save_with_screen } from '../../records/action/steps';
import type { Record } from '../../records/record/record';
import { latest_record } from '../../records/record/replacing';
import { saved_somewhere } from '../../records/record-ids';
import { is_same_record } from '../../records/same-record';
import { isSingleRecordView } from '../../records/single-record';
import type { Screen } from '../../screens/screen/screen';
import type { SearchState, ViewDefinition, ViewId } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object, succeeded } from '../../session/requests/answers';
import type { Field } from '../field/field';
import { find_link } from './link';
import type { One2ManyField } from './one2many';

/** Opens the rows of a record in a full screen of their own. A server search by the link field finds them. */

export interface ParentLink {
  /** The field in each row that links to the record. */
  name: string;
  /**
   * Equals `context_value` unless the link is a reference field, see `link_values`.
   */
  search_value: number | string;
  context_value: number | string;
  label: { view_name: string; rec_name: string };
}

export async function open(field: One2ManyField): Promise<Screen | false> {
  const { parent, list_screen } = field;
  const held = parent?.active_record;
  if (!list_screen || !field.relate_field || !held) return false;
  const link_field = find_link(field, list_screen);
  if (!link_field?.name) return false;
  if (parent.default_save_action && !succeeded(await save_with_screen(parent, [held]))) return false;
  // Read after the save, so the id check, the link and the label use the record as it is now.
  const record = latest_record(held);
  // A parent without a save action gets here with a new record, too. Stored rows can only be found
  // by a stored id.
  if (!saved_somewhere(record.id)) {
    parent.notifications.addSnack({
      message: `Save the record before opening ${field.description} in fullscreen.`,
      level: 'error',
    });
    return false;
  }
  const link: ParentLink = {
    name: link_field.name,
    ...link_values(parent, link_field, record.id),
    label: parent_label(parent, record),
  };
  const definition = await parent.connection.ensureRouteDefinition(list_screen.view.id);
  // The user may have gone on to another record.
  if (!definition || !is_same_record(parent.active_record, record)) return false;
  return open_screen(field, definition, linked_search(link), link);
}

const linked_search = (link: ParentLink): SearchState => ({
  current_search: [[link.name, '=', link.search_value]],
});

function link_values(parent: Screen, link: Field, id: number) {
  // A plain link uses the id for both values. For a reference to record 5 of model "a", the search
  // takes "a/5" and the context takes "a,5".
  if (link.type !== 'reference') return { search_value: id, context_value: id };
  const model = parent.view.model || parent.model;
  return { search_value: `${model}/${id}`, context_value: `${model},${id}` };
}

const naming_fields = ['name', 'number', 'code', 'reference'];

function parent_label(parent: Screen, record: Record): ParentLink['label'] {
  let rec_name = record.get_value('rec_name');
  if (!rec_name) {
    // The order of the fields on the screen decides, not the order of `naming_fields`. Fields
    // without a value are passed over.
    const named = parent.fields.find(({ name }) => naming_fields.includes(name) && record.get_value(name));
    const value = named && record.get_value(named.name);
    // A link field has an object as its value, so the name is taken from inside it.
    rec_name = is_object(value) ? value.rec_name || value.name : value;
  }
  return { view_name: parent.title || parent.view.title || '', rec_name: String(rec_name || '') };
}

function open_screen(
  field: One2ManyField,
  definition: ViewDefinition,
  search: SearchState,
  link: ParentLink,
): Screen | false {
  const parent = field.parent!;
  // Keyed by the name of the link field, because the default value set below reads it under that
  // name.
  const context = { [link.name]: link.context_value };
  const screen = add_screen(parent.modal_childs, definition, { search, modal: true, parent, context });
  if (!screen) return false;
  // The fields may not be there yet when the screen is added. The effect runs once, as soon as
  // there are some.
  when(
    () => screen.fields.length > 0,
    () => {
      // Records created on this screen link to the same parent record.
      const link_field = screen.get_field_by_name(link.name);
      // A default that the field already has is kept.
      if (link_field) link_field.default_value ||= `{_screen_context.${link.name}}`;
    },
  );
  screen.add_style({ modal: { fullscreen: true, height: '100vh' } });
  screen.fullscreen_context = link.label;
  screen.modal_nav_handler = (view_id, rows) => open_member(field, view_id, rows, screen, link);
  screen._on_modal_close = () => parent.reload_after_workflow();
  return screen;
}

export async function open_member(
  field: One2ManyField,
  view_id: ViewId,
  rows: readonly Record[],
  current: Screen,
  link: ParentLink,
): Promise<boolean> {
  // Loaded before the current screen is removed, so that screen stays open if there is no
  // definition.
  const definition = await field.parent!.connection.ensureRouteDefinition(view_id);
  if (!definition) return false;
  const member = current._member(view_id) ?? definition;
  let search = linked_search(link);
  if (isSingleRecordView(member)) {
    // A form can show one row only. With exactly one stored row, say 7, the search is id = 7; with
    // several rows, none or an unsaved one, it stays empty.
    const id = rows.length === 1 ? rows[0].id : undefined;
    search = { current_search: id !== undefined && saved_somewhere(id) ? [['id', '=', id]] : [] };
  }
  // Both screens belong to the parent's modals, so the old one goes first and the new one takes
  // its place.
  remove_screen(current);
  open_screen(field, definition, search, link);
  return true;
}
