const first_delay = 3000;
const longest_delay = 60_000;

/** Tries something again in the background: soon at first, then more and more rarely. */
export class Retry {
  private timer?: ReturnType<typeof setTimeout>;
  private delay = first_delay;

  constructor(private readonly longest = longest_delay) {}

  later(attempt: () => unknown) {
    clearTimeout(this.timer);
    this.timer = setTimeout(attempt, this.delay);
    this.delay = Math.min(this.longest, this.delay * 2);
  }

  /** Call it after a success, or when nobody needs the result any more. */
  stop() {
    clearTimeout(this.timer);
    this.delay = first_delay;
  }
}
