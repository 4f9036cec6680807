import { beforeAll, expect, test, vi } from 'vitest';
import { type NativeDatabase, sqlite } from '../../phone/native/sqlite';

/**
 * Keyed by file name, such as "compact.sqlite". Tests reach below PouchDB through it, to count
 * rows or to make a write fail.
 */
const opened = new Map<string, NativeDatabase>();
vi.mock('react-native', () => ({ NativeModules: { OPSQLite: {} }, Platform: { OS: 'android' } }));

let Documents: any;
beforeAll(async () => {
  vi.stubGlobal('__OPSQLiteProxy', await sqlite(opened));
  ({ Documents } = await import('./database'));
});

/**
 * PouchDB keeps one row per stored revision in this table, so the count shows what compaction has
 * left.
 */
const count = async (name: string) =>
  (await opened.get(`${name}.sqlite`)!.execute("SELECT count(*) FROM 'by-sequence'")).rawRows[0]![0];

test('compaction leaves a single revision of a document that was saved many times', async () => {
  const db = new Documents('compact', { auto_compaction: true });
  let { rev } = await db.put({ _id: 'a', n: 0 });
  // Each save needs the revision that the former one returned, or it would be a conflict.
  for (let n = 1; n <= 20; n++) ({ rev } = await db.put({ _id: 'a', _rev: rev, n }));
  expect(await db.get('a')).toMatchObject({ n: 20 });
  expect(await count('compact')).toBe(1);
});

/** Ignores unhandled rejections: the adapter never handles its failed transaction, which a phone only logs. */
async function ignoring_rejections(work: () => Promise<unknown>) {
  // The test runner's own listeners are put back afterwards, so that later tests still report such
  // rejections.
  const listeners = process.listeners('unhandledRejection');
  process.removeAllListeners('unhandledRejection');
  process.on('unhandledRejection', () => {});
  try {
    await work();
    // Node reports an unhandled rejection only after the promise jobs have run, so the silent
    // listener has to stay a little longer.
    await new Promise(done => setTimeout(done, 10));
  } finally {
    process.removeAllListeners('unhandledRejection');
    for (const listener of listeners) process.on('unhandledRejection', listener);
  }
}

test.each(['INSERT', 'COMMIT'])(
  'a write fails when the disk is full at its %s, and the document keeps its former value',
  async full_at => {
    vi.spyOn(console, 'error').mockReturnValue();
    const db = new Documents(full_at, { auto_compaction: true });
    const { rev } = await db.put({ _id: 'a', n: 1 });
    const native = opened.get(`${full_at}.sqlite`)!;
    native.full_at = full_at;
    await ignoring_rejections(() => expect(db.put({ _id: 'a', _rev: rev, n: 2 })).rejects.toBeTruthy());
    native.full_at = '';
    expect(await db.get('a')).toMatchObject({ n: 1 });
    // The first revision is still accepted, which proves that the failed write left no newer one
    // behind.
    expect(await db.put({ _id: 'a', _rev: rev, n: 3 })).toMatchObject({ ok: true });
  },
);

test('stores replicated revisions and local documents, and reports conflicts', async () => {
  const db = new Documents('copies', { revs_limit: 1, auto_compaction: true });
  await db.bulkDocs([{ _id: 'a' }, { _id: 'b' }]);
  // With `new_edits: false` the given revision is stored as it is. Generation 7 beats the local
  // generation 1, so reading "a" later gives n = 7.
  await db.bulkDocs([{ _id: 'a', _rev: '7-x', n: 7 }], { new_edits: false });
  // "a" exists but comes without a revision, and "b" names one that it never had.
  const conflict = await db.bulkDocs([{ _id: 'a' }, { _id: 'b', _rev: '1-x' }]);
  expect(conflict.map((answer: { name: string }) => answer.name)).toEqual(['conflict', 'conflict']);
  expect(await db.put({ _id: '_local/x', at: 3 })).toMatchObject({ ok: true });
  expect(await db.get('_local/x')).toMatchObject({ at: 3 });
  expect(await db.get('a')).toMatchObject({ n: 7 });
});

test('answers when there is nothing to write or to read', async () => {
  const db = new Documents('nothing');
  await db.put({ _id: 'a' });
  expect(await db.bulkDocs([])).toEqual([]);
  expect((await db.allDocs({ keys: [] })).rows).toEqual([]);
  expect(await db.get('a')).toMatchObject({ _id: 'a' });
});
