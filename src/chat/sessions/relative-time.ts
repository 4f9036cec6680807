/*
 * Turns a timestamp into a short age, rounding down at each step: 90 minutes become "1h ago".
 */
import type { Translate } from '../activity/texts';

/** "5m ago"; a date from the seventh day on. */
export function formatRelative(timestamp?: string | null, translate: Translate = text => text): string {
  const time = timestamp ? Date.parse(timestamp) : Number.NaN;
  // Missing and unreadable timestamps both end here as an empty text.
  if (Number.isNaN(time)) return '';
  const ago = (text: string, count: number) => translate(text).replace('{count}', String(count));
  const minutes = Math.floor((Date.now() - time) / 60_000);
  // A time slightly in the future gives negative minutes and also lands here.
  if (minutes < 1) return translate('just now');
  if (minutes < 60) return ago('{count}m ago', minutes);
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return ago('{count}h ago', hours);
  const days = Math.floor(hours / 24);
  return days < 7 ? ago('{count}d ago', days) : new Date(time).toLocaleDateString();
}
