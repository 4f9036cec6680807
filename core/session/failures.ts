import { is_object } from './answers';
import type { Connection } from './connection/connection';
import type { Locale } from './locale';
import { is_session_over, type Owner } from './session-owner';
import { translated } from './translated';

/** What the server says about the records that it refused. */
export interface Refusal {
  /** Names of fields, each with what is wrong, by the ids of the records. */
  invalid_fields?: { [record_id: string]: { [field_name: string]: string } };
  /** As an object, or as its JSON text. */
  record_status?: unknown;
}

/**
 * Why a request brought nothing.
 *
 * - `refused`: the server said no, and `error` holds its words.
 * - `unreachable`: no answer came. A write may have been done all the same.
 * - `unreadable`: something else came than the path answers, such as the sign-in page of a network. A write may
 *   have been done.
 * - `ended`: nobody waits for it any more; its session is over, or it was given up. There is nothing to tell.
 */
export class Failure implements Refusal {
  static readonly script_members = 'all';

  readonly invalid_fields?: Refusal['invalid_fields'];
  readonly record_status?: unknown;

  constructor(
    readonly kind: 'refused' | 'unreachable' | 'unreadable' | 'ended',
    readonly error = kind === 'refused' || kind === 'ended' ? kind : 'retry',
    refusal: { [name: string]: unknown } = {},
    /** Of a read that was refused: what isn't there (404) differs from a server that failed (500). */
    readonly status?: number,
  ) {
    if (is_object(refusal.invalid_fields))
      this.invalid_fields = refusal.invalid_fields as Refusal['invalid_fields'];
    if (refusal.record_status) this.record_status = refusal.record_status;
  }
}

/** A write that never went out, as the device knew that it had no network. */
export class Unsent extends Failure {
  constructor() {
    super('unreachable');
  }
}

/** Whether a write may have been done although nobody said so: look before it goes out again. */
export const is_lost = (answer: unknown): answer is Failure =>
  answer instanceof Failure && (answer.kind === 'unreachable' || answer.kind === 'unreadable');

/** A failure of a write as `dispatch` gives it, for doors that hosts and scripts of views use. */
export function plain_answer(answer: unknown): unknown {
  if (!(answer instanceof Failure)) return answer;
  if (is_lost(answer)) return { error: 'retry' };
  const { error, invalid_fields, record_status } = answer;
  return !!(invalid_fields || record_status) && { error, invalid_fields, record_status };
}

const messages = {
  /** A write that never went out. */
  offline: 'You are offline, and this needs the network. Try again when you are connected.',
  /** A write that can be sent again: it does nothing twice. */
  repeat: "Can't reach the server. Your changes are kept: try again when you are connected.",
  /** A write that would be done twice. */
  uncertain: "The server didn't answer. It may have done this: look before you try again.",
  /** What was moved stands where it was before. */
  undone: 'The move was undone.',
  unreachable: "Can't reach the server. Check your connection and try again.",
  /** Of what is to be read the server has nothing. */
  gone: "This can't be found. It may have been deleted, or you may no longer have access to it.",
  unreadable: "The server's answer can't be used. Try again later.",
};

export const failure_text = (locale: Locale | undefined, message: keyof typeof messages) =>
  translated(locale, messages[message]);

/** Shows the server's own words to a read that it refused. Answers false where there are none. */
export function tell_refusal({ notifications }: Connection, { kind, error }: Failure): boolean {
  if (kind !== 'refused' || error === kind) return false;
  notifications.addSnack({ message: error, level: 'error' });
  return true;
}

/** What a write without an answer means for who might press again. */
export const message_of_lost = (answer: Failure, usual: 'repeat' | 'unreachable' | 'uncertain') =>
  answer instanceof Unsent && usual === 'uncertain' ? 'offline' : usual;

/**
 * Says what has failed, unless its session is over: the next person has nothing to do with it. Equal messages share one
 * snack, so every step of an operation may call this.
 */
export function tell_failure(owner: Owner, message: keyof typeof messages): void {
  if (is_session_over(owner)) return;
  const { locale, notifications } = owner.connection;
  notifications.addSnack({ message: failure_text(locale, message), level: 'error' });
}
