import { useContext, useEffect, useRef, useState } from 'react';
import { SessionContext } from '../../core';
import { watch_network } from '../host/network';

/** Whether the device itself has a network: the session goes back online with each request, before that fails. */
export function useConnected(): boolean {
  const [connected, set_connected] = useState(true);
  useEffect(() => watch_network(set_connected), []);
  return connected;
}

/** For what a component has read itself: tries again once the server answers again, or the network is back. */
export function useReconnect(run: () => void) {
  const latest = useRef(run);
  latest.current = run;
  const { recovery } = useContext(SessionContext);
  useEffect(() => recovery.listen(() => latest.current()), [recovery]);
}
