import { is_lasting } from '../session/offline/pending';

/** The server has a record by this id. */
export const known_to_server = (id: unknown): boolean => Number(id) > 0;

/** It is on the server, or stored on this device until it gets there. Nobody has saved the others yet. */
export const saved_somewhere = (id: unknown): boolean => known_to_server(id) || is_lasting(id);
