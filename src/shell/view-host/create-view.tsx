import type { DrawerNavigationProp } from '@react-navigation/drawer';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef, useState } from 'react';
import { AppContext, type SearchState, SessionContext, type ViewDefinition } from '../../../core';
import { made_once } from '../../../core/expr/common/made-once';
import { new_uuid } from '../../../core/expr/common/uuid';
import { ask_about_begun, begins_record, is_begun, put_aside, take_up } from '../../../core/screens/begun';
import { tell_left } from '../../../core/screens/kept-notices';
import type { Screen } from '../../../core/screens/screen/screen';
import { is_way_back } from '../../../core/screens/screen/search';
import { view_at } from '../../../core/session/navigation/screen-names';
import type { Ahead } from '../../../core/session/requests/ahead';
import { same_id, Unreachable } from '../../../core/session/requests/answers';
import { in_background } from '../../../core/session/requests/background';
import { ask_before_leaving, unsaved_in } from '../../../core/session/unsaved-work';
import { read_view_ahead } from '../../../core/views/view-ahead';
import { useTranslate } from '../../hooks/translate';
import { on_return } from '../../host/app-state';
import { EmptyState, LoadingState } from '../../ui';
import { give_up_edits } from '../../views/form/edits';
import { OpeningSign } from '../../views/form/waiting';
import type { Routes } from '../router/navigation-provider';
import { FailedView } from './failed-view';
import { search_state } from './search-state';
import { View_, ViewWrapper } from './view';

interface CreateViewProps {
  view: ViewDefinition;
  navigation: DrawerNavigationProp<Routes>;
  route: { name: string; params?: { [name: string]: unknown } };
}

/** Each screen is drawn anew: what a component remembers of one form must not appear in another. */
const keys = new WeakMap<Screen, string>();

/** Whether a search leads to the record that the form shows already. */
function leads_to_shown(
  { active_record: record, singleton }: Screen,
  { current_search }: SearchState,
): boolean {
  if (singleton) return true;
  const [clause, ...others] = current_search ?? [];
  if (!record || !Array.isArray(clause) || others.length) return false;
  const [name, operator, value] = clause;
  return name === 'id' && operator === '=' && same_id(value, record.id);
}

const closing_words = ({ message, is_html }: SearchState) => ({
  message: String(message ?? ''),
  html: !!is_html,
  actions: [{ name: 'OK', color: 'primary', callback: () => true }],
});

/** The search with which a route opens, and the title that a link can bring, such as "Sales of Almeida Bakery". */
function opening(params: CreateViewProps['route']['params']) {
  const { title, ...state } = search_state(params);
  return { state, titles: title ? { [String(state.action_id)]: { title: String(title) } } : {} };
}

/**
 * Loads the full view definition of a route, from the session or else from the server. `ahead` has what the new screen
 * will ask for.
 */
function useDefinition(view: ViewDefinition, params: CreateViewProps['route']['params']) {
  const connection = useContext(SessionContext);
  const group = useContext(AppContext);
  const ahead = useRef<Ahead>(undefined);
  const translate = useTranslate();
  const at_hand = () => connection.getFullDefinitionById(view.id) ?? (view.__manifest ? undefined : view);
  const [definition, set_definition] = useState(at_hand);
  const [error, set_error] = useState<unknown>();
  const [tries, set_tries] = useState(0);
  const retry = () => set_tries(tries + 1);

  useEffect(() => {
    const known = at_hand();
    set_definition(known);
    set_error(undefined);
    if (known) return;
    let wanted = true;
    ahead.current = read_view_ahead(group, view, opening(params).state);
    connection.ensureRouteDefinition(view.id, { force: tries > 0 }).then(
      answer => {
        if (!wanted) return;
        if (answer) set_definition(answer);
        else set_error(new Error(translate('The server has no such view.')));
      },
      failure => {
        if (!wanted) return;
        console.warn('Failed to load view definition', view.id, failure);
        set_error(failure);
        if (failure instanceof Unreachable)
          connection.recovery.read_later({ wanted: () => wanted, read: retry });
      },
    );
    return () => {
      wanted = false;
    };
  }, [connection, view.id, tries]);

  return { definition, ahead, error, retry };
}

