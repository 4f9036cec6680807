/**
 * A list loads fewer fields of a record than a form. A field that the device has no copy of is unknown, not empty.
 * This mark names the known fields. It goes along with copies of the values, and neither scripts nor requests see it.
 */
const fields = Symbol('fields that the device has');

interface Marked {
  [fields]?: ReadonlySet<string> | false;
}

/** Marks a row that comes from the device. A missing field is empty if `names` contains it, otherwise unknown. */
export function mark_copy<Row extends object>(row: Row, names: ReadonlySet<string>): Row {
  (row as Marked)[fields] = names;
  return row;
}
/** Passes the mark on to a copy of the values. Rows of the server have none, because everything in them is known. */
export function copy_mark(from: object, to: object) {
  (to as Marked)[fields] = (from as Marked)[fields];
}

export const is_copy = (values: object): boolean => !!(values as Marked)[fields];

export function is_unread(values: object, name: string): boolean {
  const known = (values as Marked)[fields];
  return !!known && !known.has(name) && !Object.hasOwn(values, name);
}
