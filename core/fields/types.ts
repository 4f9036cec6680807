import type { Json } from '../expr/types';

/** The server's description of one field of a view. */
export interface FieldDefinition {
  id: number | string;
  name: string;
  type: string;
  [key: string]: Json;
}
