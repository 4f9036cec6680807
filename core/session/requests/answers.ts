/** True for an object with named members, but not for a list or null. */
export function is_object(value: unknown): value is { [name: string]: unknown } {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * Whether the server has done a write. Some failures are truthy: `{error: "retry"}` after a network failure, and a
 * list with false for each refused record.
 */
export function succeeded(answer: unknown): boolean {
  if (!answer) return false;
  if (Array.isArray(answer)) return !answer.includes(false);
  return !(is_object(answer) && answer.error);
}

/** True for a write that got no answer. The server may have done it, so look before you send it again. */
export function failed_at_network(answer: unknown): boolean {
  return is_object(answer) && answer.error === 'retry';
}

/** The server's words when it has refused, otherwise an empty text. */
export function refusal_of(answer: unknown): string {
  return is_object(answer) && answer.error ? String(answer.error) : '';
}

/** HTML may be a network's sign-in page. Servers may label any text as HTML, so this looks at the text itself. */
export const is_html = (answer: unknown): boolean => typeof answer === 'string' && /^\s*</.test(answer);

/** Servers send a relation as an id, or as an object with an `id`. */
export const bare_id = (value: unknown): unknown => (is_object(value) ? value.id : value);

/** Ids come as numbers from the server and as texts from addresses and object keys. */
export function same_id(a: unknown, b: unknown): boolean {
  if (a === null || a === undefined || b === null || b === undefined) return false;
  return a === b || String(a) === String(b);
}

/** What a read without an answer rejects with. */
export class Unreachable extends Error {}
