import { moment } from '../../core/expr/temporal';
import type { Locale } from '../../core/session/language/locale';

type Shown = Pick<Locale, 'format_date' | 'time_format' | 'translate'>;

/** The time of day in the user's format, without seconds. */
export const time_text = (locale: Shown, time: number) =>
  locale.format_date(time, 'datetime', locale.time_format.replace(/.?%S/, '') || '%H:%M');

/** "Today", "Yesterday", or the day with its weekday. */
export function day_text(locale: Shown, time: number, now = Date.now()): string {
  const days = moment(now).startOf('day').diff(moment(time).startOf('day'), 'days', true);
  // A day on which the clocks change isn't 24 hours long.
  const names = ['Today', 'Yesterday'];
  return names[Math.round(days)]
    ? locale.translate(names[Math.round(days)]!)
    : locale.format_date(time, 'datetime', 'dddd, LL');
}
