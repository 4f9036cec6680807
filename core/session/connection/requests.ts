import { read_json } from '../../expr/common/json';
import { url_decoded } from '../../expr/common/urls';
import { environment } from '../../expr/environment';
import type { Clause } from '../../expr/types';
import type { RecordId, RecordValues } from '../../records/types';
import { failed_at_network, is_html, is_object, refusal_of, Unreachable } from '../requests/answers';
import { Failure, is_lost, too_many_requests, Unsent } from '../requests/failures';
import type { DownloadedFile, RequestArgs } from '../types';
import { getPath } from './addresses';
import { answer_offline, described_offline, mirrored } from './answer-offline';
import type { Connection, Headers } from './connection';
import { following, type Progress, with_timeout } from './timeout';
import { transfer } from './transfer';

export interface DispatchOptions {
  /** GET: requests again, and replaces the cached answer, either at once or only when the new one has arrived. */
  reset_cache?: boolean | 'once answered';
  /** Shows no failures to the user. For polls and other requests that the app sends by itself. */
  silent?: boolean;
  /** Never answered from the device's copies, because only the server knows the answer. */
  server_only?: boolean;
  /** POST of a sign-in: a 401 means wrong credentials, and the caller tells the user. */
  expect_refusal?: boolean;
  /** Checks the shape of an answer. With it, refusals and unusable answers are given as a `Failure`. */
  fits?: (answer: unknown) => boolean;
  /** Milliseconds to wait for an answer before it counts as lost. Only where this isn't the usual time. */
  timeout?: number;
  /** GET: called when a part of the answer has arrived. */
  received?: () => void;
  /** The records that a write concerns. Their earlier offline changes must reach the server before it. */
  about?: SentRecords;
  /** For a creation that may have been done already, because its last answer got lost. */
  doubt?: Doubt;
  /** The user context in which offline work was done. The user may have switched to another company since. */
  context?: string;
  abort?: AbortController;
}

/** What an offline device needs to ask the server before it sends a creation again. */
export interface Doubt {
  /** Finds the record. Empty for new rows of a known record. */
  search: Clause[];
  /** The highest id before the first attempt, for each model of the new rows in its lists. */
  newest?: { [model: string]: number };
  /** What the first attempt has sent of these rows, by their ids in the request. By default, the values are the same. */
  sent?: { [id: string]: RecordValues };
  /** Whether the first attempt was answered, but the answer didn't tell which of the rows are new. */
  is_answered?: boolean;
}

export interface SentRecords {
  model: string;
  ids: readonly RecordId[];
  /** How a message about a refusal names the records. */
  name?: string;
  /** True for work on the values that the user sees. Without refused changes, it only begins if the user says so. */
  is_whole?: boolean;
}

/** A gateway's answer. The server may have done the work all the same, as when its answer gets lost. */
const is_unanswered = (status: number) => status >= 502 && status <= 504;

/** Whether a raw answer comes from the server, and not from a gateway or a network's sign-in page. */
const is_from_server = async (answer: Response) =>
  !is_unanswered(answer.status) && !(answer.ok && is_html(await answer.clone().text()));

const generic_failure = 'Algo ha salido mal, por favor intentelo nuevamente mas tarde.';

export function getHeaders(connection: Connection): Headers {
  const headers: Headers = { Accept: 'application/json', 'Content-Type': 'application/json' };
  const token = connection.status && connection.token;
  if (token) {
    headers.Authorization = `Bearer ${token}`;
    headers.pragma = 'no-cache';
    headers['cache-control'] = 'no-cache';
  }
  return headers;
}

