import { reaction } from 'mobx';
import { useEffect, useRef } from 'react';
import type { Record } from '../../../core/records/record/record';
import { saved_somewhere } from '../../../core/records/record-ids';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/background';

/**
 * Goes back to the list after the form's record was deleted. Otherwise the form would stay open and empty, ready to
 * create another record. Call the returned function when the user presses "Delete". They can still cancel.
 */
export function useLeaveAfterDeletion(screen: Screen): () => void {
  const asked = useRef<Record | false>(false);
  useEffect(
    () =>
      reaction(
        () => screen.active_record,
        (shown, former) => {
          const is_gone = !!former && asked.current === former && !!shown && !saved_somewhere(shown.id);
          asked.current = false;
          // "New" also leads from a saved record to an unsaved one, but without a search.
          if (is_gone && screen.current_search.length) in_background(screen.back_to_list());
        },
      ),
    [screen],
  );
  return () => {
    asked.current = screen.active_record;
  };
}
