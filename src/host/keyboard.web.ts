/** The focused text input. */
export function focused_input(): Element | null {
  const { activeElement } = document;
  return activeElement?.matches('input, textarea') ? activeElement : null;
}

/** In pixels: a smaller loss of height isn't a keyboard, but one of the browser's bars. */
const lowest_keyboard = 150;

/** Browsers don't report the keyboard. It counts as open when a text field has the focus and the page got lower. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const window_of_view = window.visualViewport ?? window;
  const room = () => window.visualViewport?.height ?? window.innerHeight;
  let [width, most] = [window.innerWidth, room()];
  const resized = () => {
    // After a rotation or resize, the full height is another one.
    if (window.innerWidth !== width) [width, most] = [window.innerWidth, room()];
    most = Math.max(most, room());
    const types = document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
    report(types && most - room() > lowest_keyboard);
  };
  window_of_view.addEventListener('resize', resized);
  return () => window_of_view.removeEventListener('resize', resized);
}
