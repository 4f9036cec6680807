interface Tile {
  colspan: number | false;
}

/** Fills rows of so many columns. A tile that doesn't fit the row begins the next one. */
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

/** What scrolls by itself needs room to be worked in: a month with the events of a day, some fields of a form. */
const least_height = new Map([
  ['calendar', 560],
  ['form', 420],
  ['board', 420],
]);

/** Whether a view fills the height that it gets, and has none of its own. */
export const fills_height = (type: string) => least_height.has(type);

/** A tile's height up to 1 is a part of the window's, above that it is in points. */
export function tile_height(type: string, height: number, window_height: number): number {
  const wanted = height <= 1 ? height * window_height : height;
  // The board around it stays within reach of a finger.
  const least = Math.min(least_height.get(type) ?? 0, window_height * 0.8);
  return Math.round(Math.max(wanted, least));
}
