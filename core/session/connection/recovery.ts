import { uptime } from '../../expr/clock';
import { in_background } from '../background';

const first_pause = 1000;
const longest_pause = 60_000;

/**
 * Knows when it is worth asking again for what could not be read: the server answers once more, or the network is back.
 * Whatever lacks something waits here, so nothing on the screen stays unread once it can be read.
 */
export class Recovery {
  private readonly reads = new Set<() => unknown>();
  private readonly listeners = new Set<() => void>();
  private failed_at = 0;
  private told_at = 0;
  private timer?: ReturnType<typeof setTimeout>;
  /** Grows while something fails again and again although the rest is answered. */
  private pause = first_pause;

  /** Runs once, the next time, whoever else has read it meanwhile: it reads only what is still missing. */
  read_later(read: () => unknown) {
    this.reads.add(read);
  }
  /** Runs each time, until the answer is called. */
  listen(run: () => void): () => void {
    this.listeners.add(run);
    return () => this.listeners.delete(run);
  }

  note_failure() {
    this.failed_at = uptime();
  }
  /** The server has answered something. Those that it has just failed get a moment to say what they lack. */
  note_answer() {
    if (!this.failed_at || this.timer) return;
    if (uptime() - this.told_at > 2 * longest_pause) this.pause = first_pause;
    this.timer = setTimeout(() => this.tell(), this.pause);
    this.pause = Math.min(longest_pause, this.pause * 2);
  }
  tell() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.failed_at = 0;
    this.told_at = uptime();
    this.read_now();
    for (const listener of [...this.listeners]) listener();
  }
  /** Also for a person who reloads: that is worth another try. */
  read_now() {
    const reads = [...this.reads];
    this.reads.clear();
    for (const read of reads) in_background(Promise.resolve().then(read));
  }
}