/** Sends a request, or has the offline store answer it when the server can't or needn't be asked. */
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
  const context = opts.context ?? (user_context && JSON.stringify(user_context.sent_values));
  if (args && context) args._user_context = context;
  if (!address) return false;

  const reachable = await connection.checkConnection();
  const { server_search } = connection;
  // The request would only fail after a minute, and a save or a deletion may be waiting for it.
  if (opts.server_only && server_search.is_away) return undefined;
  const store = opts.server_only ? undefined : connection.db_handler;
  await store?.following_company;
  const abort = following(abortController);
  const given_up = new GivenUp(abort);
  const sent = { args, raw_response, cache_write, blob, abortController: abort, opts };
  if (!store) {
    const answer = send(connection, type, address, headers, sent);
    return type === 'GET' ? answer : server_search.watch(answer, given_up.now);
  }

  const request = { type, path: address, args, raw_response, cache_write, blob, headers, doubt: opts.doubt };
  if (!reachable || (await store.answers_itself(request))) {
    const answer = await answer_offline(store, request);
    return opts.fits && failed_at_network(answer) ? new Unsent() : answer;
  }
  if (opts.about && !(await store.may_begin(opts.about))) return opts.fits ? new Failure('refused') : false;
  args = store.with_server_ids(args);
  const asked_at = ++store.pool.writes;
  const answer = send(connection, type, address, headers, { ...sent, args });
  if (type !== 'GET') {
    const res = await server_search.watch(answer, given_up.now);
    // A request that its caller has given up says nothing about the server.
    if (abortController && abortController.signal.aborted) return res;
    // Goes offline if the server is out of reach. The next attempt to save is then stored on the device.
    if (is_lost(res) || failed_at_network(res)) await server_search.check_server();
    return type === 'POST' || type === 'DELETE' ? mirrored(store, type, address, args, res, asked_at) : res;
  }
  if (blob) return answer;
  try {
    const res = await server_search.watch(Promise.race([answer, given_up.promise]), given_up.now);
    if (!is_lost(res) || (await server_search.check_server()))
      return await store.with_typed(request, mirrored(store, type, address, args, res, asked_at), asked_at);
  } catch (error) {
    if (!(error instanceof Unreachable)) throw error;
    if (await server_search.check_server()) return described_offline(store, request, error);
  }
  return answer_offline(store, request);
}

/** Ends the wait for a request whose server is out of reach. */
class GivenUp {
  now!: () => void;
  readonly promise: Promise<never>;

  constructor(abort: AbortController) {
    this.promise = new Promise((_, reject) => {
      this.now = () => {
        reject(new Unreachable('The server is out of reach'));
        abort.abort();
      };
    });
    this.promise.catch(() => {});
  }
}

interface Sent extends GetOptions {
  args: RequestArgs | null | undefined;
  opts: DispatchOptions;
}

function send(
  connection: Connection,
  type: string,
  address: string,
  headers: Headers,
  { args, raw_response = false, cache_write, blob, abortController, opts }: Sent,
): Promise<unknown> {
  const abort = abortController || undefined;
  switch (type) {
    case 'GET':
      return connection.Get(args, address, headers, raw_response, blob, cache_write, abort, opts);
    case 'POST':
      return connection.Post(args, address, headers, raw_response, { ...opts, abort });
    case 'PUT':
      return connection.Put(args, address, headers, raw_response, { ...opts, abort });
    case 'PATCH':
      return connection.Patch(args, address, headers, raw_response, { ...opts, abort });
    case 'DELETE':
      return connection.Delete(args, address, headers, raw_response, { ...opts, abort });
    default:
      throw new Error(`Unknown type of request: ${type}`);
  }
}

/**
 * Whether the server refused a session, and not a password. This ends the session, but only if it is still the current
 * one: a late answer to an older session must not end the new one.
 */
function end_refused_session(connection: Connection, { Authorization }: Headers): boolean {
  const { token } = connection;
  if (token && Authorization === `Bearer ${token}`) connection.logout(true);
  return !!Authorization;
}

function show_error(connection: Connection, message: string, about?: string) {
  connection.notifications.addSnack({ message, about, level: 'error', persistant: false });
}

/** Sends a request. Any answer, even a gateway's, proves that the device has a network. */
async function reach(
  connection: Connection,
  address: string,
  init: RequestInit,
  progress: Progress,
  blob = false,
): Promise<Response> {
  const answer = await transfer(address, init, progress, blob).catch(error => {
    throw progress.signal.aborted ? error : new Unreachable(error.message);
  });
  if (connection.offline_mode && !connection.server_search.is_away) connection.setOfflineMode(false);
  return answer;
}

const json_body = async (answer: Response): Promise<unknown> => read_json(await answer.text());

/** What the server says about a request that it refused. */
async function read_refusal(answer: Response): Promise<{ [name: string]: unknown }> {
  const refusal = await json_body(answer);
  return is_object(refusal) ? refusal : {};
}

const error_text = ({ error }: { error?: unknown }) => (error ? String(error) : '');

/**
 * Android delivers files without their type, which decides what app opens them. There, a file of unknown length that
 * breaks off looks like a complete empty file, so an unexpected empty file counts as a failure.
 */
export async function handleNativeBlobResponse(answer: Response): Promise<DownloadedFile> {
  const mimetype = answer.headers.get('Content-Type');
  const data = await answer.blob();
  if (!data.size && answer.status !== 204 && answer.headers.get('Content-Length') !== '0')
    throw new TypeError('The file broke off');
  return { mimetype, data: data.type || !mimetype ? data : data.slice(0, data.size, mimetype) };
}

