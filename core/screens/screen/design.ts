/*
 * Changes a view while it is being designed, and keeps the layout in step with `screen.fields`. A
 * field is changed by building a new one from a definition and putting it in the old one's place,
 * so callers must go on with the returned field. Fields that are not stored yet have negative ids,
 * and the sign decides whether a move is sent to the server now or stored later with the field.
 * View attributes, filters and smart filters are written through `write_design`, whose answer can
 * be a `Failure`.
 */
import { runInAction } from 'mobx';
import { method_named } from '../../expr/scripts/visible';
import { GroupField } from '../../fields/containers';
import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import { NotebookField } from '../../fields/notebook';
import type { FieldDefinition } from '../../fields/types';
import { is_one2many } from '../../records/record/field-index';
import { ask_person } from '../../session/notices/questions';
import { in_background } from '../../session/requests/background';
import { write_design } from '../../session/requests/design-write';
import { Failure } from '../../session/requests/failures';
import type { ScreenLayout } from '../layout';
import { set_fields } from './hooks';
import type { Screen } from './screen';

/**
 * Where a field is to go. Without a parent it goes to the top level of the screen. The page counts
 * only if the parent is a notebook.
 */
export interface ContainerTarget {
  parent_widget_id?: number | string | false | null;
  page_id?: string;
}

/** The layout that contains a field: that of its section or notebook, otherwise the screen's. */
function layout_of(screen: Screen, field: Field): ScreenLayout | undefined {
  const around = field.parent_widget;
  const has_grid = around instanceof GroupField || around instanceof NotebookField;
  // A section whose inner screen doesn't exist yet has no layout. The callers then skip the change
  // to the layout.
  return has_grid ? around.sub_screen?.view_layout : screen.view_layout;
}

/** Adds a new field below all others. */
export function place_field(screen: Screen, field: Field, size: { w: number; h: number }): void {
  if (screen.use_view_layout) add_to_layout(screen, field, undefined, size);
}

/**
 * The place follows from the field's `parent_widget`, so that must be set before. A notebook takes
 * a page and ignores the size; other layouts take the size and ignore the page.
 */
function add_to_layout(
  screen: Screen,
  field: Field,
  page_id?: string,
  size?: { w: number; h: number },
): void {
  const into = field.parent_widget;
  const name = field.original_name;
  if (!(into instanceof NotebookField)) {
    layout_of(screen, field)?.add_element(name, size);
    return;
  }
  // If the field is not stored yet, its notebook page is stored with the next save of the layout.
  const is_new = Number(field.id) < 0;
  into.add_field_member(name, page_id, !is_new);
  if (is_new) screen.view_layout?.set_changed(true);
}

/**
 * Must be given the field as it was before a move, because its `parent_widget` tells which layout
 * or notebook still contains it.
 */
function remove_from_layout(screen: Screen, field: Field): void {
  const from = field.parent_widget;
  const name = field.original_name;
  if (from instanceof NotebookField) from.remove_field_member(name, Number(field.id) > 0);
  else layout_of(screen, field)?.replace_element(name);
}

/**
 * Puts the new field at the position of the old one, or at the end if there is none. The old one
 * is found by identity: if it is no longer in `screen.fields`, the list keeps its fields and the
 * new one isn't added.
 */
export function replace_field(screen: Screen, field: Field | undefined | false, definition: FieldDefinition) {
  const new_field = createField(definition, screen);
  set_fields(
    screen,
    field ? screen.fields.map(other => (other === field ? new_field : other)) : [...screen.fields, new_field],
  );
  // The record became active before this field existed, so the new list has to be set up for it
  // here.
  if (is_one2many(new_field) && screen.active_record) new_field.initialize(screen.active_record);
  // Layouts refer to fields by name, so they need a change only if the name differs. When `a`
  // becomes `b`, the entry of `a` is passed on to `b`.
  if (screen.use_view_layout && field && field.original_name !== new_field.original_name) {
    const around = new_field.parent_widget;
    if (around instanceof NotebookField)
      around.rename_field_member(field.original_name, new_field.original_name);
    else layout_of(screen, new_field)?.replace_element(field.original_name, new_field.original_name);
  }
  return { field, new_field };
}

export function add_field(
  screen: Screen,
  type: string,
  id: number,
  parent_widget: number | string | false,
): Field {
  // The id also serves as the name, so -3 gives a field named `-3`. It is not in the layout yet;
  // `place_field` puts it there.
  const definition = { id, visible: true, type, name: String(id), description: 'New Field', parent_widget };
  return replace_field(screen, false, definition).new_field;
}

export function remove_field(screen: Screen, field: Field): Field {
  if (screen.use_view_layout) remove_from_layout(screen, field);
  screen.fields = screen.fields.filter(other => other !== field);
  return field;
}

/**
 * Moves the field on the screen at once and stores its new parent in the background. If the server
 * doesn't take the change, the field returns to its former place.
 */
export function move_field_to_container(
  screen: Screen,
  field: Field | undefined,
  target: ContainerTarget,
): Field | undefined {
  if (!field) return undefined;
  const { parent_widget_id = null } = target;
  // Read before the replacement, which takes the field out of its notebook page.
  const former = place_of(field);
  const moved = replace_in(screen, field, target);
  if (Number(field.id) < 0) {
    // A new field is stored together with its place.
    if (moved.edition_record) moved.edition_record.set_value('parent_widget', parent_widget_id);
    return moved;
  }
  in_background(
    moved.update_field_attributes({ parent_widget: parent_widget_id }, false).then(taken => {
      // The field is looked up again, because it may have been replaced or removed during the
      // request. It goes back only if it is still in the container of this move: if a move to
      // section 8 is refused after the user has gone on to section 9, it stays in 9.
      const current = taken === false && screen.get_field_by_id(moved.id);
      if (current && current.parent_widget_id === parent_widget_id)
        runInAction(() => replace_in(screen, current, former));
    }),
  );
  return moved;
}

