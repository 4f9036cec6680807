import { useEffect } from 'react';
import { Keyboard } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';

/**
 * A dialog that is being sent closes with the answer, and a form on a dashboard goes on to the next record: what is typed
 * meanwhile would go with it. On a phone the field keeps the keyboard when a button is pressed.
 */
export function useHeldKeys({ modal, context, processing }: Screen) {
  const is_sent = (!!modal || !!context.board_tile) && !!processing;
  useEffect(() => {
    if (is_sent) Keyboard.dismiss();
  }, [is_sent]);
}
