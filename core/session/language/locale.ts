import { action, observable, observableRef } from 'mobx';
import { getDefaultLang } from '../../expr/common/language';
import { environment } from '../../expr/environment';
import {
  is_temporal,
  known_language,
  moment,
  read_date,
  read_time,
  read_utc,
  server_formats,
  type TemporalKind,
} from '../../expr/temporal';
import type { Connection } from '../connection/connection';
import { is_object } from '../requests/answers';
import { latest_only } from '../requests/latest';
import { ask_or_reject, is_text, object_with } from '../requests/reading';
import { english as english_texts } from './catalogue.en';
import { spanish } from './catalogue.es';
import { calendar_grains, cut_format, display_format } from './locale-formats';

export interface LocaleValues {
  lang?: string;
  /** Formats in the server's own directives, as "%d/%m/%Y". */
  date_format?: string;
  time_format?: string;
  decimal_point?: string;
  thousands_sep?: string;
}

const is_locale = object_with<LocaleValues & { lang: string }>({ lang: is_text });
/** A term may be called "error". Only an answer with nothing else in it is a refusal. */
const is_terms = (answer: unknown): answer is { [english: string]: unknown } =>
  is_object(answer) && !(answer.error && Object.keys(answer).length === 1);

const english: LocaleValues = {
  lang: 'en',
  date_format: '%m/%d/%Y',
  time_format: '%H:%M:%S',
  decimal_point: '.',
  thousands_sep: ',',
};
const catalogues = new Map([['es', new Map(Object.entries(spanish))]]);
const in_english = new Map(Object.entries(english_texts));
const host_catalogues = new Map<string, Map<string, string>>();

/** Adds a host's translations for a language. Those of the server and of the core come first. */
export function register_texts(lang: string, texts: { [english: string]: string }) {
  host_catalogues.set(lang, new Map(Object.entries(texts)));
}
/** True for a value of a field or a picker that may be read as a date or time. */
const is_instant = (value: unknown): value is string | number | Date | moment.Moment =>
  (typeof value === 'string' && value !== '') ||
  typeof value === 'number' ||
  value instanceof Date ||
  is_temporal(value);

/** Display tokens whose text depends on the language: names, week numbers, its own forms. */
const in_words = /MMM|d|w|l|L|A/;

/** The user's language, and its conventions for dates, times and numbers. Call `start()` once after construction. */
export class Locale {
  static readonly script_members = [
    'lang',
    'date_format',
    'time_format',
    'datetime_format',
    'formats',
    'decimal_point',
    'thousands_sep',
    'translate',
    'moment_format',
    'format_date',
    'format_date_value',
    'standard_format',
  ];

  @observable accessor lang = '';
  @observable accessor date_format = '';
  @observable accessor time_format = '';
  @observable accessor decimal_point = '';
  @observable accessor thousands_sep = '';
  /** The server's terms of the current language; false when it could not give them. */
  @observableRef accessor local_translations: { [english: string]: unknown } | false = {};
  private readonly changes = latest_only();
  private readonly terms = latest_only();

  constructor(
    readonly connection: Connection,
    values: LocaleValues = {},
  ) {
    if (values.lang) this.take(values);
    else if (getDefaultLang() === 'en') this.take(english);
  }

  /** In a browser of another language: loads its conventions and terms from the server. */
  async start(): Promise<void> {
    if (this.lang) return;
    // Without an answer the texts stay English. Signing in brings the user's own language.
    await this.set_default_values().catch(() => undefined);
  }

  get datetime_format(): string {
    return `${this.date_format} ${this.time_format}`;
  }
  get formats(): { [name in TemporalKind]: string } {
    return { date: this.date_format, datetime: this.datetime_format, time: this.time_format };
  }

  getLangDefinition(lang: string): Promise<LocaleValues | false> {
    const path = `/public/lang/${encodeURIComponent(lang)}`;
    return ask_or_reject(this.connection, path, { lang }, is_locale, { cached: true });
  }

  async loadLocalTranslations(lang = this.lang): Promise<void> {
    const is_latest = this.terms();
    const path = `/public/lang/${encodeURIComponent(lang)}/terms`;
    const args = { environment: environment() };
    const answer = await ask_or_reject(this.connection, path, args, is_terms, { cached: true, insist: true });
    if (is_latest() && answer && Object.keys(answer).length) this.local_translations = answer;
  }

