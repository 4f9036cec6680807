import type { Record as DataRecord } from '../../records/record/record';
import { isRecord, refusalOf } from '../../session/answers';
import type { Connection } from '../../session/connection/connection';
import { is_id, type Shape } from '../../session/reading';

/** An answer whose members the host shows as they come, or that the reader looks at one by one. */
export type Answer = Record<string, unknown>;

/** Did the server do it? Any `error` is a failure, and so is whatever is no object. */
export const is_done = (answer: unknown): answer is Answer => isRecord(answer) && !answer.error;

/** What a path answers. Anything else throws: what the server says, or `failure`. */
export function expect_answer<T>(answer: unknown, fits: Shape<T>, failure: string): T {
  if (fits(answer)) return answer;
  throw new Error(refusalOf(answer) || failure);
}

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
  async request(method: string, endpoint: string, keys: object = {}): Promise<unknown> {
    if (!this.path) throw new Error('No active record');
    if (this.connection.token !== this.token) throw new Error('The session has ended');
    const abort = new AbortController();
    return this.connection.dispatch(method, this.path + endpoint, { ...keys }, false, false, false, abort);
  }
  /** The same, for what can't go on without the answer. */
  async expect<T>(
    method: string,
    endpoint: string,
    keys: object,
    fits: Shape<T>,
    failure: string,
  ): Promise<T> {
    return expect_answer(await this.request(method, endpoint, keys), fits, failure);
  }
}

export type LinkId = number | string | null;

/** The id in the value of a link field, however the link is written. */
export function link_id(value: unknown): LinkId {
  if (typeof value === 'string') {
    const id = Number.parseInt(value, 10);
    return Number.isNaN(id) ? null : id;
  }
  const id = Array.isArray(value) ? value[0] : isRecord(value) ? value.id : value;
  return is_id(id) ? id : null;
}

/** A record that the server does not know yet owns no code. */
export const is_new = (record: DataRecord | false) => !record || !(record.id > 0);
