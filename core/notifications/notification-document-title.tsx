import { observer } from 'mobx-react-lite';
import { useContext, useEffect } from 'react';
import { environment } from '../expr/environment';
import { NotificationStoreContext, ThemeContext } from '../session/contexts';

/** Shows the number of unread notifications in the title of the browser's tab. */
export const NotificationDocumentTitle = observer(() => {
  const name = useContext(ThemeContext)?.values.tab_name || 'Brimora';
  const count = useContext(NotificationStoreContext)?.unread_count ?? 0;
  useEffect(() => {
    if (environment() !== 'web' || typeof document === 'undefined') return;
    document.title = count > 0 ? `(${count}) ${name}` : name;
  }, [name, count]);
  return null;
});
