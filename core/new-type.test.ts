import { expect, test } from 'vitest';
import { parseDefault } from './design/editors/default-value';
import { castValue } from './expr/common/domains';
import { field_types, type_of } from './expr/field-types';
import { comparison } from './records/record/lost-creation';
import { plain_screen } from './records/testing';
import { Filter } from './screens/filter';
import { is_plottable } from './views/graph/series';

type Json = any;

field_types.set('amount', type_of('float'));
field_types.set('count', type_of('integer'));

const screen_with = (type: string) =>
  plain_screen({ fields: [{ name: 'name' }, { name: 'it', type }], get_widget: () => false });

function searched(type: string, value: unknown) {
  const { screen, data } = screen_with(type);
  const row = new Filter({}, { screen, record: data.addRecord({ values: { id: -1 } }) } as Json);
  row.setField(screen.fields[1]!);
  row.set_value(value);
  return row.searched_value;
}

/** Servers round numbers, so a record with a slightly different one can still be the lost one. */
function is_recognised(type: string) {
  const { screen } = screen_with(type);
  return comparison(screen, { values: { name: 'Pump', it: 2.004 }, is_stored: false })(
    { name: 'Pump', it: 2 },
    0,
  );
}

// A module that compares the type's name with a list forgets new types. It must ask for the facts of the type.
test.each<[string, unknown, unknown]>([
  ['the value of a search', searched('amount', '1.250'), 1.25],
  ['a chart', is_plottable({ get_field_by_name: () => ({ type: 'amount' }) } as Json, { key: 'it' }), true],
  ['the comparison with a lost record', is_recognised('amount'), true],
  ['a default', parseDefault('amount', '1.5'), 1.5],
  ['a search without network', castValue('count', '5', 'in'), [5]],
])('a new type of number is treated as a number in %s', (_place, given, expected) => {
  expect(given).toEqual(expected);
});
