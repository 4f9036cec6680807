/**
 * A list brings less of a record than a form shows. What the device has no copy of is unknown, which isn't the same as
 * empty. The mark goes along with copies of the values, and neither scripts nor requests see it.
 */
const fields = Symbol('fields that the device has');

interface Marked {
  [fields]?: ReadonlySet<string> | false;
}

/** The row comes from the device: of the fields that it doesn't name, only these are known to be empty. */
export function mark_copy<Row extends object>(row: Row, names: ReadonlySet<string>): Row {
  (row as Marked)[fields] = names;
  return row;
}
/** Of a row of the server's, everything is known. */
export function copy_mark(from: object, to: object) {
  (to as Marked)[fields] = (from as Marked)[fields];
}

export const is_copy = (values: object): boolean => !!(values as Marked)[fields];

export function is_unread(values: object, name: string): boolean {
  const known = (values as Marked)[fields];
  return !!known && !known.has(name) && !Object.hasOwn(values, name);
}
