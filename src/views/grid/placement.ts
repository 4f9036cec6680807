import type { LayoutItem } from '../../../core/screens/types';

export interface Placement {
  /** Top edge of each item, by its key. */
  tops: ReadonlyMap<string, number>;
  /** Total height of the grid. */
  height: number;
}

interface Span {
  x: number;
  w: number;
}

/** The columns of an item. Layouts can be made for more columns than there are, so keep the item inside the grid. */
export function span_of({ x, w }: Span, cols: number): Span {
  const width = Math.max(1, Math.min(w, cols));
  return { x: Math.max(0, Math.min(x, cols - width)), w: width };
}

const overlap = (one: Span, other: Span) => one.x < other.x + other.w && one.x + one.w > other.x;

/**
 * Places each item, in the order given, directly below the lowest one that shares a column. Items of one row are side by
 * side. If items of a layout overlap, they are stacked, because on a phone nobody could reach the lower one.
 */
export function place(
  items: readonly LayoutItem[],
  height_of: (key: string) => number,
  cols: number,
): Placement {
  const placed: (Span & { bottom: number })[] = [];
  const tops = new Map<string, number>();
  let height = 0;
  for (const item of items) {
    const span = span_of(item, cols);
    const above = placed.filter(other => overlap(span, other));
    const top = Math.max(0, ...above.map(({ bottom }) => bottom));
    const bottom = top + height_of(item.i);
    tops.set(item.i, top);
    placed.push({ ...span, bottom });
    height = Math.max(height, bottom);
  }
  return { tops, height };
}

/**
 * Sorts items as people read them: row by row, as a phone draws them. In the layout itself, the row of an item depends on
 * the heights of those above it on a desktop.
 */
export function in_reading_order(items: readonly LayoutItem[], cols: number): LayoutItem[] {
  const sorted = [...items].sort((one, other) => one.y - other.y || one.x - other.x);
  const { tops } = place(sorted, () => 1, cols);
  return sorted.sort((one, other) => tops.get(one.i)! - tops.get(other.i)! || one.x - other.x);
}
