import { action, computed, observable, observableRef, reaction } from 'mobx';
import { uptime } from '../expr/clock';
import { is_set } from '../expr/common/is-set';
import type { RecordValues } from '../records/types';
import type { ViewId } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import type { SentRecords } from '../session/connection/requests';
import { translated } from '../session/language/translated';
import { screens_of } from '../session/open-screens/in-sight';
import { bare_id, is_object, same_id } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { Retry } from '../session/requests/retry';
import type { OfflineArgs, OfflineRequest } from '../session/services';
import { begin_in_session } from '../session/session-owner';
import type { OfflineAccess, RequestArgs, UserContextValues } from '../session/types';
import { AnsweredSaves } from './answered-saves';
import { ExtraFields } from './copies/extra-fields';
import { FieldsHandler } from './copies/fields';
import { KeptAnswers } from './copies/kept-answers';
import { keep_reactions } from './copies/kept-reactions';
import { shown_links } from './copies/links';
import { type Found, Pool } from './copies/models';
import { as_row } from './copies/rows';
import type { Selector } from './copies/selectors';
import { DesignViews } from './copies/views';
import {
  type Document,
  type Documents,
  type DocumentsClass,
  type DocumentsLoader,
  name_part,
  type RecordCopy,
  read_document,
  type Written,
} from './documents';
import { type Getter, path_getters } from './getters';
import {
  answers_itself,
  has_sent,
  type Mirrored,
  may_begin,
  mirror,
  note_file,
  with_typed,
} from './requests';
import { Refusals } from './saves/ask/refusals';
import { title_of, type WaitingRecord, waiting_records } from './saves/ask/waiting-work';
import { settle_doubts } from './saves/carry-out/doubts';
import { finish_done } from './saves/carry-out/finishing';
import { follow_plan, send_again } from './saves/carry-out/follow-plan';
import { complete_open_forms, take_over_sent } from './saves/carry-out/take-over';
import { Closing } from './saves/decide/closing';
import { note_links } from './saves/decide/files-aside';
import { make_plan, type Plan } from './saves/decide/plan';
import { drop_unsent } from './saves/deletions';
import { members_with_ids } from './saves/lasting-ids';
import { Outbox } from './saves/outbox';
import { PendingWork } from './saves/pending';
import { register } from './saves/saving';
import { open_remote } from './sync/remote';
import { Renewal } from './sync/renewal';
import { Replications } from './sync/replication';
import { note_waiting, others_wait } from './sync/shared-device';
import { Uploads } from './sync/uploads';
import type { RecordOfFile } from './unsent-files';

type Part = false | 'syncing' | 'synced';

const log_names = ['struct_last_sync', 'transaction_last_sync', 'records_last_sync', 'full_synced'];

/** Milliseconds. The user isn't told about a refused synchronisation that is over sooner. */
const brief = 8000;

/** Also shown on the synchronisation screen. */
export const shut_out =
  "The server doesn't let this device synchronise now. What you save offline stays here until it does.";

/** Databases that are being closed, by name. The same user may sign in again before that is done. */
const closing = new Map<string, Promise<unknown>>();

