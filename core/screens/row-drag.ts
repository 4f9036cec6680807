import { is_one2many } from '../records/record/field-index';
import type { Record } from '../records/record/record';
import type { SpreadsheetScreen } from './spreadsheet';

export type RowDrag = Pick<SpreadsheetScreen, 'current_row_map' | 'switching_row'>;

/** The row that the dragged row would replace, and the direction of the drag. */
export function drag_target(
  screen: SpreadsheetScreen,
  position: number,
  moved: number,
): [number, 'up' | 'down'] | undefined {
  const down = moved > 0;
  const y = Math.max(position * screen.row_height + moved, 0);
  const half = screen.row_height / 2;
  const passed = Object.entries(screen.current_row_map || {})
    .filter(([row, { top }]) =>
      down ? Number(row) > position && top <= y + half : Number(row) < position && top >= y - half,
    )
    .map(([row]) => Number(row));
  if (!passed.length) return undefined;
  return down ? [Math.max(...passed), 'down'] : [Math.min(...passed), 'up'];
}

/** Stores the new position of a row. In a one-to-many list, the row is saved later with its record. */
export function keep_position(
  screen: SpreadsheetScreen,
  record: Record,
  position: number,
): Promise<unknown> | undefined {
  const { records, has_more_pages } = screen.data;
  if (!screen.field_instance || !is_one2many(screen.field_instance)) {
    return screen.reorder_record(record, {
      before: records[position - 1],
      after: records[position + 1],
      to_end: position === records.length - 1 && has_more_pages,
    });
  }
  records.forEach((row, place) => {
    if (typeof row.id !== 'number' || row._original_idx === place) return;
    row.set_value(screen.sequence_fname, place);
    row._original_idx = place;
  });
  return undefined;
}
