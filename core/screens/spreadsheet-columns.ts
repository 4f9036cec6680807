/*
 * Keeps the widths and the order of a grid's columns while its design is edited. A change is
 * applied to the fields at once and left in `screen.columns_map_args`, from where saving takes it
 * later and writes it as percentages. Column positions are indexes into `screen.visible_fields`,
 * so they are only valid as long as that list stays the same. Reordering works on `screen.fields`
 * instead, which also holds the hidden fields.
 */
import type { Field } from '../fields/field/field';
import { write_design } from '../session/requests/design-write';
import { Failure } from '../session/requests/failures';
import { is_selector } from './screen/derived';
import type { SpreadsheetScreen } from './spreadsheet';

/** For each column position: the width, or a function that computes it from the available width. */
export type ColumnsMap = { [position: string]: number | ((available: number) => number) };

export interface ColumnsChange {
  columns_map: ColumnsMap;
  width: number;
  order_change: boolean;
}

/** Space in pixels that the grid needs besides its columns. */
const GRID_MARGIN = 20;

/**
 * Only functions get the margin: with a width of 980 they are called with 1000, while a plain
 * number is returned as it is.
 */
function in_pixels(value: ColumnsMap[string], width: number): number {
  return typeof value === 'function' ? value(width + GRID_MARGIN) : value;
}

export function set_changed(
  screen: SpreadsheetScreen,
  columns_map: ColumnsMap,
  width: number,
  order_change: boolean,
): void {
  const { editor } = screen;
  if (!editor || !editor.design_mode) return;
  const pending = editor.get_pending_change(screen, 'save_columns_layout');
  // The new arguments don't contain the earlier ones, so a move that is still pending must be
  // carried over. Otherwise resizing a column after moving one would reset `order_change` to
  // false.
  const moved = !!pending && 'order_change' in pending.args && !!pending.args.order_change;
  const args = { columns_map, width, order_change: order_change || moved };
  screen.columns_map_args = args;
  screen.update_fields_width(columns_map, width);
  editor.add_pending_change(screen, 'save_columns_layout', args, false, true);
}

export function update_widths(screen: SpreadsheetScreen, columns_map: ColumnsMap, width: number): void {
  for (const [position, value] of Object.entries(columns_map)) {
    const field = screen.visible_fields[Number(position)];
    if (field?.id) field.width = in_pixels(value, width);
  }
}

export async function save_layout(screen: SpreadsheetScreen): Promise<unknown> {
  const { columns_map = {}, width = 0, order_change = false } = screen.columns_map_args;
  const values: { [field_id: string]: object } = {};
  const metrics: typeof values = {};
  for (const [position, value] of Object.entries(columns_map)) {
    const field = screen.visible_fields[Number(position)];
    // The share is taken of the width without the margin and rounded up: 250 pixels of 980 are
    // 25.5 %, saved as 26%.
    const percentage = `${Math.ceil((in_pixels(value, width) * 100) / width)}%`;
    const _idx = Number(position);
    // Metrics are saved under their own ids in a separate map. Other columns need a positive
    // `real_id`, or they are left out.
    if (field?.metric_id) metrics[field.metric_id] = { column_width: percentage, _idx };
    else if (Number(field?.real_id) > 0) values[field.real_id] = { default_width_expr: percentage, _idx };
  }
  // Without metrics, the spread gets 0 and adds nothing, so the body has no `metrics` key.
  const body = { values, order_change, ...(Object.keys(metrics).length && { metrics }) };
  const answer = await write_design(screen, '/view_handler/update_view_fields', body);
  if (answer instanceof Failure) return false;
  screen.notifications.addSnack({ message: 'Vista Actualizada', persistant: false });
  if (screen.editor) screen.editor.remove_draft_operation('columns_change');
  // An answer of null or undefined becomes true, because false stands for a failed write.
  return answer ?? true;
}

/** Positions include the selection column. Hidden fields keep their places. */
export function move(screen: SpreadsheetScreen, from: number, to: number): void {
  if (from === to) return;
  const shown = screen.visible_fields.filter(field => !is_selector(field));
  // Position 0 is the selection column, which was filtered out, hence the - 1. Moving 1 to 3 in A,
  // B, C takes out A and inserts it at index 2: B, C, A.
  const [moved] = shown.splice(from - 1, 1);
  if (!moved) return;
  shown.splice(to - 1, 0, moved);
  screen.fields = in_order(screen.fields, shown);
}

/** Puts the given fields into a new order. All others keep their places. */
export function in_order(fields: readonly Field[], ordered: readonly Field[]): Field[] {
  // Each place of a given field takes the next one in the new order: A, hidden, B, C with the
  // order C, A, B becomes C, hidden, A, B. `ordered` must hold fields from `fields` only, without
  // duplicates, or some would be lost.
  const places = new Set(ordered);
  const next = ordered.values();
  return fields.map(field => (places.has(field) ? next.next().value! : field));
}
