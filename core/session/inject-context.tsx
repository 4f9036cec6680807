import { useContext, useEffect } from 'react';
import { in_background } from './background';
import { AppContext, SessionContext } from './contexts';
import type { SessionRecord } from './types';

/**
 * For pages that embed the application: offers the session and the main screen group as `window.portal_bridge`, and
 * opens the session that it is given.
 */
export function InjectContext(session: Partial<SessionRecord>) {
  const connection = useContext(SessionContext);
  const app = useContext(AppContext);
  useEffect(() => {
    Object.assign(window, { portal_bridge: { connection, app } });
  });
  // Whoever embeds the page draws it anew to sign in anew. What the session itself changes draws it with the same
  // props: a refused token must not go round in a circle.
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
