import type { ParamListBase, TabNavigationState } from '@react-navigation/native';
import { useIsFocused, useNavigation } from '@react-navigation/native';
import { useEffect, useRef } from 'react';
import type { Screen } from '../../../core/screens/screen/screen';
import { screen_names } from '../../../core/session/navigation/screen-names';
import { in_background } from '../../../core/session/requests/background';
import { ask_before_leaving, unsaved_in } from '../../../core/session/unsaved-work';
import { on_back } from '../../host/back';
import type { AfterSave } from './after-save';
import { give_up_edits } from './edits';

/** The part of the navigator's state that lists the visited routes, latest last. */
type Visited = Pick<TabNavigationState<ParamListBase>, 'history' | 'routes' | 'index'>;

/**
 * Leaves a form by its arrow or by the back key. It waits for a running save, and asks about unsaved changes. Returns
 * the function for the arrow.
 */
export function useLeaveForm(screen: Screen, after_save: AfterSave): () => void {
  const navigation = useNavigation();
  const listens = useIsFocused() && !screen.modal;
  const visited = () => navigation.getState() as unknown as Visited;

  const back_to_list = async () => {
    const { routes, index } = visited();
    const form = routes[index]!.key;
    await screen.back_to_list();
    // Remove the form from the history, so that the back key on the list doesn't open it again.
    const state = visited();
    if (state.routes[state.index]!.key === form) return;
    const history = state.history.filter(({ key }) => key !== form);
    navigation.reset({ ...state, history } as unknown as Parameters<typeof navigation.reset>[0]);
  };
  const leave = (go: () => void) => {
    const ask = () => ask_before_leaving(screen, go, () => give_up_edits(screen));
    after_save.go_on(ask, ask);
  };
  const leave_by_arrow = () => leave(() => in_background(back_to_list()));

  /** Goes to the previous screen. If that is the form's list, `leave_by_arrow` shows it at the page of the record. */
  const leave_by_key = () => {
    const { history, routes } = visited();
    const former = routes.find(({ key }) => key === history.at(-2)?.key)?.name;
    const list = screen_names(screen.connection.routes).get(String(screen.back_view_id));
    // There is no previous screen, so the back key leaves the app.
    if (!former && !list && !unsaved_in(screen).length) return false;
    if (!former || former === list) leave_by_arrow();
    else leave(() => navigation.goBack());
    return true;
  };
  const press_back = useRef(leave_by_key);
  press_back.current = leave_by_key;

  // The newest listener is asked first, so this one comes before the navigator, which would leave without a question.
  useEffect(() => (listens ? on_back(() => press_back.current()) : undefined), [listens]);
  return leave_by_arrow;
}
