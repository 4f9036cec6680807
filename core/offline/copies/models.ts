import { domain_to_object } from '../../expr/common/domains';
import { filled_domain, parse_literal } from '../../expr/domain/text';
import type { Domain } from '../../expr/types';
import type { ActionDefinition, RecordId, RecordValues, StoredRow } from '../../records/types';
import type { ViewDefinition, ViewId } from '../../screens/types';
import { NoModel } from '../../session/connection/answer-offline';
import type { Connection } from '../../session/connection/connection';
import { same_id } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { portions_of } from '../../session/requests/portions';
import { ask, list_of } from '../../session/requests/reading';
import type { OfflineArgs } from '../../session/services';
import type { Database } from '../database';
import {
  type Document,
  type Documents,
  documents_of,
  ids_of,
  is_row,
  type RecordCopy,
  read_document,
  type Written,
} from '../documents';
import { typed_values, without_twins } from '../saves/carry-out/matching';
import { is_lasting } from '../saves/lasting-ids';
import { is_search_of_list, type Part, with_lists } from '../saves/lines';
import { without_outdated } from '../saves/outdated';
import { with_files, without_content } from './files';
import { shown_values } from './links';
import { LongReads } from './portions';
import { by_age, listed, with_text } from './rows';
import { SeenRows } from './seen';
import {
  all_of,
  clause_selector,
  compile,
  has_path,
  not_searchable,
  paths_of,
  type Selector,
  type Test,
  without_paths,
} from './selectors';
import { mark_copy } from './unread';

export type Found = { docs: RecordValues[] };

/** Copies that are missing in an answer are deleted, so every row of it is checked. */
const are_rows = list_of(is_row);

/** Conditions, or a domain text with the values that fill it. */
interface Search {
  search_selector?: Selector;
  domain?: { values?: Domain; expr: string | Domain };
  fnames?: string[];
}

interface Save {
  values?: { [id: string]: StoredRow };
  pending_transaction?: Written;
}

/** The ids of a model's records, in the server's order. */
interface Order extends Document {
  ids?: RecordId[];
}

const highest = (ids: readonly RecordId[]): number => ids.reduce((most, id) => Math.max(most, id), 0);

/** All copies of a model, because reading them from the database for each search is too slow. */
interface Memory {
  copies: Map<string, RecordCopy>;
  /** Where each record stands in the server's own order. */
  places: Map<RecordId, number>;
}

/** How many copies are written at once. In between, other work gets its turn. */
const chunk = 500;

/** The models whose records are kept on the device, by name. */
export class Pool {
  models: { [name: string]: Model } = Object.create(null);
  /** Counts saves and the user's reads, to tell their order. Rows that were requested before a save must not overwrite it. */
  writes = 0;
  readonly long_reads: LongReads;

  constructor(
    readonly db: Database,
    readonly connection: Connection,
  ) {
    this.long_reads = new LongReads(connection);
  }

  /** A model that is the same as before stays, because it may be loading, and its copies may be in memory. */
  initialize(models: readonly { model?: string; view: ViewId }[]) {
    const former = this.models;
    this.models = Object.create(null);
    for (const { model, view } of models) {
      if (!model) continue;
      const known = former[model];
      const is_same = known?.master_view === view && known.local_db === this.db.records;
      this.models[model] = is_same ? known : new Model(this, model, view);
    }
  }

  get(name: string | undefined): Model {
    const model = this.models[name ?? ''];
    if (!model) throw new NoModel(name);
    return model;
  }

  /**
   * Writes copies of any models, and other documents, at the same moment. Call this within `exclusively`. Rows that were
   * requested after `known_at` are newer than these.
   */
  async write(
    documents: readonly Document[],
    is_load = false,
    known_at = (_id: string): number | undefined => undefined,
  ): Promise<Written[]> {
    if (!documents.length) return [];
    const answers = await this.db.records.bulkDocs(documents);
    if (!is_load) this.writes++;
    for (const [at, { error, rev }] of answers.entries()) {
      const document = documents[at];
      // The user may no longer have this model offline, while work on its records is still finishing.
      const model = !error && document && this.models[String(document.model_)];
      if (model)
        await model.note_written({ ...document, _rev: rev } as RecordCopy, is_load, known_at(document._id));
    }
    return answers;
  }

