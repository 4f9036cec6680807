/** A detached copy of plain JSON. The phone's engine has no structured clone. */
export function plain_copy<T>(value: T): T {
  return value === undefined ? value : JSON.parse(JSON.stringify(value));
}

/** The value of a JSON text, or nothing when it can't be read. What is no text is a value already. */
export function read_json(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}
