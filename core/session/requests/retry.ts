import { reaction } from 'mobx';
import type { Connection } from '../connection/connection';

const first_delay = 3000;
const longest_delay = 60_000;

/** Repeats an attempt in the background, soon at first and then less and less often. */
export class Retry {
  private timer?: ReturnType<typeof setTimeout>;
  private failures = 0;
  private stop_watching?: () => void;

  constructor(
    private readonly longest = longest_delay,
    /** With a connection, it also tries at once when the network is back or the device can answer. */
    private readonly connection?: Connection,
  ) {}

  /** Each failure doubles the pause. With `failures`, only these count. */
  later(attempt: () => unknown, failures = this.failures + 1) {
    this.clear();
    this.failures = failures;
    const again = () => {
      this.clear();
      attempt();
    };
    this.timer = setTimeout(again, Math.min(this.longest, first_delay * 2 ** (failures - 1)));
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
    this.failures = 0;
  }
}
