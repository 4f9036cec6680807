import { Unreachable } from '../requests/answers';

/** Milliseconds. A request that receives no data for this long counts as lost. Gateways wait equally long. */
export const usual_silence = 60_000;
/**
 * For work on the server that may take longer than gateways wait. It still has a limit, because an answer that never
 * comes would block every later press of a button.
 */
export const work_timeout = 180_000;
/** For reports, builds and runs of agents, which may take minutes. Users see that they are running. */
export const long_timeout = 600_000;
/** The speed of a slow but working connection. */
const bytes_per_ms = 4;
/** How many bytes a phone may still hold back when it reports them as sent. */
const most_buffered = 1_000_000;

interface Limits {
  silence?: number;
  /** Milliseconds until the server must begin to answer. */
  timeout?: number;
  /** The body of the request. A longer body gets more time. */
  body?: string;
  abort?: Abort;
  /** Called when a part of the answer has arrived. */
  received?: () => void;
}

/** A controller, or options that hold its signal. */
type Abort = { readonly signal?: AbortSignal | null } | false | null;

/** What a request needs to be aborted, and to report its progress. */
export interface Progress {
  signal: AbortSignal;
  /** To be called when a part of the answer has arrived. */
  received(): void;
  /** To be called when a part of a large body has been sent. */
  sent(): void;
}

/** A new controller that aborts together with the given one. Aborting the new one leaves the given one alone. */
export function following(abort?: Abort): AbortController {
  const own = new AbortController();
  const signal = abort && abort.signal;
  if (signal && signal.aborted) own.abort();
  else if (signal) signal.addEventListener('abort', () => own.abort(), { once: true });
  return own;
}

/**
 * Gives a request a time limit, because phones wait for ever on a dead connection. The limit starts anew with each
 * progress, and holds until the whole answer is read.
 */
export async function with_timeout<T>(
  request: (progress: Progress) => Promise<T>,
  { silence = usual_silence, timeout = silence, body = '', abort, received }: Limits = {},
): Promise<T> {
  const own = following(abort);
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise<T>((resolve, reject) => {
      const wait = (time: number) => {
        clearTimeout(timer);
        timer = setTimeout(() => {
          reject(new Unreachable('No answer came in time'));
          own.abort();
        }, time);
      };
      const wait_for_answer = (bytes: number) => wait(timeout + bytes / bytes_per_ms);
      wait_for_answer(body.length);
      request({
        signal: own.signal,
        received: () => {
          wait(silence);
          received?.();
        },
        sent: () => wait_for_answer(Math.min(body.length, most_buffered)),
      }).then(resolve, reject);
    });
  } finally {
    clearTimeout(timer);
  }
}
