import type { Clock } from './clock';

/** How long a server may take to answer before the question is asked anew: people wait for news. */
export const news_patience = 30_000;

const page = () => (typeof document === 'undefined' ? undefined : document);

/**
 * Asks again and again, one question at a time. In a browser it rests while the page is hidden. Once closed it
 * never asks again, and the question under way is abandoned.
 */
export class Polling {
  private wanted = false;
  private closed = false;
  private timer: unknown = null;
  private request?: AbortController;
  private under_way?: Promise<void>;

  constructor(
    /** Checks `signal.aborted` after each await: an abandoned question has no effect. */
    private readonly ask: (request: AbortController) => Promise<void>,
    private readonly interval: () => number,
    private readonly clock: Clock,
  ) {
    page()?.addEventListener('visibilitychange', this.on_visibility);
  }

  /** Asks at once, then at each interval. */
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
  /** The answer to the question under way. */
  async settled(): Promise<void> {
    await this.under_way;
  }
  /** A question that begins now: it sees what has happened since the one under way was asked. */
  async flush(): Promise<void> {
    await this.settled();
    await this.poll();
  }

  private readonly on_visibility = () => {
    if (page()?.hidden) this.rest();
    else if (this.wanted) this.start();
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
