import { computed, observable } from 'mobx';
import { is_data } from '../../../expr/common/data';
import type { StoredRow } from '../../../records/types';
import type { RequestArgs } from '../../types';
import { type Document, type Documents, documents_of, is_row, read_document } from '../documents';
import type { Outbox } from './outbox';

/** Lasting ids lie far below the small negative ids of new records, which every screen uses again. */
const lasting_from = -1e12;
let last_id = Number.MIN_SAFE_INTEGER;

/** True for the id of a record made offline, as long as the server has not given it another one. */
export const is_lasting = (id: unknown): id is number => typeof id === 'number' && id < lasting_from;

/** An id for a record made offline that no other record on any device has. Later ids are greater, as on the server. */
function lasting_id(): number {
  last_id = Math.max(last_id + 1, -9e15 + Date.now() * 1000 + Math.floor(Math.random() * 1000));
  return last_id;
}

/** A copy of the value in which all numbers and keys found in `ids` are replaced. */
export function with_ids(value: unknown, ids: ReadonlyMap<number, number>): unknown {
  if (typeof value === 'number') return ids.get(value) ?? value;
  if (Array.isArray(value)) return value.map(item => with_ids(item, ids));
  return is_data(value) ? members_with_ids(value, ids) : value;
}

export function members_with_ids(members: RequestArgs, ids: ReadonlyMap<number, number>): RequestArgs {
  return Object.fromEntries(
    Object.entries(members).map(([name, member]) => {
      const key = is_lasting(Number(name)) ? (ids.get(Number(name)) ?? name) : name;
      return [key, with_ids(member, ids)];
    }),
  );
}

export function lasting_ids_in(value: unknown, found = new Set<number>()): Set<number> {
  if (is_lasting(value)) found.add(value);
  else if (value && typeof value === 'object')
    for (const member of Object.values(value)) lasting_ids_in(member, found);
  return found;
}

/** Gives lasting ids to the new records of a save, and to new rows in their lists. */
export function with_lasting_ids(values: { [key: string]: StoredRow }) {
  const sent_as = new Map<string, string>();
  const named = (record: StoredRow): StoredRow => {
    const is_known = record.id > 0 || is_lasting(record.id);
    const id = is_known ? record.id : lasting_id();
    const members = Object.entries(record).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(item => (is_row(item) ? named(item) : item)) : value,
    ]);
    return { ...Object.fromEntries(members), id };
  };
  const records = Object.entries(values).map(([key, record]) => {
    const kept = named(record);
    sent_as.set(String(kept.id), key);
    return [kept.id, kept];
  });
  return { values: Object.fromEntries(records) as { [id: string]: StoredRow }, sent_as };
}

/** Pairs of a lasting id and the id that the server has given to the record. */
interface Created extends Document {
  ids: [number, number][];
}

/** The fields of a row that a transaction writes, and those that link the row to its record. */
interface Line {
  names: readonly string[];
  links: readonly string[];
}

/** What the device remembers of a transaction. Once it is done, the server may keep no more of it than its id. */
export interface Note {
  copies: string[];
  /** The lasting ids of the records that the transaction creates. */
  made: number[];
  /** The fields of the record that the transaction writes, and its time. Missing in notes of older versions. */
  names?: string[];
  created_at?: string;
  /** The rows that the transaction changes in the record's lists, by their copies. Undefined if it never had any. */
  lines?: { [copy: string]: Line };
  /** The highest id that the server had given before, for each model of which the transaction creates records. */
  highest?: { [model: string]: number };
  /** Withdrawn, because its record was deleted. The server may have carried it out before. */
  withdrawn?: true;
}

type Sent = Omit<Note, 'withdrawn'>;

const notes = 'pending_transactions';
const created = 'created_records';

/** Knows which copies wait for which transactions, and which ids the server has given to records made offline. */
export class PendingWork {
  private readonly notes = observable.map<string, Note>(undefined, { deep: false });
  /** Maps lasting ids to the server's ids. */
  readonly created = new Map<number, number>();

  /** The time of the latest transaction, in milliseconds. */
  private last_time = 0;

  constructor(
    private readonly outbox: Outbox,
    private readonly records: () => Documents,
  ) {}

  async read() {
    this.notes.clear();
    this.created.clear();
    for (const { created_at } of await this.outbox.all())
      this.last_time = Math.max(this.last_time, Date.parse(created_at) || 0);
    for (const { _id, _rev, ...note } of await documents_of<Note & Document>(this.records(), notes))
      this.notes.set(_id, note);
    for (const { ids } of await documents_of<Created>(this.records(), created))
      for (const [made, id] of ids) this.created.set(made, id);
  }

  /** The server works in the order of these times. They only tell whole seconds, so no two may be equal. */
  next_time(): string {
    this.last_time = Math.max(this.last_time + 1000, Date.now());
    return new Date(this.last_time).toUTCString();
  }

