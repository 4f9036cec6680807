import { is_object, refusal_of, Unreachable } from './answers';
import type { Connection } from './connection/connection';
import type { Missing } from './connection/recovery';
import type { DispatchOptions } from './connection/requests';
import { Failure, is_lost, tell_failure, tell_refusal } from './failures';
import { without_nulls } from './nulls';
import { is_session_over, this_session } from './session-owner';
import type { DownloadedFile, RequestArgs } from './types';

/**
 * Answers are read at the door: a shape says what a path answers, and whatever else comes (the sign-in page of a
 * hotel, null, {}, a refusal, a gateway's error) is a failure, which no cache keeps. What lies behind needs no checks.
 *
 *     const is_label = object_with<Label>({ id: is_id, name: is_text });
 *
 *     const labels = await ask(connection, '/labels', { model }, list_of(is_label), { cached: true });
 *     if (labels instanceof Failure) return; // what was there stays
 *     this.labels = labels;
 *
 * Name the members that the code relies on, no more: servers leave out what they have no value for.
 */
export type Shape<T> = (value: unknown) => value is T;

export const is_text: Shape<string> = value => typeof value === 'string';
export const is_number: Shape<number> = (value): value is number => Number.isFinite(value);
export const is_id: Shape<number | string> = (value): value is number | string =>
  is_number(value) || (is_text(value) && value !== '');
export const is_anything: Shape<unknown> = (_value): _value is unknown => true;
/** For writes that answer nothing of use: 204, or whatever else is no refusal. */
export const is_done: Shape<unknown> = (value): value is unknown =>
  value !== undefined && value !== false && !refusal_of(value);

/** The answer to a request for a file. */
export const is_download: Shape<DownloadedFile> = (value): value is DownloadedFile =>
  is_object(value) && !!value.data;

/** A record's values. One of them may well be called `error`. */
export const row_with =
  <T extends object>(members: { [name in keyof T]?: Shape<NonNullable<T[name]>> }): Shape<T> =>
  (value): value is T =>
    is_object(value) &&
    Object.entries<Shape<unknown> | undefined>(members).every(([name, fits]) => fits?.(value[name]));

/** An object with these members. One that carries an `error` is a refusal. */
export const object_with = <T extends object>(
  members: {
    [name in keyof T]?: Shape<NonNullable<T[name]>>;
  },
): Shape<T> => {
  const has_members = row_with<T>(members);
  return (value): value is T => has_members(value) && !refusal_of(value);
};

export const list_of =
  <T>(fits: Shape<T>): Shape<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(fits);

/** What some shapes make of an answer before they look at it. */
const readings = new WeakMap<object, <T>(answer: T) => T>();
export function read_first<T>(reading: <A>(answer: A) => A, fits: Shape<T>): Shape<T> {
  const shape: Shape<T> = (value): value is T => fits(reading(value));
  readings.set(shape, reading);
  return shape;
}
/** An answer as its shape promises it. */
export const as_read = <T>(answer: T, fits: Shape<T>): T => readings.get(fits)?.(answer) ?? answer;

/**
 * Of answers that describe something, as views, menus and forms do: servers say "none" by null as well as by leaving a
 * member out, and who reads the answer meets only the latter. Values of records are no descriptions.
 */
export const description = <T>(fits: Shape<T>): Shape<T> => read_first(without_nulls, fits);

/** An object that is asked for this member: null is an empty one, and only another answer lacks it. */
const object_with_member = <T extends object>(
  name: keyof T & string,
  empty: unknown,
  fits: Shape<unknown>,
): Shape<T> =>
  read_first(
    answer => (is_object(answer) && answer[name] === null ? { ...answer, [name]: empty } : answer),
    (value): value is T => is_object(value) && !value.error && fits(value[name]),
  );
