import type { Record as DataRecord } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import { isRecord } from '../../session/answers';
import type { Connection } from '../../session/connection/connection';
import { long_patience } from '../../session/connection/patience';
import { Failure } from '../../session/failures';
import { type AskOptions, description, is_id, or_null, type Shape } from '../../session/reading';
import { begin_in_session, is_session_over, type Owner } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { type WriteMethod, type WriteOptions, write } from '../../session/writing';
import { read } from '../answers';

/** An answer whose members the host shows as they come, or that the reader looks at one by one. */
export type Answer = Record<string, unknown>;

/** Did the server do it? Any `error` is a failure, and so is whatever is no object. */
export const is_done = description((answer): answer is Answer => isRecord(answer) && !answer.error);

/** The address of one package of code on the server. What a person began there ends with their session. */
export class CodePackage implements Owner {
  /** `path` is the kind's prefix and the package's id; null where the record has no package yet. */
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
  /** Answers what the server says, its refusals too: editors have places of their own for them. */
  async write(
    method: WriteMethod,
    endpoint: string,
    body: RequestArgs = {},
    options?: WriteOptions,
  ): Promise<Answer | Failure> {
    return this.path
      ? write(this, method, this.path + endpoint, body, isRecord, { patience: long_patience, ...options })
      : nowhere();
  }
  /** The same for what may put out nothing at all. */
  async run(endpoint: string, body: RequestArgs): Promise<Answer | null | Failure> {
    const options = { if_lost: 'uncertain', patience: long_patience } as const;
    return this.path
      ? write(this, 'POST', this.path + endpoint, body, or_null(isRecord), options)
      : nowhere();
  }
  /** The plain answer of `dispatch`, for hosts. */
  async request(method: string, endpoint: string, keys: object): Promise<unknown> {
    if (!this.path) throw new Error(no_record);
    if (is_session_over(this)) throw new Error('The session has ended');
    const options = { patience: long_patience };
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
export const is_new = (record: DataRecord | false) => !record || !known_to_server(record.id);
