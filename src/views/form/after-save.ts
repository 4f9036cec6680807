import { useIsFocused } from '@react-navigation/native';
import { when } from 'mobx';
import { useRef } from 'react';
import type { Action } from '../../../core/records/action/action';
import { saves_ended } from '../../../core/records/record/runs';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';

export interface AfterSave {
  run(action: Action): void;
  /** Calls `next` once the running action is done. A further press while it runs calls `again` at once. */
  go_on(next: () => void, again?: () => void): void;
}

/** The latest action that was run from the bar of each form. */
const running = new WeakMap<Screen, Promise<unknown>>();

/**
 * Runs a form's actions, and delays what the user presses meanwhile until they are done. So nobody is asked about
 * unsaved changes right after pressing "Save". If the user has gone to another screen by then, the delayed press is
 * dropped.
 */
export function useAfterSave(screen: Screen): AfterSave {
  const is_focused = useRef(true);
  is_focused.current = useIsFocused();
  const waiting = useRef<(() => void)[]>(undefined);

  async function go_on(next: () => void, again?: () => void) {
    if (waiting.current) {
      if (!again) return void waiting.current.push(next);
      waiting.current = undefined;
      return again();
    }
    const own = [next];
    waiting.current = own;
    await running.get(screen);
    // A list in the form has a "Save" of its own, which saves the form, too.
    if (screen.active_record) await saves_ended(screen.active_record);
    await when(() => !screen.processing);
    if (waiting.current !== own) return;
    waiting.current = undefined;
    if (is_focused.current) for (const each of own) each();
  }
  return {
    run(action) {
      const run = action.execute();
      in_background(run);
      running.set(
        screen,
        run.catch(() => {}),
      );
    },
    go_on: (next, again) => in_background(go_on(next, again)),
  };
}
