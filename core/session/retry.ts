import { reaction } from 'mobx';
import type { Connection } from './connection/connection';

const first_delay = 3000;
const longest_delay = 60_000;

/** Tries something again in the background: soon at first, then more and more rarely. */
export class Retry {
  private timer?: ReturnType<typeof setTimeout>;
  private delay = first_delay;
  private stop_watching?: () => void;

  constructor(
    private readonly longest = longest_delay,
    /** With it also at once when the network is back, or the device can answer in the server's place. */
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

  /** Call it after a success, or when nobody needs the result any more. */
  stop() {
    this.clear();
    this.delay = first_delay;
  }
}
