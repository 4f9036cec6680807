import { read_json } from '../../expr/common/json';
import { environment } from '../../expr/environment';
import { isRecord, Unreachable } from '../answers';
import { answer_offline, described_offline, mirrored } from '../offline/door';
import type { DownloadedFile, RequestArgs } from '../types';
import { getPath } from './addresses';
import type { Connection, Headers } from './connection';

export interface DispatchOptions {
  /** GET: ask again, and keep the new answer. */
  reset_cache?: boolean;
  /** GET: a refusal answers false; without this it answers an empty list, as if there were nothing. */
  tell_refusal?: boolean;
  /** Failures are not told to the user: for polls, and for what nobody asked for. */
  silent?: boolean;
  /** Never answered from the device's own copies, which can't know what the server holds. */
  server_only?: boolean;
  /** POST of credentials: the caller itself says that they were refused. */
  expect_refusal?: boolean;
  /**
   * What an answer must be to count as one: see `reading.ts`, whose `ask` and `send` give it. A write that is
   * answered by something else may have been done all the same, as one whose answer got lost.
   */
  fits?: (answer: unknown) => boolean;
  /**
   * A write: how many milliseconds to wait for an answer, which then counts as lost. Large bodies get as much more
   * as a slow line needs for them.
   */
  patience?: number;
}

/** A gateway answers for the server, which may have done the work all the same: like an answer that got lost. */
const is_unanswered = (status: number) => status >= 502 && status <= 504;

/** Of a slow line. */
const bytes_per_ms = 10;
const generic_failure = 'Algo ha salido mal, por favor intentelo nuevamente mas tarde.';

export function getHeaders(connection: Connection): Headers {
  const headers: Headers = { Accept: 'application/json', 'Content-Type': 'application/json' };
  if (connection.status && connection.token) {
    headers.Authorization = `Bearer ${connection.token}`;
    headers.pragma = 'no-cache';
    headers['cache-control'] = 'no-cache';
  }
  return headers;
}

export async function dispatch(
  connection: Connection,
  type: string,
  path: string,
  args: RequestArgs | null | undefined,
  raw_response: boolean,
  cache_write: boolean,
  blob: boolean,
  abortController: AbortController | false | null | undefined,
  opts: DispatchOptions,
): Promise<unknown> {
  const headers = getHeaders(connection);
  const address = path ? getPath(connection, path) : false;
  const { user_context } = connection;
  if (args && user_context && user_context.initialized) {
    args._user_context = JSON.stringify(user_context.get_all_values());
  }
  if (!address) return false;

  const reachable = await connection.checkConnection();
  const store = opts.server_only ? undefined : connection.db_handler;
  if (store && (!reachable || (type === 'POST' && store.must_wait(address, args)))) {
    const request = { type, path: address, args, raw_response, cache_write, blob, headers };
    return answer_offline(connection, store, request);
  }
  if (store) args = store.with_server_ids(args);
  switch (type) {
    case 'POST':
      return mirrored(
        store,
        type,
        address,
        args,
        await connection.Post(args, address, headers, raw_response, opts),
      );
    case 'PUT':
      return connection.Put(args, address, headers, raw_response, opts);
    case 'PATCH':
      return connection.Patch(args, address, headers, raw_response, opts);
    case 'GET': {
      const abort = abortController || new AbortController();
      const answer = connection.Get(args, address, headers, raw_response, blob, cache_write, abort, opts);
      if (blob || !store) return answer;
      return answer.then(
        res => mirrored(store, type, address, args, res),
        error => described_offline(store, { type, path: address, args }, error),
      );
    }
    case 'DELETE':
      return mirrored(
        store,
        type,
        address,
        args,
        await connection.Delete(args, address, headers, raw_response, opts),
      );
    default:
      throw new Error(`Unknown type of request: ${type}`);
  }
}

/**
 * A refused token ends the session, but only the session that it belongs to: a late answer to an older
 * one, or a wrong password, must not end or restart another.
 */
function refused(connection: Connection, headers: Headers): boolean {
  const is_current = !!connection.token && headers.Authorization === `Bearer ${connection.token}`;
  if (is_current) connection.logout(true);
  return is_current;
}

function showError(connection: Connection, message: string) {
  connection.notifications.addSnack({ message, level: 'error', persistant: false });
}

/** Whatever answers, a server or a gateway: the device has a connection. */
async function reach(connection: Connection, address: string, init: RequestInit): Promise<Response> {
  const answer = await fetch(address, { ...init, mode: 'cors' }).catch(error => {
    throw init.signal?.aborted ? error : new Unreachable(error.message);
  });
  if (connection.offline_mode) connection.setOfflineMode(false);
  return answer;
}

const readJson = async (answer: Response): Promise<unknown> => read_json(await answer.text());

/** What the server says to a request that it refuses. */
async function read_refusal(answer: Response): Promise<{ [name: string]: unknown }> {
  const refusal = await readJson(answer);
  return isRecord(refusal) ? refusal : {};
}

const words_of = ({ error }: { error?: unknown }) => (error ? String(error) : '');

export async function handleNativeBlobResponse(answer: Response): Promise<DownloadedFile> {
  return { mimetype: answer.headers.get('Content-Type'), data: await answer.blob() };
}

/**
 * A page that says why there is no file is not the file; nor is what a network sends in its place, which has no name.
 */
function is_file({ ok, headers }: Response): boolean {
  const is_page = /^(text\/html|application\/json)/.test(headers.get('Content-Type') ?? '');
  return ok && (!is_page || !!headers.get('x-filename'));
}

interface GetOptions {
  raw_response?: boolean;
  blob?: boolean;
  cache_write?: boolean;
  abortController?: AbortController | false | null;
  opts?: DispatchOptions;
}

