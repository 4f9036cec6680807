/*
 * Checks how `Locale` converts formats, shows and reads dates, chooses translations and gets its
 * first language. Each case builds its own `Locale` on a connection that has nothing but a mocked
 * `dispatch`. Time zone, environment and browser globals are shared by the whole process, so they
 * are set inside a test and put back after it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import { moment } from '../../expr/temporal';
import type { Connection } from '../connection/connection';
import { Locale, register_texts } from './locale';

const spanish = { lang: 'es', date_format: '%d/%m/%Y', time_format: '%H:%M:%S' };
const dispatch = vi.fn();
const locale = (values = {}) => new Locale({ dispatch } as unknown as Connection, values);
const zone = process.env.TZ;
afterEach(() => {
  dispatch.mockReset();
  declare_environment(undefined);
  vi.unstubAllGlobals();
  process.env.TZ = zone;
});

// Directives are replaced one after another, each at its first place only. In "%d %d" the first
// becomes "DD", and the last step doubles the percent sign that is left. In "%%a" the "%a" turns
// into "ddd", then "%d" matches in "%ddd". An empty format falls back to the user's date format.
test.each([
  ['%m/%d/%Y', 'MM/DD/YYYY'],
  ['%d/%m/%Y %H:%M:%S', 'DD/MM/YYYY HH:mm:ss'],
  ['%d %b %Y', 'DD MMM YYYY'],
  ['%I:%M %p', 'hh:mm A'],
  ['%d %d', 'DD %%d'],
  ['%%a', 'DDdd'],
  ['100%', '100%%'],
  ['plain', 'plain'],
  ['', 'DD/MM/YYYY'],
])('shows the format %s as %s', (format, shown) => {
  expect(locale(spanish).moment_format(format)).toBe(shown);
});

// Only numeric directives from year to second count as parts, so "%b" is dropped and can leave
// nothing. "week" is no known precision and leaves the format whole.
test.each([
  ['%d/%m/%Y', 'month', '%m-%Y'],
  ['%m/%d/%Y', 'day', '%m-%d-%Y'],
  ['%d/%m/%Y %H:%M:%S', 'minute', '%d-%m-%Y %H:%M'],
  ['%H:%M:%S', 'hour', '%H'],
  ['%d/%m/%Y', 'week', '%d/%m/%Y'],
  ['%d %b %Y', 'month', '%Y'],
  ['%b', 'month', ''],
])('cuts the format %s down to the %s', (format, precision, cut) => {
  expect(locale(spanish).adjustFormatByPrecision(format, precision)).toBe(cut);
});

// The first two zones lie at the far ends, UTC+14 and UTC-11. A date that passed through UTC by
// mistake would move by a day in one of them.
test.each(['Pacific/Kiritimati', 'Pacific/Pago_Pago', 'Europe/Madrid'])(
  'shows and reads dates and times in %s',
  place => {
    process.env.TZ = place;
    const es = locale(spanish);
    const show = es.format_date.bind(es);
    const read = es.format_date_value.bind(es);
    expect(show('2026-03-01')).toBe('01/03/2026');
    expect(read('01/03/2026')).toBe('2026-03-01');
    // A date as a picker gives it, and as a date field holds it.
    const picked = new Date(2026, 2, 1, 0, 0);
    // In Kiritimati this local midnight is still 28 February in UTC, yet the day has to stay 1
    // March.
    expect([read(picked), show(picked), show(moment(picked))]).toEqual([
      '2026-03-01',
      '01/03/2026',
      '01/03/2026',
    ]);

    const stored = '2026-03-01 14:30:00';
    expect(read(show(stored, 'datetime'), 'datetime')).toBe(stored);
    expect(show(stored, 'datetime')).toBe(moment.utc(stored).local().format('DD/MM/YYYY HH:mm:ss'));
    // Calendar precisions skip the change to local time. In Kiritimati 14:30 UTC is already 2
    // March.
    expect(show(stored, 'datetime', false, 'day')).toBe('01-03-2026');
    expect(show('2026-03-01', 'date', false, 'month')).toBe('03-2026');
  },
);

test.each([
  ['14:30', 'time', '14:30:00', '14:30:00'],
  ['25:00', 'time', '', null],
  ['', 'time', '', null],
  [null, 'date', '', null],
  ['soon', 'date', '', null],
] as const)('shows and reads %s as a %s', (value, kind, shown, stored) => {
  expect(locale(spanish).format_date(value, kind)).toBe(shown);
  expect(locale(spanish).format_date_value(value, kind)).toBe(stored);
});

test('names months and days in the language of the user', () => {
  const es = locale({ ...spanish, date_format: '%A %d %B %Y' });
  expect(es.format_date('2026-01-12')).toBe('lunes 12 enero 2026');
  expect(es.format_date_value('lunes 12 enero 2026')).toBe('2026-01-12');
  const others = ['en', 'xx', 'es_MX'].map(lang =>
    locale({ lang, date_format: '%d %b' }).format_date('2026-01-12'),
  );
  expect(others).toEqual(['12 Jan', '12 Jan', '12 ene.']);
});

test('translates a text by the server first, then by the built-in Spanish, then by the host', () => {
  const es = locale(spanish);
  // Host texts are kept for the whole module, so they stay registered in the tests below.
  register_texts('es', { Close: 'Tapar', Photo: 'Foto' });
  // An empty term counts as none: "Close" goes on to the built-in Spanish, which comes before the
  // host's "Tapar". "constructor" shows that inherited properties aren't taken for terms.
  es.local_translations = { Save: 'Grabar', Close: '' };
  expect(['Save', 'Close', 'Photo', 'Unheard of', 'constructor'].map(text => es.translate(text))).toEqual([
    'Grabar',
    'Cerrar',
    'Foto',
    'Unheard of',
    'constructor',
  ]);
  es.set_values({ lang: 'en' });
  expect(es.translate('Save')).toBe('Save');
  es.set_values({ lang: 'ca' });
  expect(es.translate('Save')).toBe('Save');
});

test.each([
  ['en', 'Sign out'],
  ['', 'Sign out'],
  ['pt_BR', 'Sair'],
  ['it', 'Esci'],
  ['fr', 'Sign out'],
  ['es', 'Cerrar sesión'],
  ['es_MX', 'Cerrar sesión'],
])('in language "%s", the Spanish text "Cerrar sesión" shows as "%s"', (lang, shown) => {
  const user = locale({ ...spanish, lang });
  if (lang === 'pt_BR') user.local_translations = { 'Sign out': 'Sair' };
  // A term for the given text wins over one for its English equivalent.
  if (lang === 'it') user.local_translations = { 'Cerrar sesión': 'Esci', 'Sign out': 'Exit' };
  expect(user.translate('Cerrar sesión')).toBe(shown);
  if (shown === 'Cerrar sesión') expect(user.translate('Save')).toBe('Guardar');
});

test('starts in English on the phone, in the language of the browser on the web', async () => {
  declare_environment('native');
  expect(locale()).toMatchObject({ lang: 'en', date_format: '%m/%d/%Y', decimal_point: '.' });

  declare_environment('web');
  vi.stubGlobal('navigator', { language: 'es-AR' });
  dispatch.mockImplementation(async (_get, path) => (path.endsWith('terms') ? { Ship: 'Barco' } : spanish));
  const es = locale();
  expect(es.lang).toBe('');
  await es.start();
  // `start` doesn't wait for the terms, only for the conventions.
  await vi.waitFor(() => expect(es.translate('Ship')).toBe('Barco'));
  expect(es.date_format).toBe('%d/%m/%Y');

  // A user who signs in before the answer keeps their own language.
  const late = locale();
  // The request is under way when `set_values` comes, which makes its answer outdated.
  const starting = late.start();
  late.set_values({ lang: 'fr' });
  await starting;
  expect(late.lang).toBe('fr');
});
