/*
 * Checks how the fields of a card are arranged in rows, how full-width fields are paired on a
 * wider screen, and which fields are dropped because the title has them. The fields are bare
 * objects, and the expected rows are written as short strings or lists of names.
 */
import { expect, test } from 'vitest';
import type { Field } from '../../../core/fields/field/field';
import { register_field_types } from '../../../core/fields/field-types';
import type { LayoutItem } from '../../../core/screens/types';
import { fieldTypeWidgets } from '../widgets/tables';
import { card_rows, paired, without_title } from './card-layout';

register_field_types();
// The pairing test gives one field this type, and expects it to keep a whole row.
fieldTypeWidgets.set('html', { card_height: 100 });

/** Fields of the type "char", or of the type that follows the name: "day:date". */
const fields = (names: string) =>
  names.split(' ').map(each => {
    // Just these two properties exist on the object. A test that needs another one sets it, as the
    // pairing test does with `type`.
    const [original_name, filter_type = 'char'] = each.split(':');
    return { original_name, filter_type } as Field;
  });
const item = (i: string, x: number, y: number, w: number): LayoutItem => ({ i, x, y, w, h: 3 });

/** Writes each cell as "name/width", or as "gap>name/width". */
const drawn = (items: LayoutItem[], columns: number, names: string) =>
  card_rows({ items, columns }, fields(names)).map(row =>
    row.map(({ field, gap, width }) => `${gap ? `${gap}>` : ''}${field.original_name}/${width}`).join(' '),
  );

// In the overlap case b asks for column 2, which a covers up to 4, so it starts at 4 without a
// gap. In the case after it, b asks for column 4 of 2: it gets a new row, and its width is cut
// from 4 to 2.
test.each<[string, LayoutItem[], number, string, string[]]>([
  ['no layout', [], 12, 'a b', ['a/12', 'b/12']],
  [
    'rows by y, cells by x',
    [item('c', 0, 9, 2), item('b', 1, 2, 1), item('a', 0, 2, 1)],
    2,
    'c a b',
    ['a/1 b/1', 'c/2'],
  ],
  ['a gap, and no cell beyond the edge', [item('a', 1, 0, 2)], 2, 'a', ['1>a/1']],
  [
    'a cell that overlaps another moves to the right',
    [item('a', 0, 0, 4), item('b', 2, 0, 4)],
    12,
    'a b',
    ['a/4 b/4'],
  ],
  [
    'a field beyond the last column begins another row',
    [item('a', 0, 0, 1), item('b', 4, 0, 4), item('c', 8, 0, 1), item('d', 3, 1, 1)],
    2,
    'a b c d',
    ['a/1', 'b/2', 'c/1', 'd/1'],
  ],
  [
    'hidden fields are left out, and fields without a place follow',
    [item('x', 0, 0, 2), item('a', 0, 1, 1)],
    2,
    'b a',
    ['a/1', 'b/2'],
  ],
])('arranges the fields of a card: %s', (_case, items, columns, names, rows) => {
  expect(drawn(items, columns, names)).toEqual(rows);
});

test('on a tablet, two full-width fields share a row', () => {
  const [a, b, c, page, d] = fields('a b c page d');
  page!.type = 'html';
  // Without a layout each field starts at the full width of 2. a and b get 1 each; c and d have no
  // partner but are halved too.
  const rows = paired(card_rows({ items: [], columns: 2 }, [a!, b!, c!, page!, d!]), 2);
  expect(rows.map(row => row.map(cell => [cell.field.original_name, cell.width]))).toEqual([
    [
      ['a', 1],
      ['b', 1],
    ],
    [['c', 1]],
    [['page', 2]],
    [['d', 1]],
  ]);
});

// {party.rec_name} hides party but not party_code, and {party.code} hides nothing. A datetime or
// many2one stays even if named, and so does the only field of a card.
test.each([
  ['{number} - {party.rec_name}', 'number party party_code total', ['party_code', 'total']],
  ['{party.code}', 'party total', ['party', 'total']],
  ['{number} {start} {party}', 'number start:datetime party:many2one', ['start', 'party']],
  ['{name}', 'name', ['name']],
  [undefined, 'name', ['name']],
])('leaves out fields that the title %s already shows', (template, names, shown) => {
  const rows = without_title(card_rows({ items: [], columns: 2 }, fields(names)), template);
  // Each field has its own row here, so the first cells name them all.
  expect(rows.map(([cell]) => cell!.field.original_name)).toEqual(shown);
});
