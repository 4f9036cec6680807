import type { Db } from '../db/db.ts';
import { package_kinds } from './kinds.ts';
import { Package } from './package.ts';

/** Links from agent tools and computed views lead to packages without a record of their own. */
const first_linked = 1000;

/** The code of all records. A package is made when it is first asked for. */
export class Packages {
  private readonly made = new Map<string, Package>();

  constructor(private readonly db: Db) {}

  find(prefix: string, id: unknown): Package | undefined {
    const key = `${prefix}/${Number(id)}`;
    const kept = this.made.get(key);
    const kind = package_kinds.get(prefix);
    if (kept || !kind) return kept;
    const record = this.db.get(kind.model, id);
    const is_linked = prefix === 'transformer' && Number(id) > first_linked;
    if (!record && !is_linked) return;
    const fresh = new Package(kind.files(record ?? {}));
    this.made.set(key, fresh);
    return fresh;
  }
}
