/** A detached copy of plain JSON. The phone's engine has no structured clone. */
export function plain_copy<T>(value: T): T {
  return value === undefined ? value : JSON.parse(JSON.stringify(value));
}