  @action set_values(values?: LocaleValues | null): void | Promise<void> {
    this.changes();
    if (!values?.lang) return this.set_default_values();
    if (values.lang !== this.lang) this.local_translations = {};
    this.take(values);
  }

  async set_default_values(): Promise<void> {
    const is_latest = this.changes();
    const lang = getDefaultLang();
    if (lang === 'en') return this.set_values(english);
    const answer = await this.getLangDefinition(lang);
    if (!is_latest() || !answer || !answer.lang) return;
    this.set_values(answer);
    this.loadLocalTranslations(answer.lang).catch(() => undefined);
  }

  /** Takes an English text, or one of the few that the system has in Spanish. */
  translate(given: string): string {
    // Such as "es_MX", which has no catalogue of its own.
    const lang = /^es[-_]/.test(this.lang) ? 'es' : this.lang;
    const text = (lang !== 'es' && in_english.get(given)) || given;
    if (lang === 'en') return text;
    const terms = this.local_translations || {};
    // The server may have a term for the text itself, or for the same in English.
    for (const known of [given, text])
      if (Object.hasOwn(terms, known) && is_text(terms[known]) && terms[known]) return terms[known];
    return catalogues.get(lang)?.get(text) || host_catalogues.get(lang)?.get(text) || text;
  }

  /** A server format as the date library's display format. */
  moment_format(format?: string | false): string {
    return display_format(format || this.date_format);
  }

  adjustFormatByPrecision(
    format: string | false | undefined,
    precision: string | false | undefined,
    kind: TemporalKind = 'date',
  ): string {
    return cut_format(format || this.formats[kind], precision);
  }

  /** A server value as the user reads it: date-times in local time, dates the same in every time zone. */
  format_date(
    value: unknown,
    kind: TemporalKind = 'date',
    format: string | false = false,
    precision: string | false = false,
  ): string {
    if (!is_instant(value)) return '';
    let reading = kind === 'time' ? this._parse_time_moment(value) : null;
    if (kind === 'date') reading = read_date(value);
    if (kind === 'datetime') {
      reading = read_utc(value);
      if (reading && !calendar_grains.includes(precision || '')) reading = reading.local();
    }
    if (!reading?.isValid()) return '';
    const shown = format || this.formats[kind];
    const tokens = this.moment_format(
      precision ? this.adjustFormatByPrecision(shown, precision, kind) : shown,
    );
    // Most formats consist of digits, which are the same in every language. Lists show hundreds of them.
    if (!in_words.test(tokens)) return reading.format(tokens);
    return reading.clone().locale(known_language(this.lang)).format(tokens);
  }

  _parse_time_moment(value: unknown): moment.Moment | null {
    if (!is_instant(value)) return null;
    if (is_temporal(value)) return value;
    if (typeof value === 'string') return read_time(value) ?? moment(value, moment.ISO_8601, true);
    return moment(value);
  }

  /** What the user typed or picked, in the server's format. Null when it can't be read. */
  format_date_value(value: unknown, kind: TemporalKind = 'date'): string | null {
    if (!is_instant(value)) return null;
    const reading =
      kind === 'time'
        ? this._parse_time_moment(value)
        : typeof value === 'string'
          ? moment(value, this.moment_format(this.formats[kind]), known_language(this.lang))
          : moment(value);
    if (!reading?.isValid()) return null;
    if (kind === 'datetime') return this.standard_format(reading.clone().utc(), kind);
    return this.standard_format(kind === 'date' ? reading.clone().local() : reading, kind);
  }

  standard_format(value: moment.Moment, kind: TemporalKind = 'date'): string {
    return value.format(server_formats[kind]);
  }

  private take(values: LocaleValues) {
    this.lang = values.lang ?? '';
    // Screen readers in a browser pronounce the page in this language.
    if (this.lang) globalThis.document?.documentElement?.setAttribute('lang', this.lang.replaceAll('_', '-'));
    this.date_format = values.date_format ?? '';
    this.time_format = values.time_format ?? '';
    this.decimal_point = values.decimal_point ?? '';
    this.thousands_sep = values.thousands_sep ?? '';
  }
}
