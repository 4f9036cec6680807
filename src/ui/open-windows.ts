import { observable, runInAction } from 'mobx';
import { useEffect } from 'react';

const open = observable.box(0);

/** True while a window lies over the screen: the user may be choosing, writing or taking a photo in it. */
export const is_window_open = (): boolean => open.get() > 0;

export function useOpenWindow(is_open: boolean) {
  useEffect(() => {
    if (!is_open) return;
    const count = (change: number) => runInAction(() => open.set(open.get() + change));
    count(1);
    return () => count(-1);
  }, [is_open]);
}
