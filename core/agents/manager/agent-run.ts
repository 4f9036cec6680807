import { action, observableRef } from 'mobx';
import { type Course, course_after, is_at_work } from '../course';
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
  /**
   * Replaced by a new object whenever the server reports something new. Code that waits for an answer compares the
   * objects before and after: if they differ, the answer may be older than what is known.
   */
  @observableRef accessor course: Course = { status: 'idle', waiting: [] };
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
    this.course = course_after(this.course, event);
  }
  /** Takes over a status that did not come as an event. */
  follow(runtime_status: string) {
    this.take_event({ type: 'status_change', runtime_status });
  }
  /** The run has ended for this device, even if the server still reports it as running. */
  @action end() {
    const { status } = this.course;
    this.latest = undefined;
    this.course = {
      ...this.course,
      status: status === 'over' || is_at_work(status) ? 'over' : 'idle',
      waiting: [],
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
