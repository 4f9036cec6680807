import { useNavigation } from '@react-navigation/native';
import { reaction } from 'mobx';
import { useEffect, useRef } from 'react';
import type { Record } from '../../../core/records/record/record';
import { saved_somewhere } from '../../../core/records/record-ids';
import { is_same_record } from '../../../core/records/same-record';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';

/**
 * Goes back to the list after the form's record was deleted. Otherwise the form would stay open and empty, ready to
 * create another record. If the user has gone to another screen by then, the form closes when they return to it. Call
 * the returned function when the user presses "Delete". They can still cancel.
 */
export function useLeaveAfterDeletion(screen: Screen): () => void {
  const navigation = useNavigation();
  const asked = useRef<Record | false>(false);
  useEffect(() => {
    /** The empty record that the form shows in place of the deleted one. */
    let blank: Record | false = false;
    /** The deleted record was new. Its deletion needs no request, so the user is still here. */
    let was_new = false;
    const leave = () => {
      if (!blank || !navigation.isFocused()) return;
      // "New" also leads from a saved record to an unsaved one, but without a search.
      const is_shown = blank === screen.active_record && (was_new || screen.current_search.length > 0);
      blank = false;
      if (is_shown) in_background(screen.back_to_list());
    };
    const stops = [
      reaction(
        () => screen.active_record,
        (shown, former) => {
          if (is_same_record(shown, former)) return;
          const is_gone = !!former && is_same_record(asked.current, former);
          asked.current = false;
          blank = is_gone && !!shown && !saved_somewhere(shown.id) && shown;
          was_new =
            is_gone &&
            !saved_somewhere(former.id) &&
            !!screen.delete_action &&
            screen.delete_action.is_running([former]);
          leave();
        },
      ),
      navigation.addListener('focus', leave),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [screen, navigation]);
  return () => {
    asked.current = screen.active_record;
  };
}
