import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { sameId } from '../core/session/answers';
import { screen_names } from '../core/session/screen-names';
import { ask_before_leaving, sign_out, unsaved_in } from '../core/session/unsaved-work';
import {
  AgentSessionsCenter,
  AgentSessionsDashboard,
  AppContext,
  type Domain,
  Login,
  NotificationCenter,
  type Screen,
  SessionContext,
  ThemeContext,
} from '../core/web';
import { read_address } from './address';
import { Button, Failure } from './kit';
import { View_ } from './view';

const SignIn = observer(() => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  const [login] = useState(() => new Login(connection));
  useEffect(() => login.loadLoginView(), [login]);
  return (
    <main className="sign-in">
      <img className="logo" src={theme.logo} alt="" />
      {login.screen ? <View_ screen={login.screen} /> : null}
      {login.load_failed ? (
        <Failure text="The sign-in form could not be loaded." again={() => login.loadLoginView()} />
      ) : null}
    </main>
  );
});

/** The view that an address names. */
const ViewPage = observer(({ address }: { address: string }) => {
  const connection = useContext(SessionContext);
  const app = useContext(AppContext);
  const [screen, set_screen] = useState<Screen>();
  const [failure, set_failure] = useState('');
  const [tries, set_tries] = useState(0);
  const { routes_loaded } = connection;

  useEffect(() => {
    if (!routes_loaded) return;
    let is_wanted = true;
    set_failure('');
    const { name, record_id } = read_address(address);
    const named = [...screen_names(connection.routes)].find(([, route_name]) => route_name === name);
    async function open() {
      const view = await connection.ensureRouteDefinition(named?.[0] ?? name);
      if (!is_wanted) return;
      if (!view) return set_failure('There is nothing at this address.');
      const { custom_package, id } = view;
      // The group picks the screen's class by the bundle. One that fails shows why in the view.
      if (custom_package && app.custom_views)
        await app.custom_views.ensure?.(custom_package, 'published', { view_id: id }).catch(() => undefined);
      if (!is_wanted) return;
      const show = () => {
        const found: Domain = record_id ? [['id', '=', record_id]] : [];
        const opened = app.addScreen(view, undefined, { current_search: found });
        if (opened) set_screen(opened);
      };
      // What was typed there, perhaps in a session that has ended, is not taken away unasked.
      const former = app.getScreen(id);
      if (!former || !unsaved_in(former).length) return show();
      set_screen(former);
      if (record_id && !(former.active_record && sameId(former.active_record.id, record_id)))
        ask_before_leaving(former, show);
    }
    open().catch(() => is_wanted && set_failure('The server can’t be reached.'));
    return () => {
      is_wanted = false;
    };
  }, [connection, app, address, routes_loaded, tries]);

  if (screen) return <View_ screen={screen} />;
  if (failure) return <Failure text={failure} again={() => set_tries(tries + 1)} />;
  return <div className="quiet">Loading…</div>;
});

export const Pages = observer(({ address, visit }: { address: string; visit: number }) => {
  const connection = useContext(SessionContext);
  const theme = useContext(ThemeContext);
  if (connection.status === false) return <SignIn />;
  if (connection.opening_failed)
    return <Failure text="The server can’t be reached." again={() => void connection.retryOpening()} />;
  if (!connection.user_context) return null;
  const [path] = address.split('?');
  // Each step begins its page anew: it may ask for another session of the same page.
  const Page = path === '/' || path === '/agent-sessions' ? AgentSessionsDashboard : ViewPage;
  return (
    <div className="page">
      <header>
        <img className="logo" src={theme.logo} alt="" />
        <AgentSessionsCenter />
        <NotificationCenter />
        <Button color="off" onClick={() => sign_out(connection)}>
          Sign out
        </Button>
      </header>
      <main>
        <Page key={visit} address={address} />
      </main>
    </div>
  );
});
