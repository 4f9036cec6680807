import { is_lasting } from '../session/offline/pending';

/** The server has a record by this id. */
export const known_to_server = (id: unknown): boolean => Number(id) > 0;

/** Ids travel in the address, which servers and gateways cut off at some 8,000 letters: so many go at once. */
const ids_at_once = 500;

export function portions_of<Id>(ids: readonly Id[]): Id[][] {
  const portions: Id[][] = [];
  for (let from = 0; from < ids.length; from += ids_at_once)
    portions.push(ids.slice(from, from + ids_at_once));
  return portions;
}

/** It is on the server, or stored on this device until it gets there. Nobody has saved the others yet. */
export const saved_somewhere = (id: unknown): boolean => known_to_server(id) || is_lasting(id);
