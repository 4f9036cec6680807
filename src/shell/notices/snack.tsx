import { useEffect } from 'react';
import type { SnackLevel, SnackProps } from '../../../core';
import { show_toast, type ToastType } from '../../ui';

const looks: Record<SnackLevel, [type: ToastType, prefix: string]> = {
  success: ['success', '✅ '],
  info: ['info', 'ℹ️ '],
  warning: ['info', '⚠️ '],
  error: ['error', '❌ '],
};

/** Turns one queued snack into one toast, and draws nothing itself. */
export function SnackBarNative({ snack }: SnackProps) {
  useEffect(() => {
    const [type, prefix] = looks[snack.level] ?? ['info', ''];
    show_toast({ type, text: prefix + snack.message });
  }, [snack]);
  return null;
}
