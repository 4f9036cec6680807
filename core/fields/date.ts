import { _isComputingDerivation } from 'mobx';
import { bare_path, find_value } from '../expr/templates';
import {
  is_temporal,
  marked,
  moment,
  read_stored,
  read_time,
  starts_day,
  type Temporal,
  type TemporalKind,
} from '../expr/temporal';
import { own } from '../records/by-name';
import { last_moment } from '../records/record/edits';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { calendar_grains } from '../session/language/locale-formats';
import { is_object } from '../session/requests/answers';
import { Field } from './field/field';
import { move_ends } from './move-ends';
import { read_moment } from './read-text';
import type { FieldDefinition } from './types';

/** The part of a date by which rows are grouped, such as "month". False for the whole date. */
export type Grain = string | boolean;
/** "{_today}", or the path of another field in braces. */
type Limit = FieldDefinition['min_date'];

/** Base of date and time fields. Shows values in the user's format, and only the grouped part in grouped lists. */
export abstract class TemporalField extends Field {
  protected abstract readonly kind: TemporalKind;
  abstract parse_value(text: unknown, grain?: Grain): Temporal | null;

  /** Input mask, for example "99/99/9999" for a date. */
  get mask(): string {
    const locale = this.locale;
    return locale ? locale.moment_format(locale.formats[this.kind]).replace(/[a-z%]/gi, '9') : '';
  }
  format_date(value: unknown, type: TemporalKind = this.kind, grain: Grain = false): string {
    return this.locale?.format_date(value, type, false, typeof grain === 'string' && grain) ?? String(value);
  }
  /** Formats a picked value for the server. Returns null when it is invalid. */
  format_value(value: unknown): string | null {
    return this.locale?.format_date_value(value, this.kind) ?? null;
  }
  override read_text(text: string): string | undefined {
    return read_moment(text, this.kind, this.locale);
  }
  /** The part of the date by which a row of a grouped list is grouped. */
  private grain_of(record: Record): Grain {
    const grains = record.get_value('_time_grain');
    const grain = is_object(grains) && grains[this.name];
    return is_object(grain) && typeof grain.name === 'string' && grain.name.toLowerCase();
  }
  override get_string_value(record: Record, value?: unknown, grain: Grain = false): string {
    const shown = value || record.get_value(this.name);
    if (!shown) return '';
    return this.format_date(shown, this.kind, grain || this.grain_of(record));
  }
}

export class DateField extends TemporalField {
  protected readonly kind: TemporalKind = 'date';
  min_date: Limit;
  max_date: Limit;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.min_date = definition.min_date;
    this.max_date = definition.max_date;
  }
  override get_value(record: Record, grain: Grain = false): Temporal | null {
    const stored = record.get_value(this.name);
    return stored ? this.parse_value(stored, grain) : null;
  }
  override parse_value(text: unknown, _grain: Grain = false): Temporal | null {
    return read_stored(text, 'date');
  }
  date_from_string(text: string): Temporal {
    const [year, month, day] = String(text)
      .split('-')
      .map(part => Number.parseInt(part, 10));
    return marked(moment([year, month - 1, day]), 'date');
  }

  /** Before this date changes, what it begins gets its new end: the server is asked about both together. */
  override choose(value: unknown, record: Record, told?: unknown) {
    const moved = move_ends(this, value, record);
    super.choose(value, record, told);
    for (const end of moved) end.custom_on_change({ value: end.get_value(record), record });
  }

  /** Evaluates a limit such as "{_today}" to a date. Returns false when there is none. */
  parse_limit_value(limit: Limit, record: Record): Temporal | false {
    if (limit === '{_today}') return marked(moment(), 'datetime');
    if (typeof limit !== 'string' || !limit.includes('{')) return false;
    let path = bare_path(limit);
    if (this.filter) path = this.nameInFilters(path) || path;
    const value = find_value(record.values_along(path), path);
    if (!value) return false;
    const found = String(value);
    // Use the day on which a date-time falls in the user's time zone.
    const day = /\d:\d/.test(found) ? read_stored(found, 'datetime') : this.date_from_string(found);
    return day?.isValid() ? day : false;
  }
  get_min_value(record: Record): Temporal | false {
    return this.keep_within(this.min_date, record, (value, limit) => value.isBefore(limit, 'day'));
  }
  get_max_value(record: Record): Temporal | false {
    return this.keep_within(this.max_date, record, (value, limit) => value.isAfter(limit, 'day'));
  }
  /**
   * Returns the limit. Also clears a value beyond it, because a change in another field can make the value impossible.
   * If the limit is put right, the value returns. While a component draws, the value is left alone.
   */
  private keep_within(
    expression: Limit,
    record: Record,
    is_beyond: (value: Temporal, limit: Temporal) => boolean,
  ): Temporal | false {
    if (!expression) return false;
    const limit = this.parse_limit_value(expression, record);
    if (_isComputingDerivation() || this.is_readonly(record)) return limit;
    const { edits } = record.work;
    const current = record.get_value(this.name);
    const former = current || edits.cleared.get(this.name);
    const value = former ? this.parse_value(former) : null;
    if (!value) return limit;
    const is_cleared = !!limit && is_beyond(value, limit);
    if (is_cleared === !current) return limit;
    const [source = ''] = bare_path(String(expression)).split('.');
    // If a colleague has moved the limit past the typed date, take the date that they have stored with it.
    const stored = !own(record._changed, source) && own(record.work.before, this.name);
    const day = stored ? this.parse_value(stored) : null;
    const successor = limit && day && !is_beyond(day, limit) ? stored : '';
    const edit = edits.edit_of(source, last_moment());
    this.choose(is_cleared ? successor : former, record);
    // The user didn't edit this field: the server's answer to the edit that moved the limit may bring a new value.
    edits.note([this.name], edit);
    if (is_cleared) edits.cleared.set(this.name, former);
    return limit;
  }
}

export class DateTimeField extends DateField {
  protected override readonly kind: TemporalKind = 'datetime';

  /** In a filter, the start of a day means the whole day. */
  override format_date(value: unknown, type?: TemporalKind, grain?: Grain): string {
    const time = !!this.filter && read_stored(value, 'datetime');
    return time && starts_day(time)
      ? super.format_date(time, 'date', grain)
      : super.format_date(value, type, grain);
  }

  /** Grouped rows hold a day or a month without a time, so don't convert it to the user's time zone. */
  override parse_value(text: unknown, grain: Grain = false): Temporal | null {
    if (typeof grain === 'string' && calendar_grains.includes(grain) && typeof text === 'string')
      return marked(moment(text, moment.ISO_8601), 'datetime');
    return read_stored(text, 'datetime');
  }
}

export class TimeField extends TemporalField {
  protected readonly kind: TemporalKind = 'time';

  override get_value(record: Record): Temporal | null {
    const stored = record.get_value(this.name);
    return stored ? this.parse_value(stored) : null;
  }
  /** Accepts "7:05" too, which the locale's own parser refuses. */
  override parse_value(stored: unknown): Temporal | null {
    if (is_temporal(stored)) return stored;
    const read = typeof stored === 'string' && read_time(stored);
    if (read) return read;
    const own = this.locale?.moment_format(this.locale.time_format);
    const formats = [...(own ? [own] : []), 'H:mm:ss', 'H:mm'];
    const value = moment(String(stored), formats, true);
    return value.isValid() ? marked(value, 'time') : null;
  }
  override format_date(value: unknown, type?: TemporalKind, grain: Grain = false): string {
    return super.format_date(this.parse_value(value) ?? value, type, grain);
  }
}
