import { uptime } from '../../expr/clock';
import { compile_script } from '../../expr/scripts';
import { type Document, type Documents, ids_of, read_document } from '../documents';
import type { Outbox } from '../saves/outbox';

export interface ViewRow {
  id: string;
  key: unknown;
  value: unknown;
}

/** A design document, in which the server describes its views. */
interface Design extends Document {
  views?: { [name: string]: { map: string } };
}

/** The stored rows of a view. `design` and `revisions` tell from which versions of the documents they were made. */
interface KeptRows extends Document {
  design?: string;
  revisions?: { [id: string]: string };
  rows?: ViewRow[];
}

/** How many documents the script engine gets at once. It has little memory and a time limit. */
const at_once = 50;

const map_script = (map: string) => `
  const rows = [], isArray = Array.isArray, toJSON = JSON.stringify, log = () => {};
  let id;
  const emit = (key, value) => rows.push({ id, key: key === undefined ? null : key, value });
  const map = (${map.replace(/;\s*$/, '')});
  for (const doc of JSON.parse(documents)) {
    id = doc._id;
    try { map(doc); } catch (error) {}
  }
  return JSON.stringify(rows);`;

/**
 * Runs the functions by which the server describes its views. Like all scripts of the server, they run apart from the
 * app. Each goes over the documents whose ids begin with the name of its design document.
 */
export class DesignViews {
  private readonly results = new Map<string, Promise<ViewRow[]>>();

  constructor(
    private readonly db: Documents,
    private readonly outbox: Outbox,
  ) {}

  /** All rows of a view such as "fields/by_view". Those of descriptions are kept until `forget` is called. */
  query(name: string): Promise<ViewRow[]> {
    if (name.startsWith('pending_transactions/')) return this.run(name);
    let result = this.results.get(name);
    if (!result) {
      result = this.run(name);
      this.results.set(name, result);
      result.catch(() => this.results.get(name) === result && this.results.delete(name));
    }
    return result;
  }

  /** Runs the views that an app needs first when it starts offline. */
  async prepare(): Promise<void> {
    for (const name of ['fields/by_view', 'fields/field_by_name', 'actions/by_view']) await this.query(name);
  }

  /** To be called when descriptions have changed. */
  forget() {
    this.results.clear();
  }

  /** The script engine starts slowly on a phone, so it only gets documents that have changed, if any. */
  private async run(name: string): Promise<ViewRow[]> {
    const [design, view] = name.split('/') as [string, string];
    // Transactions may contain photos, for which the engine has no room.
    const light = design === 'pending_transactions' ? await this.outbox.documents() : undefined;
    const [{ views, _rev }, found] = await Promise.all([
      read_document<Design>(this.db, `_design/${design}`),
      light?.map(({ _id, _rev }) => ({ id: _id, rev: _rev! })) ?? this.revisions_of(design),
    ]);
    // Without the function, the descriptions have not arrived yet.
    if (!views?.[view] || !found.length) return [];
    const revisions = Object.fromEntries(found.map(({ id, rev }) => [id, rev.slice(0, 12)]));
    const _id = `view_rows:${name}`;
    const kept = await read_document<KeptRows>(this.db, _id);
    const former = (kept.design === _rev && kept.revisions) || {};
    const is_same = (id: string) => !!revisions[id] && revisions[id] === former[id];
    const changed = Object.keys(revisions).filter(id => !is_same(id));
    const same = (kept.rows ?? []).filter(({ id }) => is_same(id));
    if (!changed.length && Object.keys(former).length === found.length) return same;

    const places = new Map(found.map(({ id }, at) => [id, at]));
    const documents = light?.filter(({ _id }) => changed.includes(_id)) ?? (await this.read(changed));
    const rows = [...same, ...(await this.map(documents, String(views[view].map)))].sort(
      (one, other) => places.get(one.id)! - places.get(other.id)!,
    );
    // This can fail because another query has stored the rows first.
    const { _rev: stored } = kept;
    const written = { _id, ...(stored && { _rev: stored }), no_sync_: true, design: _rev, revisions, rows };
    await this.db.put(written).catch(() => {});
    return rows;
  }

  private async revisions_of(design: string) {
    const { rows } = await this.db.allDocs(ids_of(design));
    return rows.map(({ id, value }) => ({ id, rev: value!.rev }));
  }
  private async read(ids: string[]) {
    const { rows } = await this.db.allDocs({ include_docs: true, keys: ids });
    return rows.flatMap(({ doc }) => doc ?? []);
  }

  private async map(documents: readonly object[], map: string): Promise<ViewRow[]> {
    if (!documents.length) return [];
    const script = compile_script(map_script(map), ['documents']);
    const rows: ViewRow[] = [];
    let took = 0;
    for (let from = 0; from < documents.length; from += at_once) {
      // The engine ends a script that keeps the app busy, so the app gets as much time as the script has taken.
      if (from) await new Promise(done => setTimeout(done, took));
      const began = uptime();
      const part = await script.run(JSON.stringify(documents.slice(from, from + at_once)));
      rows.push(...JSON.parse(String(part)));
      took = uptime() - began;
    }
    return rows;
  }
}