  /** Writes the records of saves into their copies. Of the same record, the last values count. */
  async save(records: readonly Part[]): Promise<RecordCopy[]> {
    const ids = records.map(({ model, values }) => this.get(model).get_record_id(values.id));
    const stored = new Map((await this.db.copies(ids)).map(copy => [copy._id, copy]));
    const documents = new Map<string, RecordCopy>();
    const answered = new Map<string, number>();
    for (const [at, { model: name, values, transaction, answered_at }] of records.entries()) {
      const model = this.get(name);
      const id = ids[at]!;
      const former = documents.get(id) ?? stored.get(id);
      // The server may have created it a moment ago, and a copy of a few values would show the others as empty.
      const complete = former ? values : { ...shown_values(this.connection, name, values.id), ...values };
      documents.set(id, model.compose(transaction ? complete : model.with_typed(complete, former), former));
      if (answered_at !== undefined) answered.set(id, answered_at);
    }
    const saved = [...documents.values()];
    const refused = (await this.write(saved, false, id => answered.get(id))).find(({ error }) => error);
    if (refused) throw new Error(`The device could not keep the record: ${refused.name}`);
    return saved;
  }

  async dispatch<Name extends 'search' | 'get_data' | 'save' | 'loadRecords' | 'getUpdatedRecords'>(
    name: string,
    operation: Name,
    ...argument: Parameters<Model[Name]>
  ): Promise<unknown> {
    const model = this.get(name);
    return Reflect.apply(model[operation], model, argument);
  }

  /** The models whose records have not been loaded since a time. All of them if the device's clock was set back. */
  not_loaded_since(time: number): Model[] {
    const now = Date.now();
    return Object.values(this.models).filter(({ loaded_at }) => loaded_at < time || loaded_at > now);
  }
  populateModels(since: number): Promise<string[]> {
    return Promise.all(this.not_loaded_since(since).map(model => model.loadRecords()));
  }
  /** Reads what the server has created since the last load, and what could not be read again then. */
  async catch_up(): Promise<void> {
    await Promise.all(Object.values(this.models).map(model => model.catch_up()));
  }

  /** Reads records again that the server has changed. They are given by the route that shows them. */
  async getUpdatedRecords(ids_by_route: { [route: string]: RecordId[] }): Promise<void> {
    const requests = Object.entries(ids_by_route).map(([route_id, ids]) => {
      const route = this.connection.offline_routes.find(({ id }) => same_id(id, route_id));
      return route?.model && this.models[route.model]?.getUpdatedRecords(ids);
    });
    await Promise.all(requests);
  }
}

/** The copies of one model on the device. */
export class Model {
  readonly local_db: Documents;
  private memory?: Promise<Memory>;
  private readonly written = new Map<string, number>();
  private load?: Promise<string>;
  /** When all records were loaded. Other clocks than the device's may stand still while a phone sleeps. */
  loaded_at = Number.NEGATIVE_INFINITY;
  /** The device has all records up to this id. Lists that the user reads may have brought some of the later ones. */
  known_to?: number;
  /** The definition of its list, by which new records are named. Read before the first one is. */
  list?: ViewDefinition;
  readonly seen = new SeenRows(this);

  constructor(
    readonly pool: Pool,
    readonly name: string,
    readonly master_view: ViewId,
  ) {
    this.local_db = pool.db.records;
  }

  // Searching

  async create_selector(clause: readonly unknown[], view_id: ViewId = this.master_view): Promise<Selector> {
    const { fields_handler } = this.pool.db;
    const path = String(clause[0]);
    const type =
      (await fields_handler.getFieldType(path, view_id)) ||
      (await fields_handler.getFieldType(path, this.master_view));
    return clause_selector(clause, type);
  }

  /** Joins the clauses as the domain's heads say. Throws when one of them can't be expressed. */
  async domain_to_selector(domain: readonly unknown[], view_id?: ViewId): Promise<Selector> {
    const [head] = domain;
    const headed = head === 'OR' || head === 'AND';
    if (typeof head === 'string' && !headed) return this.create_selector([...domain], view_id);
    const items = headed ? domain.slice(1) : domain;
    const parts = await Promise.all(
      items.map(item => {
        if (!Array.isArray(item)) throw not_searchable(item);
        return this.domain_to_selector(item, view_id);
      }),
    );
    return head === 'OR' && parts.length ? { $or: parts } : all_of(parts);
  }

