import type { Db } from '../db/db.ts';
import { package_kinds } from './kinds.ts';
import { Package } from './package.ts';

/** Higher ids belong to the code of agent tools and computed views, which has no record of its own. */
const first_linked = 1000;

/** The code packages of all records. A package is created when it is first read. */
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
