import type { Clause } from '../expr/types';
import type { RecordId, StoredRow } from '../records/types';
import type { ViewId } from '../screens/types';
import { is_object } from '../session/requests/answers';
import type { OfflineArgs } from '../session/services';

/** The part of the host's document database that the store uses. */
export interface Documents {
  info(): Promise<{ db_name: string; update_seq: number | string }>;
  get<D = Document>(id: string, options?: { revs: true }): Promise<D>;
  put(document: Document): Promise<Written>;
  /** With `new_edits` false, the documents keep their revisions, and only refused ones are in the answer. */
  bulkDocs(documents: readonly Document[], options?: { new_edits: false }): Promise<Written[]>;
  /** Which of the given revisions the database doesn't have. */
  revsDiff(revisions: { [id: string]: string[] }): Promise<{ [id: string]: { missing: string[] } }>;
  allDocs<D = Document>(options: {
    include_docs?: boolean;
    startkey?: string;
    endkey?: string;
    keys?: string[];
    limit?: number;
  }): Promise<{ rows: { id: string; doc?: D | null; value?: { rev: string; deleted?: boolean } }[] }>;
  changes<D = Document>(options: {
    since: number | string;
    include_docs: true;
    limit: number;
  }): PromiseLike<Changes<D>>;
  close(): Promise<void>;
  replicate: {
    from(source: Documents, options: ReplicationOptions): Replication;
    to(target: Documents, options: ReplicationOptions): Replication;
  };
}

export interface Changes<D> {
  results: { id: string; doc?: D; deleted?: boolean }[];
  last_seq: number | string;
}

export interface Document {
  _id: string;
  /** Undefined until the document is stored. */
  _rev?: string;
  _deleted?: boolean;
  /** The document stays on the device. */
  no_sync_?: boolean;
  /** Transactions from the memory lack their photos, so they don't fit here. */
  is_light?: never;
  [name: string]: unknown;
}

export const is_row = (value: unknown): value is StoredRow =>
  is_object(value) && typeof value.id === 'number' && value.id !== 0;

/** The device's copy of a record. */
export interface RecordCopy extends StoredRow {
  _id: string;
  _rev?: string;
  model_: string;
}

/** A write that was made offline and waits for the server. */
export interface Transaction {
  _id: string;
  _rev?: string;
  status: string;
  user: RecordId | undefined;
  created_at: string;
  doc_type: 'pending_transaction';
  headers: { [name: string]: string };
  type: string;
  path: string;
  args: OfflineArgs;
  /** Maps the records made offline that it refers to, to the transactions that create them on the server. */
  dependencies?: { [record_id: string]: string };
  /**
   * A search for the record, which the server may have already. The search is empty if the record is known, and only new
   * rows of its lists are in doubt. The transaction isn't sent until that is settled.
   */
  doubt?: Clause[];
  /** Set if the server has these rows for certain. The device may know their ids, but not which row has which. */
  is_answered?: boolean;
  /** Set as long as the transaction has not left the device. The lines of other transactions that it names or changes. */
  awaits?: number[];
  /**
   * Set together with `awaits` if the line or the server doesn't take so much: the time, in milliseconds, from which it is
   * sent again.
   */
  again_at?: number;
  /** The server's words when it refused the transaction. */
  error?: unknown;
  /** The records that it has changed, once the server has carried it out. */
  update_records?: { view?: ViewId; ids?: RecordId[] };
}
export type PendingTransaction = Document & Transaction;

/** The answer to one write. In a bulk write, a refused document has an `error` instead. */
export interface Written {
  ok?: boolean;
  id?: string;
  rev?: string;
  error?: boolean | string;
  name?: string;
}

export interface ReplicationOptions {
  live: boolean;
  retry: boolean;
  /** The name of a filter on the server, or a function that selects what leaves the device. */
  filter: string | ((document: Document) => boolean);
  query_params?: { [name: string]: unknown };
  back_off_function?: (delay: number) => number;
  /** How many documents are handled at once, and how many such batches are read ahead. */
  batch_size?: number;
  batches_limit?: number;
  /** Which of the two databases notes how far the replication is, if only one does. */
  checkpoint?: 'source' | 'target';
}

export interface Replication extends PromiseLike<unknown> {
  on(
    event: 'change' | 'active' | 'paused' | 'complete' | 'error' | 'requestError' | 'denied',
    handler: (detail?: unknown) => void,
  ): this;
  cancel(): void;
}

export type DocumentsClass = new (
  name: string,
  options?: { fetch?: typeof fetch; skip_setup?: boolean; revs_limit?: number; auto_compaction?: boolean },
) => Documents;

/** Loads the host's document database when the first session needs it. */
export type DocumentsLoader = () => DocumentsClass | Promise<DocumentsClass>;

/** A text as part of a database name. Different texts stay different. */
export const name_part = (text: unknown) =>
  String(text ?? '').replace(/[^a-z0-9]/g, letter => `_${letter.charCodeAt(0).toString(16)}_`);

export const ids_of = (prefix: string) => ({ startkey: `${prefix}:`, endkey: `${prefix}:\ufff0` });

/**
 * All documents whose id begins with the prefix and a colon, or what `take` keeps of each. A browser freezes while it
 * unpacks documents, so only some are read at once.
 */
export async function documents_of<D = Document>(
  db: Documents,
  prefix: string,
  take = (document: D) => document,
  at_once = 1000,
): Promise<D[]> {
  const documents: D[] = [];
  const range = ids_of(prefix);
  for (let last = ''; ; ) {
    const options = {
      include_docs: true,
      ...range,
      startkey: last || range.startkey,
      limit: at_once,
    };
    const { rows } = await db.allDocs<D>(options);
    // Each portion begins with the last document of the previous one, unless that was deleted meanwhile.
    for (const { id, doc } of rows) if (doc && id !== last) documents.push(take(doc));
    if (rows.length < at_once) return documents;
    last = rows[rows.length - 1].id;
  }
}

/** An empty object when the document doesn't exist. */
export async function read_document<D = Document>(db: Documents, id: string): Promise<Partial<D>> {
  try {
    return await db.get<D>(id);
  } catch (error) {
    if (is_object(error) && error.name === 'not_found') return {};
    throw error;
  }
}
