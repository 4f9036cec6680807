import { action, observableRef } from 'mobx';
import { is_at_work, progress_after, type RunProgress } from '../run-progress';
import type { SessionEvent } from '../types';
import type { OwnMessage } from '../unsent/written';
import type { RunPrompt } from './prompts';

/** One attempt to send a prompt. */
export interface Attempt {
  readonly own: OwnMessage<RunPrompt>;
  readonly number: number;
  /** Aborted when the user stops the run. */
  readonly abort: AbortController;
  /** No answer came to this attempt or an earlier one, so the server may already have the prompt. */
  is_lost?: boolean;
  /** Time of the newest event that had been read when the request ended. */
  heard?: string | null;
}

/** What is known of the runs of one agent session. */
export class AgentRun {
  /** Replaced by a new object whenever the server reports something new. */
  @observableRef accessor progress: RunProgress = { status: 'idle', waiting_prompts: [] };
  /**
   * The latest attempt to send a prompt, until its request ends or the user stops it. While it is set, the agent counts
   * as working, whatever the events say.
   */
  @observableRef accessor latest: Attempt | undefined;

  @action begin(own: OwnMessage<RunPrompt>): Attempt {
    own.status = 'sending';
    const number = ++own.tries;
    this.latest = { own, number, abort: new AbortController(), is_lost: number > 1 };
    return this.latest;
  }
  @action take_event(event: SessionEvent) {
    this.progress = progress_after(this.progress, event);
  }
  /**
   * Gives a function that tells whether the server has reported something since. Then the answer to a request that was
   * sent before may be outdated.
   */
  watch(): () => boolean {
    const { progress } = this;
    return () => this.progress !== progress;
  }
  /** Takes over a status that did not come as an event. */
  follow(runtime_status: string) {
    this.take_event({ type: 'status_change', runtime_status });
  }
  /** The run has ended for this device, even if the server still reports it as running. */
  @action end() {
    const { status } = this.progress;
    this.latest = undefined;
    this.progress = {
      ...this.progress,
      status: status === 'ended_here' || is_at_work(status) ? 'ended_here' : 'idle',
      waiting_prompts: [],
    };
  }
}

/** Sets the outcome of an attempt on its message, unless a later attempt has begun. */
export const settle = action(({ own, number, heard }: Attempt, status: 'sent' | 'failed' | 'stopped') => {
  if (own.tries !== number) return;
  own.heard = heard;
  if (status === 'sent' && own.status === 'stopped') own.drop();
  else own.status = status;
});
