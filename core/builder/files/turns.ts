const settled = (work: Promise<unknown>) =>
  work.then(
    () => {},
    () => {},
  );

/** Requests that touch the same file go one after another; others don't wait for each other. */
export class Turns {
  private readonly last = new Map<string, Promise<void>>();
  private last_of_all: Promise<void> = Promise.resolve();

  /** Work on some files. It takes its place at once, however late it begins. */
  take<T>(paths: readonly string[], work: () => Promise<T>): Promise<T> {
    const before = [this.last_of_all, ...paths.map(path => this.last.get(path))];
    const mine = Promise.all(before).then(work);
    const end = settled(mine);
    for (const path of paths) this.last.set(path, end);
    return mine;
  }

  /** One after another. All take their places now: what is asked for later comes later, whichever file it is. */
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

  /** Work on the package as a whole: after all that was asked before, ahead of all that comes later. */
  take_all<T>(work: () => Promise<T>): Promise<T> {
    const mine = Promise.all([this.last_of_all, ...this.last.values()]).then(work);
    this.last_of_all = settled(mine);
    this.last.clear();
    return mine;
  }
}
