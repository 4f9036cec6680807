import { useContext, useEffect, useRef, useState } from 'react';
import { SessionContext } from '../../core';
import { Unreachable } from '../../core/session/answers';
import { missing } from '../../core/session/connection/recovery';
import { watch_network } from '../host/network';

/** Whether the device itself has a network: the session goes back online with each request, before that fails. */
export function useConnected(): boolean {
  const [connected, set_connected] = useState(true);
  useEffect(() => watch_network(set_connected), []);
  return connected;
}

/** For news, which an outage may have held back: runs once the server answers again, or the network is back. */
export function useReconnect(run: () => unknown) {
  const latest = useRef(run);
  latest.current = run;
  const { recovery } = useContext(SessionContext);
  useEffect(() => recovery.listen(() => latest.current()), [recovery]);
}

/**
 * What a component reads itself, anew for other `keys`. Where the server didn't answer it is read again once it does,
 * while the component is there; or by `again`, which asks for an answer that is no older than the call.
 */
export function useRead<T>(read: (anew: boolean) => Promise<T>, keys: readonly unknown[], wanted = true) {
  const { recovery } = useContext(SessionContext);
  const [found, set_found] = useState<{ value?: T; error?: unknown }>({});
  const component = useRef({}).current;
  const load = async (anew = false) => {
    const again = missing(component, 'read', load);
    set_found(({ value }) => ({ value }));
    try {
      const value = await read(anew);
      if (again.wanted()) set_found({ value });
    } catch (error) {
      if (!again.wanted()) return;
      set_found(({ value }) => ({ value, error }));
      if (error instanceof Unreachable) recovery.read_later(again);
    }
  };
  useEffect(() => {
    if (wanted) void load();
    return () => void missing(component, 'read', load);
  }, [...keys, wanted]);
  return { ...found, again: () => void load(true) };
}