/**
 * Describes the present place as a target, so that `replace_in` can restore it. The page is the
 * one whose members include the field's name.
 */
function place_of({ parent_widget, parent_widget_id, original_name }: Field): ContainerTarget {
  const notebook = parent_widget instanceof NotebookField ? parent_widget : undefined;
  const page = notebook?.pages.find(each => notebook.page_member_names(each).has(original_name));
  return { parent_widget_id: parent_widget_id || null, page_id: page?.id };
}

function replace_in(
  screen: Screen,
  field: Field,
  { parent_widget_id = null, page_id }: ContainerTarget,
): Field {
  // The old field leaves the layout first. Entries are found by name, and the new field normally
  // has the same one, so a later removal could hit the new entry.
  if (screen.use_view_layout) remove_from_layout(screen, field);
  const definition = { ...field.attributes, parent_widget: parent_widget_id };
  const { new_field } = replace_field(screen, field, definition);
  if (field.edition_record) field.edition_record.store({ parent_widget: parent_widget_id });
  if (screen.editor) screen.editor.hand_over(field, new_field);
  // Comes after the replacement, because the layout is found through the parent of the new field.
  if (screen.use_view_layout) add_to_layout(screen, new_field, page_id);
  return new_field;
}

/** Restores the saved definition of a field. A field that was never saved is removed. */
export function reset_field(
  screen: Screen,
  given: Field | undefined | false,
  id: number | string | false,
): void {
  const field = given || (id && screen.get_field_by_id(id));
  if (!field) return;
  // Written as a negation so that an id that isn't a number also counts as never saved: a
  // comparison with NaN is false.
  if (!(Number(field.id) > 0)) {
    remove_field(screen, field);
    return;
  }
  replace_field(screen, field, field.attributes);
}

/** Changes attributes of the view on the server. With `apply`, also calls the screen's setters for them. */
export async function update_view_attributes(
  screen: Screen,
  attributes: object,
  apply: boolean,
): Promise<unknown> {
  if (apply) {
    // An attribute `title` calls `set_title` if the screen has such a method; others are only
    // sent. The setters run before the request, so the screen doesn't wait for the answer.
    for (const [name, value] of Object.entries(attributes)) method_named(screen, `set_${name}`)?.(value);
  }
  const values = { [screen.id]: attributes };
  return write_design(screen, '/view_handler/view/update', { values });
}

/**
 * Returns at once. The deletion starts when the user presses OK and runs in the background, so the
 * caller can't wait for it.
 */
export function confirm_deletion(screen: Screen, message: string, run: () => Promise<void>): void {
  const work = () => in_background(run());
  ask_person(screen.connection, message, [['OK', 'primary', work]], { html: true, back: true });
}

export async function delete_filter(screen: Screen, ids: readonly number[]): Promise<void> {
  const answer = await write_design(screen, '/view_handler/view/filter/delete', { ids });
  if (answer instanceof Failure) return;
  // The whole screen is set up again, unlike after deleting a smart filter, where the list on the
  // screen is adjusted.
  await screen.reinitialize();
  screen.notifications.addSnack({ message: 'Filter Deleted', level: 'error', timeout: 2000 });
}

export async function delete_smart_filter(screen: Screen, ids: readonly number[]): Promise<void> {
  const path = '/view_handler/view/smart_filter/delete';
  if ((await write_design(screen, path, { ids })) instanceof Failure) return;
  screen.smart_filters = screen.smart_filters.filter(({ id }) => !ids.includes(id));
  const tab = screen.active_tab_domain;
  // The active tab must not refer to a filter that is no longer in the list.
  if (tab && ids.includes(tab.id)) screen.active_tab_domain = false;
  screen.notifications.addSnack({ message: 'Smart Filter Deleted', level: 'error', timeout: 2000 });
}

export function swap_smart_filters(screen: Screen, from: number, to: number): void {
  const filters = [...screen.smart_filters];
  // The inner splice runs first, so `to` is a position in the list without the moved filter.
  // Moving 0 to 2 in [A, B, C] leaves [B, C] and then gives [B, C, A]; the others keep their
  // order.
  filters.splice(to, 0, ...filters.splice(from, 1));
  screen.smart_filters = filters;
}

/** Returns false if the server didn't store the order. */
export async function save_smart_filter_order(
  screen: Screen,
  orders: { [id: string]: number },
): Promise<boolean> {
  const answer = await write_design(screen, '/view_handler/view/smart_filter/reorder', { orders });
  return !(answer instanceof Failure);
}

export function queue_smart_filter_order(screen: Screen): void {
  // Positions are numbered in steps of ten: filters 7, 3 and 5 get 10, 20 and 30.
  const orders = Object.fromEntries(screen.smart_filters.map(({ id }, i) => [id, (i + 1) * 10]));
  // The order waits among the editor's pending changes. Without an editor nothing is queued.
  if (screen.editor) screen.editor.add_pending_change(screen, 'save_smart_filter_order', orders, false, true);
}
