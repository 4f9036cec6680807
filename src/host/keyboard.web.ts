/** The input that is typed in. */
export function focused_input(): Element | null {
  const { activeElement } = document;
  return activeElement?.matches('input, textarea') ? activeElement : null;
}

/** No bar of a browser is as high as a keyboard. */
const lowest_keyboard = 150;

/** A browser tells nothing of its keyboard but the room that it takes while something is typed in. */
export function watch_keyboard(report: (open: boolean) => void): () => void {
  const window_of_view = window.visualViewport ?? window;
  const room = () => window.visualViewport?.height ?? window.innerHeight;
  let [width, most] = [window.innerWidth, room()];
  const resized = () => {
    // A turned or resized window has another full height.
    if (window.innerWidth !== width) [width, most] = [window.innerWidth, room()];
    most = Math.max(most, room());
    const types = document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
    report(types && most - room() > lowest_keyboard);
  };
  window_of_view.addEventListener('resize', resized);
  return () => window_of_view.removeEventListener('resize', resized);
}
