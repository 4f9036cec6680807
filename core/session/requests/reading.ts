import { frozen } from '../../expr/common/data';
import type { Connection } from '../connection/connection';
import type { Missing } from '../connection/recovery';
import type { DispatchOptions } from '../connection/requests';
import { is_session_over, this_session } from '../session-owner';
import type { DownloadedFile, RequestArgs } from '../types';
import { sent_ahead } from './ahead';
import { is_object, refusal_of, Unreachable } from './answers';
import { Failure, is_lost, may_succeed_later, tell_failure, tell_refusal } from './failures';
import { without_nulls } from './nulls';

/**
 * A shape tells what a path answers. Whatever else arrives (the sign-in page of a hotel, null, {}, a refusal, a
 * gateway's error) becomes a `Failure`, and is never cached. So the code that uses an answer needs no more checks.
 *
 *     const is_label = object_with<Label>({ id: is_id, name: is_text });
 *
 *     const labels = await ask(connection, '/labels', { model }, list_of(is_label), { cached: true });
 *     if (labels instanceof Failure) return; // the former labels stay
 *     this.labels = labels;
 *
 * Name only the members that the code relies on, because servers leave out members without a value.
 */
export type Shape<T> = (value: unknown) => value is T;

export const is_text: Shape<string> = value => typeof value === 'string';
export const is_number: Shape<number> = (value): value is number => Number.isFinite(value);
export const is_id: Shape<number | string> = (value): value is number | string =>
  is_number(value) || (is_text(value) && value !== '');
export const is_anything: Shape<unknown> = (_value): _value is unknown => true;
/** For writes whose answer isn't used. Accepts 204, and everything else that is no refusal. */
export const is_done: Shape<unknown> = (value): value is unknown =>
  value !== undefined && value !== false && !refusal_of(value);

/** The answer to a request for a file. */
export const is_download: Shape<DownloadedFile> = (value): value is DownloadedFile =>
  is_object(value) && !!value.data;

/** How the shapes of `object_with` check a part of an answer. */
const part_checks = new WeakMap<object, Shape<unknown>>();
const as_part = <T>(fits: Shape<T>) => (part_checks.get(fits) ?? fits) as Shape<T>;

/**
 * An object with these members. An answer that carries an `error` is a refusal. But in a part of an answer, such as a
 * row or a run that failed, `error` is a member like any other.
 */
export function object_with<T extends object>(
  members: {
    [name in keyof T]?: Shape<NonNullable<T[name]>>;
  },
): Shape<T> {
  const checks = Object.entries(members as { [name: string]: Shape<unknown> });
  const has_members = (value: unknown): value is T =>
    is_object(value) && checks.every(([name, fits]) => as_part(fits)(value[name]));
  const shape: Shape<T> = (value): value is T => has_members(value) && !refusal_of(value);
  part_checks.set(shape, has_members);
  return shape;
}

export const list_of =
  <T>(fits: Shape<T>): Shape<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(as_part(fits));

/** How some shapes convert an answer before they check it. */
const readings = new WeakMap<object, (answer: unknown) => unknown>();
export function read_first<T>(reading: (answer: unknown) => unknown, fits: Shape<T>): Shape<T> {
  const shape: Shape<T> = (value): value is T => fits(reading(value));
  readings.set(shape, answer => as_read(reading(answer), fits));
  return shape;
}
/** The answer, converted as its shape requires. */
export const as_read = <T>(answer: T, fits: Shape<unknown>): T =>
  (readings.get(fits)?.(answer) as T | undefined) ?? answer;

/**
 * For answers that describe something, such as views, menus and forms. Servers write "none" as null, or leave the
 * member out. This removes the nulls, so that code only meets missing members. Not for values of records.
 */
export const description = <T>(fits: Shape<T>): Shape<T> => read_first(without_nulls, fits);

/**
 * For lists of things that need not exist, such as comments: some servers then answer null. Not for lists whose absence
 * can only be a failure, such as the fields of a view.
 */
export const or_empty = <T>(fits: Shape<T[]>): Shape<T[]> =>
  read_first(answer => (answer === null ? [] : answer), fits);

