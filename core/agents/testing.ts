import { type Clock, real_clock } from './clock';
import type { ConversationEntry } from './types';

/** Timers run 50 times as fast: a poll that is due in 3 seconds comes after 60 ms. */
export const fast_clock: Clock = {
  ...real_clock,
  setTimer: (callback, delay) => setTimeout(callback, delay / 50),
};

/** The text of each entry of a conversation. */
export const texts = ({ entries }: { entries: readonly ConversationEntry[] }) =>
  entries.map(entry => String(entry.content ?? entry.tool ?? entry.thought ?? ''));
