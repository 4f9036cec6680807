import { type ReactNode, useContext, useEffect } from 'react';
import { SessionContext } from '../../core';
import { kept_forms } from '../../core/screens/kept-forms';
import { in_background } from '../../core/session/requests/background';
import { on_leaving, poll_in_foreground } from '../host/app-state';
import { is_connected, watch_network } from '../host/network';
import { finish_typed_edit } from '../ui/typed-edit';

/** Milliseconds between two reads of the records in sight, for the time without a network that may follow. */
const renewal_interval = 2 * 60_000;

/** Tells the session whether the device has a network, and when the user comes back to the app. */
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
  useEffect(
    () => poll_in_foreground(() => in_background(connection.db_handler?.renewal.renew())),
    [connection],
  );
  useEffect(() => {
    const renew = () => in_background(connection.db_handler?.renewal.renew_shown());
    return poll_in_foreground(renew, renewal_interval);
  }, [connection]);
  useEffect(
    () =>
      on_leaving(() => {
        finish_typed_edit();
        kept_forms(connection).store();
      }),
    [connection],
  );
  return children;
}
