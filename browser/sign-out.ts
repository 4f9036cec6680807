import { useEffect } from 'react';
import type { Connection } from '../core/web';

/** Whoever signs out in one tab leaves none open. What was being typed waits for them to come back. */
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
