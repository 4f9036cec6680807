import { useCallback, useState } from 'react';
import { storage } from '../../host/storage';
import { type ActivityLevel, as_level } from './texts';

/** The chosen level is stored for the device, so all servers and users share it. */
export const ACTIVITY_LEVEL_KEY = 'brimora.chat.activityDetail';

let known: ActivityLevel | undefined;
let reading: Promise<ActivityLevel> | undefined;

/** Reads the stored level. Later calls reuse the first read. */
export function preloadActivityLevel(): Promise<ActivityLevel> | undefined {
  if (known || reading) return reading;
  reading = (async () => {
    const stored = as_level(await storage.getItem(ACTIVITY_LEVEL_KEY).catch(() => null));
    // The user may have chosen a level while the stored one was read.
    known ??= stored;
    return known;
  })();
  return reading;
}

/** How much of an agent's work a transcript shows at first, and a function that stores another choice. */
export function useActivityLevel(
  override?: ActivityLevel,
): [level: ActivityLevel, change: (level: ActivityLevel) => void] {
  const [level, set_level] = useState<ActivityLevel>(known ?? 'summary');
  const change = useCallback(
    (chosen: ActivityLevel) => {
      if (override) return;
      known = as_level(chosen);
      set_level(known);
      void storage.setItem(ACTIVITY_LEVEL_KEY, known).catch(() => undefined);
    },
    [override],
  );
  return [override ?? level, change];
}

void preloadActivityLevel();
