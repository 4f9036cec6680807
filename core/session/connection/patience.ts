import { Unreachable } from '../answers';

/** How long a line may stay silent, in milliseconds, before the answer counts as lost: gateways wait as long. */
const usual_silence = 60_000;
/**
 * Work on the server may take longer than gateways wait. An answer that never comes would hold up every later press.
 */
export const work_patience = 180_000;
/** Reports, builds and runs of agents may take minutes until they are answered, and people see that they run. */
export const long_patience = 600_000;
/** Of a line that is slow, but lives. */
const bytes_per_ms = 4;
/** What a phone holds of a request that seems to have left it. */
const most_buffered = 1_000_000;

interface Limits {
  silence?: number;
  /** How long the server may take until it answers at all. */
  patience?: number;
  /** What is sent along. */
  body?: string;
  abort?: Abort;
}

/** A controller, or options that hold its signal. */
type Abort = { readonly signal?: AbortSignal | null } | false | null;

/** What a request goes by, and tells of its line. */
export interface Line {
  signal: AbortSignal;
  /** Something of the answer has arrived. */
  lives(): void;
  /** Something of a large body is on its way. */
  takes(): void;
}

/** Ends with the given one, which goes on when this one ends. */
export function following(abort?: Abort): AbortController {
  const own = new AbortController();
  const signal = abort && abort.signal;
  if (signal && signal.aborted) own.abort();
  else if (signal) signal.addEventListener('abort', () => own.abort(), { once: true });
  return own;
}

/**
 * Gives a request an end: on a line that went dead, phones wait for ever. It holds until the answer is read, and begins
 * anew with each sign of life.
 */
export async function patiently<T>(
  request: (line: Line) => Promise<T>,
  { silence = usual_silence, patience = silence, body = '', abort }: Limits = {},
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
      const wait_for_answer = (bytes: number) => wait(patience + bytes / bytes_per_ms);
      wait_for_answer(body.length);
      request({
        signal: own.signal,
        lives: () => wait(silence),
        takes: () => wait_for_answer(Math.min(body.length, most_buffered)),
      }).then(resolve, reject);
    });
  } finally {
    clearTimeout(timer);
  }
}