  /** Fills the templates of a domain text. A domain that comes as a list has none. */
  eval_domain(values: Domain, text: string | Domain): Domain {
    if (Array.isArray(text)) return text;
    return filled_domain(domain_to_object(values), text);
  }

  async eval_data_domain({ action_id, action_params, search }: OfflineArgs): Promise<Domain> {
    const params = Array.isArray(action_params) ? action_params : [];
    const own = Array.isArray(search) ? search : [];
    const action = action_id ? await this.pool.db.getDocument<ActionDefinition>(`actions:${action_id}`) : {};
    const template = action.target_view_domain;
    const base = template ? this.eval_domain(params, template) : params;
    return base.length && own.length ? [base, own] : [...base, ...own];
  }

  async search({ search_selector, domain, fnames }: Search = {}): Promise<Found> {
    const given: Selector[] = search_selector ? [search_selector] : [];
    if (domain) given.push(await this.domain_to_selector(this.eval_domain(domain.values ?? [], domain.expr)));
    return this.pool.db.executeQuery({
      selector: { ...all_of(given), model_: { $eq: this.name } },
      fields: fnames,
    });
  }

  /** The conditions of a request. Its own search comes first. */
  private async selectors_of(args: OfflineArgs): Promise<Selector[]> {
    const context = args._view_context ?? {};
    const domains = [
      await this.eval_data_domain(args),
      read_domain(args.base_domain),
      read_domain(args.base_domain_search),
      read_domain(args.custom_filter),
      read_domain(context.board_widget_domain),
    ];
    const view_id = args.view_id || undefined;
    return Promise.all(domains.map(domain => this.domain_to_selector(domain, view_id)));
  }
  /** The records that a request finds on the device, whatever page it asks for. */
  async found_by(args: OfflineArgs, selectors?: Selector[]): Promise<readonly StoredRow[]> {
    const all = selectors ?? (await this.selectors_of(args));
    const { docs } = await this.search({ search_selector: all_of(all) });
    return with_text(docs.filter(is_row), args.search_text);
  }

  /**
   * Answers a request for rows, with all arguments that filter, order, group or page them. A new record that the server has
   * stored, too, is only given once.
   */
  async get_data(args: OfflineArgs): Promise<number | { [name: string]: unknown }[]> {
    const view_id = args.view_id || undefined;
    const selectors = await this.selectors_of(args);
    const rows = await without_twins(this.pool.db, this.name, await this.found_by(args, selectors));
    if (args.count) return rows.length;
    const names = Array.isArray(args.group_by) ? args.group_by : [];
    if (names.length) await this.check_searchable(names, [...(await this.all()).copies.values()]);
    const types = await Promise.all(
      names.map(name => this.pool.db.fields_handler.getFieldType(name, view_id ?? this.master_view)),
    );
    const shown = listed(rows, args, name => types[names.indexOf(name)]) as StoredRow[];
    if (names.length) return shown;
    // Forms read one record, and need to know whether its lists have rows.
    const is_opened = shown.length === 1 && paths_of(selectors[0]).includes('id');
    return this.shown_in(view_id, is_opened ? [await with_lists(this.pool.db, this.name, shown[0])] : shown);
  }

  /**
   * The rows as a view gets them: with its files, without outdated values, and marked as copies, which hold only the fields
   * of the master view and some that came along.
   */
  async shown_in<Row extends StoredRow>(view_id: ViewId | undefined, rows: readonly Row[]): Promise<Row[]> {
    const { db } = this.pool;
    const known = await db.fields_handler.names_of(this.master_view);
    const complete = await without_outdated(db, this.name, await with_files(db, this.name, rows, view_id));
    // Records made on this device are complete.
    return complete.map(row => (is_lasting(row.id) || !known.size ? row : mark_copy(row, known)));
  }

  /**
   * Refuses a search by a member that the copies lack, because everything or nothing would seem to match. Some copies
   * must have a member of the master view, and all copies any other member.
   */
  private async check_searchable(paths: readonly string[], copies: readonly RecordCopy[]): Promise<void> {
    const known = await this.pool.db.fields_handler.names_of(this.master_view);
    for (const path of paths) {
      const has = (copy: RecordCopy) => has_path(copy, path);
      const is_listed = !known.size || known.has(path.split('.', 1)[0]);
      if (copies.length && !(is_listed ? copies.some(has) : copies.every(has))) throw not_searchable(path);
    }
  }

