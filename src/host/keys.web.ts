interface KeyPress {
  key: string;
  currentTarget: HTMLElement;
  preventDefault(): void;
}

/** Props that call a function for each named key. Enter needs no entry on a pressable, nor does Space on a button. */
export const on_keys = (keys: { [name: string]: () => void }): object => ({
  onKeyDown(event: KeyPress) {
    const act = Object.hasOwn(keys, event.key) && keys[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  },
});

/** Props that make Space press a control, as Enter does. React Native for Web does that only for buttons. */
export const space_presses: object = {
  onKeyDown(event: KeyPress & { target: unknown }) {
    if (event.key !== ' ' || event.target !== event.currentTarget) return;
    event.preventDefault();
    event.currentTarget.click();
  },
};

/** Props for the app's root view. Text fields keep the event from their parents, so it is taken on its way down. */
export const on_typing = (typed: () => void): object => ({ onKeyDownCapture: typed });

/** Props for a container: the up and down keys move the focus between its controls of one role. */
export const arrow_keys = (role: string): object => ({
  onKeyDown(event: KeyPress) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const controls = [...event.currentTarget.querySelectorAll<HTMLElement>(`[role="${role}"]`)];
    const place = controls.indexOf(document.activeElement as HTMLElement);
    controls[place < 0 ? 0 : place + step]?.focus();
  },
});

/** Focuses the selected control of a role inside a view, or else the first one. */
export function focus_within(view: unknown, role: string, options?: FocusOptions): void {
  const controls = [
    ...((view as HTMLElement | null)?.querySelectorAll<HTMLElement>(`[role="${role}"]`) ?? []),
  ];
  const chosen = controls.find(control => control.getAttribute('aria-selected') === 'true');
  (chosen ?? controls[0])?.focus(options);
}

/** Whether a focus event comes from inside this view. React also passes on those of windows that it has opened. */
export function is_focus_inside(event: object): boolean {
  const { currentTarget, target } = event as { currentTarget: Node; target: Node };
  return currentTarget.contains(target);
}

/** Call it when a window opens. The returned function gives the focus back, unless another element has it by then. */
export function remember_focus(): () => void {
  const before = document.activeElement;
  return () =>
    queueMicrotask(() => {
      const now = document.activeElement;
      // An element that has become inert keeps the focus for a moment.
      const is_free = !now || now === document.body || !!now.closest('[inert]');
      if (before instanceof HTMLElement && is_free) before.focus();
    });
}

/** Selects the text of an input when it gets the focus, so that typing replaces it. */
export function select_all({ target }: { target: unknown }): void {
  const input = target as HTMLInputElement;
  let typed = false;
  input.addEventListener('input', () => (typed = true), { once: true });
  input.select();
  // On a press, the browser places the cursor after the focus event, so select again. The user may already type.
  setTimeout(() => {
    if (!typed && document.activeElement === input) input.select();
  });
}
/** Selects the text of an input again: it loses its selection when the app replaces its text. */
export const select_again = (input: unknown, _text: string): void => (input as HTMLInputElement).select();
