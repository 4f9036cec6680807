import type { Json } from '../../expr/types';
import type { Record as DataRecord } from '../../records/record/record';
import { isRecord } from '../../session/answers';
import type { Connection } from '../../session/connection/connection';

/** Did the server do it? Any `error` is a failure, and so is whatever is no object. */
export const is_done = (answer: unknown): answer is Record<string, Json> => isRecord(answer) && !answer.error;

/** The address of one package of code on the server. */
export class CodePackage {
  private readonly token: string;

  /** `path` is the kind's prefix and the package's id; null where the record has no package yet. */
  constructor(
    readonly connection: Connection,
    readonly path: string | null,
  ) {
    this.token = connection.token;
  }

  /** What a person began ends with their session: the next one on this device must not send it. */
  async request(method: string, endpoint: string, keys: Json = {}): Promise<Json> {
    if (!this.path) throw new Error('No active record');
    if (this.connection.token !== this.token) throw new Error('The session has ended');
    const abort = new AbortController();
    return this.connection.dispatch(method, this.path + endpoint, { ...keys }, false, false, false, abort);
  }
}

/** The id in the value of a link field, however the link is written. */
export function link_id(value: Json): Json {
  if (value === null || value === undefined) return null;
  if (typeof value === 'number') return value;
  if (Array.isArray(value)) return value[0] ?? null;
  if (typeof value === 'object') return value.id ?? null;
  const id = Number.parseInt(value, 10);
  return Number.isNaN(id) ? null : id;
}

/** A record that the server does not know yet owns no code. */
export const is_new = (record: DataRecord | false) => !record || !(record.id > 0);
