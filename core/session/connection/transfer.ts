import { uptime } from '../../expr/clock';
import { ask_again, over_https } from './over-https';
import type { Progress } from './timeout';

/** Bytes. A transfer of this size fills a phone's connection, and all other requests wait behind it. */
const large = 100_000;
/** Large transfers in progress, each with the time of its last progress. */
const on_the_way = new Map<XMLHttpRequest, number>();

/** A time as `uptime` gives it, or 0 when no large transfer is in progress. */
export const last_large_move = (): number => Math.max(0, ...on_the_way.values());

/** Sends a request and reports its progress. Resolves when the whole answer has arrived. */
export async function transfer(
  address: string,
  init: RequestInit,
  progress: Progress,
  blob = false,
): Promise<Response> {
  const secure_address = await over_https(address, progress.signal);
  const send = typeof XMLHttpRequest === 'function' ? with_xhr : with_fetch;
  const answer = await send(secure_address, init, progress, blob);
  if (answer.redirected) ask_again(address);
  return answer;
}

async function with_fetch(
  address: string,
  init: RequestInit,
  { signal, received }: Progress,
): Promise<Response> {
  const answer = await fetch(address, { ...init, signal });
  received();
  const reader = answer.clone().body?.getReader();
  while (reader && !(await reader.read()).done) received();
  return answer;
}

/**
 * Uses XMLHttpRequest, the only way in browsers and on phones to learn how much of a request has been sent. It also
 * reads answers natively on phones, where following the progress of a `fetch` would need scripts.
 */
async function with_xhr(
  address: string,
  init: RequestInit,
  { signal, received, sent }: Progress,
  blob: boolean,
): Promise<Response> {
  const request = new XMLHttpRequest();
  request.open(init.method ?? 'GET', address);
  request.responseType = blob ? 'blob' : 'text';
  // Never set to false, because phones send cookies by default and gateways may need them.
  if (init.credentials === 'include') request.withCredentials = true;
  new Headers(init.headers).forEach((value, name) => {
    request.setRequestHeader(name, value);
  });
  const moving = (tell: () => void) => (event: ProgressEvent) => {
    if (event.loaded > large) on_the_way.set(request, uptime());
    tell();
  };
  await new Promise<void>((resolve, reject) => {
    if (init.body) request.upload.onprogress = moving(sent);
    request.onprogress = moving(received);
    request.onload = () => resolve();
    const fail = () => reject(new TypeError('The connection failed'));
    request.onerror = fail;
    request.ontimeout = fail;
    const give_up = () => {
      request.abort();
      reject(new Error('The request was given up'));
    };
    if (signal.aborted) return give_up();
    signal.addEventListener('abort', give_up);
    request.send(init.body as string);
  }).finally(() => on_the_way.delete(request));

  const { status, response, responseURL } = request;
  const headers = new Headers();
  for (const line of (request.getAllResponseHeaders() ?? '').split('\r\n')) {
    const at = line.indexOf(':');
    if (at > 0) headers.append(line.slice(0, at), line.slice(at + 1).trim());
  }
  const place = (url: string) => new URL(url, responseURL).href.split('?')[0];
  const redirected = !!responseURL && place(responseURL) !== place(address);
  const answer = new Response(status === 204 ? null : response, { status, headers });
  return Object.defineProperties(answer, { url: { value: address }, redirected: { value: redirected } });
}
