import type { Connection } from '../connection/connection';
import type { Locale } from '../language/locale';
import { translated } from '../language/translated';
import { is_session_over, type Owner } from '../session-owner';
import { is_object } from './answers';

/** What the server says about the records that it refused. */
export interface Refusal {
  /** What is wrong with each field, by record id and field name. */
  invalid_fields?: { [record_id: string]: { [field_name: string]: string } };
  /** An object, or the JSON text of one. */
  record_status?: unknown;
}

/**
 * Why a request failed.
 *
 * - `refused`: the server said no, and `error` holds its words.
 * - `unreachable`: no answer came. A write may have been done all the same.
 * - `unreadable`: the answer isn't what the path gives. It may be the sign-in page of a network. A write may have
 *   been done.
 * - `ended`: the session is over, or the request was aborted. The user needs no message.
 */
export class Failure implements Refusal {
  static readonly script_members = 'all';

  readonly invalid_fields?: Refusal['invalid_fields'];
  readonly record_status?: unknown;

  constructor(
    readonly kind: 'refused' | 'unreachable' | 'unreadable' | 'ended',
    readonly error = kind === 'refused' || kind === 'ended' ? kind : 'retry',
    refusal: { [name: string]: unknown } = {},
    /** For a refusal: tells a missing record (404) from a server that failed (500). */
    readonly status?: number,
  ) {
    if (is_object(refusal.invalid_fields))
      this.invalid_fields = refusal.invalid_fields as Refusal['invalid_fields'];
    if (refusal.record_status) this.record_status = refusal.record_status;
  }
}

/** A write that was never sent, because the device knew that it had no network. */
export class Unsent extends Failure {
  constructor() {
    super('unreachable');
  }
}

/** True when a write may have been done although no usable answer came. Look before you send it again. */
export const is_lost = (answer: unknown): answer is Failure =>
  answer instanceof Failure && (answer.kind === 'unreachable' || answer.kind === 'unreadable');

/** The server is busy. The same request succeeds later. */
export const too_many_requests = 429;

/** True when the same request may succeed later: no answer came, or the server has failed. A refusal stays one. */
export const may_succeed_later = ({ kind, status = 0 }: Failure): boolean =>
  kind !== 'ended' && (kind !== 'refused' || status >= 500 || status === too_many_requests);

/** Turns a failed write into the answer that `dispatch` gives, for functions that hosts and scripts call. */
export function plain_answer(answer: unknown): unknown {
  if (!(answer instanceof Failure)) return answer;
  if (is_lost(answer)) return { error: 'retry' };
  const { error, invalid_fields, record_status } = answer;
  return !!(invalid_fields || record_status) && { error, invalid_fields, record_status };
}

const messages = {
  /** For a write that was never sent. */
  offline: 'You are offline, and this needs the network. Try again when you are connected.',
  /** For a write that can be sent again without doing anything twice. */
  repeat: "Can't reach the server. Your changes are kept: try again when you are connected.",
  /** For an action that has not begun, because the save before it got no answer. */
  not_done: "Can't reach the server, so this was not done. Try again when you are connected.",
  /** For a write that the app sends again by itself. */
  waiting: "Can't reach the server. Your message is sent as soon as you are connected.",
  /** For a write that would be done twice. */
  uncertain: "The server didn't answer. It may have done this: look before you try again.",
  /** For a record that was dragged and is back in its former place. */
  undone: 'The move was undone.',
  unreachable: "Can't reach the server. Check your connection and try again.",
  /** For a read of something that the server doesn't have. */
  gone: "This can't be found. It may have been deleted, or you may no longer have access to it.",
  unreadable: "The server's answer can't be used. Try again later.",
};

export const failure_text = (locale: Locale | undefined, message: keyof typeof messages) =>
  translated(locale, messages[message]);

/** The open messages that say that the server can't be reached. The next success proves them wrong. */
export function told_unreachable({ locale, notifications }: Connection) {
  const texts = (['repeat', 'waiting', 'unreachable'] as const).map(message => failure_text(locale, message));
  return notifications.snack_queue.filter(snack => texts.includes(snack?.message));
}

/** Shows the server's words about a request that it has refused. False when there are none. */
export function tell_refusal(
  { notifications }: Connection,
  { kind, error }: Failure,
  about?: string,
): boolean {
  if (kind !== 'refused' || error === kind) return false;
  notifications.addSnack({ message: error, about, level: 'error' });
  return true;
}

/** The message for a write without an answer. A write that was never sent can't have been done. */
export const message_of_lost = (answer: Failure, usual: 'repeat' | 'unreachable' | 'uncertain') =>
  answer instanceof Unsent && usual === 'uncertain' ? 'offline' : usual;

/**
 * Tells the user what has failed, unless the session is over: the next user has nothing to do with it. Equal messages
 * share one snack, so every step of an operation may call this.
 */
export function tell_failure(owner: Owner, message: keyof typeof messages, about?: string): void {
  if (is_session_over(owner)) return;
  const { locale, notifications } = owner.connection;
  notifications.addSnack({ message: failure_text(locale, message), about, level: 'error' });
}
