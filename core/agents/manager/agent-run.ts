import { action, observableRef } from 'mobx';
import { type Course, hear, is_at_work } from '../course';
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
  /** What had been read of the conversation when its request was over. */
  heard?: string | null;
}

/** What is known of the agent of one session. */
export class AgentRun {
  /** Another one with each word about it: what was asked for before knows less. */
  @observableRef accessor course: Course = { told: 'idle', waiting: [] };
  /** The prompt that was sent last, until its request is over or stopped. It decides how the run goes on. */
  @observableRef accessor latest: Attempt | undefined;

  @action begin(own: OwnMessage<RunPrompt>): Attempt {
    own.status = 'sending';
    const number = ++own.tries;
    this.latest = { own, number, abort: new AbortController(), is_lost: number > 1 };
    return this.latest;
  }
  @action hear(event: SessionEvent) {
    this.course = hear(this.course, event);
  }
  /** The server tells the status of the session otherwise than by an event. */
  follow(runtime_status: string) {
    this.hear({ type: 'status_change', runtime_status });
  }
  /** Nothing is due any more, whatever the server still tells of it. */
  @action end() {
    const { told } = this.course;
    this.latest = undefined;
    this.course = {
      ...this.course,
      told: told === 'over' || is_at_work(told) ? 'over' : 'idle',
      waiting: [],
    };
  }
}

/** What has become of the prompt; a later attempt knows better. */
export const settle = action(({ own, number, heard }: Attempt, status: 'sent' | 'failed' | 'stopped') => {
  if (own.tries !== number) return;
  own.heard = heard;
  if (status === 'sent' && own.status === 'stopped') own.drop();
  else own.status = status;
});
