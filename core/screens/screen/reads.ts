/*
 * Turns optional search settings into one request to the server and returns the rows it answers
 * with. Settings left at their empty defaults are not sent at all.
 */
import type { Domain } from '../../expr/types';
import type { RecordValues } from '../../records/types';
import { ask_or_reject, list_of, object_with, or_empty } from '../../session/requests/reading';
import type { Order } from '../types';
import type { Screen } from './screen';

const are_rows = or_empty(list_of(object_with<RecordValues>({})));

export interface ReadOptions {
  fields?: string[];
  domain?: Domain;
  order?: Order | null;
  limit?: number | null;
  offset?: number;
}

/** Reads records of any model, independently of the screen's own records. */
export async function search_read(
  screen: Screen,
  model: string,
  { fields = [], domain = [], order = null, limit = null, offset = 0 }: ReadOptions,
): Promise<RecordValues[]> {
  // Falsy settings drop out of the arguments: a limit of 0 is omitted just like null, and so asks
  // for no limit. Fields ['id', 'name'] travel as 'id;name'.
  const args = {
    ...(screen.id && { view_id: screen.id }),
    ...(fields.length && { fields: fields.join(';') }),
    ...(domain.length && { domain: JSON.stringify(domain) }),
    ...(order?.length && { order: JSON.stringify(order) }),
    ...(limit && { limit }),
    ...(offset && { offset }),
  };
  return (await ask_or_reject(screen.connection, `/data/${model}/search_read`, args, are_rows)) || [];
}
