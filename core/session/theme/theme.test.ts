/*
 * Checks the colour helpers, and then how a theme loads, falls back and tries again. Themes talk
 * to a fake dispatch that answers from a table of paths and records what was asked. Fake timers
 * let a test pass the delay before a later attempt without waiting for it. The host is the phone
 * unless a test declares another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../../expr/environment';
import type { Connection } from '../connection/connection';
import { Failure } from '../requests/failures';
import { default_logo } from './default-logo';
import { getRGBValues, hexAToRGB, hexAToRGBA, lighten, readable, Theme } from './theme';

beforeEach(() => {
  declare_environment('native');
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

test('converts and lightens colours', () => {
  expect(hexAToRGBA('#fff', '.5')).toBe('rgba(255,255,255,.5)');
  // Five characters are neither the short nor the long form, so the channels fall back to black.
  expect(hexAToRGBA('#ffff', '.5')).toBe('rgba(0,0,0,.5)');
  expect(getRGBValues(hexAToRGB('#195fc7'))).toBe('25,95,199');
  // 40 percent adds 102 to each channel: 25, 95 and 199 become 127, 197 and 301, and the last is
  // capped at 255. In the same way, black made darker stays at 0.
  const lighter = [
    ['#195fc7', 40, '#7fc5ff'],
    ['#195fc7', 12, '#387ee6'],
    ['#dc004e', 12, '#fb1f6d'],
    ['#abc', 40, '#6670ff'],
    ['#000000', -10, '#000000'],
  ] as const;
  for (const [colour, percent, result] of lighter) expect(lighten(colour, percent)).toBe(result);
});

test.each([
  ['dark enough', '#195fc7', '#195fc7'],
  ['light yellow', '#ffe27a', '#b78f00'],
  ['white', '#fff', '#949494'],
  ['no hexadecimal colour', 'gold', 'gold'],
])('makes a company colour readable on white: %s', (_case, given, expected) => {
  // White has no saturation, so it only moves down through the greys until its contrast to white
  // reaches 3, which 148 (hexadecimal 94) does at about 3.03. The yellow keeps the proportions
  // between its channels.
  expect(readable(given)).toBe(expected);
});

type Answers = { [path: string]: any };
function theme_of(answers: Answers) {
  const asked: string[] = [];
  const dispatch = async (_type: string, path: string) => {
    asked.push(path);
    if (answers[path] instanceof Error) throw answers[path];
    // A path that the table lacks gets false, so a test lists only the answers that matter to it.
    return answers[path] ?? false;
  };
  return { asked, theme: new Theme({ api_path: '/app/v1', dispatch } as unknown as Connection) };
}

test.each([false, {}, { id: null }])(
  'shows the built-in theme and requests nothing more when the server has none: %j',
  async none => {
    const { theme, asked } = theme_of({ '/theme/host_theme': none });
    await theme.getTheme();
    // A minute of fake time gives any later attempt the chance to run. Without it, the single
    // request would prove little.
    await vi.advanceTimersByTimeAsync(60_000);
    // The flag default is false although the built-in theme shows, because the server did answer.
    // After a failed load it is true.
    expect([theme.ready, theme.default, theme.logo]).toEqual([true, false, default_logo]);
    expect(theme.values.light_selected).toBe('rgba(127,197,255,.3)');
    expect(asked).toEqual(['/theme/host_theme']);
  },
);

test('callers at the same time share one load, unless the server has changed', async () => {
  const { theme, asked } = theme_of({});
  await Promise.all([theme.getTheme(), theme.getTheme()]);
  expect(asked).toHaveLength(1);
  const former = theme.getTheme();
  // The former load is still under way when the address changes, so the next call must not join
  // it. That makes two more requests after the first one.
  theme.connection.api_path = 'https://other.example/app/v1';
  await Promise.all([former, theme.getTheme()]);
  expect(asked).toHaveLength(3);
});

test("puts the server's values over the built-in ones, and leaves its answer as it was", async () => {
  // Modules run in strict mode, so writing to the frozen answer would throw. The empty secondary
  // colour must give way to the built-in one.
  const answer = Object.freeze({ id: 4, primary: '#000000', secondary: '', tab_name: 'Ana' });
  const { theme } = theme_of({
    '/theme/host_theme': answer,
    '/theme_logo': { mimetype: 'text/html', data: new Blob(['no']) },
    '/theme/tooltip_templates': [{ id: 3 }],
  });
  await theme.getTheme();
  expect(theme.values).toMatchObject({ primary: '#000000', secondary: '#dc004e', tab_name: 'Ana' });
  expect(theme.logo).toBe(default_logo);
  expect(theme.getTooltipTemplate('3')).toEqual({ id: 3 });
});

test('a server without tooltip templates is asked for its logo only once', async () => {
  const { theme, asked } = theme_of({ '/theme/host_theme': { id: 4 }, '/theme/tooltip_templates': {} });
  await theme.getTheme();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([theme.default, asked.filter(path => path === '/theme_logo').length]).toEqual([false, 1]);
});

test.each([new Error('network'), new Failure('refused', undefined, {}, 500)])(
  'shows the built-in theme after a failure, until a later attempt succeeds: %o',
  async failure => {
    const answers: Answers = { '/theme/host_theme': failure };
    const { theme } = theme_of(answers);
    await theme.getTheme();
    expect([theme.ready, theme.default]).toEqual([true, true]);
    // The fake dispatch reads this same table on each request, so the change reaches the next
    // attempt.
    answers['/theme/host_theme'] = { id: 1, primary: '#123456' };
    await vi.advanceTimersByTimeAsync(3000);
    expect([theme.default, theme.values.primary]).toEqual([false, '#123456']);
  },
);

test("loads the company's logo after its first request was lost", async () => {
  const answers: Answers = {
    '/theme/host_theme': { id: 4, primary: '#123456' },
    '/theme_logo': new Error('lost'),
  };
  const { theme } = theme_of(answers);
  await theme.getTheme();
  expect([theme.values.primary, theme.logo]).toEqual(['#123456', default_logo]);
  answers['/theme_logo'] = { data: new Blob(['logo'], { type: 'image/png' }) };
  await vi.advanceTimersByTimeAsync(3000);
  // Reading the blob is asynchronous and does not follow the fake clock, so the logo may arrive
  // after the timers have been advanced.
  await vi.waitFor(() => expect(theme.logo).toMatch(/^data:image/));
});

test('a missing favicon does not prevent the theme', async () => {
  declare_environment('web');
  const style = { setProperty: vi.fn() };
  // The stub can take style properties but offers no way to find or create an element for a
  // favicon.
  vi.stubGlobal('document', { documentElement: { style } });
  vi.stubGlobal('location', { host: 'here.example' });
  const { theme } = theme_of({
    '/theme/host_theme': { id: 4, primary: '#000000', has_favicon: true },
    '/theme_logo': { data: new Blob(['logo'], { type: 'image/png' }) },
  });
  await theme.getTheme();
  // No hook in these tests removes stubs, so this comes before the expectation, which may throw.
  vi.unstubAllGlobals();
  expect([theme.default, theme.values.primary]).toEqual([false, '#000000']);
});
