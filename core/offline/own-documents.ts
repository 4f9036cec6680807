import type { Connection } from '../session/connection/connection';
import { type Documents, name_part, read_document } from './documents';

/** A database on the device for one purpose. Unlike the offline store, every session can have one. */
export class OwnDocuments {
  private opening?: Promise<Documents | undefined>;

  constructor(
    private readonly connection: Connection,
    private readonly name: string,
  ) {}

  /** Undefined on hosts without databases. */
  open(): Promise<Documents | undefined> {
    const { db_adapter } = this.connection;
    this.opening ??= (async () => {
      const Database = db_adapter && (await db_adapter());
      return Database ? new Database(name_part(this.name), { auto_compaction: true }) : undefined;
    })().catch(error => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }
  /** Without `members`, deletes the document. */
  async write(id: string, members?: object): Promise<void> {
    const db = await this.open();
    if (!db) throw new Error('There is no database');
    const { _rev } = await read_document(db, id);
    if (_rev || members) await db.put({ ...(members ?? { _deleted: true }), _id: id, ...(_rev && { _rev }) });
  }
}
