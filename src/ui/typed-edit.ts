/**
 * Keeps the unfinished edit of the focused text field. An edit is finished when the user leaves the field: then a typed
 * number goes to the record, and scripts and the server react to the change. On a phone, pressing a button doesn't take
 * the focus from the field. So each touch finishes the edit (`App`), and each press (`Pressable`): Android's screen
 * reader presses without a touch. Then "Save" saves everything on the screen.
 */
let finish: (() => void) | undefined;

/** Called at each key press. Returns true for the first one of an edit. */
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