export function get(
  connection: Connection,
  args: RequestArgs | null | undefined,
  address: string,
  headers: Headers,
  options: GetOptions,
): Promise<unknown> {
  const full_address = args ? address + connection.createQuery(args) : address;
  if (!options.cache_write) return read_get(connection, full_address, headers, options).then(take);

  const { cache } = connection;
  const kept = options.opts?.reset_cache ? undefined : cache.get(full_address);
  if (kept) return kept;
  const request = read_get(connection, full_address, headers, options);
  const result = cache.set(full_address, request.then(take));
  // Those who ask together share a failure; whoever asks later tries again.
  const forget = () => cache.drop(full_address, result);
  request.then(({ ok, result }) => (ok && says_something(result)) || forget(), forget);
  return result;
}

/** A sign-in page of a network, or nothing at all, must not stay in the place of an answer. */
const says_something = (result: unknown) =>
  result !== null && typeof result !== 'string' && !(isRecord(result) && !Object.keys(result).length);

const take = (answer: { result: unknown }) => answer.result;

/** An answer that is not what the caller reads is a failure, as one of the server's own. */
async function read_get(connection: Connection, address: string, headers: Headers, options: GetOptions) {
  const answer = await fetchGet(connection, address, headers, options);
  const fits = options.opts?.fits;
  return !fits || (answer.ok && fits(answer.result)) ? answer : { ok: false, result: false };
}

/** Rejects only when the network fails or the request is abandoned. */
export async function fetchGet(
  connection: Connection,
  address: string,
  headers: Headers,
  { raw_response, blob, abortController, opts }: GetOptions,
): Promise<{ ok: boolean; result: unknown }> {
  const answer = await reach(connection, address, {
    method: 'GET',
    headers,
    signal: abortController ? abortController.signal : undefined,
  });
  const { ok, status } = answer;
  if (status === 401) refused(connection, headers);
  if (status === 500 || (status === 404 && !raw_response)) return { ok, result: false };
  if (status === 400) {
    const error = words_of(await read_refusal(answer));
    if (!opts?.silent) showError(connection, error || generic_failure);
    return { ok, result: error && !opts?.tell_refusal ? [] : false };
  }
  if (blob && !is_file(answer)) return { ok: false, result: false };
  if (blob) {
    if (environment() === 'native') return { ok, result: await handleNativeBlobResponse(answer) };
    return { ok, result: { filename: answer.headers.get('x-filename'), data: await answer.blob() } };
  }
  const text = await answer.text();
  const is_json = answer.headers.get('Content-Type')?.includes('application/json');
  return { ok, result: is_json && text ? JSON.parse(text) : text };
}

/** POST, PUT and PATCH. A failure is always in the answer: false, `{error: "retry"}` or the server's refusals. */
export async function write(
  connection: Connection,
  method: 'POST' | 'PUT' | 'PATCH',
  args: RequestArgs | null | undefined,
  address: string,
  headers: Headers,
  raw_response: boolean,
  opts: DispatchOptions = {},
): Promise<unknown> {
  const report = (message: string, detail?: string) => {
    if (opts.silent) console.warn(`${method} ${address} failed:`, detail || message);
    else showError(connection, message);
  };
  const body = JSON.stringify(args);
  const abort = new AbortController();
  const limit = opts.patience && setTimeout(() => abort.abort(), opts.patience + body.length / bytes_per_ms);
  try {
    const answer = await reach(connection, address, { method, headers, body, signal: abort.signal });
    if (raw_response) return answer;
    if (is_unanswered(answer.status)) return { error: 'retry' };
    const { fits } = opts;
    if (answer.status === 204) return !fits || fits(null) ? null : { error: 'retry' };
    if (answer.status === 401) {
      // Why the sign-in form shows has been said.
      if (refused(connection, headers) || opts.expect_refusal) return false;
    }
    if (answer.status === 400) {
      const refusal = await read_refusal(answer);
      report(words_of(refusal) || generic_failure);
      return refusal.error && (refusal.invalid_fields || refusal.record_status) ? refusal : false;
    }
    const result = answer.status === 200 ? await readJson(answer) : undefined;
    if (result !== undefined && (!fits || fits(result))) return result;
    if (fits && answer.status === 200) {
      if (!isRecord(result) || typeof result.error !== 'string') return { error: 'retry' };
      report(result.error);
      return result;
    }
    report(generic_failure, answer.bodyUsed ? 'the answer is not JSON' : await answer.text());
    return false;
  } catch {
    return { error: 'retry' };
  } finally {
    if (limit) clearTimeout(limit);
  }
}

export async function remove(
  connection: Connection,
  args: RequestArgs | null | undefined,
  address: string,
  headers: Headers,
  raw_response: boolean,
  opts: DispatchOptions = {},
): Promise<unknown> {
  const fail = (message: string) => {
    if (opts.silent) console.warn(`DELETE ${address} failed:`, message);
    else showError(connection, message);
    return false;
  };
  try {
    const full_address = args ? address + connection.createQuery(args) : address;
    const answer = await reach(connection, full_address, { method: 'DELETE', headers });
    if (answer.status === 204) return { success: true };
    if (raw_response) return answer;
    if (is_unanswered(answer.status)) return { error: 'retry' };
    if (answer.status === 401 && refused(connection, headers)) return false;
    if (answer.status === 404) return fail('Resource not found');
    if (answer.status === 400) return fail(words_of(await read_refusal(answer)) || generic_failure);
    if (answer.status !== 200) return fail('Delete failed');
    const text = await answer.text();
    const result = text ? JSON.parse(text) : { success: true };
    return !opts.fits || opts.fits(result) ? result : fail(result?.error || 'Delete failed');
  } catch (error) {
    return error instanceof SyntaxError ? fail('Delete failed') : { error: 'retry' };
  }
}