/** What a user has offline: descriptions of views, copies of records, and writes that wait for the server. */
export class Database {
  readonly token: string;
  readonly remote_db_name: string;
  readonly local_db_name: string;
  readonly remote_url: string;
  readonly allowed_log_values = log_names;
  readonly pool: Pool;
  readonly fields_handler: FieldsHandler;
  /** Records aren't in `local_db`, because thousands of copies would slow down its synchronisation. */
  local_db: Documents | false = false;
  records_db: Documents | false = false;
  remote_db: Documents | false = false;
  views!: DesignViews;
  @observableRef accessor status: { structure: Part; transactions: Part; records: Part } = {
    structure: false,
    transactions: false,
    records: false,
  };
  @observable accessor last_sync: string | undefined = '-';
  @observable accessor pending_transaction_qty = 0;
  readonly outbox = new Outbox(this);
  readonly pending = new PendingWork(this.outbox, () => this.records);
  readonly answers = new KeptAnswers(() => this.structure);
  readonly answered = new AnsweredSaves(this);
  readonly extra_fields = new ExtraFields(this);
  readonly refusals = new Refusals(this);
  readonly uploads = new Uploads(this);
  readonly closing = new Closing(this);
  /** What becomes of the saves that wait. */
  @observableRef accessor plan: Plan = make_plan([]);
  /** New records for which the user was already asked in this session whether the server has them. */
  readonly asked = new Set<string>();
  /** The server accepts the session, but has refused for a while to synchronise with this device. */
  @observable accessor is_shut_out = false;
  /** When the server began to refuse. */
  private refused_at?: number;
  private readonly resuming = new Retry();
  /** Offline work of another user waits on this device. */
  @observable accessor others_wait = false;
  private readonly replications = new Replications(this);
  private readonly path_getters: Map<string, Getter>;
  private queue: Promise<unknown> = Promise.resolve();
  private finishing: Promise<unknown> = Promise.resolve();
  private next_run?: Promise<void>;
  private readonly reload = new Retry();
  private readonly clearing = new Retry();
  private watches: (() => void)[] = [];
  /** Pending while the records of the company to which the user has switched are being opened. */
  following_company: Promise<unknown> = Promise.resolve();
  /** The company whose records are open. */
  private records_of = '';
  /** The value of `Pool.writes` when the user has switched to this company. */
  private records_since = 0;
  private readonly opened_records = new Map<string, Documents>();
  /** Whether view descriptions have arrived, and records were loaded since the last full synchronisation. */
  private is_described = false;
  private has_loaded = false;
  readonly renewal = new Renewal(this);
  private opening?: Promise<void>;
  /** The load of all records that is under way. */
  populating?: Promise<void>;
  private closed = false;

