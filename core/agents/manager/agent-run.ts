import { action, observable } from 'mobx';
import { isEndStatus, isWorkingStatus } from '../sessions';
import type { OwnMessage } from '../unsent/written';
import type { RunPrompt } from './prompts';

/** One time that a prompt is sent. */
export interface Attempt {
  readonly own: OwnMessage<RunPrompt>;
  readonly number: number;
  /** Aborted when the user stops the run. */
  readonly abort: AbortController;
  /** No answer came, so it may have arrived. */
  is_lost?: boolean;
  /** An end was told while it was on its way: its own, or that of the run before. */
  end_told?: boolean;
}

/** What the agent of one session does. */
export class AgentRun {
  /** "waiting": for an answer of the user. */
  @observable accessor status: 'idle' | 'working' | 'waiting' = 'idle';
  /** How often the server has told the status: what was asked for before knows less. */
  news = 0;
  /** The prompt that was sent last, until its request is over. It decides how the run goes on. */
  latest: Attempt | undefined;

  get in_flight(): boolean {
    return !!this.latest && !this.latest.abort.signal.aborted;
  }
  @action begin(own: OwnMessage<RunPrompt>): Attempt {
    own.status = 'sending';
    this.latest = { own, number: ++own.tries, abort: new AbortController() };
    this.status = 'working';
    return this.latest;
  }

  /** Takes over the status that the server tells of the session. */
  @action follow(told?: string) {
    if (told === 'waiting_for_human') this.status = 'waiting';
    else this.status = isWorkingStatus(told) || this.in_flight ? 'working' : 'idle';
  }
  /** The server tells that the status has changed. True when the run has ended. */
  @action hear(told?: string): boolean {
    this.news++;
    const is_working = isWorkingStatus(told);
    const is_end = isEndStatus(told);
    if (is_working) this.follow(told);
    if (this.latest && (is_working || is_end)) this.latest.end_told = is_end;
    // While a prompt is on its way, its request decides.
    return is_end && !this.in_flight;
  }
  @action stop() {
    this.latest?.abort.abort();
    this.status = 'idle';
  }
}

/** The request has told whether the prompt arrived; a later attempt knows better. */
export const settle = action(({ own, number }: Attempt, status: 'sent' | 'failed') => {
  if (own.tries === number) own.status = status;
});
