interface Tile {
  colspan: number | false;
}

/** Distributes tiles over rows of `columns` columns. A tile that doesn't fit starts the next row. */
export function pack_rows<T extends Tile>(tiles: readonly T[], columns: number): T[][] {
  const rows: T[][] = [[]];
  let taken = 0;
  for (const tile of tiles) {
    const width = tile.colspan || 0;
    taken += width;
    if (taken <= columns) rows.at(-1)!.push(tile);
    else {
      rows.push([tile]);
      taken = width;
    }
  }
  return rows;
}

/** Minimum height of views that scroll in their tile: enough for a month with some events, or for some fields. */
const least_height = new Map([
  ['calendar', 560],
  ['form', 420],
  ['board', 420],
]);

/** Whether a view fills the height of its tile, and has no natural height. */
export const fills_height = (type: string) => least_height.has(type);

/** The height of a tile in points. A configured height up to 1 is a share of the window's height. */
export function tile_height(type: string, height: number, window_height: number): number {
  const wanted = height <= 1 ? height * window_height : height;
  // Leave part of the window to the board, so that a finger can still scroll it.
  const least = Math.min(least_height.get(type) ?? 0, window_height * 0.8);
  return Math.round(Math.max(wanted, least));
}
