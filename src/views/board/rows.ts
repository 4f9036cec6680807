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

/** A tile's height up to 1 is a part of the window's, above that it is in points. */
export const tile_height = (height: number, window_height: number) =>
  Math.round(height <= 1 ? height * window_height : height);
