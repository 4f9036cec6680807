interface KeyPress {
  key: string;
  currentTarget: HTMLElement;
  preventDefault(): void;
}

/** What a control does on a key. Spread it over a pressable: Enter, and Space on buttons, press it anyway. */
export const on_keys = (keys: { [name: string]: () => void }): object => ({
  onKeyDown(event: KeyPress) {
    const act = Object.hasOwn(keys, event.key) && keys[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  },
});

/** Space presses what it is spread over, as Enter does. Pressables by themselves know that key on buttons alone. */
export const space_presses: object = {
  onKeyDown(event: KeyPress & { target: unknown }) {
    if (event.key !== ' ' || event.target !== event.currentTarget) return;
    event.preventDefault();
    event.currentTarget.click();
  },
};

/** Up and down move the focus between the controls of one role below the view it is spread over. */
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

/** Puts the focus on the chosen control of a role below a view, or on the first one. */
export function focus_within(view: unknown, role: string, options?: FocusOptions): void {
  const controls = [
    ...((view as HTMLElement | null)?.querySelectorAll<HTMLElement>(`[role="${role}"]`) ?? []),
  ];
  const chosen = controls.find(control => control.getAttribute('aria-selected') === 'true');
  (chosen ?? controls[0])?.focus(options);
}

/** Whether the focus went to something inside a view: what happens in a window that it has opened reaches it too. */
export function holds_focus(event: object): boolean {
  const { currentTarget, target } = event as { currentTarget: Node; target: Node };
  return currentTarget.contains(target);
}

/** For a window that opens: gives the focus back to where it was, unless somebody has taken it by then. */
export function remember_focus(): () => void {
  const before = document.activeElement;
  return () =>
    queueMicrotask(() => {
      const now = document.activeElement;
      // What is inert loses the focus a little later.
      const is_free = !now || now === document.body || !!now.closest('[inert]');
      if (before instanceof HTMLElement && is_free) before.focus();
    });
}

/** Selects what an input holds when it gets the focus, so that typing replaces it. */
export function select_all({ target }: { target: unknown }): void {
  const input = target as HTMLInputElement;
  let typed = false;
  input.addEventListener('input', () => (typed = true), { once: true });
  input.select();
  // A press puts its cursor after the focus has come. By then somebody quick may have typed.
  setTimeout(() => {
    if (!typed && document.activeElement === input) input.select();
  });
}
/** A text that is replaced loses its selection. */
export const select_again = (input: unknown, _text: string): void => (input as HTMLInputElement).select();
