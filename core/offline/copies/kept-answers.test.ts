import { expect, test } from 'vitest';
import type { Documents } from '../documents';
import { KeptAnswers } from './kept-answers';

test('stores an answer at the next attempt when the first one failed', async () => {
  const stored = new Map<string, unknown>();
  let is_full = true;
  const db = {
    get: async () => Promise.reject({ name: 'not_found' }),
    put: async (document: { _id: string }) => {
      if (is_full) throw new Error('The disk is full');
      stored.set(document._id, document);
    },
  } as unknown as Documents;
  const answers = new KeptAnswers(() => db);
  const keep = () => answers.keep('/app/v1/user/menu', {}, { routes: [] });
  await expect(keep()).rejects.toThrow('full');
  is_full = false;
  await keep();
  expect(stored.size).toBe(1);
});
