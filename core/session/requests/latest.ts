/**
 * Tells whether a request is still the newest of its kind.
 *
 *     const is_latest = this.searches();   // made once with latest_only()
 *     const answer = await ...;
 *     if (!is_latest()) return;            // a newer search owns the list now
 */
export function latest_only(): () => () => boolean {
  let newest = 0;
  return () => {
    const mine = ++newest;
    return () => mine === newest;
  };
}
