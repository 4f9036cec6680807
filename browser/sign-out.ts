import { useEffect } from 'react';
import type { Connection } from '../core/web';

/** Signs this tab out when the user signs out in another one. Unsaved text stays for the next sign-in. */
export function useSharedSignOut(connection: Connection) {
  useEffect(() => {
    const on_change = ({ key, newValue }: StorageEvent) => {
      if (newValue === null && key === connection.storageKey('brimora_session') && connection.status)
        connection.logout(true);
    };
    window.addEventListener('storage', on_change);
    return () => window.removeEventListener('storage', on_change);
  }, [connection]);
}
