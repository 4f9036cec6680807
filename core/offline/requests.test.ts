import { expect, test } from 'vitest';
import type { Database } from './database';
import { with_typed } from './requests';

test('reads the waiting changes once for a long list, not for each row', async () => {
  let made = 0;
  const store = {
    getPath: (path: string) => path,
    get_record_id: (model: string, id: unknown) => `${model}:${id}`,
    pool: { models: {} },
    pending: {
      get waiting() {
        made++;
        return new Set(['movement:0']);
      },
      new_copies: () => new Map(),
      created: new Map(),
      own: [],
    },
  };
  const rows = Array.from({ length: 20_000 }, (_, at) => ({ id: at + 1 }));
  const request = { type: 'GET', path: '/app/v1/data/get', args: { model: 'movement' } };
  expect(await with_typed(store as unknown as Database, request, rows, 0)).toEqual(rows);
  expect(made).toBeLessThan(5);
});
