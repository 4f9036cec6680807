/*
 * Shows one value of the first record that a tile's view has loaded, as formatted text. The
 * constructor turns the optional members of the definition into fixed settings, while the getters
 * read the screen on each access, so no copy of the value is kept here. `format_value` joins
 * prefix, number and suffix, and its two callers differ only in whether the number is shortened.
 */
import { formatCompactNumber } from '../../expr/common/numbers';
import { type_of } from '../../expr/field-types';
import type { Field } from '../../fields/field/field';
import { FloatField } from '../../fields/number';
import type { ViewDefinition } from '../../screens/types';
import type { BoardScreen } from './board';
import { ActionWidget, type BoardWidgetDefinition } from './widgets';

const COUNT_METRICS = ['count', 'nunique'];
/**
 * The result of these can have decimals even if the field holds whole numbers: the mean of 1 and 2
 * is 1.5.
 */
const FRACTIONAL_METRICS = ['mean', 'median', 'std', 'var', 'sem', 'skew', 'cov', 'quantile'];
/**
 * `toLocaleString` throws a RangeError for more digits than the engine supports, so larger
 * settings are cut to this.
 */
const most_decimals = 20;

/**
 * Turns a language such as "es_ES" into a locale for number formats. Undefined, and so the device's own locale, if the
 * device doesn't know the language.
 */
export function numberLocale(lang: string | undefined): string | undefined {
  if (!lang) return;
  const tag = lang.replaceAll('_', '-');
  try {
    // A well-formed tag that the device lacks gives an empty list, but a malformed one throws.
    // Both end as undefined.
    return Intl.NumberFormat.supportedLocalesOf(tag).length ? tag : undefined;
  } catch {
    return;
  }
}

const whole = (value: number | undefined): value is number => Number.isInteger(value) && Number(value) >= 0;

/** A tile with a single number, taken from the first row of its view. */
export class IndicatorWidget extends ActionWidget {
  readonly metric_key: string;
  readonly indicator_field: string;
  readonly indicator_metric: string;
  readonly compact_numbers: boolean;
  readonly decimals: number | null;
  readonly prefix: string;
  readonly suffix: string;

  constructor(definition: BoardWidgetDefinition, board: BoardScreen) {
    super(definition, board);
    this.metric_key = definition.metric_key ?? '';
    this.indicator_field = definition.indicator_field || '';
    this.indicator_metric = definition.indicator_metric || '';
    this.compact_numbers = !!definition.compact_numbers;
    // 0 is a valid setting, so null stands for "not set".
    this.decimals = whole(definition.decimals) ? definition.decimals : null;
    this.prefix = definition.prefix || '';
    this.suffix = definition.suffix || '';
  }

  override get_view_overrides(): Partial<ViewDefinition> {
    return {
      ...super.get_view_overrides(),
      pagination_enabled: false,
      default_page_size: 1000,
      page_size_options: [],
      show_records_count: false,
    };
  }

  private get first_record() {
    return this.screen ? this.screen.data.records[0] : undefined;
  }
  get loading(): boolean {
    return !this.first_record;
  }
  get content(): unknown {
    return this.first_record?.get_value(this.metric_key) ?? '';
  }
  get value_field(): Field | null {
    return (this.screen && this.screen.get_field_by_name(this.indicator_field)) || null;
  }
  get is_count_metric(): boolean {
    return COUNT_METRICS.includes(this.indicator_metric);
  }
  get value_decimals(): number {
    const { decimals, is_count_metric, indicator_metric } = this;
    // The tile's own setting wins, then the metric, then the field. A sum over a whole-number
    // field gets 0 decimals, its mean gets 2.
    if (decimals !== null) return Math.min(decimals, most_decimals);
    if (is_count_metric) return 0;
    const field = this.value_field;
    if (field instanceof FloatField && whole(field.decimals)) return Math.min(field.decimals, most_decimals);
    const is_whole = type_of(field?.type ?? '').holds === 'whole number';
    return is_whole && !FRACTIONAL_METRICS.includes(indicator_metric) ? 0 : 2;
  }
  get value_prefix(): string {
    // A count of prices is no price, so the field's prefix is left out for counts.
    return this.prefix || (!this.is_count_metric && this.value_field?.prefix) || '';
  }
  get value_locale(): string | undefined {
    return numberLocale(this.screen ? this.screen.locale?.lang : undefined);
  }
  get display_content(): unknown {
    return this.format_value(this.compact_numbers);
  }
  /** The number in full, for a tooltip. */
  get content_title(): unknown {
    return this.format_value(false);
  }

  format_value(compact: boolean): unknown {
    const { content, value_locale, value_decimals } = this;
    // `Number('')` is 0, so blank text is kept out here; otherwise an empty value would show as 0.
    const is_text = typeof content === 'string' && content.trim() !== '';
    const number = typeof content === 'number' || is_text ? Number(content) : Number.NaN;
    // Anything that is no finite number is returned as it is, without prefix and suffix.
    if (!Number.isFinite(number)) return content;
    const digits = { minimumFractionDigits: value_decimals, maximumFractionDigits: value_decimals };
    const text = compact
      ? formatCompactNumber(number, value_locale)
      : number.toLocaleString(value_locale, digits);
    return `${this.value_prefix}${text}${this.suffix}`;
  }
}
