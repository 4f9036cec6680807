import { computed, observable } from 'mobx';
import type { RecordValues, StoredRow } from '../../records/types';
import { type Document, type Documents, documents_of, read_document } from '../documents';
import { is_lasting, with_ids } from './lasting-ids';
import type { Outbox } from './outbox';
import { ids_in, type SavedRows } from './values';

/** Pairs of a lasting id and the id that the server has given to the record. */
interface Created extends Document {
  ids: [number, number][];
  /** The copies of these records, under the server's ids. Missing in documents of older versions. */
  copies?: string[];
}

/** The fields of a row that a transaction writes, and those that link the row to its record. Older versions note both as written. */
interface Line {
  names: readonly string[];
  links: readonly string[];
  /** The field of the list that has the row. Missing in notes of older versions. */
  list?: string;
}

/** What the device remembers of a transaction. Once it is done, the server may keep no more of it than its id. */
export interface Note {
  copies: string[];
  /** The lasting ids of the records that the transaction creates. */
  made: number[];
  /** The fields of the record that the transaction writes, and its time. Missing in notes of older versions. */
  names?: string[];
  created_at?: string;
  /** The place among the parts of a save that was taken apart. They have the same time. */
  order?: number;
  /** The rows that the transaction changes in the record's lists, by their copies. Undefined if it never had any. */
  lines?: { [copy: string]: Line };
  /** The copies of the records to which its record refers, such as the trip of a stop. */
  links?: string[];
  /** The copies of the records in whose lists its record or rows lie. */
  owners?: string[];
  /** The names of the fields in which the user has chosen something, such as a state. */
  choices?: string[];
  /** The highest id that the device had read when the transaction left, for each model of which it creates records. */
  highest?: { [model: string]: number };
  /** The values of its new records and rows when it left, by their ids. Missing in notes of older versions. */
  sent?: { [id: string]: RecordValues };
  /** If it was joined with later saves after a refusal: the fields that were refused first. */
  refused_first?: StoredRow;
  /** The server's words, if it was refused and has taken in all that waited of its record. It is sent as a whole then. */
  refusal?: string;
  /** Withdrawn, because the record of this name was deleted. The server may have carried it out before. */
  withdrawn?: string;
}

type Sent = Omit<Note, 'withdrawn' | 'refused_first' | 'refusal' | 'order'>;

const all_of = (...lists: (readonly string[] | undefined)[]) => [
  ...new Set(lists.flatMap(list => list ?? [])),
];

function joined_notes(former: Note | undefined, later: Sent): Note {
  const lines = { ...former?.lines };
  for (const [copy, line] of Object.entries(later.lines ?? {}))
    lines[copy] = { ...line, names: all_of(lines[copy]?.names, line.names) };
  return {
    copies: all_of(former?.copies, later.copies, Object.keys(lines)),
    made: [...new Set([...(former?.made ?? []), ...later.made])],
    names: all_of(former?.names, later.names),
    created_at: later.created_at,
    lines: (former?.lines || later.lines) && lines,
    links: all_of(former?.links, later.links),
    owners: all_of(former?.owners, later.owners),
    choices: all_of(former?.choices, later.choices),
    highest: { ...later.highest, ...former?.highest },
    sent: later.sent,
    ...(former?.refused_first && { refused_first: former.refused_first }),
  };
}

/** The note of a transaction that sends no more than this record, and creates no more than `made`. */
export function reduced(
  { highest, ...note }: Readonly<Note>,
  record: StoredRow,
  rows: SavedRows,
  made = ids_in(record),
): Note {
  const lines = Object.entries(note.lines ?? {}).flatMap(([copy, line]) => {
    const row = rows.get(copy)?.values;
    return row ? [[copy, { ...line, names: line.names.filter(name => name in row) }]] : [];
  });
  return {
    ...note,
    copies: note.copies.filter(copy => rows.has(copy)),
    made: note.made.filter(id => made.includes(id)),
    names: note.names?.filter(name => name in record),
    lines: Object.fromEntries(lines),
    ...(made.length && { highest }),
    sent: undefined,
    refused_first: undefined,
    refusal: undefined,
  };
}

const notes = 'pending_transactions';
const created = 'created_records';

/** Knows which copies wait for which transactions, and which ids the server has given to records made offline. */
export class PendingWork {
  private readonly notes = observable.map<string, Note>(undefined, { deep: false });
  /** Maps lasting ids to the server's ids. */
  readonly created = new Map<number, number>();
  /** The copies of the records that the server has created from saves of this device. */
  readonly taken = new Set<string>();
  /** Saves that are done, but whose new records were not found on the server. It still knows which ones are meant. */
  readonly unnamed = new Set<string>();

  /** The time of the latest transaction, in milliseconds. */
  last_time = 0;

  constructor(
    private readonly outbox: Outbox,
    private readonly records: () => Documents,
  ) {}

