/**
 * Milliseconds since an arbitrary start, to measure how long ago something happened. Unlike `Date.now()`, it doesn't
 * jump when the device's clock is set.
 */
export const uptime = (): number => performance.now();
