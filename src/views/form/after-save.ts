import { useIsFocused } from '@react-navigation/native';
import { when } from 'mobx';
import { useRef } from 'react';
import type { Action } from '../../../core/records/action/action';
import { press } from '../../../core/records/action/execute';
import { saves_ended } from '../../../core/records/record/runs';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';

export interface AfterSave {
  run(action: Action): void;
  /**
   * Calls `next` once the running action is done. Until then, the user sees no effect, so of several presses only the
   * last one counts. If it has `again`, this is called at once.
   */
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
  const waiting = useRef<() => void>(undefined);

  async function go_on(next: () => void, again?: () => void) {
    if (waiting.current && again) {
      waiting.current = undefined;
      return again();
    }
    waiting.current = next;
    await running.get(screen);
    // A list in the form has a "Save" of its own, which saves the form, too.
    if (screen.active_record) await saves_ended(screen.active_record);
    await when(() => !screen.processing);
    if (waiting.current !== next) return;
    waiting.current = undefined;
    if (is_focused.current) next();
  }
  return {
    run(action) {
      const run = press(action);
      if (!run) return;
      in_background(run);
      running.set(
        screen,
        run.catch(() => {}),
      );
    },
    go_on: (next, again) => in_background(go_on(next, again)),
  };
}
