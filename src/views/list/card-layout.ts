import { type_of } from '../../../core/expr/field-types';
import type { Field } from '../../../core/fields/field/field';
import type { ScreenLayout } from '../../../core/screens/layout';
import type { LayoutItem } from '../../../core/screens/types';
import { fieldTypeWidgets } from '../widgets/tables';

/** Whether a card shows the value as a line of text. It draws the others by their form widget. */
export const is_text = ({ type }: Field) => !fieldTypeWidgets.get(type)?.card_height;

/** A field in a row of a card. `gap` and `width` are numbers of columns. */
export interface CardCell {
  field: Field;
  /** Empty columns before the field. */
  gap: number;
  width: number;
}

export interface CardGrid {
  items: readonly LayoutItem[];
  columns: number;
}

/** The view's layout for phones, or else its default layout. */
export function card_grid(layout: ScreenLayout | undefined): CardGrid {
  const breakpoint = layout?.layouts['mobile'] ? 'mobile' : 'default';
  const columns = layout?.cols?.[breakpoint] || (breakpoint === 'mobile' ? 2 : 12);
  return { items: layout?.layouts[breakpoint] ?? [], columns };
}

/** Arranges fields in rows, in reading order. Fields without a place in the layout follow, each in a row of its own. */
export function card_rows({ items, columns }: CardGrid, fields: readonly Field[]): CardCell[][] {
  const by_name = new Map(fields.map(field => [field.original_name, field]));
  const lines = new Map<number, LayoutItem[]>();
  for (const item of items) {
    if (!by_name.has(item.i)) continue;
    const line = lines.get(item.y);
    if (line) line.push(item);
    else lines.set(item.y, [item]);
  }
  const placed = new Set(items.map(({ i }) => i));
  const rows = [...lines.entries()]
    .sort(([one], [other]) => one - other)
    .flatMap(([, line]) => {
      const cells: CardCell[][] = [[]];
      let cursor = 0;
      for (const item of line.sort((one, other) => one.x - other.x)) {
        let x = Math.max(item.x, cursor);
        // The layout may be made for more columns than a phone has. A field beyond the last one begins another row.
        if (x >= columns) {
          if (cursor) cells.push([]);
          x = cursor = 0;
        }
        const width = Math.min(item.w, columns - x);
        cells.at(-1)!.push({ field: by_name.get(item.i)!, gap: x - cursor, width });
        cursor = x + width;
      }
      return cells;
    });
  const rest = fields.filter(({ original_name }) => !placed.has(original_name));
  return [...rows, ...rest.map(field => [{ field, gap: 0, width: columns }])];
}

/**
 * Whether the plain value reads like the text in the field's row. For other types, a title has an id, a code or the time in
 * UTC.
 */
function is_readable(type: string): boolean {
  const { holds } = type_of(type);
  return holds === 'text' || holds === 'whole number';
}

/** Whether a title template such as "{number} - {party.rec_name}" shows the field as its row would. */
const is_in_title = (template: string, { original_name, filter_type }: Field) =>
  template.includes(`{${original_name}.rec_name}`) ||
  (is_readable(filter_type) && template.includes(`{${original_name}}`));

/** Removes rows whose fields the card's title already shows. */
export function without_title(rows: CardCell[][], template: string | undefined): CardCell[][] {
  if (!template) return rows;
  const left = rows.filter(row => !row.every(({ field }) => is_in_title(template, field)));
  return left.length ? left : rows;
}

/** The field of the first row, if that row contains only this field and its value is a text. */
export function lead_of([first]: CardCell[][]): Field | undefined {
  const field = first?.length === 1 ? first[0].field : undefined;
  return field && is_text(field) && field.type !== 'boolean' ? field : undefined;
}

/** For tablets: puts two full-width fields in one row. */
export function paired(rows: CardCell[][], columns: number): CardCell[][] {
  const fills = (row: CardCell[] | undefined) =>
    row?.length === 1 && row[0].width === columns && is_text(row[0].field);
  const pairs: CardCell[][] = [];
  for (let at = 0; at < rows.length; at++) {
    const [row, next] = [rows[at], rows[at + 1]];
    if (!fills(row)) pairs.push(row);
    else {
      const cells = fills(next) ? [row[0], next[0]] : [row[0]];
      pairs.push(cells.map(cell => ({ ...cell, width: columns / 2 })));
      at += cells.length - 1;
    }
  }
  return pairs;
}

/** For large text: gives each field a row of its own. */
export const whole_rows = (rows: CardCell[][], columns: number): CardCell[][] =>
  rows.flat().map(({ field }) => [{ field, gap: 0, width: columns }]);
