import { reaction } from 'mobx';
import { uptime } from '../expr/clock';
import type { Connection } from '../session/connection/connection';

/** Timers, and the time that passes, so that tests can make hours pass. */
export interface Clock {
  now(): number;
  setTimer(callback: () => void, delay: number): unknown;
  clearTimer(timer: unknown): void;
}

export const real_clock: Clock = {
  now: uptime,
  setTimer: (callback, delay) => setTimeout(callback, delay),
  clearTimer: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

const moment = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d)?)(?:[.,](\d{1,3})\d*)?(.*)$/;

/** A moment as servers write it: without a zone it is UTC. NaN where there is none. */
export function time_of(text?: string | null): number {
  // Not every engine reads a blank, or microseconds.
  const [, day, time, part = '0', zone] = moment.exec(text ?? '') ?? [];
  if (!day) return Date.parse(text ?? '');
  const seconds = time.length > 5 ? time : `${time}:00`;
  return Date.parse(`${day}T${seconds}.${part.padEnd(3, '0')}${zone || 'Z'}`);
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
