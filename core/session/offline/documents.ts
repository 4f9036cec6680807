import type { Json } from '../../expr/types';

/** What the store uses of the document database that the host brings along. */
export interface Documents {
  info(): Promise<{ db_name: string; update_seq: number | string }>;
  get(id: string): Promise<Document>;
  put(document: Json): Promise<Written>;
  bulkDocs(documents: Json[]): Promise<Written[]>;
  allDocs(options: {
    include_docs?: boolean;
    startkey?: string;
    endkey?: string;
    keys?: string[];
  }): Promise<{ rows: { id: string; doc?: Document | null; value?: { rev: string; deleted?: boolean } }[] }>;
  close(): Promise<void>;
  replicate: {
    from(source: Documents, options: ReplicationOptions): Replication;
    to(target: Documents, options: ReplicationOptions): Replication;
  };
}

export interface Document {
  _id: string;
  _rev: string;
  [name: string]: Json;
}

/** The answer to one write. In a bulk write a refused document has an `error` in its place. */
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
  /** The name of a filter of the server's, or one of our own for what leaves the device. */
  filter: string | ((document: Json) => boolean);
  query_params: { [name: string]: Json };
  back_off_function?: (delay: number) => number;
}

export interface Replication extends PromiseLike<unknown> {
  on(event: 'change' | 'active' | 'paused' | 'complete' | 'error', handler: (detail?: Json) => void): this;
  cancel(): void;
}

export type DocumentsClass = new (
  name: string,
  options?: { fetch?: typeof fetch; skip_setup?: boolean; revs_limit?: number; auto_compaction?: boolean },
) => Documents;

export const ids_of = (prefix: string) => ({ startkey: `${prefix}:`, endkey: `${prefix}:\ufff0` });

/** All documents whose id begins with the prefix and a colon. */
export async function documents_of(db: Documents, prefix: string): Promise<Document[]> {
  const { rows } = await db.allDocs({ include_docs: true, ...ids_of(prefix) });
  return rows.flatMap(row => row.doc ?? []);
}

/** An empty record for a document that is missing. */
export async function read_document(db: Documents, id: string): Promise<Partial<Document>> {
  try {
    return await db.get(id);
  } catch (error) {
    if ((error as Json)?.name === 'not_found') return {};
    throw error;
  }
}