  async find({ selector, fields }: { selector: Selector; fields?: string[] }): Promise<Found> {
    const { model_: _, ...wanted } = selector;
    const deleted = this.pool.db.outbox.deleted(this.name);
    const { copies: all, places } = await this.all();
    const copies = [...all.values()].filter(({ id }) => !deleted.has(id));
    const paths = paths_of(wanted).filter(path => path !== 'id');
    if (paths.length) await this.check_searchable(paths, copies);
    const fits = compile(wanted);
    const relaxed = await this.without_server_fields(wanted, paths, copies);
    // Records created since the last load come first. But among the lines of a record, users look for new ones at the end.
    const has_new = paths.length > 0 && copies.some(({ id }) => !places.has(id));
    const is_of_record = has_new && (await is_search_of_list(this.pool.db, this.name, paths));
    const place = ({ id }: RecordCopy) => places.get(id) ?? (is_of_record ? places.size : -1);
    const docs = copies
      .filter(copy => fits(copy) || relaxed(copy))
      .sort((a, b) => place(a) - place(b) || (place(a) < 0 ? by_age(b, a) : by_age(a, b)));
    if (!fields) return { docs };
    const picked = (copy: RecordCopy) =>
      Object.fromEntries(fields.filter(name => Object.hasOwn(copy, name)).map(name => [name, copy[name]]));
    return { docs: docs.map(picked) };
  }

  /**
   * Only the server fills in some fields, such as the state of a new order. A record made offline has no value there yet,
   * and would be missing in the list of open orders. This test leaves these fields out.
   */
  private async without_server_fields(
    wanted: Selector,
    paths: readonly string[],
    copies: readonly RecordCopy[],
  ): Promise<Test> {
    const lacks = (copy: RecordCopy, path: string) => is_lasting(copy.id) && !has_path(copy, path);
    const unknown: string[] = [];
    for (const path of new Set(paths)) {
      if (!copies.some(copy => lacks(copy, path))) continue;
      const { fields_handler } = this.pool.db;
      const [name] = path.split('.', 1);
      if (await fields_handler.is_read_only(name, this.name, this.master_view)) unknown.push(path);
    }
    if (!unknown.length) return () => false;
    const fits = compile(without_paths(wanted, unknown));
    return copy => unknown.every(path => lacks(copy as RecordCopy, path)) && fits(copy);
  }

  // Copies

  get_record_id(id: unknown): string {
    return this.pool.db.get_record_id(this.name, id);
  }

  private async read_all(): Promise<Memory> {
    const [documents, { ids = [] }] = await Promise.all([
      documents_of<RecordCopy>(this.local_db, this.name),
      read_document<Order>(this.local_db, `order:${this.name}`),
    ]);
    const copies = new Map(documents.map(document => [document._id, document]));
    return { copies, places: new Map(ids.map((id, at) => [id, at])) };
  }
  private all(): Promise<Memory> {
    if (!this.memory) {
      const memory = this.read_all();
      this.memory = memory;
      memory.catch(() => this.memory === memory && this.release());
    }
    return this.memory;
  }

  async copies(): Promise<Iterable<RecordCopy>> {
    const { copies } = await this.all();
    if (!this.pool.connection.offline_mode) this.release();
    return copies.values();
  }

  private async keep_order(ids: RecordId[]): Promise<void> {
    const _id = `order:${this.name}`;
    const former = await read_document<Order>(this.local_db, _id);
    if (String(former.ids) === String(ids)) return;
    await this.local_db.put({ ...former, _id, ids });
    this.release();
  }

  /** Frees the memory. Online, lists come from the server. */
  release() {
    this.memory = undefined;
  }

  async stored(ids: readonly string[]): Promise<Map<string, RecordCopy>> {
    if (this.memory) return (await this.memory).copies;
    const { rows } = await this.local_db.allDocs<RecordCopy>({ include_docs: true, keys: [...ids] });
    return new Map(rows.flatMap(({ doc }) => (doc ? [[doc._id, doc] as const] : [])));
  }

