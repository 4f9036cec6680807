import { expect, test } from 'vitest';
import type { Database } from '../database';
import { Phone } from '../testing';
import { Outbox } from './outbox';

test('follows what others write to the database, and reads photos only to write them back', async () => {
  const { Database } = new Phone('');
  const [db, other_tab] = [new Database('outbox'), new Database('outbox')];
  const photo = { name: 'leak.jpg', data: 'x'.repeat(20_000) };
  const put = (at: number, more = {}) =>
    other_tab.put({
      _id: `pending_transactions:${at}`,
      args: { values: { 1: { id: 1, at, photo } } },
      ...more,
    });
  const revisions = [];
  for (let at = 0; at < 25; at++) revisions.push((await put(at)).rev);
  const pending = { note_of: () => undefined };
  const store = { structure: db, with_server_ids: (args: unknown) => args, pending };
  const outbox = new Outbox(store as unknown as Database);
  const read = async () => (await outbox.documents()).map(({ args }) => args.values![1]!.at);
  expect((await read()).sort()).toEqual(Array.from({ length: 25 }, (_, at) => at).sort());

  await other_tab.bulkDocs(Array.from({ length: 30 }, (_, at) => ({ _id: `fields:${at}` })));
  await put(25, { error: photo.data });
  await put(0, { _rev: revisions[0], _deleted: true });
  expect(await read()).toHaveLength(25);
  const last = (await outbox.documents()).find(({ _id }) => _id.endsWith(':25'))!;
  expect(last).toMatchObject({ error: photo.data, args: { values: { 1: { photo: { name: 'leak.jpg' } } } } });
  expect(JSON.stringify(last.args)).not.toContain('xx');
  expect((await outbox.read(last._id))?.args.values?.[1]).toMatchObject({ photo });
  expect(await outbox.read('pending_transactions:0')).toBeUndefined();
  await db.close();
});
