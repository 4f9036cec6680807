import { uptime } from '../../expr/clock';
import { at_most } from '../../expr/common/at-most';
import { made_once } from '../../expr/common/made-once';
import type { Screen } from '../../screens/screen/screen';
import { in_background } from '../background';
import { is_in_sight, is_kept } from '../in-sight';

const first_pause = 1000;
const longest_pause = 60_000;
/** Whoever works on must not wait behind what is read again. */
const most_at_once = 3;
/** A read on a line that has gone dead makes room for the next one after that. */
const slow = 5000;

/** What could not be read. */
export interface Missing {
  /** False once nobody needs it any more, or it was asked for anew: then it is forgotten. */
  wanted(): boolean;
  /** What is out of sight waits until a person comes back to it. */
  in_sight?(): boolean;
  read(): unknown;
}

const newest = new WeakMap<object, Map<string, Missing>>();

/** Something that its owner reads by itself. Make it for each question: the newest of its kind replaces the former. */
export function missing(owner: object, what: string, read: () => unknown): Missing {
  const own = made_once(newest, owner, () => new Map());
  const made: Missing = { wanted: () => own.get(what) === made, read };
  own.set(what, made);
  return made;
}
/** The same for what a screen shows: it is forgotten with the screen. */
export function missing_in(
  screen: Screen,
  what: string,
  read: () => unknown,
  owner: object = screen,
): Missing {
  const { wanted } = missing(owner, what, read);
  return { wanted: () => wanted() && is_kept(screen), in_sight: () => is_in_sight(screen), read };
}

/**
 * Knows when it is worth asking again for what could not be read: the server answers once more, or the network is back.
 * Whatever lacks something waits here, so nothing on the screen stays unread once it can be read.
 */
export class Recovery {
  private readonly waiting = new Set<Missing>();
  /** How many may wait before those that nobody wants any more are looked for. */
  private room = 50;
  private readonly due = new Set<Missing>();
  private running = 0;
  private readonly listeners = new Set<Missing>();
  private failed_at = 0;
  private told_at = 0;
  private timer?: ReturnType<typeof setTimeout>;
  /** Grows while something fails again and again although the rest is answered. */
  private pause = first_pause;

  /** Reads it once, the next time. */
  read_later(missing: Missing) {
    this.note_failure();
    this.waiting.add(missing);
    if (this.waiting.size < this.room) return;
    for (const each of this.waiting) if (!each.wanted()) this.waiting.delete(each);
    this.room = 50 + 2 * this.waiting.size;
  }

  /** Runs each time, until the answer is called. */
  listen(read: () => unknown): () => void {
    const listener: Missing = { wanted: () => this.listeners.has(listener), read };
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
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
    for (const listener of this.listeners) this.due.add(listener);
    this.read_now();
  }
  /** Also for a person who reloads, or comes back to a screen: that is worth another try. */
  read_now() {
    for (const each of this.waiting) {
      if (each.wanted() && each.in_sight?.() === false) continue;
      this.waiting.delete(each);
      this.due.add(each);
    }
    for (let free = most_at_once - this.running; free > 0; free--) void this.read_due();
  }
  private async read_due() {
    this.running++;
    for (const each of this.due) {
      this.due.delete(each);
      if (!each.wanted()) continue;
      const reading = Promise.resolve().then(each.read);
      in_background(reading);
      await at_most(slow, reading).catch(() => {});
    }
    this.running--;
  }
}