  /** Puts values over the stored copy, except names with "_", which belong to the database or to answers. */
  compose(values: StoredRow, stored?: RecordCopy): RecordCopy {
    const own = Object.entries(values).flatMap(([name, value]) =>
      name.startsWith('_') ? [] : [[name, without_content(value)]],
    );
    const { id } = values;
    const _id = this.get_record_id(id);
    return { ...stored, ...Object.fromEntries(own), id, _id, no_sync_: true, model_: this.name };
  }

  /** A late answer for the former company must not be stored among the records of the current one. */
  private check_company() {
    if (this.local_db !== this.pool.db.records) throw new Error('People work for another company by now');
  }

  /** Call this within `exclusively`. */
  async write(documents: readonly Document[], is_load = false, known_at?: number): Promise<Written[]> {
    this.check_company();
    return this.pool.write(documents, is_load, () => known_at);
  }
  async note_written(copy: RecordCopy, is_load: boolean, known_at = this.pool.writes) {
    const copies = this.memory && (await this.memory).copies;
    if (!is_load) this.written.set(copy._id, Math.max(known_at, this.written.get(copy._id) ?? 0));
    if (copy._deleted) copies?.delete(copy._id);
    else copies?.set(copy._id, copy);
  }

  /** Stores rows of the server. Copies that were saved after `asked_at`, and changes that wait, keep their values. */
  async bulk_write(
    rows: readonly StoredRow[],
    asked_at = this.pool.writes,
    is_load = false,
  ): Promise<string[]> {
    const valid = rows.filter(is_row);
    const ids = valid.map(({ id }) => this.get_record_id(id));
    for (let from = 0; from < valid.length; from += chunk) {
      await this.pool.db.exclusively(async () => {
        const stored = await this.stored(ids.slice(from, from + chunk));
        const changed: RecordCopy[] = [];
        for (const [at, row] of valid.slice(from, from + chunk).entries()) {
          const id = ids[from + at];
          const copy = stored.get(id);
          const is_newer = this.is_newer(id, asked_at);
          if (is_newer && !copy) continue;
          const composed = this.compose(is_newer ? { ...row, ...copy } : this.with_typed(row, copy), copy);
          if (!copy || JSON.stringify(copy) !== JSON.stringify(composed)) changed.push(composed);
        }
        const refused = (await this.write(changed, is_load, asked_at)).filter(({ error }) => error);
        if (refused.length)
          console.warn(`${refused.length} records of ${this.name} could not be kept`, refused[0]?.name);
      });
    }
    return ids;
  }

  /** Puts changes that the server has not taken yet over its row. */
  with_typed(row: StoredRow, copy: RecordCopy | undefined): StoredRow {
    return copy ? { ...row, ...typed_values(this.pool.db.pending, copy) } : row;
  }
  is_newer(id: string, asked_at: number): boolean {
    return (this.written.get(id) ?? 0) > asked_at;
  }

  async getCurrentDocs(): Promise<{ _id: string; _rev?: string }[]> {
    return [...(await this.all()).copies.values()].map(({ _id, _rev }) => ({ _id, _rev }));
  }

  /** Deletes copies. Rows that were requested before must not bring them back, so ids without a copy count, too. */
  async delete(ids: readonly string[]): Promise<void> {
    const copies = await this.pool.db.copies(ids);
    await this.write(copies.map(({ _id, _rev }) => ({ _id, _rev, _deleted: true, model_: this.name })));
    this.pool.writes++;
    for (const id of ids) this.written.set(id, this.pool.writes);
  }

  /** Deletes the copies of records that the server doesn't have any more, unless they were saved since `asked_at`. */
  private async delete_missing(ids: readonly string[], asked_at: number): Promise<void> {
    const gone = ids.filter(id => !this.is_newer(id, asked_at));
    const stored = gone.length ? await this.stored(gone) : new Map<string, RecordCopy>();
    const stale = gone.flatMap(id => stored.get(id) ?? []);
    const { pending } = this.pool.db;
    await this.delete(stale.filter(copy => !pending.transactions_of(copy._id).length).map(({ _id }) => _id));
  }

