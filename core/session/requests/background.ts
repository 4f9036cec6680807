/** For work that no caller waits for. A failure, such as a lost request, only goes to the log. */
export function in_background(work: Promise<unknown> | undefined | false | null): void {
  if (!work) return;
  Promise.resolve(work).catch(error => console.warn('Background work failed:', error?.message ?? error));
}

/** For a request that is repeated often. While it waits for its answer, further calls do nothing. */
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
