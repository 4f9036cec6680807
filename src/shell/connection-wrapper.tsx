import { type ReactNode, useContext, useEffect } from 'react';
import { SessionContext } from '../../core';
import { is_connected, watch_network } from '../host/network';

/** Tells the session whether the device has a network. */
export function ConnectionWrapper({ children }: { children?: ReactNode }) {
  const connection = useContext(SessionContext);
  useEffect(() => {
    connection.setStatusGetter(is_connected);
    // Phones also report changes of signal strength, so ignore reports of the same state.
    let former: boolean | undefined;
    return watch_network(connected => {
      if (connected !== former) connection.setOfflineMode(!connected);
      former = connected;
    });
  }, [connection]);
  return children;
}
