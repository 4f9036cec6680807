import initialize, { type Database, type SqlValue } from 'sql.js';

interface App {
  has_ended: boolean;
}

/** Stands in for a database of the phone's native SQLite module: queries run later, one after another. */
export class NativeDatabase {
  /** The kind of statement, such as "COMMIT", that fails because the disk is full. */
  full_at = '';
  private has_written = false;
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    readonly db: Database,
    /** The app that opened the database. When it has ended, its waiting queries never run. */
    readonly app: App,
  ) {}

  execute = (query: string, params: SqlValue[] = []) => {
    const run = this.last.then(async () => {
      await new Promise<void>(done => setImmediate(() => !this.app.has_ended && done()));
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

/** The native module. It adds the databases that are opened to `opened`, by name. */
export async function sqlite(opened: Map<string, NativeDatabase>, app: App = { has_ended: false }) {
  const { Database } = await initialize();
  return {
    open({ name }: { name: string }) {
      const known = opened.get(name);
      if (known?.app === app) return known;
      try {
        // SQLite rolls back a transaction that was open when the app ended.
        known?.db.exec('ROLLBACK');
      } catch {} // no transaction was open
      const db = new NativeDatabase(known?.db ?? new Database(), app);
      opened.set(name, db);
      return db;
    },
  };
}