  constructor(
    readonly connection: Connection,
    couch_db: OfflineAccess,
    private readonly load_db_adapter: DocumentsLoader,
    /** The user context that was stored with the session. The current one may not be loaded yet. */
    private context: UserContextValues = {},
  ) {
    begin_in_session(this);
    this.token = couch_db.token ?? '';
    this.remote_db_name = couch_db.database_name ?? '';
    const origin = connection.getBasePath() || String(connection.api_path || '').replace(/\/app\/v1\/?$/, '');
    this.remote_url = `${origin}/sync/${this.remote_db_name}`;
    // Two servers may use the same database name, and two users the same phone.
    const parts = [this.remote_db_name, context.id, origin.replace(/^https?:\/\//, '')];
    this.local_db_name = `local_${parts.map(name_part).join('-')}`;
    this.pool = new Pool(this, connection);
    this.fields_handler = new FieldsHandler(this, connection);
    this.path_getters = path_getters(this);
  }

  private opened(db: Documents | false): Documents {
    if (!db || this.closed) throw new Error('The offline store is closed');
    return db;
  }
  get structure(): Documents {
    return this.opened(this.local_db);
  }
  get records(): Documents {
    return this.opened(this.records_db);
  }
  get user(): UserContextValues['id'] {
    const { user_context } = this.connection;
    return this.context.id ?? (user_context ? user_context.base_values.id : undefined);
  }
  get role(): unknown {
    return bare_id((this.connection.user_context || this.context).role);
  }
  /** The company in which the user works. Each company has its own records and waiting work. */
  private get company(): string {
    return String(bare_id((this.connection.user_context || this.context).portal_company) || '');
  }

  // Opening and closing

  initialize(): Promise<void> {
    // `closing` must be read now. A sign-out before the database is open adds an entry that waits for this opening.
    this.opening = this.open(closing.get(this.local_db_name));
    return this.opening;
  }

  private async open(former: Promise<unknown> | undefined): Promise<void> {
    const Database = await this.load_db_adapter();
    await former;
    await this.create_local_db(Database);
    this.create_remote_db(Database);
    await this.pending.read();
    await keep_reactions(this);
    await drop_unsent(this);
    await this.setLastSync();
    await this.exclusively(() => follow_plan(this));
    await this.updatePendingTransactionQty();
    this.others_wait = await others_wait(this.connection, this.user);
    if (this.others_wait)
      this.say('Work of somebody else waits on this device. It is sent when they sign in here.', 'info');
    this.watches = [
      reaction(
        () => this.connection.offline_mode,
        offline => this.follow_network(offline),
      ),
      reaction(
        () => this.company,
        () => in_background(this.change_company()),
        { fireImmediately: true },
      ),
    ];
    if (!this.connection.offline_mode) this.start_live_sync();
  }

  async create_local_db(Database: DocumentsClass): Promise<Documents> {
    this.local_db = new Database(this.local_db_name, { auto_compaction: true });
    await this.local_db.info();
    // Offline, the device knows best to which company the user has switched since signing in.
    this.context = await this.getUserContext();
    await this.open_records(Database);
    this.views = new DesignViews(this.local_db, this.outbox);
    return this.local_db;
  }

  /** The databases of other companies stay open, because a search or a change may still be running there. */
  private async open_records(Database: DocumentsClass): Promise<void> {
    const { company } = this;
    const name = await this.records_name_of(company);
    const records =
      this.opened_records.get(name) ?? new Database(name, { revs_limit: 1, auto_compaction: true });
    await records.info();
    this.opened_records.set(name, records);
    this.records_db = records;
    this.records_of = company;
  }
  /** The first company keeps the database in which an older version kept the copies of all companies. */
  private async records_name_of(company: string): Promise<string> {
    const _id = 'first_company';
    const first = await this.getDocument(_id);
    if (!first._id && company) await this.structure.put({ _id, no_sync_: true, company });
    const name = `${this.local_db_name}-records`;
    return !first._id || first.company === company ? name : `${name}-${name_part(company)}`;
  }

  private async change_company(): Promise<void> {
    const is_other = () => this.company !== this.records_of && this.connection.db_handler === this;
    if (!is_other()) return;
    const following = this.exclusively(async () => {
      const Database = await this.load_db_adapter();
      if (!is_other()) return;
      await this.open_records(Database);
      await this.pending.read();
      this.pool.initialize(this.connection.offline_models);
      this.records_since = ++this.pool.writes;
      await follow_plan(this);
    });
    this.following_company = following.catch(() => {});
    await following;
    // A load that is still running is for the former company, and its result is dropped.
    await this.populating?.catch(() => {});
    await this.populateModels();
  }

  create_remote_db(Database: DocumentsClass): Documents {
    const headers = { ...this.connection.getHeaders(), 'X-Auth-CouchDB-Token': this.token };
    this.remote_db = open_remote(Database, this.remote_url, headers, this.remote_db_name, this.uploads);
    return this.remote_db;
  }

  /** The databases stay on the device, because they may hold work that was not sent yet. */
  async close(): Promise<void> {
    const done = this.end();
    closing.set(this.local_db_name, done);
    await done;
    if (closing.get(this.local_db_name) === done) closing.delete(this.local_db_name);
  }

  private async end(): Promise<void> {
    this.replications.stop();
    await this.opening?.catch(() => {});
    for (const stop of this.watches) stop();
    this.reload.stop();
    this.renewal.stop();
    this.clearing.stop();
    this.resuming.stop();
    this.replications.stop();
    // Saves that are being stored are completed.
    await this.queue;
    this.closed = true;
    const databases = [this.local_db, ...this.opened_records.values()];
    await Promise.allSettled(databases.map(db => db && db.close()));
  }

  /** Runs work one after another, because it reads copies, changes them and writes them back. */
  exclusively<T>(work: () => Promise<T>): Promise<T> {
    const run = this.queue.then(work);
    this.queue = run.catch(() => {});
    return run;
  }

  say(message: string, level: 'info' | 'warning' | 'error', names?: { [name: string]: string }) {
    const { locale, notifications } = this.connection;
    notifications.addSnack({ message: translated(locale, message, names), level });
  }

  // Synchronising

  private follow_network(offline: boolean) {
    this.replications.stop();
    this.resuming.stop();
    if (offline) return;
    this.start_live_sync();
    complete_open_forms(this.connection.main_screen_group);
    in_background(this.getDoneTransactions());
    in_background(this.renewal.renew());
    in_background(this.renewal.renew_shown());
  }

  /** Loads the descriptions first. Then it synchronises until the session ends. */
  start_live_sync(): void {
    const go_on = () => {
      if (this.closed || this.connection.offline_mode) return;
      const both = [this.start_structure_sync(), this.start_transactions_sync()];
      Promise.all(both).catch(error => this.resume_later(error));
    };
    this.replications.pull_structure(false, false, true).then(is_complete => {
      // The synchronisation was cancelled. The next start continues it.
      if (!is_complete) return;
      in_background(this.note_described());
      go_on();
    }, go_on);
  }
  /** Replications retry by themselves after a lost connection. A refusal ends them, but may be over in a moment. */
  private resume_later(error: unknown) {
    if (this.closed || this.connection.offline_mode) return;
    this.note_refusal(error);
    this.replications.stop();
    this.resuming.later(() => this.start_live_sync());
  }
  /** Tells the user about a refusal, but only if it lasts. */
  note_refusal(error: unknown) {
    if (!is_object(error) || (error.status !== 401 && error.status !== 403)) return;
    this.refused_at ??= uptime();
    if (this.is_shut_out || uptime() - this.refused_at < brief) return;
    this.is_shut_out = true;
    this.say(shut_out, 'warning');
  }
  /** Called when the server accepts what was saved on this device. */
  note_exchange() {
    this.resuming.stop();
    this.refused_at = undefined;
    this.is_shut_out = false;
  }
  /** Called when the view descriptions match the server's. Records are of no use without them. */
  async note_described(): Promise<void> {
    this.is_described = true;
    await this.note_full_sync();
  }
  async note_full_sync(): Promise<void> {
    if (!this.is_described || !this.has_loaded || this.is_sync_active) return;
    this.has_loaded = false;
    try {
      await this.views.prepare();
      await this.registerSyncDate('full_synced');
    } catch (error) {
      // Try again after the next exchange.
      this.has_loaded = true;
      throw error;
    }
  }
  start_structure_sync(live = true, retry = true): Promise<boolean> {
    return this.replications.pull_structure(live, retry);
  }
  async start_transactions_sync(live = true, retry = true): Promise<void> {
    await this.replications.exchange_transactions(live, retry);
  }

  async initialize_pool(): Promise<Date> {
    this.pool.initialize(this.connection.offline_models);
    await this.populateModels();
    return new Date();
  }

  populateModels(): Promise<void> {
    this.populating ??= this.load_records().finally(() => {
      this.populating = undefined;
    });
    return this.populating;
  }

  /** Loads the records that have not been loaded since a time, in milliseconds. */
  async load_records(since = Date.now()): Promise<void> {
    if (!(await this.connection.checkConnection())) return;
    this.setStatus({ records: 'syncing' });
    try {
      await this.getDoneTransactions();
      // A complete load can take minutes on a slow line, so read new records first.
      in_background(this.pool.catch_up());
      await Promise.all([this.pool.populateModels(since), this.load_views()]);
    } catch (error) {
      this.setStatus({ records: false });
      if (!this.closed) this.reload.later(() => in_background(this.load_records(since)));
      throw error;
    }
    this.reload.stop();
    this.setStatus({ records: 'synced' });
    await this.registerSyncDate('records_last_sync');
    this.has_loaded = true;
    await this.note_full_sync();
  }

  private async load_views(): Promise<void> {
    await this.answers.load_first_answers(this.connection);
    await this.answers.load_definitions(this.connection);
  }

  async resync(): Promise<string | undefined> {
    this.refusals.repeat();
    this.asked.clear();
    await this.exclusively(() => send_again(this));
    if (await this.start_structure_sync(false, false)) this.is_described = true;
    await this.start_transactions_sync(false, false);
    await this.initialize_pool();
    return this.getLastSync();
  }

  @computed get is_sync_active(): boolean {
    return Object.values(this.status).includes('syncing');
  }
  @action setStatus(changed: Partial<Database['status']>) {
    this.status = { ...this.status, ...changed };
  }

  // The log

  async setLastSync(time?: string): Promise<void> {
    this.last_sync = time || (await this.getLastSync());
  }
  async getLastSync(): Promise<string | undefined> {
    return (await this.getDocument<{ full_synced: string }>('log:full_synced')).full_synced;
  }
  async registerSyncDate(name: string): Promise<Written> {
    const time = new Date().toString();
    if (name === 'full_synced') await this.setLastSync(time);
    return this.registerLog(name, { [name]: time });
  }
  async registerLog(name: string, values: { [name: string]: string }): Promise<Written> {
    if (Object.keys(values).some(key => !this.allowed_log_values.includes(key)))
      throw new Error('You are trying to register a wrong value on the DB LOG');
    return this.exclusively(async () =>
      this.structure.put(await this.composeDocument(`log:${name}`, values, true)),
    );
  }

  // Documents

  getDocument<D = Document>(id: string): Promise<Partial<D>> {
    return read_document<D>(this.structure, id);
  }
  async composeDocument(id: string, values: object, local_only = false): Promise<Document> {
    const document = await this.getDocument(id);
    return { _id: id, ...document, ...(local_only && { no_sync_: true }), ...values };
  }
  get_record_id(model: string, id: unknown): string {
    return `${model}:${id}`;
  }
  /** Reads copies of records, or the notes about waiting work beside them, by document id. */
  async copies(ids: readonly string[]): Promise<RecordCopy[]> {
    if (!ids.length) return [];
    const { rows } = await this.records.allDocs<RecordCopy>({ include_docs: true, keys: [...ids] });
    return rows.flatMap(({ doc }) => doc ?? []);
  }
  async executeQuery(query: { selector: Selector; fields?: string[] }): Promise<Found> {
    const model = query.selector.model_;
    return this.pool.get(is_object(model) ? String(model.$eq) : undefined).find(query);
  }

  async getActions({ view_id }: OfflineArgs): Promise<unknown[]> {
    const rows = await this.views.query('actions/by_view');
    const own = rows.filter(({ key }) => same_id(key, view_id));
    return Promise.all(own.map(async ({ id }) => as_row(await this.getDocument(id))));
  }
  getUserContextId(): string {
    return 'user:context';
  }
  async setUserContext(values: UserContextValues): Promise<Written> {
    return this.structure.put(await this.composeDocument(this.getUserContextId(), values, true));
  }
  /**
   * The latest user context that the device knows. At least the one with which the session was opened, which alone tells
   * whose session it is: scripts can change the stored answer.
   */
  async getUserContext(): Promise<UserContextValues> {
    const { id } = this.context;
    const latest = await this.answers.get('/app/v1/user/context', {});
    const document = await this.getDocument<UserContextValues>(this.getUserContextId());
    return { ...this.context, ...document, ...(is_object(latest) && latest), ...(id && { id }) };
  }
  async getRoutes(): Promise<Partial<Document>> {
    const { role } = await this.getUserContext();
    return this.getDocument(`roles:${is_object(role) ? role.id : (role ?? this.role)}`);
  }
  async getTheme(): Promise<Partial<Document>> {
    const { rows } = await this.structure.allDocs({ include_docs: true });
    return rows.find(({ doc }) => doc?.type === 'theme' && doc.is_default === true)?.doc ?? {};
  }
  model_of_route(id: ViewId | undefined): string | undefined {
    return this.connection.offline_routes.find(route => same_id(route.id, id))?.model;
  }
  /** The data of these records, as far as the device has copies or an open screen shows them. */
  async linked_records(model: string, ids: readonly unknown[]): Promise<RecordValues[]> {
    const wanted = ids.filter(is_set);
    const keys = model in this.pool.models ? wanted.map(id => this.get_record_id(model, id)) : [];
    const known = (await this.copies(keys)).map(as_row);
    if (known.length < wanted.length) known.push(...shown_links(this.connection, model));
    return wanted.map(id => known.find(row => same_id(row.id, id))).filter(row => row !== undefined);
  }

  // Work that the server has not seen yet

  registerPendingTransaction(request: OfflineRequest): Promise<Written> {
    return register(this, request);
  }
  @action async updatePendingTransactionQty(): Promise<number> {
    this.pending_transaction_qty = await this.countNewTransactions();
    in_background(note_waiting(this.connection, this.user, this.pending_transaction_qty));
    return this.pending_transaction_qty;
  }
  async countNewTransactions(): Promise<number> {
    // A save is stored before it is counted, so it must not fail if the server's function does.
    const rows = await this.views.query('pending_transactions/new').catch(() => []);
    return rows.length || (await this.outbox.documents()).filter(({ status }) => status === 'new').length;
  }
  /** The copies that wait for none but these transactions. */
  async getRelatedRecords(transactions: string[]) {
    const copies = await this.copies(this.pending.copies_of(transactions));
    const free = copies.filter(copy =>
      this.pending.transactions_of(copy._id).every(id => transactions.includes(id)),
    );
    const rows = free.map(({ _id, _rev, id }) => ({ key: id, value: { _id, _rev } }));
    return { rows, total_rows: rows.length };
  }
  getDoneTransactions(): Promise<void> {
    // A run that has not begun serves all later calls. Reads of records would wait for a plan for each of them.
    if (this.next_run) return this.next_run;
    // The next saves needn't wait until the results of the former ones are read.
    const planned = this.exclusively(() => {
      this.next_run = undefined;
      return follow_plan(this);
    });
    const run = Promise.all([this.finishing, planned]).then(async () => {
      await this.refusals.tell();
      // If the server can't say whether it has a record, the others still go on.
      const ends = await Promise.allSettled([settle_doubts(this), finish_done(this)]);
      await this.refusals.tell();
      in_background(this.refusals.mend());
      in_background(this.replications.push_deletions());
      for (const end of ends) if (end.status === 'rejected') throw end.reason;
    });
    this.finishing = run.then(
      () => this.clearing.stop(),
      () => this.closed || this.clearing.later(() => in_background(this.getDoneTransactions())),
    );
    this.next_run = run;
    return run;
  }
  note_links(record: RecordOfFile): Promise<void> {
    return note_links(this, record);
  }
  note_file(record: RecordOfFile): Promise<void> {
    return note_file(this, record);
  }
  /** Open screens continue with what the server has made of the records that were saved offline. */
  on_sent(copies: readonly RecordCopy[] = []) {
    const sent = new Set(copies.map(({ _id }) => _id));
    take_over_sent(screens_of(this.connection.main_screen_group), this.pending, sent);
  }

  // Requests

  getPath(path: string): string {
    return path.replace(/^https?:\/\/[^/]+/i, '');
  }

  /** Replaces the ids of records made offline by those that the server has given them since. */
  with_server_ids<Args extends RequestArgs | null | undefined>(args: Args): Args | RequestArgs {
    return this.pending.created.size && args ? members_with_ids(args, this.pending.created) : args;
  }

  answers_itself(request: OfflineRequest): Promise<boolean> {
    return answers_itself(this, request);
  }
  has_sent(records: SentRecords): Promise<boolean> {
    return has_sent(this, records);
  }
  may_begin(records: SentRecords): Promise<boolean> {
    return this.refusals.hold_back(() => may_begin(this, records));
  }
  /** Tells whether a record has offline changes that wait for the server, or that the server has refused. */
  waiting_state(model: string, id: unknown): 'waiting' | 'refused' | undefined {
    const copy = this.get_record_id(model, id);
    if (!this.pending.waiting.has(copy)) return undefined;
    const is_refused = this.pending.transactions_of(copy).some(each => this.refusals.has(each));
    return is_refused ? 'refused' : 'waiting';
  }
  with_typed(request: OfflineRequest, answer: unknown, asked_at: number): Promise<unknown> {
    return with_typed(this, request, answer, asked_at).catch(() => answer);
  }
  waiting_records(): Promise<WaitingRecord[]> {
    return waiting_records(this);
  }
  title_of(model: string, values: RecordValues): string {
    return title_of(this, model, values);
  }

  async dispatch(request: OfflineRequest): Promise<unknown> {
    const path = this.getPath(request.path);
    const getter = this.path_getters.get(path);
    // Wait until earlier saves are stored, so that the answer contains them.
    if (path === '/app/v1/data/get') await this.queue;
    const args = this.with_server_ids({ ...request.args });
    if (getter) return getter(args, { ...request, path, args });
    return request.type === 'GET' ? this.answers.get(path, args) : undefined;
  }

  async mirrorAction(answer: Mirrored): Promise<void> {
    const is_for_former_company = (answer.asked_at ?? this.records_since) < this.records_since;
    if (this.local_db && !this.closed && !is_for_former_company) await mirror(this, answer);
  }
}
