import { compile_script } from '../../expr/scripts';
import { type Document, type Documents, documents_of, ids_of, read_document } from './documents';

export interface ViewRow {
  id: string;
  key: unknown;
  value: unknown;
}

/** How the server describes its views. */
interface Design extends Document {
  views?: { [name: string]: { map: string } };
}

/** The rows of a view, and of which documents they were made. */
interface KeptRows extends Document {
  state?: string;
  rows?: ViewRow[];
}

/** How many documents go into the script engine at once: it has little memory and a time limit. */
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
 * The server describes its views by functions. They run as scripts of the server do, apart from the app, over the
 * documents that each design document is about: those that carry its name in their ids.
 */
export class DesignViews {
  private readonly results = new Map<string, Promise<ViewRow[]>>();

  constructor(private readonly db: Documents) {}

  /** All rows of a view such as "fields/by_view", as they were when it was last asked after a `forget`. */
  query(name: string): Promise<ViewRow[]> {
    let result = this.results.get(name);
    if (!result) {
      result = this.run(name);
      this.results.set(name, result);
      result.catch(() => this.results.get(name) === result && this.results.delete(name));
    }
    return result;
  }

  /** Makes ready what an app without network asks first. */
  async prepare(): Promise<void> {
    for (const name of ['fields/by_view', 'fields/field_by_name', 'actions/by_view']) await this.query(name);
  }

  /** Documents have changed. */
  forget(design = '') {
    for (const name of [...this.results.keys()]) if (name.startsWith(design)) this.results.delete(name);
  }

  /**
   * The engine is slow to start on a phone. It isn't needed where there are no documents, nor for those that it has
   * been over before.
   */
  private async run(name: string): Promise<ViewRow[]> {
    const [design, view] = name.split('/') as [string, string];
    const [{ views, _rev }, { rows: found }] = await Promise.all([
      read_document<Design>(this.db, `_design/${design}`),
      this.db.allDocs(ids_of(design)),
    ]);
    // Without the function, the structure has not come yet.
    if (!views?.[view] || !found.length) return [];
    const state = [_rev, ...found.map(({ value }) => value?.rev.slice(0, 12))].join();
    const kept_as = `view_rows:${name}`;
    const kept = await read_document<KeptRows>(this.db, kept_as);
    if (kept.state === state && kept.rows) return kept.rows;
    const rows = await this.map(design, String(views[view].map));
    // Another query may have been faster.
    await this.db.put({ ...kept, _id: kept_as, no_sync_: true, state, rows }).catch(() => {});
    return rows;
  }

  private async map(design: string, map: string): Promise<ViewRow[]> {
    const script = compile_script(map_script(map), ['documents']);
    const documents = await documents_of(this.db, design);
    const rows: ViewRow[] = [];
    for (let from = 0; from < documents.length; from += at_once) {
      const part = await script.run(JSON.stringify(documents.slice(from, from + at_once)));
      rows.push(...JSON.parse(String(part)));
    }
    return rows;
  }
}
