import { is_lasting } from '../offline/saves/lasting-ids';

/** Whether the id comes from the server. */
export const known_to_server = (id: unknown): boolean => Number(id) > 0;

/** Whether the record is saved: on the server, or on this device until the server can be reached. */
export const saved_somewhere = (id: unknown): boolean => known_to_server(id) || is_lasting(id);
