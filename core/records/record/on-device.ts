import type { Screen } from '../../screens/screen/screen';
import type { Doubt } from '../../session/connection/requests';
import type { Action } from '../action/action';
import type { Record } from './record';

/** True if the app is offline and this device stores what is saved. */
export function keeps_on_device({ connection, model, data_origin = 'standard' }: Screen): boolean {
  const { offline_mode, db_handler } = connection;
  return offline_mode && !!db_handler && model in db_handler.pool.models && data_origin === 'standard';
}

/**
 * After a creation without an answer, the device can store the record while the app is offline. Before it sends the
 * record again, it searches the server with these clauses, in case the record exists already.
 */
export function doubt_for_device({ screen, work }: Record, action: Action | undefined): Doubt | undefined {
  const { lost } = work;
  if (lost?.kind !== 'creation' || !lost.search.length || action?.custom_path) return undefined;
  return keeps_on_device(screen) ? { search: lost.search } : undefined;
}
