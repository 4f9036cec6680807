/*
 * Copies the value of one cell to other rows of a spreadsheet, offers this in the cell menu, saves
 * the changed rows and writes rows to the clipboard as text. A drag and the menu both end in fill,
 * which changes records in memory and returns those it changed, so that the caller can save them.
 * A drag works with row positions at once, while the menu holds on to records because time may
 * pass before the user answers. The state of a drag lives on the screen, and the functions here
 * reach one another mostly through the screen's methods.
 */
import { runInAction } from 'mobx';
import { BinaryField } from '../../fields/binary';
import type { Field } from '../../fields/field/field';
import type { ContextMenuOption } from '../../fields/types';
import { has_changes } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { shown_record } from '../../records/record/replacing';
import { save_in_turn } from '../../records/record/runs';
import { translated } from '../../session/language/translated';
import { ask_person } from '../../session/notices/questions';
import { in_background } from '../../session/requests/background';
import { is_session_over } from '../../session/session-owner';
import { may_change } from '../may-change';
import { refuse_without_action } from '../screen/save';
import type { SpreadsheetScreen } from '../spreadsheet';

/**
 * With empty, targets that already have a value are left alone.
 */
type FillMode = 'all' | 'empty';
export type FillDirection = 'up' | 'down';

export interface CellPosition {
  columnIndex: number;
  rowIndex: number;
}
export interface FillOptions {
  field?: Field;
  source_row: number;
  target_rows: readonly number[];
  mode?: FillMode;
}
export interface Cell extends CellPosition {
  field?: Field;
  record: Record;
}

/**
 * The current row may lie above or below the source row. If both are equal, ending the drag fills
 * nothing.
 */
export interface FillDrag {
  columnIndex: number;
  source_row: number;
  current_row: number;
}

/** Copies a value to other rows without saving them. Returns the changed records. */
export function fill_column(
  screen: SpreadsheetScreen,
  field: Field | undefined,
  source_row: number,
  target_rows: readonly number[],
  mode: FillMode,
): Record[] {
  const { records } = screen.data;
  // Positions without a record, such as one past the last row, are dropped.
  const targets = target_rows.flatMap(row => records[row] ?? []);
  return fill(screen, field, records[source_row], targets, mode);
}

function fill(
  screen: SpreadsheetScreen,
  field: Field | undefined,
  source: Record | undefined,
  targets: readonly Record[],
  mode: FillMode,
): Record[] {
  if (!source || !field || screen.readonly) return [];
  const { name } = field;
  // Some fields keep a second value under data_name, which has to travel with the first. If the
  // copied value is null, the second becomes null too, so a target doesn't keep one that belonged
  // to its old value.
  const companion = 'data_name' in field && String(field.data_name);
  const value = source.get_value(name) ?? null;
  const values = {
    [name]: value,
    ...(companion && { [companion]: value && (source.get_value(companion) ?? null) }),
  };
  // The source is skipped here because the range of a drag includes its row. Each target is
  // checked on its own, as one record may allow the change and another not.
  const changed = targets.filter(
    record =>
      record !== source && may_change(record, field) && !(mode === 'empty' && field.has_value(record)),
  );
  // Components that draw all rows redraw only once.
  runInAction(() => {
    for (const record of changed) {
      // Files go through copy_file instead of having their value set. The other records each get
      // their own values object, though an object inside it would be shared.
      if (field instanceof BinaryField) field.copy_file(source, record);
      else record.set_values({ ...values });
    }
  });
  // Handlers run after the whole fill, so they see the new value in each changed row.
  screen.run_fill_on_change(field, changed);
  return changed;
}

/** The selected rows if the source is one of them, otherwise all rows above or below it, nearest first. */
export function fill_targets(
  screen: SpreadsheetScreen,
  source_row: number,
  direction: FillDirection,
): number[] {
  const { records } = screen.data;
  const source = records[source_row];
  const selected = screen.selected_records;
  if (source && selected.length > 1 && selected.includes(source)) {
    // The direction doesn't matter for a selection. Selected records that are no longer in the
    // list have position -1 and drop out.
    return selected.map(record => records.indexOf(record)).filter(row => row >= 0 && row !== source_row);
  }
  const rows = [...records.keys()];
  // Going up from row 3 gives 2, 1, 0. Without the lower limit of 0, a source row of -1 would make
  // slice count from the end and return nearly all rows.
  return direction === 'down' ? rows.slice(source_row + 1) : rows.slice(0, Math.max(0, source_row)).reverse();
}

