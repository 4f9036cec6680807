/** A deep copy of plain JSON. The phone's JavaScript engine has no `structuredClone`. */
export function plain_copy<T>(value: T): T {
  return value === undefined ? value : JSON.parse(JSON.stringify(value));
}

/** Parses a JSON text. Undefined when it is invalid. A value that isn't a text is returned as it is. */
export function read_json(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}
