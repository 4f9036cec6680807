import { is_object } from './answers';

type Name<T> = keyof T & string;

/**
 * One row from outside as screens can draw it: what should be a text is one, and what should be a list. Other values,
 * null too, are left out, for one of them would take the whole page. Sound rows stay the same objects.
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

/** The same for a whole list, without what is no row. */
export const sound_rows = <T extends object>(
  rows: unknown,
  texts: readonly Name<T>[],
  lists?: readonly Name<T>[],
): T[] => (Array.isArray(rows) ? rows.filter(is_object).map(row => sound_row(row as T, texts, lists)) : []);
