/*
 * Decides what the window shows, from the state of the connection and the address. Pages draws the
 * sign-in form, a failure with a retry, nothing while there is no user context, or a frame whose
 * main part follows the path. Apart from a few fixed paths, the path goes to ViewPage, which waits
 * for the routes, resolves the path to a view, loads its definition and asks the app for a screen
 * to draw. That loading takes several waits, so each result is used only if the address is still
 * the wanted one.
 */
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useContext, useEffect, useState } from 'react';
import type { Button as ButtonField } from '../core/fields/button';
import { Boundary } from '../core/providers/boundary';
import { view_at } from '../core/session/navigation/screen-names';
import { Unreachable } from '../core/session/requests/answers';
import { in_background } from '../core/session/requests/background';
import { sign_out, unsaved_in } from '../core/session/unsaved-work';
import {
  AgentSessionsCenter,
  AgentSessionsDashboard,
  AppContext,
  ChatRoomsCenter,
  Login,
  NotificationCenter,
  type Screen,
  type SearchState,
  SessionContext,
  ThemeContext,
  useNavigation,
} from '../core/web';
import { type Place, set_shown_screen } from './address';
import { Button, Failed, Failure } from './kit';
import { RecordChat, Rooms } from './rooms';
import { View_ } from './view';

const SignIn = observer(() => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  // The initial state is made by a function, so redraws keep the same Login and its loaded form.
  const [login] = useState(() => new Login(connection));
  useEffect(() => login.loadLoginView(), [login]);
  const { screen } = login;
  function on_key({ key, target }: KeyboardEvent) {
    const record = screen && screen.active_record;
    // Only an input submits by Enter. A focused button already turns the key into a click, and
    // handling it here too would run the action twice.
    if (key !== 'Enter' || !record || !(target instanceof HTMLInputElement)) return;
    // The first button in the order of the fields is the one that Enter presses.
    const button = screen.fields.find(field => field.type === 'button') as ButtonField | undefined;
    in_background(button?.execute(record));
  }
  return (
    <main className="sign-in" onKeyDown={on_key}>
      <img className="logo" src={theme.logo} alt="" />
      {screen ? <View_ screen={screen} /> : null}
      {login.load_failed ? (
        <Failure text="The sign-in form could not be loaded." again={() => login.loadLoginView()} />
      ) : null}
    </main>
  );
});

