import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import type { SnackLevel, SnackProps } from '../../../core';
import { is_toast_shown, show_toast, type ToastType } from '../../ui';

const looks: { [name in SnackLevel]: [type: ToastType, prefix: string] } = {
  success: ['success', '✅ '],
  info: ['info', 'ℹ️ '],
  warning: ['info', '⚠️ '],
  error: ['error', '❌ '],
};

/** Work that is done sooner needs no notice, which would only flash up. */
const soon = 400;

/**
 * Turns one queued snack into one toast, and draws nothing itself. The toast goes with the snack at the latest. An equal
 * message joins the snack that is still queued, and is news again, such as a second wrong password.
 */
export const SnackBarNative = observer(({ snack }: SnackProps) => {
  const { restart_key } = snack;
  useEffect(() => (snack.persistant ? show_progress(snack) : undefined), [snack]);
  useEffect(() => {
    if (snack.persistant || (restart_key && is_toast_shown(snack.message))) return;
    const [type, prefix] = looks[snack.level] ?? ['info', ''];
    return show_toast({ type, text: prefix + snack.message }).hide;
  }, [snack, restart_key]);
  return null;
});

/** Something is under way, which is no success yet. The notice ends with it. */
function show_progress(snack: SnackProps['snack']) {
  let toast: ReturnType<typeof show_toast> | undefined;
  const text = () => looks.info[1] + snack.message;
  const timer = setTimeout(() => {
    toast = show_toast({ type: 'info', text: text(), duration: Number.POSITIVE_INFINITY });
  }, soon);
  const stop = reaction(text, words => toast?.say(words));
  return () => {
    clearTimeout(timer);
    stop();
    toast?.hide();
  };
}
