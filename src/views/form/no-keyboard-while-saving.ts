import { useEffect } from 'react';
import { Keyboard } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';

/**
 * Closes the keyboard while a dialog, or a form on a dashboard, is being saved. After the save a dialog closes, and a
 * dashboard's form begins the next record, so text typed meanwhile would be lost. On a phone, pressing a button leaves
 * the keyboard open.
 */
export function useNoKeyboardWhileSaving({ modal, context, processing }: Screen) {
  const is_sent = (!!modal || !!context.board_tile) && !!processing;
  useEffect(() => {
    if (is_sent) Keyboard.dismiss();
  }, [is_sent]);
}
