import { uptime } from '../../expr/clock';
import { at_most } from '../../expr/common/at-most';
import { made_once } from '../../expr/common/made-once';
import type { Screen } from '../../screens/screen/screen';
import { is_in_sight, is_kept } from '../open-screens/in-sight';
import { in_background } from '../requests/background';

const first_pause = 1000;
const longest_pause = 60_000;
/** While nothing is answered at all, an attempt costs the server nothing, and the user waits for the network. */
const longest_silence = 5000;
/** Limits how many things are read again at once, so that the user's own requests don't wait behind them. */
const most_at_once = 3;
/** Milliseconds. A read that takes longer, perhaps on a dead connection, no longer holds up the next one. */
const slow = 5000;
/** Milliseconds. A read may end before its outcome is known: an overloaded server often fails only after some seconds. */
const late = 5000;

/** Data that could not be read, and how to read it again. */
export interface Missing {
  /** The same object for all requests of this data, so that it has a pause of its own. All data without it shares one. */
  data?: object;
  /** False once the data is no longer needed, or was requested anew. This entry is then forgotten. */
  wanted(): boolean;
  /** False while the data isn't on the screen. It is read when the user comes back to it. */
  in_sight?(): boolean;
  read(): unknown;
}

const newest = new WeakMap<object, Map<string, Missing>>();

/** Data that `owner` loads by itself. Call this for each request: the newest one with the same `what` counts. */
export function missing(owner: object, what: string, read: () => unknown): Missing {
  const own = made_once(newest, owner, () => new Map());
  const data = own.get(what)?.data ?? {};
  const made: Missing = { data, wanted: () => own.get(what) === made, read };
  own.set(what, made);
  return made;
}
/** Like `missing`, for something that a screen shows. It is forgotten when the screen is closed. */
export function missing_in(
  screen: Screen,
  what: string,
  read: () => unknown,
  owner: object = screen,
): Missing {
  const { data, wanted } = missing(owner, what, read);
  return { data, wanted: () => wanted() && is_kept(screen), in_sight: () => is_in_sight(screen), read };
}

/** The pause before data is read again. It doubles with each attempt, and begins anew once an attempt has succeeded. */
interface Pause {
  length: number;
  /** When the last attempt ended. Infinite while it is running. */
  tried_at: number;
}

/** Reads again what could not be read: after growing pauses, and when the network is back. */
export class Recovery {
  private readonly waiting = new Set<Missing>();
  /** The part of `waiting` whose pause isn't over yet. */
  private resting = new WeakSet<Missing>();
  private pauses = new WeakMap<object, Pause>();
  /** When more than this many are waiting, those that are no longer needed are removed. */
  private tidy_at = 50;
  private readonly due = new Set<Missing>();
  private running = 0;
  private readonly listeners = new Set<Missing>();
  /** Set while requests get no answer, not even an error. */
  is_silent = false;
  private failed_at = 0;
  private recovered_at = 0;
  private timer?: ReturnType<typeof setTimeout>;
  /** Milliseconds until the listeners are called. It grows while requests keep failing. */
  private pause = first_pause;

  /** A device that works offline notices by itself when the network is back. */
  constructor(private readonly works_offline = () => false) {}

  /** Reads something again, once, at the next opportunity. */
  read_later(missing: Missing) {
    this.note_failure();
    this.waiting.add(missing);
    this.resting.add(missing);
    const pause = this.pause_of(missing);
    if (uptime() - pause.tried_at > late) pause.length = first_pause;
    const read = () => {
      this.resting.delete(missing);
      this.read_rested();
    };
    setTimeout(read, Math.min(pause.length, this.longest_pause));
    // No other request may tell that the server answers again.
    this.recover_later();
    if (this.waiting.size < this.tidy_at) return;
    for (const each of this.waiting) if (!each.wanted()) this.waiting.delete(each);
    this.tidy_at = 50 + 2 * this.waiting.size;
  }
  private pause_of({ data = this }: Missing): Pause {
    return made_once(this.pauses, data, () => ({ length: first_pause, tried_at: 0 }));
  }
  private get longest_pause(): number {
    return this.is_silent && !this.works_offline() ? longest_silence : longest_pause;
  }

  /** Calls `read` at each recovery, until the returned function is called. */
  listen(read: () => unknown): () => void {
    const listener: Missing = { data: {}, wanted: () => this.listeners.has(listener), read };
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  note_failure() {
    this.failed_at = uptime();
  }
  /** Plans the next call of the listeners, if a request has failed since the last one. */
  recover_later() {
    if (!this.failed_at || this.timer) return;
    if (uptime() - this.recovered_at > 2 * longest_pause) this.pause = first_pause;
    this.timer = setTimeout(() => this.call_listeners(), Math.min(this.pause, this.longest_pause));
    this.pause = Math.min(longest_pause, this.pause * 2);
  }
  private call_listeners() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.failed_at = 0;
    this.recovered_at = uptime();
    for (const listener of this.listeners) this.due.add(listener);
    this.read_rested();
  }
  /** Called when the network is back. A request can still get lost then, so all pauses begin anew. */
  recover() {
    this.pauses = new WeakMap();
    this.pause = first_pause;
    this.resting = new WeakSet();
    this.call_listeners();
  }
  /** Reads what is missing. Also called when the user reloads or returns to a screen, which is worth another attempt. */
  read_now() {
    this.resting = new WeakSet();
    this.read_rested();
  }
  private read_rested() {
    for (const each of this.waiting) {
      if (this.resting.has(each)) continue;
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
      const pause = this.pause_of(each);
      pause.length = Math.min(this.longest_pause, pause.length * 2);
      pause.tried_at = Number.POSITIVE_INFINITY;
      const reading = Promise.resolve()
        .then(each.read)
        .finally(() => (pause.tried_at = uptime()));
      in_background(reading);
      await at_most(slow, reading).catch(() => {});
    }
    this.running--;
  }
}
