import { type ReactNode, useContext, useEffect, useMemo } from 'react';
import { NotificationDocumentTitle } from '../notifications/notification-document-title';
import { SessionContext, ThemeContext } from '../session/contexts';
import { Theme } from '../session/theme/theme';

/** Keeps one theme for each connection, however often this is drawn again. */
export function ThemeContextProvider({ children }: { children?: ReactNode; use_default_theme?: boolean }) {
  const connection = useContext(SessionContext);
  const theme = useMemo(() => new Theme(connection), [connection]);
  useEffect(() => {
    theme.start();
    return () => theme.dispose();
  }, [theme]);
  return (
    <ThemeContext.Provider value={theme}>
      <NotificationDocumentTitle />
      {children}
    </ThemeContext.Provider>
  );
}