  async read() {
    this.notes.clear();
    this.created.clear();
    this.taken.clear();
    for (const { created_at } of await this.outbox.documents())
      this.last_time = Math.max(this.last_time, Date.parse(created_at) || 0);
    for (const { _id, _rev, ...note } of await documents_of<Note & Document>(this.records(), notes))
      this.notes.set(_id, note);
    for (const { ids, copies = [] } of await documents_of<Created>(this.records(), created)) {
      for (const [made, id] of ids) this.created.set(made, id);
      for (const copy of copies) this.taken.add(copy);
    }
  }

  /** The server works in the order of these times. They only tell whole seconds, so no two may be equal. */
  next_time(): string {
    this.last_time = Math.max(this.last_time + 1000, Date.now());
    return new Date(this.last_time).toUTCString();
  }

  /** Must be called before the transaction is stored, or it is taken for another device's and never cleared away. */
  async note(transaction: string, added: Sent): Promise<void> {
    await this.write(transaction, joined_notes(this.notes.get(transaction), added));
  }
  async write(transaction: string, note: Note): Promise<void> {
    const stored = await read_document(this.records(), transaction);
    await this.records().put({ ...stored, _id: transaction, ...note });
    this.notes.set(transaction, note);
  }
  /** One transaction sends what `others` would have sent. Their notes stay, empty, until they are cleared away. */
  async join(transaction: string, others: readonly string[], more: Partial<Note>): Promise<void> {
    const all = [transaction, ...others].map(id => this.notes.get(id)!);
    await this.write(transaction, { ...all.reduce(joined_notes), ...more });
    for (const id of others) await this.write(id, { copies: [], made: [] });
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
  withdraw(transaction: string, withdrawn: string): Note {
    const note: Note = { copies: [], made: [], withdrawn };
    this.notes.set(transaction, note);
    return note;
  }
  /** The copies with changes that the server has not taken yet. */
  @computed get waiting(): ReadonlySet<string> {
    return new Set([...this.notes.values()].flatMap(({ copies }) => copies));
  }
  /**
   * The server has created these records, so all notes now name them by its ids. Returns the documents to be stored, which
   * belong together.
   */
  async take_over(
    transaction: string,
    ids: ReadonlyMap<number, number>,
    copies: ReadonlyMap<string, string>,
  ): Promise<Document[]> {
    const named = (copy: string) => copies.get(copy) ?? copy;
    const changed = [...this.notes].filter(([, note]) =>
      [...note.copies, ...(note.links ?? [])].some(copy => copies.has(copy)),
    );
    for (const [id, note] of changed)
      this.notes.set(id, {
        ...note,
        copies: note.copies.map(named),
        made: note.made.filter(made => !ids.has(made)),
        lines:
          note.lines &&
          Object.fromEntries(Object.entries(note.lines).map(([copy, line]) => [named(copy), line])),
        links: note.links?.map(named),
        owners: note.owners?.map(named),
        refused_first: note.refused_first && (with_ids(note.refused_first, ids) as StoredRow),
      });
    for (const [made, id] of ids) this.created.set(made, id);
    for (const copy of copies.values()) this.taken.add(copy);
    const stored = changed.map(async ([id]) => ({
      ...(await read_document(this.records(), id)),
      _id: id,
      ...this.notes.get(id)!,
    }));
    const _id = `${created}:${transaction.split(':')[1]}`;
    const {
      ids: former = [],
      copies: known = [],
      ...rest
    } = await read_document<Created>(this.records(), _id);
    const all = { ids: [...former, ...ids], copies: [...known, ...copies.values()] };
    return [{ ...rest, _id, ...all }, ...(await Promise.all(stored))];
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
    this.unnamed.delete(transaction);
  }

  /** The transaction that creates a record. */
  origin_of(id: number): string | undefined {
    for (const [transaction, { made }] of this.notes) if (made.includes(id)) return transaction;
    return undefined;
  }
  /** True for a record made on this device to which the server has given no id yet. */
  is_unmade(id: unknown): id is number {
    return is_lasting(id) && !this.created.has(id);
  }
  /** Whether a record made offline is a row in the list of another one. */
  is_line(id: number): boolean {
    const is_its = (copy: string) => copy.endsWith(`:${id}`);
    return [...this.notes.values()].some(({ lines }) => Object.keys(lines ?? {}).some(is_its));
  }
  /** The copies of records and lines that the server has not created yet, with their transactions. */
  new_copies(model: string): Map<string, string> {
    const found = [...this.notes].flatMap(([transaction, { copies, made }]) => {
      const own = made.map(id => `${model}:${id}`).filter(copy => copies.includes(copy));
      return own.map(copy => [copy, transaction] as const);
    });
    return new Map(found);
  }
  /** The transactions for which a copy waits. */
  transactions_of(copy: string): string[] {
    return [...this.notes].filter(([, { copies }]) => copies.includes(copy)).map(([id]) => id);
  }
  /** The transactions of other records that refer to this one. */
  referring_to(copy: string): string[] {
    return [...this.notes].filter(([, { links = [] }]) => links.includes(copy)).map(([id]) => id);
  }
  copies_of(transactions: readonly string[]): string[] {
    return [...new Set(transactions.flatMap(id => this.notes.get(id)?.copies ?? []))];
  }
}
