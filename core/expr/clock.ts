/**
 * Milliseconds that have passed since some moment: for how long ago something was. `Date.now()` jumps when somebody, or
 * the network, sets the device's clock.
 */
export const uptime = (): number => performance.now();