  /** Must be called before the transaction is stored, or it is taken for another device's and never cleared away. */
  async note(transaction: string, { copies, made, names, created_at, lines, highest }: Sent): Promise<void> {
    const former = this.notes.get(transaction);
    const joined = (lines || former?.lines) && { ...former?.lines };
    for (const [copy, { names, links }] of Object.entries(lines ?? {}))
      joined![copy] = { names: [...new Set([...(joined![copy]?.names ?? []), ...names])], links };
    await this.write(transaction, {
      copies: [...new Set([...(former?.copies ?? []), ...copies, ...Object.keys(joined ?? {})])],
      made: [...new Set([...(former?.made ?? []), ...made])],
      names: [...new Set([...(former?.names ?? []), ...(names ?? [])])],
      created_at,
      lines: joined,
      highest: { ...highest, ...former?.highest },
    });
  }
  private async write(transaction: string, note: Note): Promise<void> {
    const stored = await read_document(this.records(), transaction);
    await this.records().put({ ...stored, _id: transaction, ...note });
    this.notes.set(transaction, note);
  }
  /** One transaction sends what `others` would have sent. Their notes stay, empty, until they are cleared away. */
  async join(transaction: string, others: readonly string[]): Promise<void> {
    for (const id of others) await this.note(transaction, this.notes.get(id)!);
    for (const id of others) await this.write(id, { copies: [], made: [] });
  }
  /** A new row was deleted before the transaction that creates it has left the device. */
  async forget_line(transaction: string, copy: string, id: number): Promise<void> {
    const note = this.notes.get(transaction)!;
    const { [copy]: _, ...lines } = note.lines ?? {};
    const copies = note.copies.filter(each => each !== copy);
    await this.write(transaction, { ...note, copies, lines, made: note.made.filter(each => each !== id) });
  }
  note_of(transaction: string): Readonly<Note> | undefined {
    return this.notes.get(transaction);
  }
  /** The transactions of this device for the user's current company. Other devices look after theirs. */
  get own(): string[] {
    return [...this.notes.keys()];
  }
  has(transaction: string): boolean {
    return this.notes.has(transaction);
  }
  is_withdrawn(transaction: string): boolean {
    return !!this.notes.get(transaction)?.withdrawn;
  }
  withdraw(transaction: string): Note {
    const note: Note = { copies: [], made: [], withdrawn: true };
    this.notes.set(transaction, note);
    return note;
  }
  /** The copies with changes that the server has not taken yet. */
  @computed get waiting(): ReadonlySet<string> {
    return new Set([...this.notes.values()].flatMap(({ copies }) => copies));
  }
  /** A record made offline turns out to be on the server. Its transactions now belong to the server's record. */
  rename(former: string, copy: string): ReadonlyMap<string, Note> {
    const renamed = new Map(
      this.transactions_of(former).map(id => {
        const note = this.notes.get(id)!;
        return [id, { ...note, copies: note.copies.map(each => (each === former ? copy : each)) }];
      }),
    );
    for (const [id, note] of renamed) this.notes.set(id, note);
    return renamed;
  }
  /** The last step of clearing up. As long as a note exists, the next start continues the work. */
  async clear(transactions: readonly string[]): Promise<void> {
    const { rows } = await this.records().allDocs({ include_docs: true, keys: [...transactions] });
    const stored = rows.flatMap(({ doc }) => doc ?? []);
    await this.records().bulkDocs(stored.map(note => ({ ...note, _deleted: true })));
    for (const id of transactions) this.forget(id);
  }
  forget(transaction: string) {
    this.notes.delete(transaction);
  }

  /** The transaction that creates a record. */
  origin_of(id: number): string | undefined {
    for (const [transaction, { made }] of this.notes) if (made.includes(id)) return transaction;
    return undefined;
  }
  /** Whether a record made offline is a row in the list of another one. */
  is_line(id: number): boolean {
    const is_its = (copy: string) => copy.endsWith(`:${id}`);
    return [...this.notes.values()].some(({ lines }) => Object.keys(lines ?? {}).some(is_its));
  }
  /** The copies of records and lines that the server has not created yet, with their transactions. */
  new_copies(model: string): Map<string, string> {
    const found = new Map<string, string>();
    for (const [transaction, { copies, made }] of this.notes)
      for (const id of made) {
        const copy = `${model}:${id}`;
        if (copies.includes(copy)) found.set(copy, transaction);
      }
    return found;
  }
  /** The transactions for which a copy waits. */
  transactions_of(copy: string): string[] {
    return [...this.notes].filter(([, { copies }]) => copies.includes(copy)).map(([id]) => id);
  }
  /** The transactions that save a record by itself, not as a row in a list of another one. */
  saves_of(copy: string): string[] {
    return this.transactions_of(copy).filter(id => !this.notes.get(id)!.lines?.[copy]);
  }
  copies_of(transactions: readonly string[]): string[] {
    return [...new Set(transactions.flatMap(id => this.notes.get(id)?.copies ?? []))];
  }
  created_document(transaction: string, ids: [number, number][]): Created {
    for (const [made, id] of ids) this.created.set(made, id);
    return { _id: `${created}:${transaction.split(':')[1]}`, ids };
  }
}
