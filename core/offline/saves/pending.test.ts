import { expect, test } from 'vitest';
import { is_lasting, with_lasting_ids } from './lasting-ids';

test('records and the rows of their lists get lasting ids, objects inside a value keep theirs', () => {
  const choices = [{ id: 'red' }, { id: 'blue' }];
  const { values, sent_as } = with_lasting_ids({ '-1': { id: -1, lines: [{ id: -2 }, { id: 5 }], choices } });
  const [record] = Object.values(values) as any[];
  expect([sent_as.get(String(record.id)), record.choices]).toEqual(['-1', choices]);
  expect([record, ...record.lines].map(({ id }) => is_lasting(id) || id)).toEqual([true, true, 5]);
});
