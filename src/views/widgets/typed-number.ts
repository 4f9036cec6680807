/**
 * A number becomes a value when its field is left. On the phone, pressing a button leaves no field: the app's root
 * writes the number at each touch, so that "Save" saves what is on the screen.
 */
let write: (() => void) | undefined;

/** Answers whether this is the first key since the last writing. */
export function hold_typed_number(writer: () => void): boolean {
  const is_first = !write;
  write = writer;
  return is_first;
}

export function write_typed_number() {
  const writer = write;
  write = undefined;
  writer?.();
}
