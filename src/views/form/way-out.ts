import type { ParamListBase, TabNavigationState } from '@react-navigation/native';
import { useIsFocused, useNavigation } from '@react-navigation/native';
import { useEffect, useRef } from 'react';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/background';
import { screen_names } from '../../../core/session/screen-names';
import { ask_before_leaving, unsaved_in } from '../../../core/session/unsaved-work';
import { on_back } from '../../host/back';
import type { AfterSave } from './after-save';
import { give_up_edits } from './edits';

/** Routes that were visited, the latest last. */
type Visited = Pick<TabNavigationState<ParamListBase>, 'history' | 'routes' | 'index'>;

/**
 * The one way out of a form, by its arrow or by the phone's back key: once a save that runs is done, and with what is
 * unsaved asked about. Answers what the arrow does.
 */
export function useWayOut(screen: Screen, after_save: AfterSave): () => void {
  const navigation = useNavigation();
  const listens = useIsFocused() && !screen.modal;
  const visited = () => navigation.getState() as unknown as Visited;

  const back_to_list = async () => {
    const { routes, index } = visited();
    const form = routes[index]!.key;
    await screen.back_to_list();
    // The key leads on from the list, and not into the form again.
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

  /** To where the person was before. A list is left to the arrow's way, which shows it at the record's page. */
  const leave_by_key = () => {
    const { history, routes } = visited();
    const former = routes.find(({ key }) => key === history.at(-2)?.key)?.name;
    const list = screen_names(screen.connection.routes).get(String(screen.back_view_id));
    // From here the key leaves the app.
    if (!former && !list && !unsaved_in(screen).length) return false;
    if (!former || former === list) leave_by_arrow();
    else leave(() => navigation.goBack());
    return true;
  };
  const press_back = useRef(leave_by_key);
  press_back.current = leave_by_key;

  // The newest listener is asked first: before the navigator, which leaves without a question.
  useEffect(() => (listens ? on_back(() => press_back.current()) : undefined), [listens]);
  return leave_by_arrow;
}
