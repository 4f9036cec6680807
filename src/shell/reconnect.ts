import { useEffect, useRef, useState } from 'react';
import { watch_network } from '../host/network';

/** Whether the device itself has a network: the session goes back online with each request, before that fails. */
export function useConnected(): boolean {
  const [connected, set_connected] = useState(true);
  useEffect(() => watch_network(set_connected), []);
  return connected;
}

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