/** The content type in lower case, as servers may write it in any case. */
const type_of = ({ headers }: Response): string => headers.get('Content-Type')?.toLowerCase() ?? '';

/**
 * Whether the answer is the requested file. Servers may leave out the file name. Then JSON is a file, too, such as an
 * invoice, unless it is empty or says why there is no file. HTML may be a network's sign-in page, so it is accepted only
 * over HTTPS and without a redirect.
 */
async function is_file(answer: Response, address: string): Promise<boolean> {
  if (!answer.ok || answer.headers.get('x-filename')) return answer.ok;
  const type = type_of(answer);
  if (type.startsWith('text/html')) return (answer.url || address).startsWith('https:') && !answer.redirected;
  if (!type.startsWith('application/json')) return true;
  const content = await json_body(answer.clone());
  return !!content && !refusal_of(content);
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
  const reset_cache = options.opts?.reset_cache;
  const kept = reset_cache ? undefined : cache.get(full_address);
  if (kept) return kept;
  const request = read_get(connection, full_address, headers, options);
  const result = request.then(take);
  if (reset_cache === 'once answered') {
    request.then(
      ({ ok, result: answer }) => ok && has_content(answer) && cache.set(full_address, result),
      () => {},
    );
    return result;
  }
  cache.set(full_address, result);
  // Callers that share this request share its failure. Later callers must send it again, so drop it from the cache.
  const forget = () => cache.drop(full_address, result);
  request.then(({ ok, result }) => (ok && has_content(result)) || forget(), forget);
  return result;
}

/** False for an empty answer and for plain text, which may be a network's sign-in page. Neither may be cached. */
const has_content = (result: unknown) =>
  result !== null && typeof result !== 'string' && !(is_object(result) && !Object.keys(result).length);

const take = (answer: { result: unknown }) => answer.result;

interface ReadAnswer {
  ok: boolean;
  result: unknown;
  status: number;
  /** The server's words about a read that it refused. */
  refusal?: string;
}

async function read_get(
  connection: Connection,
  address: string,
  headers: Headers,
  options: GetOptions,
): Promise<{ ok: boolean; result: unknown }> {
  const { recovery } = connection;
  connection.reading++;
  const answer = await fetch_get(connection, address, headers, options)
    .catch(error => {
      if (error instanceof Unreachable) {
        recovery.is_silent = true;
        recovery.note_failure();
      }
      throw error;
    })
    .finally(() => connection.reading--);
  recovery.is_silent = false;
  const fits = options.opts?.fits;
  const is_read = answer.ok && (fits ? fits(answer.result) : has_content(answer.result));
  if (is_read) recovery.recover_later();
  else if (answer.ok || answer.status >= 500 || answer.status === too_many_requests) recovery.note_failure();
  if (!fits || is_read) return answer;
  // The user has already been told that the session has ended.
  const has_ended = answer.status === 401 && !!headers.Authorization;
  return { ok: false, result: has_ended ? new Failure('ended') : read_failure(answer) };
}

function read_failure({ ok, status, result, refusal = ok ? refusal_of(result) : '' }: ReadAnswer): Failure {
  if (is_unanswered(status) || status === too_many_requests) return new Failure('unreachable');
  if (refusal || status >= 400) return new Failure('refused', refusal || undefined, {}, status);
  return new Failure('unreadable');
}

/** Rejects only when the network fails or the request is aborted. */
export function fetch_get(
  connection: Connection,
  address: string,
  headers: Headers,
  { raw_response, blob, abortController, opts }: GetOptions,
): Promise<ReadAnswer> {
  const read = async (progress: Progress): Promise<ReadAnswer> => {
    const answer = await reach(connection, address, { method: 'GET', headers }, progress, blob);
    const { ok, status } = answer;
    if (status === 401) end_refused_session(connection, headers);
    if (status === 500 || (status === 404 && !raw_response)) return { ok, status, result: false };
    if (status === 400) {
      const error = error_text(await read_refusal(answer));
      if (!opts?.silent) show_error(connection, error || generic_failure);
      return {
        ok,
        status,
        result: error ? [] : false,
        refusal: error || generic_failure,
      };
    }
    if (blob && !(await is_file(answer, address))) {
      const refusal = ok ? error_text(await read_refusal(answer)) : '';
      return { ok: false, status, result: false, refusal };
    }
    // Without this status, an empty response may have broken off.
    if (status === 204 && opts?.fits && !blob) return { ok, status, result: null };
    const result = await read_body(answer, blob).catch(error => {
      throw new Unreachable(error.message);
    });
    return { ok, status, result };
  };
  return with_timeout(read, { timeout: opts?.timeout, received: opts?.received, abort: abortController });
}

