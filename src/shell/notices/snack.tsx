import { useEffect } from 'react';
import type { SnackLevel, SnackProps } from '../../../core';
import { show_toast, type ToastType } from '../../ui';

const looks: Record<SnackLevel, [type: ToastType, prefix: string]> = {
  success: ['success', '✅ '],
  info: ['info', 'ℹ️ '],
  warning: ['info', '⚠️ '],
  error: ['error', '❌ '],
};

/** Work that is done sooner needs no notice, which would only flash up. */
const soon = 400;

/** Turns one queued snack into one toast, and draws nothing itself. */
export function SnackBarNative({ snack }: SnackProps) {
  useEffect(() => {
    if (snack.persistant) return show_progress(snack.message);
    const [type, prefix] = looks[snack.level] ?? ['info', ''];
    show_toast({ type, text: prefix + snack.message });
  }, [snack]);
  return null;
}

/** Something is under way, which is no success yet. The notice ends with it. */
function show_progress(message: string) {
  let hide: (() => void) | undefined;
  const timer = setTimeout(() => {
    hide = show_toast({ type: 'info', text: looks.info[1] + message, duration: Number.POSITIVE_INFINITY });
  }, soon);
  return () => {
    clearTimeout(timer);
    hide?.();
  };
}
