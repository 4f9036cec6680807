import { setTimeout as wait } from 'node:timers/promises';
import { Answer, json } from './http.ts';

/** A failure that a test asks for: which requests fail, how, and how often. */
export interface Fault {
  /** A path below `/app/v1`, "*" standing for anything: "/data/save", "/data/*", "*". */
  path: string;
  method?: string;
  /** A part of the request's query, as it is sent: "view_id=21&". */
  query?: string;
  /** Milliseconds to wait before the request is handled. Tests that do something meanwhile need `hold` instead. */
  delay?: number;
  /** Answers with this status instead of doing the work. */
  status?: number;
  /** The text of the response's `error`. Without a `status`, the response has status 400. */
  error?: string;
  /** The whole JSON body of the response, in place of `error`. */
  body?: unknown;
  /** A web page in place of the response, as hotel networks send it until the guest signs in there. */
  html?: string;
  /**
   * "before": the connection is cut and nothing is done. "after": the work is done, but the response is lost.
   * "within": the response breaks off.
   */
  drop?: 'before' | 'after' | 'within' | boolean;
  /** How many requests fail. Without it, they fail until the fault is cleared. */
  times?: number;
}

/** A request or its response, held back until the test releases it. */
export interface Held {
  /** Resolves when nothing but the release is missing. */
  ready: Promise<void>;
  release(): void;
}

export interface ActiveFault {
  fault: Fault;
  /** Waits until the test releases the request or the response. */
  hold?: { part: 'request' | 'response'; wait(): Promise<void> };
}

export class Faults {
  private active: (ActiveFault & { left: number; pattern: RegExp })[] = [];

  /**
   * Holds back the response to the next request that fits: the server handles the request at once, but the app
   * doesn't know yet. If the `part` is "request", the server handles it only after the release.
   */
  hold(fault: string | Fault, part: 'request' | 'response' = 'response'): Held {
    let release = () => {};
    const released = new Promise<void>(resolve => (release = resolve));
    const ready = new Promise<void>(resolve => {
      const wait = () => {
        resolve();
        return released;
      };
      this.add({ times: 1, ...(typeof fault === 'string' ? { path: fault } : fault) }, { part, wait });
    });
    return { ready, release };
  }

  add(fault: Fault, hold?: ActiveFault['hold']) {
    const pattern = new RegExp(
      `^${fault.path
        .split('*')
        .map(part => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
        .join('.*')}$`,
    );
    this.active.push({ fault, pattern, hold, left: fault.times ?? Number.POSITIVE_INFINITY });
  }
  clear(path?: string) {
    this.active = path ? this.active.filter(entry => entry.fault.path !== path) : [];
  }
  list() {
    return this.active.map(({ fault, left }) => ({
      ...fault,
      left: Number.isFinite(left) ? left : undefined,
    }));
  }

  /** The fault that applies to a request, if any. Each call uses up one of the fault's `times`. */
  take(method: string, path: string, query: string): ActiveFault | undefined {
    const entry = this.active.find(
      ({ fault, pattern }) =>
        pattern.test(path) &&
        (!fault.method || fault.method === method) &&
        (!fault.query || query.includes(fault.query)),
    );
    if (!entry) return;
    if (--entry.left <= 0) this.active = this.active.filter(each => each !== entry);
    return entry;
  }
}

/** Applies a fault before a request is handled. "drop" cuts the connection, undefined lets it go on. */
export async function play(fault: Fault): Promise<Answer | 'drop' | undefined> {
  if (fault.delay) await wait(fault.delay);
  if (fault.drop === true || fault.drop === 'before') return 'drop';
  if (fault.html !== undefined)
    return new Answer(fault.status ?? 200, fault.html, { 'content-type': 'text/html; charset=utf-8' });
  if (fault.status === undefined && fault.error === undefined && fault.body === undefined) return;
  const status = fault.status ?? (fault.error === undefined ? 200 : 400);
  if (status === 204) return new Answer(204, undefined);
  const { body = { error: fault.error ?? `Fault on demand: ${status}` } } = fault;
  return json(body, status);
}
