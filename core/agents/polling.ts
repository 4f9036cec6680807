import type { Clock } from './clock';

/** Milliseconds after which an unanswered poll is aborted, so that the next one can be sent. */
export const poll_timeout = 30_000;
/** The most polls that wait for an answer at once. More would only make a slow server or line slower. */
const most_polls = 3;

const page = () => (typeof document === 'undefined' ? undefined : document);

/**
 * Polls at intervals. A poll that gets no answer doesn't hold back the next one. In a browser it pauses while the page is
 * hidden. After `close` it never polls again, and the requests under way are abandoned.
 */
export class Polling {
  private wanted = false;
  private closed = false;
  private timer: unknown = null;
  /** The polls under way. */
  private readonly polls = new Map<AbortController, Promise<void>>();
  /** Whether a part of an answer has arrived since the last tick. */
  private is_arriving = false;
  /** Polls are numbered as they are sent. */
  private newest_sent = 0;
  /** The newest poll that was answered or has failed. */
  private newest_over = 0;

  constructor(
    /**
     * Sends one poll, and calls `end_others` when it is answered. When `request` is aborted during it, the answer must
     * have no effect.
     */
    private readonly ask: (request: AbortController) => Promise<void>,
    private readonly interval: () => number,
    private readonly clock: Clock,
  ) {
    page()?.addEventListener('visibilitychange', this.on_visibility);
  }

  /** Polls at once, then after each interval. */
  start() {
    this.wanted = true;
    if (this.timer === null && !this.closed && !page()?.hidden) this.tick();
  }
  stop() {
    this.wanted = false;
    this.rest();
  }
  close() {
    this.stop();
    this.closed = true;
    this.end_others();
    page()?.removeEventListener('visibilitychange', this.on_visibility);
  }
  /** Abandons all polls but the answered one: their answers would bring the same news again, or older ones. */
  end_others(answered?: AbortController) {
    for (const request of this.polls.keys()) if (request !== answered) request.abort();
  }
  /** Call this when a part of an answer has arrived. A whole conversation needs a weak line for itself. */
  readonly note_progress = () => {
    this.is_arriving = true;
  };
  /** Resolves when the polls under way are over. The first answer ends them all. */
  async settled(): Promise<void> {
    await Promise.all(this.polls.values());
  }
  /** Resolves when a poll is over that was sent after this call. Earlier ones may lack the latest changes. */
  async flush(): Promise<void> {
    const { newest_sent } = this;
    while (this.newest_over <= newest_sent && !this.closed) await this.poll();
  }

  private readonly on_visibility = () => {
    if (page()?.hidden) this.rest();
    else if (this.wanted) this.start();
    // Another device may have continued what rests here.
    else void this.poll();
  };
  private rest() {
    if (this.timer !== null) this.clock.clearTimer(this.timer);
    this.timer = null;
  }
  private readonly tick = () => {
    this.timer = this.clock.setTimer(this.tick, this.interval());
    const { is_arriving } = this;
    this.is_arriving = false;
    if (is_arriving && this.polls.size) return;
    if (this.polls.size >= most_polls) this.give_up_one();
    void this.poll();
  };
  /** After a dead spot, all polls can hang. The oldest one stays, because it may be waiting for a slow server. */
  private give_up_one() {
    const [, second] = this.polls.keys();
    second!.abort();
    this.polls.delete(second!);
  }

  /** Sends a poll. If too many are under way, it only waits until one of them is over. */
  private poll(): Promise<void> {
    if (this.closed) return Promise.resolve();
    if (this.polls.size >= most_polls) return Promise.race(this.polls.values());
    const request = new AbortController();
    const number = ++this.newest_sent;
    const poll = this.ask(request).finally(() => {
      this.polls.delete(request);
      if (!request.signal.aborted) this.newest_over = Math.max(this.newest_over, number);
    });
    this.polls.set(request, poll);
    return poll;
  }
}
