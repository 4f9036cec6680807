import sqlite_adapter from 'pouchdb-adapter-react-native-sqlite';

type Done<Result> = (error: unknown, result?: Result) => void;
type Written = { id?: string; rev?: string; error?: unknown };

interface Adapter {
  auto_compaction?: boolean;
  _getRevisionTree(id: string, done: Done<unknown>): void;
  _allDocs(options: { limit?: number }, done: Done<{ rows: unknown[] }>): void;
  _bulkDocs(request: { docs: unknown[] }, options: object, done: Done<Written[]>): void;
}
interface AdapterClass {
  (this: Adapter, options: { auto_compaction?: boolean }, done: Done<unknown>): void;
  valid(): boolean;
  use_prefix: boolean;
}
interface Database {
  adapter(name: string, Class: AdapterClass, preferred: boolean): void;
}

/**
 * Reports a write as done only after reading back its revision, but not its photos. The adapter also reports success when
 * the disk was full.
 */
function check_writes(api: Adapter) {
  const write = api._bulkDocs;
  api._bulkDocs = (request, options, done) =>
    write(request, options, (error, results = []) => {
      if (error) return done(error);
      // All documents are written in one transaction, so reading back one of them is enough.
      const written = results.find(
        result => !result?.error && result?.rev && !result.id?.startsWith('_local/'),
      );
      if (Array.from(results).includes(undefined as never))
        return done(new Error('The document was not stored'));
      if (!written) return done(null, results);
      const [, revision] = written.rev!.split('-');
      api._getRevisionTree(written.id!, (_missing, tree) => {
        if (JSON.stringify(tree)?.includes(`"${revision}"`)) done(null, results);
        else done(new Error('The document was not stored'));
      });
    });
}

/** The adapter never ends a write of no documents, which locks the database. A read of none gives it the first one. */
function answer_empty(api: Adapter) {
  const { _allDocs: read, _bulkDocs: write } = api;
  api._allDocs = (options, done) => (options.limit === 0 ? done(null, { rows: [] }) : read(options, done));
  api._bulkDocs = (request, options, done) =>
    request.docs.length ? write(request, options, done) : done(null, []);
}

/** Mends faults of the SQLite adapter. It also ignores `auto_compaction`. */
export default (PouchDB: Database) =>
  sqlite_adapter({
    adapter(name: string, Class: AdapterClass, preferred: boolean) {
      const Careful: AdapterClass = function (options, done) {
        Class.call(this, options, done);
        this.auto_compaction = options.auto_compaction;
        check_writes(this);
        answer_empty(this);
      };
      Careful.valid = Class.valid;
      Careful.use_prefix = Class.use_prefix;
      PouchDB.adapter(name, Careful, preferred);
    },
  });
