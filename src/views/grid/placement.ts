import type { LayoutItem } from '../../../core/screens/types';

export interface Placement {
  /** Top edge of each item, by its key. */
  tops: ReadonlyMap<string, number>;
  /** Lowest edge of all. */
  height: number;
}

interface Span {
  x: number;
  w: number;
}

/** The columns that an item takes: a list made for more columns than there are must not lead off the screen. */
export function span_of({ x, w }: Span, cols: number): Span {
  const width = Math.max(1, Math.min(w, cols));
  return { x: Math.max(0, Math.min(x, cols - width)), w: width };
}

const overlap = (one: Span, other: Span) => one.x < other.x + other.w && one.x + one.w > other.x;

/**
 * Puts each item right below the lowest one above it that shares a column. Items of one row stand side by side;
 * only those that would cover each other stack, in their order. That holds for layouts whose items may overlap on a
 * desk screen, too: here nobody could reach the lower one.
 */
export function place(
  items: readonly LayoutItem[],
  height_of: (key: string) => number,
  cols: number,
): Placement {
  const placed: (Span & { bottom: number })[] = [];
  const tops = new Map<string, number>();
  let height = 0;
  for (const item of [...items].sort((one, other) => one.y - other.y)) {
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
