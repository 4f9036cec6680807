import { useContext, useEffect } from 'react';
import { AppContext, SessionContext } from '../session/contexts';
import { in_background } from '../session/requests/background';
import type { SessionRecord } from '../session/types';

/**
 * For pages that embed the application. Offers the connection and the main screen group as `window.portal_bridge`, and
 * opens the session in its props.
 */
export function InjectContext(session: Partial<SessionRecord>) {
  const connection = useContext(SessionContext);
  const app = useContext(AppContext);
  useEffect(() => {
    Object.assign(window, { portal_bridge: { connection, app } });
  });
  // The embedding page draws this with new props to sign in again. Changes of the session itself draw it with the same
  // props, so that a refused token isn't tried for ever.
  useEffect(() => {
    const { token } = session;
    if (!token) return;
    in_background(
      connection
        .setSession({ ...session, token })
        .then(() => connection.setRouter({ routes: connection.routes })),
    );
  }, [session, connection]);
  return null;
}
