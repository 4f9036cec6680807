import { observable, runInAction, when } from 'mobx';
import { useEffect, useState } from 'react';

/** In ms after the last key: the user has stopped typing. */
const pause = 2500;
/** In ms: users need this long to notice a window that has opened by itself. */
const noticing = 800;

const typing = observable.box(false);
let timer: ReturnType<typeof setTimeout>;

/** Called for each key that the user presses in any text field. */
export function note_key() {
  clearTimeout(timer);
  runInAction(() => typing.set(true));
  timer = setTimeout(() => runInAction(() => typing.set(false)), pause);
}

/** True until the user has stopped typing. */
export const is_typing = (): boolean => typing.get();

/**
 * The state of a window. One that `interrupts` the user first waits until they stop typing, as it would take the focus.
 * Then it is "covered" for a moment: the next press is still meant for the screen below.
 */
export function useInterruption(interrupts: boolean) {
  const [state, set_state] = useState<'waiting' | 'covered' | 'ready'>(interrupts ? 'waiting' : 'ready');
  useEffect(() => {
    if (state === 'waiting')
      return when(
        () => !is_typing(),
        () => set_state('covered'),
      );
    if (state === 'covered') {
      const noticed = setTimeout(() => set_state('ready'), noticing);
      return () => clearTimeout(noticed);
    }
  }, [state]);
  return state;
}
