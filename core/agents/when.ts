import { moment } from '../expr/temporal';
import type { Locale } from '../session/language/locale';

type Shown = Pick<Locale, 'format_date' | 'date_format' | 'time_format' | 'translate'>;

export const start_of_day = (time = Date.now()) => moment(time).startOf('day').valueOf();

/** How many days ago it was. Rounded, as a day on which the clocks change isn't 24 hours long. */
const days_between = (time: number, today: number) => Math.round((today - start_of_day(time)) / 86_400_000);

/**
 * The time of a message in the user's format, without seconds. Before today, it names the day, too: the line with the
 * day may be out of sight.
 */
export function time_text(locale: Shown, time: number, today: number): string {
  const days = days_between(time, today);
  const day = days === 0 ? '' : days > 0 && days < 7 ? '%a ' : `${locale.date_format} `;
  return locale.format_date(time, 'datetime', day + (locale.time_format.replace(/.?%S/, '') || '%H:%M'));
}

/** "Today", "Yesterday", or the day with its weekday. */
export function day_text(locale: Shown, time: number, today: number): string {
  const name = ['Today', 'Yesterday'][days_between(time, today)];
  return name ? locale.translate(name) : locale.format_date(time, 'datetime', 'dddd, LL');
}
