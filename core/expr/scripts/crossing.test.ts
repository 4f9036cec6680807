import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { pyson } from '../pyson';
import { moment } from '../temporal';
import { compile_script } from './index';
import { limits } from './realm';

limits.time = 60_000;

test.each([
  ['an empty text', ''],
  ['a text with a NUL', 'a\0b'],
  ['a text that begins like a reference', '\u0001o1'],
  ['a text that is written like a reference', 'h1o\0'],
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

test('scripts and conditions read data that an outer page hands in through a frame', async () => {
  const given: { [name: string]: unknown } = runInNewContext(
    "({ sale: { lines: [{ qty: 2 }], state: 'open' } })",
  );
  const text = `
    given.sale.state = 'done';
    given.sale = { ...given.sale, total: given.sale.lines[0].qty };
    return Object.keys(given.sale);`;
  expect(await compile_script(text, ['given']).run(given)).toEqual(['lines', 'state', 'total']);
  const condition = { __class__: 'Eval', v: 'sale.state', d: '' };
  expect(pyson.decode(JSON.stringify(condition), given)).toBe('done');
});

test('scripts write dates with every token of the library', async () => {
  const text = "return [day.format('DD/MM/yyyy'), day.locale('es').format('D MMMM y N')]";
  const day = moment('2026-03-05');
  expect(await compile_script(text, ['day']).run(day)).toEqual(['05/03/2026', '5 marzo 2026 AD']);
});
