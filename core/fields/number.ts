import type { Json } from '../expr/types';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { Field, masked } from './field/field';
import type { FieldDefinition } from './types';

const is_number = (value: Json) => typeof value === 'number' && !Number.isNaN(value);
const reads_as_number = (value: Json) =>
  is_number(value) || (typeof value === 'string' && value.trim() !== '' && !Number.isNaN(Number(value)));

abstract class NumberField extends Field {
  /** The given value when it is a number, else the record's. 0 is a value. */
  protected shown_value(record: DataRecord | false, value: Json): Json {
    const shown = reads_as_number(value) ? value : record ? this.get_value(record) : null;
    return shown || shown === 0 ? shown : null;
  }
  override has_value(record: DataRecord): boolean {
    const value = this.get_value(record);
    return value !== undefined && value !== null && !Number.isNaN(value);
  }
}

export class IntegerField extends NumberField {
  override set_value(value: Json, record: DataRecord) {
    // biome-ignore lint/correctness/useParseIntRadix: a text that begins with 0x is read as such
    const whole = is_number(value) ? Math.trunc(value) : Number.parseInt(String(value));
    return super.set_value(Number.isFinite(whole) ? whole : null, record);
  }
  override get_string_value(record: DataRecord, value?: Json): string {
    const shown = this.shown_value(record, value);
    return this.with_prefix(record, shown === null ? '' : this.hide_value ? masked : String(shown));
  }
}

const grouped = [/^-?\d{1,3}(?:\.\d{3})+,\d*$/, /^-?\d{1,3}(?:\.\d{3}){2,}$/];
const grouped_in_english = [/^-?\d{1,3}(?:,\d{3})+\.\d*$/, /^-?\d{1,3}(?:,\d{3}){2,}$/];

/** A typed number without its separators of thousands. One separator alone is the decimal one. */
export function without_groups(typed: string): string {
  const text = typed.trim();
  if (grouped.some(form => form.test(text))) return text.replaceAll('.', '');
  if (grouped_in_english.some(form => form.test(text))) return text.replaceAll(',', '');
  return typed;
}

const formats = new Map<number | undefined, Intl.NumberFormat>();

/** Numbers are written the same way for every user: "12.345,50". */
function format_number(value: number, decimals: number | undefined): string {
  // Without rounding there is little to do, and making the first formatter takes longer than drawing a screen.
  const [, sign, whole = '', fraction = ''] = /^(-?)(\d+)(?:\.(\d+))?$/.exec(String(value)) ?? [];
  if (whole && fraction.length <= (decimals ?? 20)) {
    const grouped = whole.length > 4 ? whole.replace(/\B(?=(?:\d{3})+$)/g, '.') : whole;
    const shown = fraction.padEnd(decimals ?? 2, '0');
    return sign + grouped + (shown && `,${shown}`);
  }
  let format = formats.get(decimals);
  if (!format) {
    format = new Intl.NumberFormat('es', {
      minimumFractionDigits: decimals ?? 2,
      maximumFractionDigits: decimals ?? 20,
    });
    formats.set(decimals, format);
  }
  return format.format(value);
}

function read_decimals(given: Json): number | undefined {
  const decimals = Number.parseInt(String(given), 10);
  return decimals >= 0 ? Math.min(decimals, 20) : undefined;
}

export class FloatField extends NumberField {
  decimals: number | undefined;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.decimals = read_decimals(definition.decimals);
  }
  /** A text that is no number is kept as an invalid one: it shows empty and is sent as null. */
  override set_value(value: Json, record: DataRecord) {
    if (!value && value !== 0) return super.set_value(null, record);
    return super.set_value(is_number(value) ? value : Number(String(value).replace(',', '.')), record);
  }
  get_formatted_value(record: DataRecord | false, value?: Json): string | null {
    const shown = this.shown_value(record, value);
    if (shown === null) return null;
    return this.hide_value ? masked : format_number(Number(shown), this.decimals);
  }
  override get_string_value(record: DataRecord, value?: Json): string {
    return this.with_prefix(record, this.get_formatted_value(record, value) ?? '');
  }
}