/** An object that must have this member. Null stands for an empty value, but a missing member doesn't fit. */
export const object_with_member = <T extends object>(
  name: keyof T & string,
  empty: unknown,
  fits: Shape<unknown>,
): Shape<T> =>
  read_first(
    answer => (is_object(answer) && answer[name] === null ? { ...answer, [name]: empty } : answer),
    (value): value is T => is_object(value) && !value.error && fits(value[name]),
  );
export const object_with_text = <T extends object>(name: keyof T & string): Shape<T> =>
  object_with_member(name, '', is_text);

/**
 * An object with a list that servers may leave out if it is empty. Where that could hide a failure, use
 * `object_with_member`.
 */
export const object_with_list = <T extends object>(
  name: keyof T & string,
  fits: Shape<unknown> = Array.isArray,
): Shape<T> =>
  read_first(
    answer => (is_object(answer) && answer[name] === undefined ? { ...answer, [name]: null } : answer),
    object_with_member(name, frozen([]), fits),
  );

/** For members that servers may leave out. */
export const optional =
  <T>(fits: Shape<T>): Shape<T> =>
  (value): value is T =>
    value === undefined || value === null || as_part(fits)(value);

/** For paths that may answer null. */
export const or_null =
  <T>(fits: Shape<T>): Shape<T> =>
  (value): value is T =>
    value === null || fits(value);

export interface AskOptions {
  /** Shares the answer with equal requests until the session ends. */
  cached?: boolean;
  /** Sends the request again although an answer is cached. See `DispatchOptions`. */
  reset_cache?: DispatchOptions['reset_cache'];
  /** A file: see `is_download`. */
  blob?: boolean;
  abort?: AbortController;
  /** Never answered from the device's copies, because only the server knows the answer. */
  server_only?: boolean;
  /** For data that the app loads by itself: repeats a failed request once the server answers again. See `missing`. */
  again?: Missing;
  /** See `DispatchOptions`. */
  context?: string;
  timeout?: number;
  received?: DispatchOptions['received'];
  /** Shows failures and refusals. Only for requests whose answer the user waits for, and not for polls. */
  tell?: boolean;
}

/** All reads go through this function. It gives the answer or a `Failure`, and never rejects. */
export async function ask<T>(
  connection: Connection,
  path: string,
  args: RequestArgs | null | undefined,
  fits: Shape<T>,
  given: AskOptions = {},
): Promise<T | Failure> {
  const { cached = false, blob = false, abort, again, tell = false } = given;
  const { reset_cache, server_only, context, timeout, received } = given;
  const session = this_session(connection);
  const options = { fits, reset_cache, server_only, context, timeout, received, silent: true };
  const sent =
    sent_ahead(path, args ?? {}) ??
    connection.dispatch('GET', path, { ...args }, false, cached, blob, abort, options);
  const answer = await sent.catch((error: unknown) => {
    if (abort?.signal.aborted) return new Failure('ended');
    console.warn(`GET ${path} failed:`, error instanceof Error ? error.message : error);
    return new Failure('unreachable');
  });
  if (!(answer instanceof Failure) && fits(answer)) return as_read(answer, fits);
  if (is_session_over(session)) return new Failure('ended');
  // The server has refused the former session, but the same user has signed in again meanwhile.
  if (answer instanceof Failure && answer.kind === 'ended' && !abort?.signal.aborted)
    return ask(connection, path, args, fits, given);
  const failure = answer instanceof Failure ? answer : new Failure(kind_of(answer));
  if (again && may_succeed_later(failure))
    connection.recovery.read_later({
      ...again,
      wanted: () => !is_session_over(session) && again.wanted(),
    });
  const { kind, status } = failure;
  if (tell && !tell_refusal(connection, failure) && kind !== 'ended')
    tell_failure(session, status === 404 ? 'gone' : kind === 'unreachable' ? kind : 'unreadable');
  return failure;
}

function kind_of(answer: unknown): Failure['kind'] {
  if (answer === false) return 'refused';
  // Undefined means that the device had no copy to answer from.
  return answer === undefined ? 'unreachable' : 'unreadable';
}

/**
 * Like `ask`, but rejects when no answer came. A refusal is shown, and gives false. With `insist`, a server that fails
 * also counts as no answer, so that the caller tries again.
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
  if (is_lost(answer) || (insist && may_succeed_later(answer)))
    throw new Unreachable(`${path} was not answered`);
  tell_refusal(connection, answer);
  return false;
}
