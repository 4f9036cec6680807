import { expect, test } from 'vitest';
import type { Database } from '../database';
import { Model, type Pool } from './models';

test('reads a list from the device again after the first attempt failed', async () => {
  let is_locked = true;
  const records = {
    allDocs: async () => ({ rows: [] }),
    get: async () => {
      throw is_locked ? new Error('The database is locked') : { name: 'not_found' };
    },
  };
  const db = { records, outbox: { deleted: () => new Set() } } as unknown as Database;
  const model = new Model({ db } as Pool, 'party', 10);
  const find = () => model.find({ selector: {} });
  await expect(find()).rejects.toThrow('locked');
  is_locked = false;
  expect(await find()).toEqual({ docs: [] });
});

test("fills the domain of a line's options with a value of the record around it", () => {
  const model = new Model({ db: {} } as Pool, 'contact', 10);
  const given: [string, string, number][] = [
    ['party', '=', 5],
    ['_parent_record.party', '=', 7],
  ];
  expect(model.eval_domain(given, "[['party','=',{_parent_record.party}]]")).toEqual([['party', '=', 7]]);
});
