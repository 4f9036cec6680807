import { reaction } from 'mobx';
import { useEffect, useRef } from 'react';
import type { Record } from '../../../core/records/record/record';
import { saved_somewhere } from '../../../core/records/record-ids';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/background';

/**
 * A form whose record has been deleted leads back to where it was opened: else it would stand there empty, ready to
 * create another. Call what it answers when a deletion is asked for; the person may still think better of it.
 */
export function useWayOutAfterDeletion(screen: Screen): () => void {
  const asked = useRef<Record | false>(false);
  useEffect(
    () =>
      reaction(
        () => screen.active_record,
        (shown, former) => {
          const is_gone = !!former && asked.current === former && !!shown && !saved_somewhere(shown.id);
          asked.current = false;
          // A new record that someone asked for has no search.
          if (is_gone && screen.current_search.length) in_background(screen.back_to_list());
        },
      ),
    [screen],
  );
  return () => {
    asked.current = screen.active_record;
  };
}
