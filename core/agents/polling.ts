import type { Clock } from './clock';

/** Milliseconds after which an unanswered poll is aborted, so that the next one can be sent. */
export const poll_timeout = 30_000;

const page = () => (typeof document === 'undefined' ? undefined : document);

/**
 * Polls at intervals, one request at a time. In a browser it pauses while the page is hidden. After `close` it never
 * polls again, and the request under way is abandoned.
 */
export class Polling {
  private wanted = false;
  private closed = false;
  private timer: unknown = null;
  private request?: AbortController;
  private under_way?: Promise<void>;

  constructor(
    /** Sends one poll. When `request` is aborted during it, the answer must have no effect. */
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
    this.request?.abort();
    page()?.removeEventListener('visibilitychange', this.on_visibility);
  }
  /** Resolves when the poll under way is over. */
  async settled(): Promise<void> {
    await this.under_way;
  }
  /** Polls once more after the poll under way, which may have been sent before the latest changes. */
  async flush(): Promise<void> {
    await this.settled();
    await this.poll();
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
    void this.poll();
  };

  private poll(): Promise<void> {
    if (this.closed) return Promise.resolve();
    this.under_way ??= this.ask((this.request = new AbortController())).finally(() => {
      this.under_way = undefined;
    });
    return this.under_way;
  }
}