/** The view that the address names, and the chat about its record. */
const ViewPage = observer(({ path, search }: Place) => {
  const connection = useContext(SessionContext);
  const app = useContext(AppContext);
  const navigation = useNavigation();
  const [screen, set_screen] = useState<Screen>();
  const [failure, set_failure] = useState('');
  const [tries, set_tries] = useState(0);
  const { routes_loaded } = connection;

  useEffect(() => {
    if (!routes_loaded) return;
    // The cleanup sets this to false when the address changes or the page goes away. Without it, a
    // slow answer for the former address could replace the screen of the present one.
    let is_wanted = true;
    set_failure('');
    // A route wins over a number: "42" counts as a view's id only if no route has that path. An
    // unknown path such as "sales" gives false, which ends in the message about an empty address.
    const id = view_at(connection.routes, path) ?? (/^\d+$/.test(path) && path);

    /** `target` is the name of a route. "/checkout" has no page: it shows the closing message of a workflow step. */
    function navigate(target: string, given?: SearchState) {
      if (target === '/checkout') {
        const { message, is_html } = given ?? {};
        const actions = [{ name: 'OK', color: 'primary', callback: () => true }];
        connection.notifications.addDialog({ message: String(message ?? ''), html: !!is_html, actions });
        return;
      }
      // A target that begins with "/" or "?" is used as it stands. Any other is taken as a name
      // and encoded: "my sales" becomes "/my%20sales".
      const address = /^[/?]/.test(target) ? target : `/${encodeURIComponent(target)}`;
      const [path] = address.split('?');
      // The second argument is true if the path stays the same. "?page=2" has an empty path before
      // the question mark, so it counts as the current page, as does "/sales?page=2" while
      // "/sales" is open.
      navigation.push(address, !path || path === window.location.pathname);
    }
    async function open() {
      const view = id && (await connection.ensureRouteDefinition(id));
      if (!is_wanted) return;
      if (!view) return set_failure('There is nothing at this address.');
      // Text that was typed into this view before the session ended is still unsaved: show that screen again.
      const former = app.getScreen(view.id);
      if (former && unsaved_in(former).length) {
        // The former screen gets the navigate function of this run of the effect, as a new screen
        // does through addScreen.
        former.navigate = navigate;
        // This branch skips addScreen, so the active screen is set here.
        app.active_screen = former;
        return set_screen(former);
      }
      const { custom_package } = view;
      // The screen group needs the custom view's bundle to choose the screen's class. A failed bundle is reported by the view.
      if (custom_package && app.custom_views)
        await app.custom_views
          .ensure(custom_package, 'published', { view_id: view.id })
          .catch(() => undefined);
      // Loading the bundle was a second wait, so the address may have changed again. The check
      // comes before addScreen, which would otherwise open a screen for a page that was left.
      if (!is_wanted) return;
      const opened = app.addScreen(view, navigate, search);
      if (opened) set_screen(opened);
    }
    open().catch(error => {
      if (!is_wanted) return;
      const is_lost = error instanceof Unreachable;
      set_failure(
        is_lost ? 'The server can’t be reached.' : `This view has failed: ${error?.message || error}`,
      );
    });
    return () => {
      is_wanted = false;
    };
  }, [connection, app, navigation, path, search, routes_loaded, tries]);

  // The cleanup runs before the next screen is announced and when the page goes away, so a screen
  // that is no longer drawn does not stay registered as the shown one.
  useEffect(() => {
    set_shown_screen(screen);
    return () => set_shown_screen();
  }, [screen]);

  // A failure is tested before the screen, so it also hides a screen from an earlier address. The
  // retry raises `tries`, a dependency of the loading effect, which then clears the failure and
  // starts over.
  if (failure) return <Failure text={failure} again={() => set_tries(tries + 1)} />;
  if (!screen) return <div className="quiet">Loading…</div>;
  const record = screen.active_record;
  // Chat needs a form with a record whose id is above zero; with no record, or an id of 0 or
  // below, neither the button nor the panel shows.
  const may_chat = !!screen.chat_enabled && screen.type === 'form' && !!record && record.id > 0;
  const shows_chat = may_chat && screen.chat_open;
  return (
    <div className="beside">
      <div>
        <header className="bar">
          <b>{screen.title}</b>
          {may_chat && !shows_chat ? <Button onClick={() => screen.toggle_chat()}>Chat</Button> : null}
        </header>
        <View_ screen={screen} />
      </div>
      {shows_chat ? <RecordChat key={record.id} screen={screen} record_id={record.id} /> : null}
    </div>
  );
});

function Page(place: Place) {
  const { path } = place;
  // The fixed paths are tested before the routes, so a route named "rooms" or "agent-sessions"
  // would not be reached from here.
  if (!path || path === 'agent-sessions') return <AgentSessionsDashboard />;
  // The room comes from the window's own query: "?open=abc" opens "abc", and a missing parameter
  // gives null, which opens none.
  if (path === 'rooms') return <Rooms open={new URLSearchParams(window.location.search).get('open')} />;
  return <ViewPage {...place} />;
}

export const Pages = observer((place: Place) => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  const { routes } = connection;
  // Screens look up the targets of their links among these routes.
  useEffect(() => connection.setRouter({ routes }), [connection, routes]);
  // Only the value false leads to the sign-in form; an undecided status goes on to the checks
  // below. The early returns stand after all hooks, because React needs the same hooks in each
  // draw.
  if (connection.status === false) return <SignIn />;
  if (connection.opening_failed)
    return <Failure text="The server can’t be reached." again={() => void connection.retry_opening()} />;
  // Without a user context the frame stays undrawn, so the parts inside it can count on one.
  if (!connection.user_context) return null;
  return (
    <div className="page">
      <header>
        <img className="logo" src={theme.logo} alt="" />
        <Boundary
          subject={place.visit}
          instead={(_error, again) => <Button onClick={again}>Try again</Button>}
        >
          <ChatRoomsCenter />
          <AgentSessionsCenter />
          <NotificationCenter />
        </Boundary>
        <Button color="off" onClick={() => sign_out(connection)}>
          Sign out
        </Button>
      </header>
      {/* Each step begins its page anew, at the top: it may ask for another session of the same page. */}
      <main key={place.visit}>
        <Boundary subject={place.visit} instead={Failed}>
          <Page {...place} />
        </Boundary>
      </main>
    </div>
  );
});
