/** The local date without its time of day. */
export const day_of = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate());

export const same_day = (one?: Date, other?: Date) =>
  !!one && !!other && day_of(one).getTime() === day_of(other).getTime();

export const same_month = (one: Date, other: Date) =>
  one.getMonth() === other.getMonth() && one.getFullYear() === other.getFullYear();

/** Days before `min` are shown, but can't be picked. */
export const can_pick = (day: Date, min?: Date) => !min || day_of(day) >= day_of(min);

/** Where an empty calendar opens: today, or the earliest allowed day if that is later. */
export const opening_day = (min?: Date) => new Date(Math.max(Date.now(), min?.getTime() ?? 0));
export const opening_time = (min?: Date, whole_days = false) =>
  whole_days ? day_of(opening_day(min)) : opening_day(min);

export const add_days = (date: Date, days: number) =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

/** The same day of another month; the 31st becomes the last day of a shorter one. */
export function add_months(date: Date, months: number): Date {
  const last = new Date(date.getFullYear(), date.getMonth() + months + 1, 0).getDate();
  return new Date(date.getFullYear(), date.getMonth() + months, Math.min(date.getDate(), last));
}

/** The position of a day in its week: 0 for the first day. */
export const place_in_week = (date: Date, week_start: number) => (date.getDay() - week_start + 7) % 7;

/** All weeks that contain a day of the month. */
export function month_weeks(month: Date, week_start: number): Date[][] {
  const first = new Date(month.getFullYear(), month.getMonth(), 1);
  const before = place_in_week(first, week_start);
  const last = new Date(month.getFullYear(), month.getMonth() + 1, 0).getDate();
  return Array.from({ length: Math.ceil((before + last) / 7) }, (_, week) =>
    Array.from({ length: 7 }, (_, day) => add_days(first, week * 7 + day - before)),
  );
}

export const two_digits = (number: number) => String(number).padStart(2, '0');

/** Reads "7:05", "0705" or "7" as hours and minutes. Undefined when the text is no time of day. */
export function read_clock(text: string): [hours: number, minutes: number] | undefined {
  const [, hours, minutes = '0'] = /^(\d{1,2})(?:[:.h ]?(\d{2}))?$/.exec(text.trim()) ?? [];
  if (hours === undefined || Number(hours) > 23 || Number(minutes) > 59) return;
  return [Number(hours), Number(minutes)];
}