/** The screen of one route of the menu. */
export const CreateView = observer(({ view, navigation, route }: CreateViewProps) => {
  const group = useContext(AppContext);
  const translate = useTranslate();
  const [screen, set_screen] = useState<Screen | false>();
  const { params } = route;
  const { definition, ahead, error, retry } = useDefinition(view, params);
  const shown = useRef<Screen | false>(false);
  /** True when the screen has loaded its records since it got the focus, so it needs no refresh. */
  const searched = useRef(false);

  // A view that could not open offline opens once there is a connection.
  const reopen = useRef<() => void>(undefined);
  const is_back = screen === false && !group.connection.offline_mode;
  useEffect(() => {
    if (is_back) reopen.current?.();
  }, [is_back]);

  useEffect(() => {
    if (!definition) return;
    const navigate = (name: string, given?: SearchState) => {
      // "/checkout" is the page of the browser host for a workflow's closing message. The phone shows a dialog.
      if (name === '/checkout') group.connection.notifications.addDialog(closing_words(given ?? {}));
      // Slow work, such as a save or a deletion, may lead on when it is done. If the user has gone to another screen by
      // then, stay there. Without search parameters the view keeps its state.
      else if (navigation.isFocused()) {
        const target = group.getScreen(view_at(group.connection.routes, name) ?? '');
        const state = target && is_way_back(target, given) ? undefined : given;
        navigation.navigate(name, state, { merge: !state });
      }
    };
    const add = () => {
      searched.current = true;
      const { state, titles } = opening(params);
      const add = () => group.addScreen(definition, navigate, state, titles);
      shown.current = ahead.current ? ahead.current.use(add) : add();
      set_screen(shown.current);
    };
    /** Shows a form with unsaved changes as it is. */
    const show_again = (screen: Screen) => {
      // The screen may come from a former session, whose navigator no longer exists.
      screen.navigate = navigate;
      shown.current = screen;
      set_screen(screen);
    };
    const give_up = (screen: Screen) => () => screen.single_record && give_up_edits(screen);
    const open = () => {
      const begun = begins_record(definition, search_state(params)) && take_up(group, definition.id);
      if (!begun) return add();
      show_again(begun);
      ask_about_begun(begun, { begin_another: add, give_up: give_up(begun) });
    };
    reopen.current = open;
    const show = () => {
      const former = group.getScreen(definition.id);
      // An open chat would hide the records that the link leads to. If the link names a chat, that opens later.
      if (former?.chat_open) former.toggle_chat();
      if (!former || !unsaved_in(former).length) return open();
      show_again(former);
      if (!params) return;
      const state = search_state(params);
      if (leads_to_shown(former, state)) in_background(former.reopen_with_edits(state));
      else if (is_begun(former) && begins_record(definition, state))
        ask_about_begun(former, { begin_another: add, give_up: give_up(former) });
      else if (put_aside(former)) open();
      else ask_before_leaving(former, open, give_up(former));
    };
    show();
  }, [definition, group, navigation, params, route.name]);

  useEffect(() => {
    const catch_up = (since?: number) => {
      group.connection.recovery.read_now();
      const current = shown.current;
      if (current && current.initialized) current.catch_up(since);
    };
    let take_back = () => {};
    const go_back = () => navigation.navigate(route.name, undefined, { merge: true });
    const stops = [
      on_return(returned_at => navigation.isFocused() && catch_up(returned_at)),
      navigation.addListener('drawerItemPress', () => catch_up()),
      navigation.addListener('focus', () => {
        take_back();
        // `DrawerRoutes` opens this screen again after the next sign-in, so set it whenever the screen gets the focus.
        if (shown.current) group.active_screen = shown.current;
        if (searched.current) group.connection.recovery.read_now();
        else catch_up();
      }),
      navigation.addListener('blur', () => {
        searched.current = false;
        if (shown.current) take_back = tell_left(shown.current, go_back);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [group, navigation, route.name]);

  if (error) return <FailedView error={error} retry={retry} />;
  if (screen)
    return <ViewWrapper key={made_once(keys, screen, new_uuid)} screen={screen} Component={View_} />;
  if (screen === false)
    return <EmptyState icon="cloud-off" title={translate('This View is not available in offline mode')} />;
  return view.type === 'form' ? <OpeningSign /> : <LoadingState label={translate('Loading...')} />;
});
