import type { Designs } from '../designs.ts';
import type { Values } from '../http.ts';
import { type Model, type Row, to_many } from './model.ts';

/** The records of all models, in memory. */
export class Db {
  private readonly tables = new Map<string, Map<number, Row>>();
  private readonly last_ids = new Map<string, number>();
  /** The descriptions of all views. Designers edit them like records. */
  designs?: Designs;

  constructor(
    readonly models: Map<string, Model>,
    /** The day that the server takes for today. The dates of seeded records are counted from it. */
    readonly today: string,
  ) {
    for (const model of models.values())
      for (const values of model.seed(this)) this.insert(model.name, values);
  }

  model(name: unknown): Model | undefined {
    return this.models.get(String(name));
  }
  all(name: string): Row[] {
    const union = this.models.get(name)?.union;
    return union ? union(this) : [...(this.tables.get(name)?.values() ?? [])];
  }
  get(name: string, id: unknown): Row | undefined {
    if (this.models.get(name)?.union) return this.all(name).find(row => row.id === Number(id));
    return this.tables.get(name)?.get(Number(id));
  }

  insert(name: string, values: Values): Row {
    let table = this.tables.get(name);
    if (!table) this.tables.set(name, (table = new Map()));
    const id = (this.last_ids.get(name) ?? this.models.get(name)?.last_id ?? 0) + 1;
    this.last_ids.set(name, id);
    const row = { ...values, id };
    table.set(id, row);
    return row;
  }
  remove(name: string, id: number) {
    const model = this.models.get(name);
    for (const [field, { target, back }] of Object.entries(model?.fields ?? {}))
      if (target && back)
        for (const child of this.children(name, { id }, field)) this.remove(target, child.id);
    this.tables.get(name)?.delete(id);
  }

  /** Rows of a one-to-many field. Rows that the client is editing, in `row`, replace the stored ones. */
  children(name: string, row: Values, field: string): Row[] {
    const { target, back } = this.models.get(name)?.fields[field] ?? {};
    if (!target || !back) return [];
    const edited = row[field];
    if (Array.isArray(edited) && typeof edited[0] === 'object') return edited;
    return this.all(target).filter(child => child[back] === row.id);
  }

  rec_name(name: string, row: Values | undefined): string {
    const rec_name = this.models.get(name)?.rec_name;
    if (!row || !rec_name) return '';
    return typeof rec_name === 'function' ? rec_name(row, this) : String(row[rec_name] ?? '');
  }

  /** The value of a field or of a path such as "party.country". Every model has `rec_name`. */
  value(name: string, row: Values | undefined, path: string): unknown {
    if (!row) return null;
    const [head = '', ...rest] = path.replace(/^_parent_/, '').split('.');
    if (head === 'id' && !rest.length) return row.id;
    if (head === 'rec_name') return this.rec_name(name, row);
    const field = this.models.get(name)?.fields[head];
    if (!field) return row[head];
    const many = to_many.has(field.type);
    const own = field.compute
      ? field.compute(row, this)
      : field.back
        ? this.children(name, row, head).map(child => child.id)
        : row[head];
    if (!rest.length || !field.target) return own;
    const target = field.target;
    const follow = (id: unknown) => this.value(target, this.get(target, id), rest.join('.'));
    return many ? ((own as unknown[] | null) ?? []).map(follow) : follow(own);
  }
}
