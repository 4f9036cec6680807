import { runInAction } from 'mobx';
import type { Field } from '../../fields/field/field';
import type { Record } from '../../records/record/record';
import { shown_record, typed_since } from '../../records/record/replacing';
import { translated } from '../../session/language/translated';
import { is_session_over } from '../../session/session-owner';
import { is_selector } from '../screen/derived';
import type { SpreadsheetScreen } from '../spreadsheet';
import { is_blank } from './clipboard-text';

/** The message lists at most this many cells. */
const named_faults = 5;

/**
 * Writes text into a block of cells. Each field converts its own text. Cells that can't be converted keep their value
 * and are reported. Empty text leaves a cell as it is.
 */
export async function paste(
  screen: SpreadsheetScreen,
  start_row: number,
  start_column: number,
  lines: readonly (readonly string[])[],
): Promise<void> {
  if (screen.readonly) return;
  const columns = screen.visible_fields;
  const written: [Field, Record][] = [];
  const unread: string[] = [];
  // Find all records before the first wait, because the list may be sorted meanwhile.
  const rows = lines.flatMap((cells, offset) => {
    const record = cells.every(is_blank) ? undefined : row_at(screen, start_row + offset);
    return record ? { cells, record } : [];
  });
  for (const { cells, record } of rows) {
    // Go from left to right, because the options of a relation may depend on an earlier cell.
    for (const [index, text] of cells.entries()) {
      const field = columns[start_column + index];
      if (!field || is_selector(field) || is_blank(text)) continue;
      if (field.get_state_attrs(record).readonly) continue;
      const value = await read(field, text, record);
      if (is_session_over(screen)) return;
      if (value === undefined) unread.push(`${field.description}: ${text.trim()}`);
      else {
        runInAction(() => void field.set_value(value, record));
        written.push([field, record]);
      }
    }
  }
  const touched = new Map(rows.map(({ record }) => [record, shown_record(record)]));
  for (const [record, shown] of touched) if (shown !== record) shown.adopt_edits(record, typed_since(record));
  for (const [field, record] of written) screen.run_fill_on_change(field, [touched.get(record)!]);
  if (unread.length) tell(screen, unread);
  await screen.persist_filled_records([...touched.values()]);
}

/** The record in this row. Below the last row, adds a new record if the list allows it. */
function row_at({ data, allow_create }: SpreadsheetScreen, row: number): Record | undefined {
  return data.get_record_by_index(row) ?? (allow_create ? data.addRecord() : undefined);
}

/** If the options of a relation can't be loaded, treat the text as unreadable. The cell then keeps its value. */
const read = async (field: Field, text: string, record: Record): Promise<unknown> => {
  try {
    return await field.read_text(text, record);
  } catch {
    return undefined;
  }
};

function tell({ notifications, locale }: SpreadsheetScreen, unread: string[]): void {
  const text = translated(locale, "These cells can't be read and stay as they were:");
  const rest = unread.length - named_faults;
  const named = unread.slice(0, named_faults).join('; ');
  notifications.addSnack({ message: `${text} ${named}${rest > 0 ? `; +${rest}` : ''}`, level: 'warning' });
}
