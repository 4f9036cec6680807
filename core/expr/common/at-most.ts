/** Waits for `work`, but at most `time` milliseconds. Then it gives undefined, while the work itself goes on. */
export async function at_most<T>(time: number, work: T): Promise<Awaited<T> | undefined> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const too_long = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), time);
  });
  return Promise.race([work, too_long]).finally(() => clearTimeout(timer));
}
