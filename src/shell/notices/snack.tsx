import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import type { SnackLevel, SnackProps } from '../../../core';
import { keep_toast, show_toast, type ToastType } from '../../ui';

const looks: { [name in SnackLevel]: [type: ToastType, prefix: string] } = {
  success: ['success', '✅ '],
  info: ['info', 'ℹ️ '],
  warning: ['info', '⚠️ '],
  error: ['error', '❌ '],
};

/** In ms: shorter work shows no notice, which would only flash up. */
const soon = 400;

/**
 * Shows a snack of the core as a toast, and renders nothing itself. The toast disappears with the snack at the latest.
 * When the same message comes again, such as for a second wrong password, the core restarts the queued snack, and its
 * toast is shown again.
 */
export const SnackBarNative = observer(({ snack }: SnackProps) => {
  const { restart_key } = snack;
  useEffect(() => (snack.persistant ? show_progress(snack) : undefined), [snack]);
  useEffect(() => {
    const { text, timeout: duration } = snack;
    if (!duration) return;
    const [type, prefix] = looks[snack.level] ?? ['info', ''];
    const action = snack.action ? { label: snack.action.label, run: () => snack.runAction() } : undefined;
    const hide =
      (restart_key && keep_toast(text, duration)) ||
      show_toast({ type, text: prefix + text, duration, action }).hide;
    // After its time, the toast disappears by itself. It takes longer if it shows two errors.
    return () => {
      if (snack.remaining) hide();
    };
  }, [snack, restart_key]);
  return null;
});

/** Shows a notice while work is running, and removes it when the work ends. */
function show_progress(snack: SnackProps['snack']) {
  let toast: ReturnType<typeof show_toast> | undefined;
  const text = () => looks.info[1] + snack.text;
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
