/** Waits for work, but only so many milliseconds. Nothing where it takes longer: it goes on by itself. */
export async function at_most<T>(time: number, work: T): Promise<Awaited<T> | undefined> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const too_long = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), time);
  });
  return Promise.race([work, too_long]).finally(() => clearTimeout(timer));
}
