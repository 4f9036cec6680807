import type { Json } from '../expr/types';

/** Above 0 on the server, below 0 until it is saved. */
export type RecordId = number;
export type RecordValues = Record<string, Json>;

/** The server's description of one action of a view. */
export interface ActionDefinition {
  id: number | string;
  name: string;
  type: string;
  [key: string]: Json;
}
