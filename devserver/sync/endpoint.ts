/*
 * Gives each offline user a PouchDB database in memory and serves it over HTTP. The first call of
 * `documents`, or of `serve` that passes its checks, starts everything: the packages load, and
 * each database is filled from `structure_of` and then watched. A device uploads its writes as
 * `pending_transactions:` documents. The change feed notices them, `carry_out` runs them against
 * the world, and the outcome is written back into the same document, where the device can read it.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type User, users } from '../data/users.ts';
import type { Values } from '../http.ts';
import { done_in_their_way } from '../other-ways/transactions.ts';
import type { World } from '../world.ts';
import { database_of, sync_token } from './names.ts';
import { structure_of } from './structure.ts';
import { carry_out, type Named } from './transactions.ts';

type Handler = (request: IncomingMessage, response: ServerResponse) => void;

/** The databases with which devices synchronise, one for each user who works offline. */
export class SyncEndpoint {
  private started?: Promise<Handler>;
  private Database: any;
  private readonly databases = new Map<number, any>();
  private resets = 0;
  private readonly feeds: { cancel(): void }[] = [];

  constructor(private readonly world: World) {}

  private async start(): Promise<Handler> {
    const [{ default: PouchDB }, { default: memory }, { default: express_pouchdb }] = await Promise.all([
      import('pouchdb-core'),
      import('pouchdb-adapter-memory'),
      import('express-pouchdb'),
    ]);
    // The random prefix keeps the databases of several servers in one process apart.
    this.Database = PouchDB.plugin(memory).defaults({ adapter: 'memory', prefix: `${randomUUID()}-` });
    // The handler comes first, because it only serves databases that are created after it.
    const handler = express_pouchdb(this.Database, { mode: 'minimumForPouchDB' });
    for (const user of users.filter(each => each.offline)) await this.create(user);
    return handler;
  }

  /**
   * The structure is written before `follow` starts, and goes into a new database: its documents
   * carry no `_rev`, so existing ones with the same ids would conflict.
   */
  private async create(user: User) {
    const db = new this.Database(this.name_of(user));
    await db.bulkDocs(structure_of(this.world, user));
    this.databases.set(user.id, db);
    this.follow(user, db);
  }
  private name_of(user: User) {
    return `${database_of(user)}${this.resets ? `_${this.resets}` : ''}`;
  }

  /** Loses all databases, and makes them anew, for tests. */
  async reset() {
    // The counter goes up first, because it is part of each name. After the first reset, user 3
    // has `person_3_1`, while devices still ask for `person_3`.
    this.resets++;
    for (const user of users.filter(each => each.offline)) await this.create(user);
  }

  /** Runs the transactions that a device uploads, oldest first, but each after those that it depends on. */
  private follow(user: User, db: any) {
    // Kept across runs, so that a later upload can name a record that an earlier one created.
    const named: Named = { records: new Map(), rows: new Set() };
    // A chain of runs, one after another. Two runs at once could both find the same transaction
    // "new" and carry it out twice.
    let work = Promise.resolve();
    const run = async () => {
      const { rows } = await db.allDocs({
        include_docs: true,
        startkey: 'pending_transactions:',
        endkey: 'q',
      });
      const all: Values[] = rows.map((row: Values) => row.doc);
      // `allDocs` sorts by id, not by time, so the order has to come from `created_at`.
      const waiting = all
        .filter(({ status }) => status === 'new')
        .sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at));
      for (const transaction of waiting) {
        // The keys of `dependencies` are temporary ids. A transaction that needs record -5 stays
        // "new" until another has put -5 into `named.records`; a later run then picks it up.
        if (!Object.keys(transaction.dependencies).every(id => named.records.has(Number(id)))) continue;
        const result = await carry_out(this.world, user, named, transaction);
        // The spread keeps `_id` and `_rev`, which PouchDB needs to update a document. This write
        // is itself a change, so it queues another run, which looks again at transactions that
        // were skipped.
        await db.put(done_in_their_way(user, { ...transaction, ...result }));
      }
    };
    const feed = db.changes({ since: 'now', live: true });
    feed.on('change', ({ id }: { id: string }) => {
      if (!id.startsWith('pending_transactions:')) return;
      // The `catch` keeps the chain alive: after a rejected promise, `then(run)` would never run
      // again.
      work = work.then(run).catch(error => console.error('A transaction failed:', error));
    });
    this.feeds.push(feed);
  }

  /** The documents of a user's database, for tests. */
  async documents(user_id: number, prefix = ''): Promise<Values[]> {
    await this.handler();
    const { rows } = await this.databases.get(user_id).allDocs({ include_docs: true });
    return rows.map((row: Values) => row.doc).filter((doc: Values) => doc._id.startsWith(prefix));
  }

  /**
   * Stores the promise and not its result, so that requests that arrive during the start share it.
   */
  private handler(): Promise<Handler> {
    this.started ??= this.start();
    return this.started;
  }

  /**
   * Answers 401 without a session, and 403 if the user doesn't work offline, sends another token
   * or asks for another database.
   */
  async serve(request: IncomingMessage, response: ServerResponse) {
    const [, , database] = (request.url ?? '').split(/[/?]/);
    const user = this.world.session_of(request.headers.authorization, {})?.user;
    const is_own = user?.offline && request.headers['x-auth-couchdb-token'] === sync_token(user);
    if (!user || !is_own || database !== database_of(user)) {
      response.writeHead(user ? 403 : 401, { 'content-type': 'application/json' });
      response.end(JSON.stringify({ error: user ? 'forbidden' : 'unauthorized' }));
      return;
    }
    // Expects a url below `/sync`. After one reset, `/sync/person_3/_changes` becomes
    // `/person_3_1/_changes`.
    request.url = request.url!.slice('/sync'.length).replace(database, this.name_of(user));
    (await this.handler())(request, response);
  }

  /**
   * Only stops the watching: runs that are already queued still finish.
   */
  close() {
    for (const feed of this.feeds) feed.cancel();
  }
}
