import initialize, { type Database, type SqlValue } from 'sql.js';
import { beforeAll, expect, test, vi } from 'vitest';

/** Stands in for the phone's native SQLite module: queries run later, one after another. */
class NativeDatabase {
  /** The kind of statement, such as "COMMIT", that fails because the disk is full. */
  full_at = '';
  private has_written = false;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly db: Database) {}

  execute = (query: string, params: SqlValue[] = []) => {
    const run = this.last.then(async () => {
      await new Promise(done => setImmediate(done));
      if (query.startsWith('BEGIN')) this.has_written = false;
      if (/^(INSERT|UPDATE)/.test(query)) this.has_written = true;
      if (this.full_at && this.has_written && query.startsWith(this.full_at)) throw new Error('disk is full');
      const statement = this.db.prepare(query, params);
      const rawRows: SqlValue[][] = [];
      while (statement.step()) rawRows.push(statement.get());
      const columnNames = statement.getColumnNames();
      statement.free();
      const insertId = this.db.exec('SELECT last_insert_rowid()')[0]!.values[0]![0];
      return { rawRows, columnNames, insertId, rowsAffected: this.db.getRowsModified() };
    });
    this.last = run.catch(() => {});
    return run;
  };
  flushPendingReactiveQueries = async () => {};
  close = () => {};
  getDbPath = () => '';
}

const opened = new Map<string, NativeDatabase>();
vi.mock('react-native', () => ({ NativeModules: { OPSQLite: {} }, Platform: { OS: 'android' } }));

let Documents: any;
beforeAll(async () => {
  const { Database } = await initialize();
  vi.stubGlobal('__OPSQLiteProxy', {
    open({ name }: { name: string }) {
      const db = new NativeDatabase(new Database());
      opened.set(name, db);
      return db;
    },
  });
  ({ Documents } = await import('./database'));
});

const count = async (name: string) =>
  (await opened.get(`${name}.sqlite`)!.execute("SELECT count(*) FROM 'by-sequence'")).rawRows[0]![0];

test('compaction leaves a single revision of a document that was saved many times', async () => {
  const db = new Documents('compact', { auto_compaction: true });
  let { rev } = await db.put({ _id: 'a', n: 0 });
  for (let n = 1; n <= 20; n++) ({ rev } = await db.put({ _id: 'a', _rev: rev, n }));
  expect(await db.get('a')).toMatchObject({ n: 20 });
  expect(await count('compact')).toBe(1);
});

/** Ignores unhandled rejections: the adapter never handles its failed transaction, which a phone only logs. */
async function ignoring_rejections(work: () => Promise<unknown>) {
  const listeners = process.listeners('unhandledRejection');
  process.removeAllListeners('unhandledRejection');
  process.on('unhandledRejection', () => {});
  try {
    await work();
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
    expect(await db.put({ _id: 'a', _rev: rev, n: 3 })).toMatchObject({ ok: true });
  },
);

test('stores replicated revisions and local documents, and reports conflicts', async () => {
  const db = new Documents('copies', { revs_limit: 1, auto_compaction: true });
  await db.bulkDocs([{ _id: 'a' }, { _id: 'b' }]);
  await db.bulkDocs([{ _id: 'a', _rev: '7-x', n: 7 }], { new_edits: false });
  const conflict = await db.bulkDocs([{ _id: 'a' }, { _id: 'b', _rev: '1-x' }]);
  expect(conflict.map((answer: { name: string }) => answer.name)).toEqual(['conflict', 'conflict']);
  expect(await db.put({ _id: '_local/x', at: 3 })).toMatchObject({ ok: true });
  expect(await db.get('_local/x')).toMatchObject({ at: 3 });
  expect(await db.get('a')).toMatchObject({ n: 7 });
});