export function ask_and_fill(
  screen: SpreadsheetScreen,
  field: Field,
  source_row: number,
  direction: FillDirection,
): void {
  // Remember the records, not their positions: the list may be sorted before the user answers.
  const { records } = screen.data;
  const source = records[source_row];
  const targets = screen.get_fill_targets({ source_row, direction }).flatMap(row => records[row] ?? []);
  if (!source || !targets.length) return;
  const t = (text: string) => translated(screen.locale, text);
  const fill_in = (mode: FillMode) => () => {
    // A record may have been replaced in the list since the question was asked, so source and
    // targets are exchanged for the ones shown now. The fill then checks again which of them may
    // change.
    const [from, ...to] = [source, ...targets].map(shown_record);
    const changed = fill(screen, field, from, to, mode);
    in_background(screen.persist_filled_records(changed));
    // Counts the rows that really changed, which may be fewer than the targets.
    const message = `${t('Filled')} ${changed.length} ${t('rows on this page')}`;
    screen.notifications.addSnack({ message, persistant: false });
  };
  // With no value to lose there is nothing to ask.
  if (!targets.some(record => field.has_value(record))) {
    fill_in('all')();
    return;
  }
  ask_person(
    screen.connection,
    'Some cells already have values. How do you want to copy ?',
    [
      ['Only empty cells', 'secondary', fill_in('empty')],
      ['Replace all values', 'primary', fill_in('all')],
    ],
    { html: true, back: true },
  );
}

/** Saves changed rows one after another. Does nothing in an embedded list, whose rows are saved with their record. */
export async function persist(screen: SpreadsheetScreen, records: readonly Record[]): Promise<void> {
  // Records without changes are left out, so no request is made for them.
  const changed = screen.auto_save ? records.filter(has_changes) : [];
  if (!changed.length) return;
  const save = screen.default_save_action;
  if (!save) return void refuse_without_action(screen);
  await save_in_turn(screen, changed, async record => {
    await save.execute_and_wait([record]);
    // Looked up after each save, because the session may end while a save is waiting.
    return !is_session_over(screen);
  });
}

export function run_on_change(screen: SpreadsheetScreen, field: Field, records: readonly Record[]): void {
  // With auto_save no handlers are run from here. The others are called once for each changed
  // record, with its new value.
  if (screen.auto_save) return;
  for (const record of records) field.custom_on_change({ value: field.get_value(record), record });
}

export function end_drag(screen: SpreadsheetScreen): void {
  const drag = screen.fill_drag;
  // The drag is read before it is cancelled, because cancelling clears it. It is cancelled first
  // of all so that it ends even when nothing is filled.
  screen.cancel_fill_drag();
  if (!drag || drag.current_row === drag.source_row) return;
  const { source_row, current_row } = drag;
  const field = screen.visible_fields[drag.columnIndex];
  if (!field) return;
  const first = Math.min(source_row, current_row);
  // Builds the rows from the upper to the lower one, both included. Dragging from 4 up to 2 gives
  // first 2 and length 3, so 2, 3, 4, and fill then skips 4 as the source.
  const target_rows = Array.from(
    { length: Math.abs(source_row - current_row) + 1 },
    (_, index) => first + index,
  );
  in_background(screen.persist_filled_records(screen.fill_column({ field, source_row, target_rows })));
}

export function cell_menu(screen: SpreadsheetScreen, cell: Cell): ContextMenuOption[] {
  const { field, columnIndex, record } = cell;
  if (!field) return [];
  const own = field.get_context_menu_options(record, screen);
  // Where the cell can't be changed, or while the screen is being designed, the field's own
  // options remain.
  if ((screen.editor && screen.editor.design_mode) || !may_change(record, field)) return own;
  const copy = (label: string, icon: string, direction: FillDirection): ContextMenuOption => ({
    label: translated(screen.locale, label),
    icon: { name: icon },
    // The row may have moved since the menu was opened.
    action: () => {
      const source_row = screen.data.records.indexOf(shown_record(record));
      // If the record has left the list its position is -1, and the click does nothing.
      if (source_row >= 0) screen.copy_fill_menu({ field, columnIndex, source_row, direction });
    },
  });
  return [copy('Copy up', 'arrow-up-to-line', 'up'), copy('Copy down', 'arrow-down-to-line', 'down'), ...own];
}

/**
 * Passing false takes the records of the list, or the visible fields.
 */
export async function copy(
  screen: SpreadsheetScreen,
  records: readonly Record[] | false = false,
  fields: readonly Field[] | false = false,
): Promise<void> {
  const rows = records || screen.data.records;
  const columns = fields || screen.fields.filter(({ visible }) => visible);
  try {
    // Rows are joined with the line break that read_cells splits on, so the text can be pasted
    // back. Where the browser offers no clipboard at all, the access throws and ends in the same
    // message as a refusal.
    await navigator.clipboard.writeText(rows.map(record => record.get_string_value(columns)).join('\r\n'));
    screen.notifications.addSnack({ message: 'Copied to clipboard', persistant: false });
  } catch {
    // Browsers allow copying only after a click, and only if the user has not blocked it.
    const message = translated(screen.locale, 'The browser did not allow copying.');
    screen.notifications.addSnack({ message, level: 'error' });
  }
}
