/**
 * For work that nobody waits for. A request that failed at the network rejects; whoever shows its result has
 * been told, so it only leaves a line in the log.
 */
export function in_background(work: Promise<unknown> | undefined | false | null): void {
  if (!work) return;
  Promise.resolve(work).catch(error => console.warn('Background work failed:', error?.message ?? error));
}
