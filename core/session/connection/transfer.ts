import { uptime } from '../../expr/clock';
import type { Line } from './patience';

/** In bytes: it fills the line of a phone, and all that is asked then waits behind it. */
const large = 100_000;
/** Such requests, or answers, that are on their way, and when each has last moved. */
const on_the_way = new Map<XMLHttpRequest, number>();

/** As `uptime` tells it; 0 when nothing large is on its way. */
export const last_large_move = (): number => Math.max(0, ...on_the_way.values());

/** Sends a request, and tells of its line. The answer counts once all of it is there. */
export const transfer = (address: string, init: RequestInit, line: Line, blob = false): Promise<Response> =>
  typeof XMLHttpRequest === 'function' ? by_app(address, init, line, blob) : by_node(address, init, line);

async function by_node(address: string, init: RequestInit, { signal, lives }: Line): Promise<Response> {
  const answer = await fetch(address, { ...init, signal });
  lives();
  const reader = answer.clone().body?.getReader();
  while (reader && !(await reader.read()).done) lives();
  return answer;
}

/**
 * Browsers and phones tell only by this older way how much of a request has left them. And phones read texts and files
 * by themselves so, where watching a `fetch` would leave that to scripts.
 */
async function by_app(
  address: string,
  init: RequestInit,
  { signal, lives, takes }: Line,
  blob: boolean,
): Promise<Response> {
  const request = new XMLHttpRequest();
  request.open(init.method ?? 'GET', address);
  request.responseType = blob ? 'blob' : 'text';
  // Phones take cookies along by themselves, which gateways may need.
  if (init.credentials === 'include') request.withCredentials = true;
  new Headers(init.headers).forEach((value, name) => {
    request.setRequestHeader(name, value);
  });
  const moving = (tell: () => void) => (event: ProgressEvent) => {
    if (event.loaded > large) on_the_way.set(request, uptime());
    tell();
  };
  await new Promise<void>((resolve, reject) => {
    if (init.body) request.upload.onprogress = moving(takes);
    request.onprogress = moving(lives);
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
