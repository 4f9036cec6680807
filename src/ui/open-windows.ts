import { observable, runInAction } from 'mobx';
import { useEffect } from 'react';

const open = observable.box(0);

/** Somebody is choosing, writing or taking a photo in a window over the screen. */
export const is_window_open = (): boolean => open.get() > 0;

export function useOpenWindow(is_open: boolean) {
  useEffect(() => {
    if (!is_open) return;
    const count = (change: number) => runInAction(() => open.set(open.get() + change));
    count(1);
    return () => count(-1);
  }, [is_open]);
}
