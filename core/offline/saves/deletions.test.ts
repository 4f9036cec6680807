import { expect, test } from 'vitest';
import { Failure } from '../../session/requests/failures';
import type { Database } from '../database';
import { delete_withdrawn } from './deletions';

test.each([
  ['ended', false],
  ['unreachable', false],
  ['unreadable', false],
  ['refused', true],
] as const)('a deletion on the server that ends as %s is finished: %s', async (kind, is_over) => {
  const written: unknown[] = [];
  const store = {
    connection: { dispatch: async () => new Failure(kind) },
    structure: { bulkDocs: async (documents: unknown[]) => written.push(...documents) },
    pool: { getUpdatedRecords: async () => {} },
  } as unknown as Database;
  const transaction = { _id: 'pending_transactions:1', update_records: { ids: [7], view: 50 } };
  await delete_withdrawn(store, [transaction]).catch(() => {});
  expect(written).toHaveLength(is_over ? 1 : 0);
});
