import { useIsFocused, useNavigation } from '@react-navigation/native';
import { useEffect, useRef } from 'react';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/background';
import { ask_before_leaving, unsaved_in } from '../../../core/session/unsaved-work';
import { on_back } from '../../host/back';
import type { AfterSave } from './after-save';
import { give_up_edits } from './edits';

/**
 * The one way out of a form, by its arrow or by the phone's back key: once a save that runs is done, and with what is
 * unsaved asked about. Answers what the arrow does.
 */
export function useWayOut(screen: Screen, after_save: AfterSave): () => void {
  const navigation = useNavigation();
  const is_focused = useIsFocused();
  const is_busy = !screen.modal && is_focused && (!!screen.processing || unsaved_in(screen).length > 0);

  const back_to_list = () => in_background(screen.back_to_list());
  const leave = (go: () => void) => {
    const ask = () => ask_before_leaving(screen, go, () => give_up_edits(screen));
    after_save.go_on(ask, ask);
  };
  const press_back = useRef(() => {});
  press_back.current = () => leave(() => (navigation.canGoBack() ? navigation.goBack() : back_to_list()));

  // The newest listener is asked first: before the navigator, which leaves without a question.
  useEffect(() => {
    if (!is_busy) return;
    return on_back(() => {
      press_back.current();
      return true;
    });
  }, [is_busy]);
  return () => leave(back_to_list);
}
