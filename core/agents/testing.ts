import { type Clock, real_clock } from './clock';
import type { ConversationEntry } from './types';

/** Three seconds last as long as 60 ms. */
export const fast_clock: Clock = {
  ...real_clock,
  setTimer: (callback, delay) => setTimeout(callback, delay / 50),
};

/** What a conversation says, in short. */
export const texts = ({ entries }: { entries: readonly ConversationEntry[] }) =>
  entries.map(entry => String(entry.content ?? entry.tool ?? entry.thought ?? ''));
