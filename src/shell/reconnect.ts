import { useEffect, useRef } from 'react';
import { watch_network } from '../host/network';

/** Tries again by itself once the device is connected again. */
export function useReconnect(run: () => void) {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => {
    let was_connected = true;
    return watch_network(connected => {
      if (connected && !was_connected) latest.current();
      was_connected = connected;
    });
  }, []);
}
