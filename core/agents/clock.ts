/** Timers and the time, so that tests can make hours pass. */
export interface Clock {
  now(): number;
  setTimer(callback: () => void, delay: number): unknown;
  clearTimer(timer: unknown): void;
}

export const real_clock: Clock = {
  now: () => Date.now(),
  setTimer: (callback, delay) => setTimeout(callback, delay),
  clearTimer: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

export const pause = (clock: Clock, delay: number) =>
  new Promise<void>(resolve => void clock.setTimer(resolve, delay));
