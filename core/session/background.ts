/**
 * For work that nobody waits for. A request that failed at the network rejects; whoever shows its result has
 * been told, so it only leaves a line in the log.
 */
export function in_background(work: Promise<unknown> | undefined | false | null): void {
  if (!work) return;
  Promise.resolve(work).catch(error => console.warn('Background work failed:', error?.message ?? error));
}

/** For what is asked again and again: as long as an answer is awaited, the next question would only push it aside. */
export function one_at_a_time(ask: () => Promise<unknown>): () => void {
  let is_asking = false;
  return () => {
    if (is_asking) return;
    is_asking = true;
    in_background(
      ask().finally(() => {
        is_asking = false;
      }),
    );
  };
}
