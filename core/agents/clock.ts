import { reaction } from 'mobx';
import type { Connection } from '../session/connection/connection';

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

/** A moment as servers write it: without a zone it is UTC. NaN where there is none. */
export function time_of(text?: string | null): number {
  const has_no_zone = /\d[T ]\d\d:\d\d(:\d\d([.,]\d+)?)?$/.test(text ?? '');
  return Date.parse(has_no_zone ? `${text!.replace(' ', 'T')}Z` : (text ?? ''));
}

/** Ends early when the device has its network back, for those who wait for an answer on that connection. */
export const pause = (clock: Clock, delay: number, connection?: Pick<Connection, 'offline_mode'>) =>
  new Promise<void>(resolve => {
    const end = () => {
      clock.clearTimer(timer);
      stop?.();
      resolve();
    };
    const timer = clock.setTimer(end, delay);
    const stop =
      connection &&
      reaction(
        () => connection.offline_mode,
        offline => offline || end(),
      );
  });
