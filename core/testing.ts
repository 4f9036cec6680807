import { Readable } from 'node:stream';
import { vi } from 'vitest';
import type { DevServer } from '../devserver/server';

const { fetch, setImmediate, setTimeout } = globalThis;

/** Changes the delay of every timer that is set from now on, until the returned spy is restored. */
export function change_delays(change: (delay: number) => number) {
  const changed = (work: () => void, delay = 0, ...values: unknown[]) =>
    setTimeout(work, change(delay), ...values);
  return vi.spyOn(globalThis, 'setTimeout').mockImplementation(changed as typeof setTimeout);
}

/**
 * Waits until the server has answered many later requests. By then, the app has done all that waits for no timer. For
 * tests that something doesn't happen: on a slow machine, a pause may end before it could happen.
 */
export async function quiet({ url }: DevServer) {
  for (let count = 0; count < 20; count++) await (await fetch(`${url}/__dev/faults`)).text();
}

export const deaths = ['no answer', 'half an answer'] as const;
export type Death = (typeof deaths)[number];

/**
 * A connection to the development server that can lose a response, or cut it off half way. Time is simulated: it
 * advances only while everything waits, so a test doesn't take minutes.
 */
export class Line {
  /** Requests since the last call of `lose` or `lives`. */
  asked: string[] = [];
  /** True while the app still waits for the lost response. */
  is_held = false;
  /** If set, all requests fail. */
  is_cut = false;
  private dying?: { is_it: (request: string, at: number) => boolean; death: Death };
  /** The simulated time. It never goes back, because the server remembers times. */
  private now = Date.now();
  /** Real milliseconds to wait for a database on the device between two steps. */
  breath = 0;
  /** Number of requests that the server is handling. */
  private working = 0;

  constructor(private readonly server: DevServer) {}

  open() {
    vi.useFakeTimers({
      now: this.now,
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    });
    vi.stubGlobal('fetch', this.fetch);
  }
  close() {
    this.now = Date.now();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  }

  /** Loses the response to the first request for which `is_it` returns true. */
  lose(is_it: (request: string, at: number) => boolean, death: Death) {
    this.asked = [];
    this.is_held = false;
    this.dying = { is_it, death };
  }
  lives() {
    this.asked = [];
    this.dying = undefined;
  }

  private readonly fetch: typeof fetch = async (address, init) => {
    const path = String(address).replace(/^https?:\/\/[^/]*(\/app\/v1)?|\?.*$/g, '');
    const request = `${init?.method ?? 'GET'} ${path}`;
    const at = this.asked.push(request) - 1;
    if (this.is_cut) throw new TypeError('No network');
    const { dying } = this;
    if (!dying?.is_it(request, at)) return this.answer(address, init);
    this.dying = undefined;
    if (dying.death === 'no answer') return this.wait(init?.signal);
    const answer = await this.answer(address, init);
    const body = new Uint8Array(await answer.arrayBuffer());
    let is_begun = false;
    const half = {
      pull: async (stream: ReadableStreamDefaultController) => {
        if (is_begun) return this.wait(init?.signal);
        is_begun = true;
        stream.enqueue(body.slice(0, body.length / 2 + 1));
      },
    };
    const { headers, status } = answer;
    return new Response(new ReadableStream(half, { highWaterMark: 0 }), {
      headers,
      status: status === 204 ? 200 : status,
    });
  };
  /** Never answers. Rejects when the app cancels the request. */
  private wait(signal?: AbortSignal | null): Promise<never> {
    this.is_held = true;
    return new Promise((_, reject) => {
      const give_up = () => {
        this.is_held = false;
        reject(new DOMException('Given up', 'AbortError'));
      };
      if (signal?.aborted) give_up();
      signal?.addEventListener('abort', give_up);
    });
  }
  private async answer(address: Parameters<typeof fetch>[0], init: RequestInit = {}): Promise<Response> {
    const url = new URL(String(address));
    // A long poll ends only when there is news, so don't wait for it.
    const is_work = url.searchParams.get('feed') !== 'longpoll';
    this.working += Number(is_work);
    try {
      if (url.pathname.startsWith('/app/')) return await this.business(url, init);
      const answer = await fetch(address, init);
      return new Response(answer.status === 204 ? null : await answer.arrayBuffer(), answer);
    } finally {
      this.working -= Number(is_work);
    }
  }
  private async business(url: URL, { method = 'GET', headers, body }: RequestInit): Promise<Response> {
    const sent = Readable.from(body ? [Buffer.from(String(body))] : []);
    const named = Object.fromEntries(new Headers(headers));
    const answer = await this.server.work(Object.assign(sent, { method, headers: named }), url);
    return new Response(answer.body as BodyInit, answer);
  }

  /** Waits until nothing more happens without time advancing. */
  async quiet() {
    for (let still = 0; still < 3; still = this.working ? 0 : still + 1)
      await new Promise<void>(resolve =>
        this.breath ? setTimeout(resolve, this.breath) : setImmediate(resolve),
      );
  }
  /** Advances the time until `done` returns true. Returns false if that never happens. */
  async until(done: () => unknown, minutes = 15): Promise<boolean> {
    const end = Date.now() + minutes * 60_000;
    for (await this.quiet(); !done(); await this.quiet()) {
      if (vi.getTimerCount()) vi.advanceTimersToNextTimer();
      else vi.advanceTimersByTime(60_000);
      if (Date.now() > end) return false;
    }
    return true;
  }
}
