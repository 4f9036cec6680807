import { validateDate } from '../../expr/common/dates';
import { moment, read_stored, type Temporal } from '../../expr/temporal';
import type { RecordValues } from '../../records/types';
import { is_object } from '../../session/requests/answers';

const now = 'now';
/** Minutes by which the clocks of the server and the device may differ. */
const difference = 5;

/**
 * The defaults that mean the present day or time: for each field "now", or a time of the day, which is empty for dates.
 * A record that is made offline gets these from the device, because the server would fill in the day on which the
 * record arrives. All other defaults are left to the server: they can be numbers that it gives only once.
 */
export interface DayDefaults {
  [field: string]: string;
}

const kind_of = (value: string) =>
  /^\d{4}-\d\d-\d\d$/.test(value) ? 'date' : /^\d{4}-\d\d-\d\d[ T]\d\d:\d\d/.test(value) && 'datetime';

/** Finds these defaults in an answer that the server has just given. */
export function day_defaults(answer: unknown): DayDefaults {
  const values: unknown = Array.isArray(answer) && answer[0];
  const found: DayDefaults = {};
  for (const [name, value] of Object.entries(is_object(values) ? values : {})) {
    const kind = typeof value === 'string' && kind_of(value);
    const time = kind && read_stored(value, kind);
    if (!time || !time.isSame(moment(), 'day')) continue;
    const is_now = Math.abs(time.diff(moment(), 'minutes')) <= difference;
    found[name] = kind === 'date' ? '' : is_now ? now : time.format('HH:mm:ss');
  }
  // Beside a start that is now, another time may be its distance from that, such as an end in 90 minutes.
  if (!Object.values(found).includes(now)) return found;
  return Object.fromEntries(Object.entries(found).filter(([, time]) => !time || time === now));
}

/** The values of a record that is made now. */
export const present_values = (defaults: DayDefaults): RecordValues =>
  Object.fromEntries(
    Object.entries(defaults).map(([name, time]) => {
      if (!time) return [name, validateDate(moment() as Temporal, 'date')];
      const present = time === now ? moment() : moment(`${moment().format('YYYY-MM-DD')}T${time}`);
      return [name, validateDate(present as Temporal, 'datetime')];
    }),
  );