/** Rejects when the answer breaks off. */
async function read_body(answer: Response, blob = false): Promise<unknown> {
  if (blob && environment() === 'native') return handleNativeBlobResponse(answer);
  const name = answer.headers.get('x-filename');
  // Headers are ASCII, so servers URL-encode other letters of a file name.
  if (blob) return { filename: name && url_decoded(name), data: await answer.blob() };
  const text = await answer.text();
  const is_json = type_of(answer).includes('application/json');
  return is_json && text ? JSON.parse(text) : text;
}

/** POST, PUT and PATCH. Never rejects: a failure gives false, `{error: "retry"}` or the server's refusal. */
export async function write(
  connection: Connection,
  method: 'POST' | 'PUT' | 'PATCH',
  args: RequestArgs | null | undefined,
  address: string,
  headers: Headers,
  raw_response: boolean,
  opts: DispatchOptions = {},
): Promise<unknown> {
  const body = JSON.stringify(args);
  const was_offline = connection.offline_mode;
  const send = async (progress: Progress) => {
    const answer = await reach(connection, address, { method, headers, body }, progress);
    if (raw_response && (!opts.fits || (await is_from_server(answer)))) {
      if (answer.status === 401) end_refused_session(connection, headers);
      return answer;
    }
    return read_written(connection, method, answer, headers, opts);
  };
  try {
    return await with_timeout(send, { ...opts, body });
  } catch {
    return was_offline && opts.fits ? new Unsent() : lost_answer(opts);
  }
}

const lost_answer = ({ fits }: DispatchOptions) => (fits ? new Failure('unreachable') : { error: 'retry' });

/** Reads the answer to a write, and shows a refusal to the user. */
async function read_written(
  connection: Connection,
  method: string,
  answer: Response,
  headers: Headers,
  opts: DispatchOptions,
): Promise<unknown> {
  const { fits } = opts;
  const { status } = answer;
  const refuse = (words: string, refusal: { [name: string]: unknown } = {}, detail = words) => {
    if (opts.silent) console.warn(`${method} ${answer.url} failed:`, detail);
    else show_error(connection, words, opts.about?.name);
    if (fits) return new Failure('refused', words, refusal, status);
    return refusal.error && (refusal.invalid_fields || refusal.record_status) ? refusal : false;
  };
  if (is_unanswered(status)) return lost_answer(opts);
  // The user has already been told why the sign-in form shows.
  if (status === 401 && end_refused_session(connection, headers)) return fits ? new Failure('ended') : false;
  if (status === 401 && opts.expect_refusal) return fits ? new Failure('refused') : false;
  if (status === 400) {
    const refusal = await read_refusal(answer);
    return refuse(error_text(refusal) || generic_failure, refusal);
  }
  if (status !== 200 && status !== 204) return refuse(generic_failure, {}, await answer.text());

  const result = status === 204 ? null : await json_body(answer);
  if (result === undefined && !fits) return refuse(generic_failure, {}, 'the answer is not JSON');
  if (!fits || fits(result)) return result;
  const words = refusal_of(result);
  return words && is_object(result) ? refuse(words, result) : new Failure('unreadable');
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
    else show_error(connection, message);
    return opts.fits ? new Failure('refused', message) : false;
  };
  const was_offline = connection.offline_mode;
  const send = async (progress: Progress) => {
    const full_address = args ? address + connection.createQuery(args) : address;
    const answer = await reach(connection, full_address, { method: 'DELETE', headers }, progress);
    const { status } = answer;
    const has_ended = status === 401 && end_refused_session(connection, headers);
    if (status === 204 && !(raw_response && opts.fits)) return { success: true };
    if (raw_response && (!opts.fits || (await is_from_server(answer)))) return answer;
    if (is_unanswered(status)) return lost_answer(opts);
    if (has_ended) return opts.fits ? new Failure('ended') : false;
    if (status === 404) return fail('Resource not found');
    if (status === 400) return fail(error_text(await read_refusal(answer)) || generic_failure);
    if (status !== 200) return fail('Delete failed');
    const text = await answer.text();
    const result = text ? JSON.parse(text) : { success: true };
    return !opts.fits || opts.fits(result) ? result : fail(refusal_of(result) || 'Delete failed');
  };
  try {
    return await with_timeout(send, opts);
  } catch (error) {
    if (error instanceof SyntaxError) return opts.fits ? new Failure('unreadable') : fail('Delete failed');
    return was_offline && opts.fits ? new Unsent() : lost_answer(opts);
  }
}
