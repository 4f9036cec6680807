import type { Clause } from '../../expr/types';
import type { Screen } from '../../screens/screen/screen';
import type { Action } from '../action/action';
import type { Record } from './record';

/** There is no network, and the device stores what is saved here. */
export function keeps_on_device({ connection, model, data_origin = 'standard' }: Screen): boolean {
  const { offline_mode, db_handler } = connection;
  return offline_mode && !!db_handler && model in db_handler.pool.models && data_origin === 'standard';
}

/**
 * A record whose creation got no answer can be kept on the device, which asks the server for it before it sends it
 * again: by this search.
 */
export function doubt_for_device({ screen, work }: Record, action: Action | undefined): Clause[] | undefined {
  const { lost } = work;
  if (lost?.kind !== 'creation' || !lost.search.length || action?.custom_path) return undefined;
  return keeps_on_device(screen) ? lost.search : undefined;
}
