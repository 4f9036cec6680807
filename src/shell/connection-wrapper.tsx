import { type ReactNode, useContext, useEffect } from 'react';
import { SessionContext } from '../../core';
import { is_connected, watch_network } from '../host/network';

/** Tells the session whether the device has a network. */
export function ConnectionWrapper({ children }: { children?: ReactNode }) {
  const connection = useContext(SessionContext);
  useEffect(() => {
    connection.setStatusGetter(is_connected);
    return watch_network(connected => connection.setOfflineMode(!connected));
  }, [connection]);
  return children;
}
