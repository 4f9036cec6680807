import { reaction } from 'mobx';
import type { Connection } from '../connection/connection';

const first_delay = 3000;
const longest_delay = 60_000;

/** Repeats an attempt in the background, soon at first and then less and less often. */
export class Retry {
  private timer?: ReturnType<typeof setTimeout>;
  private delay = first_delay;
  private stop_watching?: () => void;

  constructor(
    private readonly longest = longest_delay,
    /** With a connection, it also tries at once when the network is back or the device can answer. */
    private readonly connection?: Connection,
  ) {}

  later(attempt: () => unknown) {
    this.clear();
    const again = () => {
      this.clear();
      attempt();
    };
    this.timer = setTimeout(again, this.delay);
    this.delay = Math.min(this.longest, this.delay * 2);
    const { connection } = this;
    if (!connection) return;
    this.stop_watching = reaction(() => `${connection.offline_mode} ${!!connection.user_context}`, again);
  }
  private clear() {
    clearTimeout(this.timer);
    this.stop_watching?.();
    this.stop_watching = undefined;
  }

  /** To be called after a success, or when the result is no longer needed. */
  stop() {
    this.clear();
    this.delay = first_delay;
  }
}
