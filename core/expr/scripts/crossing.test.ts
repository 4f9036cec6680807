import { expect, test } from 'vitest';
import { compile_script } from './index';
import { limits } from './realm';

limits.time = 60_000;

test.each([
  ['an empty text', ''],
  ['a text with a NUL', 'a\0b'],
  ['a text that begins like a reference', '\u0001o1'],
  ['a long text with a byte order mark', `\ufeff${'x'.repeat(30)}`],
  ['characters of four bytes', 'Añadir 📦 '.repeat(5)],
  ['half a character', `${'x'.repeat(30)}\ud83d`],
  ['a number', 0.1],
  ['no number', Number.NaN],
  ['false', false],
  ['null', null],
  ['undefined', undefined],
  ['a date', new Date(5)],
  ['a list with all of these', [['', -1, null, undefined, '\0']]],
])('%s reaches a script, and comes back, unchanged', async (_case, value) => {
  const kept: unknown[] = [];
  const app = { value, get: () => value, keep: (...values: unknown[]) => void kept.push(...values) };
  await compile_script(
    `app.keep(app.value); app.keep(1, 2, app.get()); app.keep(1, 2, 3, app.value);
     app.keep(app.value === undefined || 'value' in app, Object.keys(app).includes('value'));`,
    ['app'],
  ).run(app);
  expect(kept).toEqual([value, 1, 2, value, 1, 2, 3, value, true, true]);
});
