/*
 * Finds the column of a kanban card, opens forms to create or edit cards, and brings the board up
 * to date afterwards. Creating and opening both run a modal action, whose `initialize_callback`
 * prepares the form before the user works in it. After a save, the former column and the new
 * values go to `_reload_affected`; when an opened card's form closes, that card is also read
 * again. Moving a field on the cards is separate: it changes the order on the screen and then
 * saves it.
 */
import type { Domain } from '../../expr/types';
import { execute_with } from '../../records/action/execute';
import { own } from '../../records/by-name';
import { read_apart } from '../../records/group/apart';
import type { Record } from '../../records/record/record';
import { replace_record } from '../../records/record/replacing';
import { saved_somewhere } from '../../records/record-ids';
import type { RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import { in_order } from '../../screens/spreadsheet-columns';
import type { ViewId } from '../../screens/types';
import { missing_in } from '../../session/connection/recovery';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { write_design } from '../../session/requests/design-write';
import { Failure } from '../../session/requests/failures';
import { follow_form, named_view } from '../forms';
import { begin_in_place } from '../what-follows';
import type { KanbanScreen } from './kanban';
import type { KanbanColumn } from './types';

/** The column for a card with these values. */
export function column_for({ columns, group_field }: KanbanScreen, values: RecordValues) {
  const held = group_field ? own(values, group_field) : undefined;
  // A value may be an object with an id: `{ id: 7 }` finds the column whose value is 7. The
  // comparison is strict, so the text '7' would not.
  const value = is_object(held) ? held.id : held;
  // Undefined means that the values lack the field, so no column fits. Null is still compared, and
  // can match a column for null.
  return value === undefined ? undefined : columns.find(({ descriptor }) => descriptor.value === value);
}

export async function create_in_column(
  kanban: KanbanScreen,
  view_id: ViewId | false | undefined,
  column: KanbanColumn | undefined,
): Promise<unknown> {
  if (!kanban.allow_create || !view_id) return false;
  const { group_field } = kanban;
  const initialize_callback = (form: Screen) => {
    kanban._install_save_reload(form, column);
    // In other modes, or without a column, the form opens without a preset value.
    if (column && group_field && kanban.kanban_mode === 'field_value')
      kanban._seed_new_record(form, group_field, column.descriptor.value);
  };
  return execute_with(kanban._modal_action(view_id), [], [], { initialize_callback });
}

/**
 * Sets the column's value in a new record. It replaces the server's default, which may still be loading, but not what
 * the user has typed.
 */
export function seed_new_record(form: Screen | false, name: string, value: unknown): void {
  const record = form && form.active_record;
  if (record) begin_in_place(record, [name], { [name]: value });
}

export async function open_card(kanban: KanbanScreen, card: Record): Promise<unknown> {
  if (!saved_somewhere(card.id)) return false;
  // Kept from before the form opens, because a save can move the card to another column.
  const column = kanban._column_for_record(card);
  // If this field is set, the card itself names the view, and there is no fallback to the view
  // ids.
  const view_field = kanban.default_open_view_field;
  const view_id = view_field
    ? named_view(card, view_field)
    : kanban.default_open_view_id || kanban.default_new_view_id;
  if (!view_id) return false;
  const initialize_callback = (form: Screen) => {
    kanban._install_save_reload(form, column);
    // Other buttons of the form may have changed the card, or deleted it.
    form._on_modal_close = () => in_background(refresh_card(kanban, card.id));
  };
  const search: Domain = view_field ? kanban._resolve_dynamic_open_domain(card) : [['id', '=', card.id]];
  return execute_with(kanban._modal_action(view_id), [card], search, { initialize_callback });
}

/**
 * Reads one card again. Reading its whole column would take the user back to the first page, so that only happens if
 * the card has left the column.
 */
async function refresh_card(kanban: KanbanScreen, id: number): Promise<void> {
  // Looked up again by its id, as the board may have been reloaded while the form was open.
  const card = kanban.get_record_by_id(id);
  if (!card) return;
  const data = kanban.group_of(card);
  const read_again = () => refresh_card(kanban, id);
  const row = await read_apart(data, [['id', '=', id]], {
    again: missing_in(kanban, `card ${id}`, read_again),
    _view_context: kanban.context,
  });
  if (row instanceof Failure) return;
  // The card was replaced or removed during the request, so this answer may be out of date. The
  // new attempt starts from the present card, and ends at once if there is none.
  if (kanban.get_record_by_id(id) !== card) return read_again();
  // Columns are compared by `data`, because a column's object can be replaced while its cards
  // stay. A deleted card gives no row, so its former column is reloaded with empty values.
  if (row && column_for(kanban, row)?.data === data) replace_record(kanban, card, row);
  else
    await kanban._reload_affected(
      kanban.columns.find(column => column.data === data),
      row ?? {},
    );
}

export function follow_card_form(kanban: KanbanScreen, form: Screen, column: KanbanColumn | undefined): void {
  const reload = (values: RecordValues) => in_background(kanban._reload_affected(column, values));
  follow_form(form, reload, ([changed]) => reload(changed?._values ?? {}));
}

export function move_field(kanban: KanbanScreen, from: number, to: number): void {
  // A copy, since the splices below change the list in place.
  const shown = [...kanban.visible_fields];
  if (from === to || !shown[from] || !shown[to]) return;
  // The inner splice runs first, so `to` is the field's final place: moving 0 to 2 in a, b, c
  // gives b, c, a.
  shown.splice(to, 0, ...shown.splice(from, 1));
  kanban.fields = in_order(kanban.fields, shown);
  // The new order shows at once, without waiting for the server.
  void kanban.persist_field_order(shown);
}

export async function save_field_order(
  kanban: KanbanScreen,
  fields: readonly { real_id: ViewId }[],
): Promise<unknown> {
  // A field without a `real_id` is left out but still counts: the ids 5, none, 8 give 5 the place
  // 0 and 8 the place 2.
  const places = fields.flatMap(({ real_id }, _idx) => (real_id ? [[real_id, { _idx }]] : []));
  if (!places.length) return;
  const body = { values: Object.fromEntries(places), order_change: true };
  return write_design(kanban, '/view_handler/update_view_fields', body);
}
