/**
 * Shows each press before its work begins. The work can keep the screen from being drawn for half a second, and a quick
 * finger leaves the button within one frame. Then the user would see no sign of the press, and press again.
 */
let is_drawing = false;
let waiting: (() => void) | undefined;

function work_now() {
  const work = waiting;
  waiting = undefined;
  work?.();
}

/** Called when a button changes to its pressed look. React may need the first frame to render it. */
export function note_pressed_look() {
  // Two quick presses within one frame: both do their work at once, so that the second one finds what the first has
  // begun. Otherwise "Save" would save again.
  if (waiting) {
    is_drawing = false;
    return work_now();
  }
  is_drawing = true;
  requestAnimationFrame(() => requestAnimationFrame(() => (is_drawing = false)));
}

/** Runs the work of a press: at once if the pressed look is on the screen, otherwise after the next frame. */
export function after_pressed_look(work: () => void) {
  work_now();
  if (!is_drawing) return work();
  waiting = work;
  requestAnimationFrame(() => setTimeout(() => waiting === work && work_now()));
}
