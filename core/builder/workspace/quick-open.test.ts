/*
 * Checks the scores of single queries against one text, then the order and the content of the
 * candidates that two small roots give.
 */
import { expect, test } from 'vitest';
import { fuzzyScore, list_candidates, rankCandidates } from './quick-open';

test.each([
  ['ord', 1189.3],
  ['shop', 1199.4],
  ['o', 995.1],
  ['spor', 94],
  ['', 0],
  ['rs', -1],
])('%j in "shop.order" scores %d', (query, score) => {
  // "shop" starts the text: 1000 - 0.1 * 6 + 200 = 1199.4. The letters of "spor" are scattered: -1
  // for the length, then 30, 15, 30 and 20, which makes 94.
  expect(fuzzyScore(query, 'shop.order')).toBeCloseTo(score);
});

test('models and packages rank before their symbols, and poor matches are left out', () => {
  const symbols = [
    { name: 'confirm', kind: 'method', signature: 'confirm(cls)', is_classmethod: true, line: 4 },
  ];
  const all = list_candidates([
    {
      id: 1,
      kind: 'model',
      name: 'Order',
      alias: 'orders',
      symbols,
      main_file: 'methods.py',
      files: ['order.py'],
    },
    { id: 2, kind: 'package', name: 'Order', import_name: 'tools', package_kind: 'python' },
  ]);
  expect(all.map(({ type, label, detail, path }) => [type, label, detail, path])).toEqual([
    ['model', 'Order', 'orders', undefined],
    ['symbol', 'Order.confirm', 'confirm(cls) · classmethod', 'm:1/methods.py'],
    ['package', 'tools', 'Order · python', undefined],
    ['file', 'order.py', 'Order', 'm:1/order.py'],
  ]);
  expect(rankCandidates(all, ' ORDER ').map(({ type }) => type)).toEqual([
    'model',
    'package',
    'file',
    'symbol',
  ]);
  expect(rankCandidates(all, '', 2)).toEqual(all.slice(0, 2));
  // Both letters are found, but the length of 652 costs 65.2 and the letters earn only 60. The
  // score of -5.2 drops the candidate before its boost could lift it.
  const long = { ...all[0]!, haystack: `a${'-'.repeat(650)}b` };
  expect(rankCandidates([long], 'ab')).toEqual([]);
});
