const settled = (work: Promise<unknown>) =>
  work.then(
    () => {},
    () => {},
  );

/** Queues requests by file. Those for the same file run one after another; others don't wait. */
export class Turns {
  private readonly last = new Map<string, Promise<void>>();
  private last_of_all: Promise<void> = Promise.resolve();

  /** Queues work on some files. Its place in the queue is fixed at once. */
  take<T>(paths: readonly string[], work: () => Promise<T>): Promise<T> {
    const before = [this.last_of_all, ...paths.map(path => this.last.get(path))];
    const mine = Promise.all(before).then(work);
    const end = settled(mine);
    for (const path of paths) this.last.set(path, end);
    return mine;
  }

  /**
   * Queues several works that run one after another. Their places are fixed at once, so later requests for any of these
   * files wait.
   */
  take_in_row<T>(row: readonly { path: string; work: () => Promise<T> }[]): Promise<T[]> {
    let former: Promise<unknown> = Promise.resolve();
    const all = row.map(({ path, work }) => {
      const turn = former;
      const mine = this.take([path], () => turn.then(work));
      former = settled(mine);
      return mine;
    });
    return Promise.all(all);
  }

  /** Queues work on the whole package: after all earlier requests and before all later ones. */
  take_all<T>(work: () => Promise<T>): Promise<T> {
    const mine = Promise.all([this.last_of_all, ...this.last.values()]).then(work);
    this.last_of_all = settled(mine);
    this.last.clear();
    return mine;
  }
}
