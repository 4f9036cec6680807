/*
 * Represents dates and date-times in conditions as nodes with absolute parts, deltas and an
 * optional start. `init_from_object` takes the short keys of a written condition to the
 * constructor, which tests the operands, and `pyson` writes them back under the same keys.
 * Previews are made from that written form too. Copying works differently: `copy_node` calls the
 * constructor without arguments and then sets the operands by the names in `members`, so every
 * parameter needs a default.
 */
import type { Temporal } from '../temporal';
import { check, PYSON, types_within } from './base';
import { preview } from './dates';
import type { Members } from './values';

/** A calendar date, relative to a start date or to today. */
export class DateNode extends PYSON {
  static override readonly tag: string = 'Date';
  /**
   * Property names in the order of the constructor's parameters. An operand missing here would be
   * lost when the node is copied, and left out of its text.
   */
  static override readonly members: readonly string[] = [
    '_year',
    '_month',
    '_day',
    '_delta_years',
    '_delta_months',
    '_delta_days',
    '_start',
  ];
  _start: unknown;

  constructor(
    public _year: unknown = null,
    public _month: unknown = null,
    public _day: unknown = null,
    public _delta_years: unknown = 0,
    public _delta_months: unknown = 0,
    public _delta_days: unknown = 0,
    start: unknown = null,
  ) {
    super();
    // Any empty start, such as '' or undefined, becomes null, so there is one form for "no start".
    this._start = start || null;
    this._test(_year, 'year');
    this._test(_month, 'month');
    this._test(_day, 'day');
    this._test(_delta_years, 'delta_years');
    this._test(_delta_days, 'delta_days');
    this._test(_delta_months, 'delta_months');
  }

  /**
   * Keys missing from the object arrive as undefined, so the constructor's defaults apply: null
   * for the parts, 0 for the deltas.
   */
  static override init_from_object({ y, M, d, dy, dM, dd, start }: Members): PYSON {
    return new DateNode(y, M, d, dy, dM, dd, start);
  }

  /**
   * Accepts null, a number or a node whose types are number or object. 5 passes, but the text "5"
   * has the type 'string' and throws. Null needs its own case because its `typeof` is 'object',
   * which is not allowed for plain values. During a copy, `check` skips the test.
   */
  _test(value: unknown, name: string) {
    check(
      () => value === null || types_within(value, node_types(value)),
      `${name} must be an integer or None`,
    );
  }

  override pyson(): Members {
    return {
      __class__: 'Date',
      y: this._year,
      M: this._month,
      d: this._day,
      dy: this._delta_years,
      dM: this._delta_months,
      dd: this._delta_days,
      start: this._start,
    };
  }
  override types() {
    return ['object'];
  }
  /**
   * Reads the list of the actual class, so date-times need no override. As text, a node without
   * arguments becomes Date(null, null, null, 0, 0, 0, null).
   */
  override __string_params__(): unknown[] {
    return (this.constructor as typeof DateNode).members.map(name => Reflect.get(this, name));
  }
  /**
   * Calls the subclass's `pyson` on a date-time, so the preview gets the time parts as well.
   */
  to_temporal(): Temporal {
    return preview(this.pyson());
  }
  override get formatted_condition(): Temporal {
    return this.to_temporal();
  }
}

/** A time of day, written as that time today, because conditions have no type for a time without a date. */
export const time_of_day = (hour = 0, minute = 0, second = 0, microsecond = 0): DateTimeNode =>
  new DateTimeNode(null, null, null, hour, minute, second, microsecond, 0, 0, 0, 0, 0, 0, 0, new DateNode());

/** A node may evaluate to a date. A plain value must be a number. */
const node_types = (value: unknown) => (value instanceof PYSON ? ['number', 'object'] : ['number']);

/** A date and time, relative to a start or to now. */
export class DateTimeNode extends DateNode {
  static override readonly tag: string = 'DateTime';
  static override readonly members: readonly string[] = [
    '_year',
    '_month',
    '_day',
    '_hour',
    '_minute',
    '_second',
    '_microsecond',
    '_delta_years',
    '_delta_months',
    '_delta_days',
    '_delta_hours',
    '_delta_minutes',
    '_delta_seconds',
    '_delta_microseconds',
    '_start',
  ];

  constructor(
    year: unknown = null,
    month: unknown = null,
    day: unknown = null,
    public _hour: unknown = null,
    public _minute: unknown = null,
    public _second: unknown = null,
    public _microsecond: unknown = null,
    delta_years: unknown = 0,
    delta_months: unknown = 0,
    delta_days: unknown = 0,
    public _delta_hours: unknown = 0,
    public _delta_minutes: unknown = 0,
    public _delta_seconds: unknown = 0,
    public _delta_microseconds: unknown = 0,
    start: unknown = null,
  ) {
    // The base constructor tests the date parts and their deltas. The time parts are assigned only
    // after it returns, so they are tested below.
    super(year, month, day, delta_years, delta_months, delta_days, start);
    this._test(_hour, 'hour');
    this._test(_minute, 'minute');
    this._test(_second, 'second');
    this._test(_microsecond, 'microsecond');
    this._test(_delta_hours, 'delta_hours');
    this._test(_delta_minutes, 'delta_minutes');
    this._test(_delta_seconds, 'delta_seconds');
    this._test(_delta_microseconds, 'delta_microseconds');
  }

  /**
   * Case matters in these keys: M and dM are months, m and dm are minutes. The ms and dms keys
   * hold microseconds, not milliseconds.
   */
  static override init_from_object(object: Members): PYSON {
    const { y, M, d, h, m, s, ms, dy, dM, dd, dh, dm, ds, dms, start } = object;
    return new DateTimeNode(y, M, d, h, m, s, ms, dy, dM, dd, dh, dm, ds, dms, start);
  }

  /**
   * The spread must come first. After `__class__`, it would put the tag 'Date' back, and the
   * written condition would name the wrong node class.
   */
  override pyson(): Members {
    return {
      ...super.pyson(),
      __class__: 'DateTime',
      h: this._hour,
      m: this._minute,
      s: this._second,
      ms: this._microsecond,
      dh: this._delta_hours,
      dm: this._delta_minutes,
      ds: this._delta_seconds,
      dms: this._delta_microseconds,
    };
  }
}
