import { made_once } from '../expr/common/made-once';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { translated } from '../session/language/translated';
import { Field, masked } from './field/field';
import { read_number, two_readings } from './read-number';
import type { FieldDefinition } from './types';

const is_number = (value: unknown): value is number => typeof value === 'number' && !Number.isNaN(value);
const reads_as_number = (value: unknown) =>
  is_number(value) || (typeof value === 'string' && value.trim() !== '' && Number.isFinite(Number(value)));

export abstract class NumberField extends Field {
  /**
   * For each record: typed text that couldn't be converted to a number. Kept, because the server may send the same text
   * for a valid number.
   */
  private readonly unread = new WeakMap<Record, unknown>();

  /** Converts text to a number. Returns undefined if that isn't possible. */
  protected abstract read(text: string, record: Record): number | undefined;
  /** The value as the user types it, and as lists show it. */
  abstract get_typed_value(record: Record): unknown;
  abstract get_formatted_value(record: Record | false, value?: unknown): string | null;

  /** Text that is no number stays as typed and is marked as an error, so it can't be saved or searched for. */
  override set_value(value: unknown, record: Record): unknown {
    const text = typeof value === 'string' ? value.trim() : '';
    const read = text ? this.read(text, record) : this.plain(value);
    if (read === undefined) {
      this.unread.set(record, value);
      record.set_errors({ ...record._errors, [this.name]: this.fault_of(value) });
      return super.set_value(value, record);
    }
    return super.set_value(read ?? null, record);
  }
  override read_text(text: string, record: Record): number | undefined {
    return this.read(text.trim(), record);
  }
  protected plain(value: unknown): number | null {
    return is_number(value) && Number.isFinite(value) ? value : null;
  }
  private fault_of(value: unknown): string {
    const text = typeof value === 'string' ? value.trim() : '';
    const [whole, fraction] = two_readings(text) || [];
    // A number with a fraction only fails in fields for whole numbers.
    const is_fraction = !Number.isInteger(read_number(text, false) ?? 0);
    if (is_fraction && !fraction) return translated(this.locale, 'Write a whole number');
    if (!whole || !fraction) return translated(this.locale, "This number can't be read");
    return translated(this.locale, 'Write {whole} or {fraction}', { whole, fraction });
  }
  override fault_in(record: Record): string | undefined {
    return this.validate(record) ? undefined : this.fault_of(this.get_value(record));
  }
  /** The server may send numbers as text, which is valid. */
  override validate(record: Record): boolean {
    const value = this.get_value(record);
    if (typeof value !== 'string' || !value.trim()) return true;
    return reads_as_number(value) && this.unread.get(record) !== value;
  }
  protected typed(record: Record | false): string | undefined {
    return record && !this.validate(record) ? String(this.get_value(record)) : undefined;
  }
  /** Returns `value` if it is a number, otherwise the record's value. 0 counts as a value. */
  protected shown_value(record: Record | false, value: unknown): unknown {
    const shown = reads_as_number(value) ? value : record ? this.get_value(record) : null;
    return shown || shown === 0 ? shown : null;
  }
  override has_value(record: Record): boolean {
    const value = this.get_value(record);
    return value !== undefined && value !== null && !Number.isNaN(value);
  }
}

/** The server may send a computed whole number as "7.0000". */
const whole_text = (value: unknown) => String(value).replace(/\.0+$/, '');

export class IntegerField extends NumberField {
  protected override read(text: string): number | undefined {
    const value = /^0x[\da-f]+$/i.test(text) ? Number(text) : read_number(text, true);
    return Number.isSafeInteger(value) ? value : undefined;
  }
  protected override plain(value: unknown): number | null {
    return is_number(value) && Number.isFinite(value) ? Math.trunc(value) : null;
  }
  get_typed_value(record: Record): unknown {
    const value = this.get_value(record);
    return reads_as_number(value) ? whole_text(value) : value;
  }
  get_formatted_value(record: Record | false, value?: unknown): string | null {
    const shown = this.shown_value(record, value);
    if (shown === null) return null;
    return this.hide_value ? masked : whole_text(shown);
  }
  override get_string_value(record: Record, value?: unknown): string {
    return this.with_prefix(record, this.typed(record) ?? this.get_formatted_value(record, value) ?? '');
  }
}

const formats = new Map<number | undefined, Intl.NumberFormat>();

/** Formats numbers the same way for every user, for example "12.345,50". */
function format_number(value: number, decimals: number | undefined): string {
  // If no rounding is needed, format without `Intl`: creating the first formatter takes longer than drawing a screen.
  const [, sign, whole = '', fraction = ''] = /^(-?)(\d+)(?:\.(\d+))?$/.exec(String(value)) ?? [];
  if (whole && fraction.length <= (decimals ?? 20)) {
    const grouped = whole.length > 4 ? whole.replace(/\B(?=(?:\d{3})+$)/g, '.') : whole;
    const shown = fraction.padEnd(decimals ?? 2, '0');
    return sign + grouped + (shown && `,${shown}`);
  }
  const digits = { minimumFractionDigits: decimals ?? 2, maximumFractionDigits: decimals ?? 20 };
  return made_once(formats, decimals, () => new Intl.NumberFormat('es', digits)).format(value);
}

function read_decimals(given: unknown): number | undefined {
  const decimals = Number.parseInt(String(given), 10);
  return decimals >= 0 ? Math.min(decimals, 20) : undefined;
}

export class FloatField extends NumberField {
  decimals: number | undefined;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.decimals = read_decimals(definition.decimals);
  }
  /** A fraction that the field doesn't show would be saved unseen. */
  protected override read(text: string): number | undefined {
    const value = this.parse(text);
    return this.decimals === 0 && !Number.isInteger(value) ? undefined : value;
  }
  private parse(text: string): number | undefined {
    if (this.decimals === 0) return read_number(text, true);
    // Only where numbers have three decimals, "1,250" is how the field itself writes 1.25.
    const is_clear = !two_readings(text) || (text.includes(',') && (this.decimals ?? 2) > 2);
    return is_clear ? read_number(text, false) : undefined;
  }
  /** The number as text for the input, without group separators and without rounding. */
  get_typed_value(record: Record): unknown {
    const value = this.get_value(record);
    if (!reads_as_number(value) || !this.validate(record)) return value;
    const [whole, fraction = ''] = String(value).trim().split('.');
    if (whole?.includes('e') || fraction.includes('e')) return String(value).replace('.', ',');
    const digits = fraction.padEnd(this.decimals ?? 2, '0');
    const text = digits ? `${whole},${digits}` : whole;
    // A price of 5.495 becomes "5,4950", because "5,495" could mean thousands.
    return this.parse(text) === Number(value) ? text : `${text}0`;
  }
  get_formatted_value(record: Record | false, value?: unknown): string | null {
    const shown = this.shown_value(record, value);
    if (shown === null) return null;
    return this.hide_value ? masked : format_number(Number(shown), this.decimals);
  }
  override get_string_value(record: Record, value?: unknown): string {
    return this.with_prefix(record, this.typed(record) ?? this.get_formatted_value(record, value) ?? '');
  }
}