export const object_with_list = <T extends object>(
  name: keyof T & string,
  fits: Shape<unknown> = Array.isArray,
): Shape<T> => object_with_member(name, [], fits);
export const object_with_text = <T extends object>(name: keyof T & string): Shape<T> =>
  object_with_member(name, '', is_text);

/** Where servers may leave a member out. */
export const optional =
  <T>(fits: Shape<T>): Shape<T> =>
  (value): value is T =>
    value === undefined || value === null || fits(value);

/** For paths that may answer nothing at all. */
export const or_null =
  <T>(fits: Shape<T>): Shape<T> =>
  (value): value is T =>
    value === null || fits(value);

export interface AskOptions {
  /** Shares the answer with those who ask the same, until the session ends. */
  cached?: boolean;
  /** Asks again although an answer is cached. See `DispatchOptions`. */
  reset_cache?: DispatchOptions['reset_cache'];
  /** A file: see `is_download`. */
  blob?: boolean;
  abort?: AbortController;
  /** Never answered from the device's own copies, which can't know what the server holds. */
  server_only?: boolean;
  /** For what loads by itself, and would stay missing: it is read once the server answers again. See `missing`. */
  again?: Missing;
  /** See `DispatchOptions`. */
  context?: string;
  patience?: number;
  /** Somebody waits for it: a failure shows, the server's refusal too. Never for polls and what loads by itself. */
  tell?: boolean;
}

/** The way of every read. It answers what the server said, or a `Failure`, and never rejects. */
export async function ask<T>(
  connection: Connection,
  path: string,
  args: RequestArgs | null | undefined,
  fits: Shape<T>,
  {
    cached = false,
    reset_cache,
    blob = false,
    abort,
    server_only,
    context,
    patience,
    again,
    tell = false,
  }: AskOptions = {},
): Promise<T | Failure> {
  const session = this_session(connection);
  const options = { fits, reset_cache, server_only, context, patience, silent: true };
  const answer = await connection
    .dispatch('GET', path, { ...args }, false, cached, blob, abort, options)
    .catch((error: unknown) => {
      if (abort?.signal.aborted) return new Failure('ended');
      console.warn(`GET ${path} failed:`, error instanceof Error ? error.message : error);
      return new Failure('unreachable');
    });
  if (!(answer instanceof Failure) && fits(answer)) return as_read(answer, fits);
  if (is_session_over(session)) return new Failure('ended');
  const failure = answer instanceof Failure ? answer : new Failure(kind_of(answer));
  if (again && may_be_read_later(failure))
    connection.recovery.read_later({
      ...again,
      wanted: () => !is_session_over(session) && again.wanted(),
    });
  const { kind, status } = failure;
  if (tell && !tell_refusal(connection, failure) && kind !== 'ended')
    tell_failure(session, status === 404 ? 'gone' : kind === 'unreachable' ? kind : 'unreadable');
  return failure;
}

/** What the server has refused stays refused. */
const may_be_read_later = ({ kind, status = 0 }: Failure) =>
  kind !== 'ended' && (kind !== 'refused' || status >= 500);

function kind_of(answer: unknown): Failure['kind'] {
  if (answer === false) return 'refused';
  // Without a word the device had no copy to answer from.
  return answer === undefined ? 'unreachable' : 'unreadable';
}

/**
 * The same for doors that reject where no answer came. A refusal answers false; what the server says to it is shown.
 * With `insist` a server that fails has not answered either: who calls tries again.
 */
export async function ask_or_reject<T>(
  connection: Connection,
  path: string,
  args: RequestArgs | null | undefined,
  fits: Shape<T>,
  { insist, ...options }: AskOptions & { insist?: boolean } = {},
): Promise<T | false> {
  const answer = await ask(connection, path, args, fits, options);
  if (!(answer instanceof Failure)) return answer;
  if (is_lost(answer) || (insist && may_be_read_later(answer)))
    throw new Unreachable(`${path} was not answered`);
  tell_refusal(connection, answer);
  return false;
}
