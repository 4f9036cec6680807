import type { Field } from '../../../core/fields/field/field';
import type { ScreenLayout } from '../../../core/screens/layout';
import type { LayoutItem } from '../../../core/screens/types';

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

const known = new WeakMap<readonly Field[], CardGrid & { rows: CardCell[][] }>();

/** The cards of a list share one layout: it is worked out when the fields or the grid change, not for each card. */
export function shared_card_rows(grid: CardGrid, fields: readonly Field[]): CardCell[][] {
  const kept = known.get(fields);
  if (kept && kept.items === grid.items && kept.columns === grid.columns) return kept.rows;
  const rows = card_rows(grid, fields);
  known.set(fields, { ...grid, rows });
  return rows;
}
