import { is_object } from './answers';

type Name<T> = keyof T & string;

/**
 * Makes a row from outside safe to draw. Members in `texts` become texts, and wrong values, null too, are removed,
 * because one of them could break the whole page. A row without faults is given back as it is.
 */
export function sound_row<T extends object>(
  row: T,
  texts: readonly Name<T>[],
  lists: readonly Name<T>[] = [],
): T {
  const mended: Partial<{ [name in Name<T>]: unknown }> = {};
  const look = (names: readonly Name<T>[], is_sound: (value: unknown) => boolean) => {
    for (const name of names) {
      const value = row[name];
      if (value === undefined || is_sound(value)) continue;
      mended[name] = typeof value === 'number' && names === texts ? String(value) : undefined;
    }
  };
  look(texts, value => typeof value === 'string');
  look(lists, Array.isArray);
  return Object.keys(mended).length ? { ...row, ...mended } : row;
}

/** Applies `sound_row` to a list, and removes entries that aren't objects. */
export const sound_rows = <T extends object>(
  rows: unknown,
  texts: readonly Name<T>[],
  lists?: readonly Name<T>[],
): T[] => (Array.isArray(rows) ? rows.filter(is_object).map(row => sound_row(row as T, texts, lists)) : []);
