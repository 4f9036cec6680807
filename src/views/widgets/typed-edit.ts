/**
 * What was typed is an edit once its field is left: then numbers become values, and scripts and the server answer. On
 * the phone, pressing a button leaves no field: the app's root ends the edit at each touch, so that "Save" saves what
 * is on the screen and what follows from it.
 */
let finish: (() => void) | undefined;

/** Answers whether this is the first key of the edit. */
export function hold_typed_edit(finisher: () => void): boolean {
  const is_first = !finish;
  finish = finisher;
  return is_first;
}

export function finish_typed_edit() {
  const finisher = finish;
  finish = undefined;
  finisher?.();
}
