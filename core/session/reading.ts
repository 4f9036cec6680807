import { isRecord } from './answers';
import type { Connection } from './connection/connection';
import { tellNetworkFailure, tellUnreachable, tellUnreadable } from './network-failure';
import type { DownloadedFile, RequestArgs } from './types';

/**
 * Answers are read at the door: a shape says what a path answers, and whatever else comes (the sign-in page of a
 * hotel, null, {}, a refusal, a gateway's error) is a failure, which no cache keeps. What lies behind needs no checks.
 *
 *     const is_label = object_with<Label>({ id: is_id, name: is_text });
 *
 *     // Reads never reject. False: keep what was there, and try again later.
 *     const labels = await ask(connection, '/labels', { model }, list_of(is_label), { cached: true });
 *     if (labels) this.labels = labels;
 *
 *     // Writes answer what they stored, or a failure of which the user has been told.
 *     const saved = await send(connection, 'POST', '/labels/save', body, is_label);
 *     if (!succeeded(saved)) return; // what was typed stays
 *
 * Name the members that the code relies on, no more: servers leave out what they have no value for.
 */
export type Shape<T> = (value: unknown) => value is T;

export const is_text: Shape<string> = value => typeof value === 'string';
export const is_number: Shape<number> = (value): value is number => Number.isFinite(value);
export const is_id: Shape<number | string> = (value): value is number | string =>
  is_number(value) || (is_text(value) && value !== '');
export const is_anything: Shape<unknown> = (_value): _value is unknown => true;
/** For paths that answer nothing of use: 204, true, or what they did. */
export const is_done: Shape<unknown> = (value): value is unknown =>
  value === null || value === true || (isRecord(value) && !value.error);

/** The answer to a request for a file. */
export const is_download: Shape<DownloadedFile> = (value): value is DownloadedFile =>
  isRecord(value) && !!value.data;

/** An object with these members. One that carries an `error` is a refusal. */
export const object_with =
  <T extends object>(members: { [name in keyof T]?: Shape<NonNullable<T[name]>> }): Shape<T> =>
  (value): value is T =>
    isRecord(value) &&
    !value.error &&
    Object.entries<Shape<unknown> | undefined>(members).every(([name, fits]) => fits?.(value[name]));

export const list_of =
  <T>(fits: Shape<T>): Shape<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(fits);

/** Where servers may leave a member out. */
export const optional =
  <T>(fits: Shape<T>): Shape<T> =>
  (value): value is T =>
    value === undefined || value === null || fits(value);

export interface AskOptions {
  /** Shares the answer with those who ask the same, until the session ends. */
  cached?: boolean;
  /** Asks again although an answer is cached. */
  reset_cache?: boolean;
  abort?: AbortController;
  /** Somebody waits for it: a failure shows. Never for polls and what loads by itself. */
  tell?: boolean;
}

/** A GET. False for every failure; it never rejects. */
export async function ask<T>(
  connection: Connection,
  path: string,
  args: RequestArgs | null | undefined,
  fits: Shape<T>,
  { cached = false, reset_cache, abort, tell }: AskOptions = {},
): Promise<T | false> {
  try {
    const options = { fits, reset_cache };
    const answer = await connection.dispatch('GET', path, args, false, cached, false, abort, options);
    if (fits(answer)) return answer;
    if (tell) tellUnreadable(connection);
  } catch (error) {
    if (tell && !abort?.signal.aborted) tellUnreachable(connection);
    else if (!abort?.signal.aborted) console.warn(`GET ${path} failed:`, (error as Error)?.message);
  }
  return false;
}

/** The server's own words, with what it says about the record; `error` is "retry" where no answer came. */
export interface Refusal {
  error: string;
  /** Names of fields, each with what is wrong, by the ids of the records. */
  invalid_fields?: { [record_id: string]: { [field_name: string]: string } };
  record_status?: string;
}

export const is_refusal = (answer: unknown): answer is Refusal => isRecord(answer) && !!answer.error;

/** A write. Failures have been told to the user, unless it is silent. */
export async function send<T>(
  connection: Connection,
  method: 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  body: RequestArgs,
  fits: Shape<T>,
  { silent = false }: { silent?: boolean } = {},
): Promise<T | Refusal | false> {
  const answer = await connection.dispatch(method, path, body, false, false, false, false, { fits, silent });
  if (fits(answer)) return answer;
  if (!silent) tellNetworkFailure(connection, answer);
  return isRecord(answer) && is_text(answer.error) ? { ...answer, error: answer.error } : false;
}
