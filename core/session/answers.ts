/** An object with members of its own: no list, no null, no text. */
export function is_object(value: unknown): value is { [name: string]: unknown } {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * Did the server do it? A write that failed at the network answers `{error: "retry"}`, which is truthy and
 * a failure all the same; a write of several records answers a list with false for each one refused.
 */
export function succeeded(answer: unknown): boolean {
  if (!answer) return false;
  if (Array.isArray(answer)) return !answer.includes(false);
  return !(is_object(answer) && answer.error);
}

/** True for a write without an answer of the server, which may have done it all the same: look before sending again. */
export function failed_at_network(answer: unknown): boolean {
  return is_object(answer) && answer.error === 'retry';
}

/** The server's own words where it refused, else an empty text. */
export function refusal_of(answer: unknown): string {
  return is_object(answer) && answer.error ? String(answer.error) : '';
}

/** Ids come as numbers from the server and as texts from addresses and object keys. */
export function same_id(a: unknown, b: unknown): boolean {
  if (a === null || a === undefined || b === null || b === undefined) return false;
  return a === b || String(a) === String(b);
}

/** What a read rejects with that got no answer. */
export class Unreachable extends Error {}
