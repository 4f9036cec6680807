import type { Field } from '../../../core/fields/field/field';
import type { ScreenLayout } from '../../../core/screens/layout';
import type { LayoutItem } from '../../../core/screens/types';

/** Height of the types that a card draws by their form widget: their value is no line of text. */
export const widget_heights = new Map([
  ['html', 100],
  ['binary', 50],
  ['divider', 50],
  ['group', 50],
  ['button', 50],
  ['attachment', 50],
]);

export const is_text = (field: Field) => !widget_heights.has(field.type);

/** A field in a row of a card. Both measures are columns. */
export interface CardCell {
  field: Field;
  /** Left empty before it. */
  gap: number;
  width: number;
}

export interface CardGrid {
  items: readonly LayoutItem[];
  columns: number;
}

/** The view's layout for phones, or the common one where it has none. */
export function card_grid(layout: ScreenLayout | undefined): CardGrid {
  const breakpoint = layout?.layouts['mobile'] ? 'mobile' : 'default';
  const columns = layout?.cols?.[breakpoint] || (breakpoint === 'mobile' ? 2 : 12);
  return { items: layout?.layouts[breakpoint] ?? [], columns };
}

/** Rows of cells in reading order. Fields that the layout doesn't place follow, each in a row of its own. */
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
    .map(([, line]) => {
      let cursor = 0;
      return line
        .sort((one, other) => one.x - other.x)
        .map((item): CardCell => {
          const gap = Math.max(0, item.x - cursor);
          cursor += gap;
          const width = Math.max(0, Math.min(item.w, columns - cursor));
          cursor += width;
          return { field: by_name.get(item.i)!, gap, width };
        });
    });
  const rest = fields.filter(({ original_name }) => !placed.has(original_name));
  return [...rows, ...rest.map(field => [{ field, gap: 0, width: columns }])];
}

/** The fields that make up a card's title, as in "{number} - {party.rec_name}". */
const title_fields = (template: string | undefined) =>
  new Set(Array.from(template?.matchAll(/\{(\w+)(?:\.rec_name)?\}/g) ?? [], ([, name]) => name));

/** Without the rows that would only say the card's title again. */
export function without_title(rows: CardCell[][], template: string | undefined): CardCell[][] {
  const titled = title_fields(template);
  const left = rows.filter(row => !row.every(({ field }) => titled.has(field.original_name)));
  return left.length ? left : rows;
}

/** The first row, where it is a single value in words. */
export function lead_of([first]: CardCell[][]): Field | undefined {
  const field = first?.length === 1 ? first[0].field : undefined;
  return field && is_text(field) && field.type !== 'boolean' ? field : undefined;
}

/** On a tablet, fields that would each have the whole width stand two in a row. */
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

/** With large letters, each field has a row of its own. */
export const whole_rows = (rows: CardCell[][], columns: number): CardCell[][] =>
  rows.flat().map(({ field }) => [{ field, gap: 0, width: columns }]);
