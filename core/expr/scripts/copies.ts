/**
 * Leaves the object's own members out of copies such as `{ ...connection }`. Call it at the end of the constructor. A
 * script of a view can make the app copy objects into a record's values, where the script may read and change them.
 */
export function leave_out_of_copies(object: object) {
  for (const name of Object.keys(object)) Object.defineProperty(object, name, { enumerable: false });
}
