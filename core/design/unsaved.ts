import { runInAction } from 'mobx';
import { Field } from '../fields/field/field';
import { is_group, is_notebook } from '../fields/kinds';
import { ScreenLayout } from '../screens/layout';
import type { Screen } from '../screens/screen/screen';
import { SpreadsheetScreen } from '../screens/spreadsheet';
import { same_id } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import type { DesignedScreen } from './edited-screen';
import type { ScreenEditor } from './screen-editor';

const is_new = ({ id }: Field) => Number(id) < 0;
/** The part of the screen inside a section; undefined for other fields. */
const grid_of = (field: Field) => (is_group(field) || is_notebook(field) ? field.sub_screen : undefined);

/** The fields, layouts and screens with unsaved changes. */
const changed_objects = ({ registry }: ScreenEditor) =>
  [...registry.pending_changes.values()].map(({ object }) => object);

/** The screen's layout, if it has unsaved changes. It is kept when the screen loads its view again. */
export function changed_layout(editor: ScreenEditor, screen: DesignedScreen): ScreenLayout | undefined {
  return changed_objects(editor).find(
    (owner): owner is ScreenLayout => owner instanceof ScreenLayout && owner.screen === screen,
  );
}

/** When a screen is set up again, its relation fields embed new lists. Finds the former list with unsaved changes. */
function list_before(editor: ScreenEditor, screen: Screen): Screen | undefined {
  if (!screen.field_instance) return undefined;
  const lists = changed_objects(editor).map(owner => (owner instanceof Field ? owner.layout_screen : owner));
  return lists.find(
    (list): list is Screen =>
      list instanceof SpreadsheetScreen && list !== screen && same_id(list.id, screen.id),
  );
}

/** Moves the unsaved changes of the former list to the new one. */
function take_over_list(editor: ScreenEditor, screen: Screen, former: Screen) {
  const { registry } = editor;
  for (const { object, method_name, args, validate } of [...registry.pending_changes.values()]) {
    if (object === former) registry.add_pending_change(screen, method_name, args, validate, true);
    if (!(object instanceof Field) || object.layout_screen !== former) continue;
    const field =
      screen.get_field_by_id(object.id) ?? screen.replace_field(false, { ...object.attributes }).new_field;
    hand_over(editor, object, field);
  }
  if (screen instanceof SpreadsheetScreen && former instanceof SpreadsheetScreen)
    screen.columns_map_args = former.columns_map_args;
}

/**
 * Called when the screen has loaded its fields again. Fields with unsaved changes replace the loaded ones. If the
 * layout was changed, sections do so too, because their grids are part of the layout.
 */
export function put_back_fields(editor: ScreenEditor, screen: Screen, given: readonly Field[]): void {
  const list = list_before(editor, screen);
  if (list) take_over_list(editor, screen, list);
  const former = list?.fields ?? given;
  const changes = [...editor.registry.pending_changes.values()];
  const edited = new Set<object>(changed_objects(editor));
  const moved = !!changed_layout(editor, screen);
  const kept = former.filter(field => edited.has(field) || (moved && grid_of(field)));
  const of_screen = (method: string) =>
    changes.find(({ object, method_name }) => object === screen && method_name === method);
  const columns = of_screen('save_columns_layout');
  const order = of_screen('save_smart_filter_order')?.args;
  if (order) {
    const places = new Map(Object.entries(order));
    const place = ({ id }: { id: number }) => places.get(String(id)) ?? Number.MAX_SAFE_INTEGER;
    screen.smart_filters = [...screen.smart_filters].sort((a, b) => place(a) - place(b));
  }
  if (!kept.length && !columns) return;
  runInAction(() => {
    const by_id = new Map(kept.map(field => [String(field.id), field]));
    const fields = screen.fields.map(field => by_id.get(String(field.id)) ?? field);
    fields.push(...kept.filter(is_new));
    if (columns) {
      const place = new Map(former.map((field, index) => [String(field.id), index]));
      const place_of = ({ id }: Field) => place.get(String(id)) ?? former.length;
      fields.sort((one, other) => place_of(one) - place_of(other));
    }
    screen.fields = fields;
    for (const grid of kept.map(grid_of)) if (grid) screen.add_sub_screen(grid);
    if (columns && screen instanceof SpreadsheetScreen) {
      const { columns_map = {}, width = 0 } = screen.columns_map_args;
      screen.update_fields_width(columns_map, width);
    }
  });
}

/** Called when a new field got its id. If it is a section, the fields in it and its layout move to the saved one. */
export function adopt_members(screen: Screen, former: Field, saved: Field): void {
  if (same_id(former.id, saved.id)) return;
  runInAction(() => {
    for (const field of screen.fields) {
      if (!same_id(field.parent_widget_id, former.id)) continue;
      field.parent_widget_id = saved.id;
      if (field.edition_record) field.edition_record.store({ parent_widget: saved.id });
    }
    delete screen.sub_screens[String(former.id)];
    const [from, to] = [former, saved].map(field => grid_of(field)?.view_layout);
    if (from && to) to.set_layouts(from.layouts);
    screen.fields = [...screen.fields];
  });
}

/** Called when `field` replaces the object `former` of the same field. Moves its form and its unsaved changes. */
export function hand_over(editor: ScreenEditor, former: Field, field: Field): void {
  const { edition_record, edition_screen, pending_changes } = former;
  field.on_field_saved = former.on_field_saved;
  field.ai_created = former.ai_created;
  field.ai_modified = former.ai_modified;
  if (edition_screen) field.set_edition_screen(edition_screen);
  if (edition_record) {
    field.set_edition_record(edition_record);
    const changed = Object.keys(edition_record._changed);
    const values = Object.fromEntries(changed.map(name => [name, edition_record.get_value(name)]));
    in_background(field.update_field_attributes(values, true, false));
  }
  if (!pending_changes) return;
  field.set_pending_changes(true);
  editor.add_pending_change(field, 'save', {}, 'validate_edition_record');
}
