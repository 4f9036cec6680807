import { action, observable } from 'mobx';
import { isEndStatus, isWorkingStatus, tells_of_run } from '../sessions';
import type { SessionEvent } from '../types';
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
  /**
   * "queued": the conversation was opened while its newest prompt waits for a worker; "waiting": the agent waits for an
   * answer of the user.
   */
  @observable accessor status: 'idle' | 'queued' | 'working' | 'waiting' = 'idle';
  /** Counts prompts, and what the server has told of the status: what was asked for before knows less. */
  news = 0;
  /** Nothing tells yet that the run of the newest prompt has begun. */
  is_unheard = false;
  /** A run was stopped, and the server has not told its end: that must not end the next one, if that has begun. */
  private untold: 'end' | 'end of the run before' | undefined;
  /** The prompt that was sent last, until its request is over. It decides how the run goes on. */
  latest: Attempt | undefined;

  get in_flight(): boolean {
    return !!this.latest && !this.latest.abort.signal.aborted;
  }
  @action begin(own: OwnMessage<RunPrompt>): Attempt {
    own.status = 'sending';
    this.news++;
    this.is_unheard = true;
    this.untold &&= 'end of the run before';
    this.latest = { own, number: ++own.tries, abort: new AbortController() };
    this.status = 'working';
    return this.latest;
  }

  /** Takes over the status that the server tells of the session. */
  @action follow(told?: string, is_queued = false) {
    this.is_unheard = is_queued;
    if (told === 'waiting_for_human' && !is_queued) this.status = 'waiting';
    else if (isWorkingStatus(told) || this.in_flight) this.status = 'working';
    else this.status = is_queued ? 'queued' : 'idle';
  }
  /** Whatever the server tells. */
  @action note(event: SessionEvent) {
    if (event.type === 'user_message') this.is_unheard = true;
    else if (tells_of_run(event) && !this.untold) {
      this.is_unheard = false;
      if (this.status === 'queued') this.status = 'working';
    }
  }
  /** The server tells that the status has changed. True when the run has ended. */
  @action hear(told?: string): boolean {
    this.news++;
    const is_working = isWorkingStatus(told);
    const is_end = isEndStatus(told);
    if (is_working) this.follow(told);
    if (is_working || is_end) {
      const { untold } = this;
      this.untold = undefined;
      if (is_end && untold === 'end of the run before') return false;
      if (this.latest) this.latest.end_told = is_end;
    }
    // While a prompt is on its way, its request decides.
    return is_end && !this.in_flight;
  }
  @action stop() {
    this.untold = this.status === 'working' ? 'end' : undefined;
    this.latest?.abort.abort();
    this.status = 'idle';
  }
}

/** The request has told whether the prompt arrived; a later attempt knows better. */
export const settle = action(({ own, number }: Attempt, status: 'sent' | 'failed') => {
  if (own.tries === number) own.status = status;
});