  private async request(search: Domain, more: OfflineArgs = {}): Promise<StoredRow[]> {
    const args = { view_id: this.master_view, model: this.name, search, ...more };
    const answer = await ask(this.pool.connection, '/data/get', args, are_rows, { server_only: true });
    if (answer instanceof Failure) throw new Error(`The records of ${this.name} could not be loaded`);
    return answer;
  }

  /** Updates the copies to what the server has now. If that fails, they stay as they are. */
  loadRecords(): Promise<string> {
    this.load ??= this.load_all().finally(() => {
      this.load = undefined;
    });
    return this.load;
  }

  private async load_all(): Promise<string> {
    const before = [...(await this.all()).copies.values()].map(({ id }) => id);
    const read = async (page: OfflineArgs) => {
      const asked_at = this.pool.writes;
      const rows = await this.request([], { order: [], ...page });
      await this.bulk_write(rows, asked_at, true);
      return rows;
    };
    // The first load begins at once, because the device has nothing to show offline yet.
    const order = await this.pool.long_reads.read(read, !before.length);
    const kept = new Set(order);
    // A record may have moved to a part of the list that was already read, so it is only deleted if it's really gone.
    await this.refresh(before.filter(id => !kept.has(id)));
    await this.pool.db.extra_fields.tidy(this.name, (await this.all()).copies);
    await this.pool.db.exclusively(() => this.keep_order(order));
    // Records that were created during this load may be missing, so a higher id is only known from `catch_up`.
    this.known_to ??= highest(order);
    if (!this.pool.connection.offline_mode) this.release();
    this.loaded_at = Date.now();
    return this.name;
  }

  /** Reads records from the server. Those that are missing in the answer no longer exist. */
  async fetch(ids: readonly RecordId[]): Promise<StoredRow[]> {
    const rows: StoredRow[][] = [];
    for (const asked of portions_of(ids.filter(id => id > 0)))
      rows.push(await this.request([['id', 'in', asked]]));
    return rows.flat();
  }

  /** The highest id among the copies, which belongs to the newest record of the server that the device knows. */
  async newest(): Promise<number> {
    const { rows } = await this.local_db.allDocs(ids_of(this.name));
    return highest(rows.map(({ id }) => Number(id.slice(this.name.length + 1))));
  }
  fetch_newer(newest: number): Promise<StoredRow[]> {
    return this.request([['id', '>', newest]]);
  }

  /** Reads the records that were created since the last load, and those that could not be read again then. */
  async catch_up(): Promise<void> {
    this.known_to ??= (await this.newest()) || undefined;
    // The first load brings everything.
    if (this.known_to === undefined) return;
    const asked_at = this.pool.writes;
    const rows = await this.fetch_newer(this.known_to);
    await this.bulk_write(rows, asked_at);
    this.known_to = highest([this.known_to, ...rows.map(({ id }) => id)]);
    await this.seen.read_outdated();
  }

  async refresh(ids: readonly RecordId[]): Promise<void> {
    const asked_at = this.pool.writes;
    const kept = await this.bulk_write(await this.fetch(ids), asked_at);
    const missing = ids.map(id => this.get_record_id(id)).filter(id => !kept.includes(id));
    await this.pool.db.exclusively(() => this.delete_missing(missing, asked_at));
  }
  async getUpdatedRecords(ids: RecordId[]): Promise<void> {
    try {
      await this.refresh(ids);
    } catch (error) {
      console.warn(`Changed records of ${this.name} could not be read again`, (error as Error).message);
    }
  }

  /** Stores the records of a save, with the id of its transaction if the server has not taken it yet. */
  async save({ values, pending_transaction }: Save): Promise<{ [id: string]: RecordCopy }> {
    this.check_company();
    const transaction = pending_transaction?.id;
    const records = Object.values(values ?? {}).map(each => ({
      model: this.name,
      values: each,
      transaction,
    }));
    const copies = await this.pool.save(records);
    return Object.fromEntries(copies.map(copy => [copy.id, copy]));
  }
}

/** A domain argument, which may be a list, the text of a list, or missing. */
function read_domain(value: unknown): unknown[] {
  if (!value) return [];
  if (Array.isArray(value)) return value;
  try {
    const domain = parse_literal(String(value));
    if (Array.isArray(domain)) return domain;
  } catch {
    // reported below
  }
  throw not_searchable(value);
}
