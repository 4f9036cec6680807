import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import type { Connection } from '../../session/connection/connection';
import { long_timeout } from '../../session/connection/timeout';
import { is_object } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { type AskOptions, description, is_id, or_null, type Shape } from '../../session/requests/reading';
import { type WriteMethod, type WriteOptions, write } from '../../session/requests/writing';
import { begin_in_session, is_session_over, type Owner } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { read } from '../expect-answer';

/** An answered object whose members are not checked yet. */
export type Answer = { [name: string]: unknown };

/** A successful answer is an object without an `error`. */
export const is_accepted = description((answer): answer is Answer => is_object(answer) && !answer.error);

/** Sends the requests for one code package. They end with the session in which the package was opened. */
export class CodePackage implements Owner {
  /** `path` is a prefix and the package's id, such as "/package/3". It is null if the record has no package yet. */
  constructor(
    readonly connection: Connection,
    readonly path: string | null,
  ) {
    begin_in_session(this);
  }

  async ask<T>(
    endpoint: string,
    args: RequestArgs,
    fits: Shape<T>,
    options?: AskOptions,
  ): Promise<T | Failure> {
    return this.path ? read(this, this.path + endpoint, args, fits, options) : nowhere();
  }
  /** Returns refusals as well, because editors show them in places of their own. */
  async write(
    method: WriteMethod,
    endpoint: string,
    body: RequestArgs = {},
    options?: WriteOptions,
  ): Promise<Answer | Failure> {
    return this.path
      ? write(this, method, this.path + endpoint, body, is_object, { timeout: long_timeout, ...options })
      : nowhere();
  }
  /** Runs code. Unlike `write`, it accepts an empty answer: a run may have no output. */
  async run(endpoint: string, body: RequestArgs): Promise<Answer | null | Failure> {
    const options = { if_lost: 'uncertain', timeout: long_timeout } as const;
    return this.path
      ? write(this, 'POST', this.path + endpoint, body, or_null(is_object), options)
      : nowhere();
  }
  /** For hosts: returns the unchecked answer. */
  async request(method: string, endpoint: string, keys: object): Promise<unknown> {
    if (!this.path) throw new Error(no_record);
    if (is_session_over(this)) throw new Error('The session has ended');
    const options = { timeout: long_timeout };
    return this.connection.dispatch(
      method,
      this.path + endpoint,
      { ...keys },
      false,
      false,
      false,
      false,
      options,
    );
  }
}

const no_record = 'No active record';
const nowhere = () => new Failure('refused', no_record);

export type LinkId = number | string | null;

/** The id in a link field's value, which can be an id, a text, a pair or an object. */
export function link_id(value: unknown): LinkId {
  if (typeof value === 'string') {
    const id = Number.parseInt(value, 10);
    return Number.isNaN(id) ? null : id;
  }
  const id = Array.isArray(value) ? value[0] : is_object(value) ? value.id : value;
  return is_id(id) ? id : null;
}

/** An unsaved record has no code on the server. */
export const is_new = (record: Record | false) => !record || !known_to_server(record.id);
