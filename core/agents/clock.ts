import { reaction } from 'mobx';
import { uptime } from '../expr/clock';
import type { Connection } from '../session/connection/connection';

/** The time and timers of polls and pauses. Tests replace them to make hours pass at once. */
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

/** Reads a date and time from the server: UTC, unless it names a zone. NaN if the text holds none. */
export function time_of(text?: string | null): number {
  // Not every JavaScript engine can parse a blank in place of the "T", or microseconds.
  const [, day, time, part = '0', zone] = moment.exec(text ?? '') ?? [];
  if (!day) return Date.parse(text ?? '');
  const seconds = time.length > 5 ? time : `${time}:00`;
  return Date.parse(`${day}T${seconds}.${part.padEnd(3, '0')}${zone || 'Z'}`);
}

/** Resolves after `delay` milliseconds, or as soon as the `connection` is online again. */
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
