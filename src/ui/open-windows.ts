import { observable, runInAction } from 'mobx';
import { useEffect, useLayoutEffect } from 'react';
import { Keyboard } from 'react-native';
import { finish_typed_edit } from './typed-edit';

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

/**
 * Closes the keyboard when a window of the phone opens: iOS keeps it in front of the window. A layout effect runs before
 * a field of the window takes the focus. Browsers need no such call, as they move the focus into the window.
 */
export function useClosedKeyboard(is_open: boolean) {
  useLayoutEffect(() => {
    if (!is_open) return;
    finish_typed_edit();
    Keyboard.dismiss();
  }, [is_open]);
}
