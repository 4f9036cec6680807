import { useContext, useEffect, useRef, useState } from 'react';
import { SessionContext } from '../../core';
import { missing } from '../../core/session/connection/recovery';
import { Unreachable } from '../../core/session/requests/answers';
import { watch_network } from '../host/network';

/** Whether the device has a network. The session counts as online during each request, even if that then fails. */
export function useConnected(): boolean {
  const [connected, set_connected] = useState(true);
  useEffect(() => watch_network(set_connected), []);
  return connected;
}

/** Calls `run` when the server can be reached again after an outage, for lists that may be outdated. */
export function useReconnect(run: () => unknown) {
  const latest = useRef(run);
  latest.current = run;
  const { recovery } = useContext(SessionContext);
  useEffect(() => recovery.listen(() => latest.current()), [recovery]);
}

/**
 * Loads data for a component, and again when `keys` change. If the server can't be reached, the data is loaded once it
 * can, as long as the component is mounted. `again` loads at once, and takes no cached answer.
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
