import { type ReactNode, useContext, useEffect } from 'react';
import { SessionContext } from '../../core';
import { is_connected, watch_network } from '../host/network';

/** Tells the session whether the device has a network. */
export function ConnectionWrapper({ children }: { children?: ReactNode }) {
  const connection = useContext(SessionContext);
  useEffect(() => {
    connection.setStatusGetter(is_connected);
    // A phone also reports that the same network has become stronger.
    let former: boolean | undefined;
    return watch_network(connected => {
      if (connected !== former) connection.setOfflineMode(!connected);
      former = connected;
    });
  }, [connection]);
  return children;
}
