/**
 * For work that nobody waits for. A request that failed at the network rejects; whoever shows its result has
 * been told, so it only leaves a line in the log.
 */
export function in_background(work: Promise<unknown> | undefined | false | null): void {
  if (!work) return;
  Promise.resolve(work).catch(error => console.warn('Background work failed:', error?.message ?? error));
}

/** Waits for it, but no longer than so many milliseconds. */
export async function at_most(time: number, running: unknown): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const too_long = new Promise(resolve => {
    timer = setTimeout(resolve, time);
  });
  await Promise.race([running, too_long]).finally(() => clearTimeout(timer));
}
