import { createHash } from 'node:crypto';
import type { Values } from '../http.ts';
import type { Db } from './db.ts';
import { type Domain, folded, matcher, type Read } from './domain.ts';
import type { Row } from './model.ts';

export interface Search {
  model: string;
  company: number;
  /** A row must match all of them. */
  domains: Domain[];
  text?: string;
  order?: [field: string, direction: string][];
}

export function search(db: Db, { model: name, company, domains, text, order = [] }: Search): Row[] {
  const model = db.model(name);
  const tests = domains.map(domain => matcher(domain, db.today));
  const words = folded(text).split(/\s+/).filter(Boolean);
  const readable = Object.entries(model?.fields ?? {})
    .filter(([, field]) => field.searchable && !field.back)
    .map(([field]) => field);
  const rows = db.all(name).filter(row => {
    if (model?.by_company && row.company !== company) return false;
    if (!tests.every(test => test(read(db, name, row)))) return false;
    if (!words.length) return true;
    const all = folded(
      [db.rec_name(name, row), ...readable.map(field => shown(db, name, row, field))].join(' '),
    );
    return words.every(word => all.includes(word));
  });
  return sorted(db, name, rows, order);
}

const read =
  (db: Db, name: string, row: Row): Read =>
  (path, as_text) =>
    as_text ? shown(db, name, row, path) : db.value(name, row, path);

/** A value as the user sees it: the name of a linked record, the label of an option. */
export function shown(db: Db, name: string, row: Values, path: string): unknown {
  const value = db.value(name, row, path);
  const field = db.model(name)?.fields[path];
  if (field?.target) {
    const ids = Array.isArray(value) ? value : [value];
    return ids.map(id => db.rec_name(field.target!, db.get(field.target!, id))).join(', ');
  }
  const option = field?.selection_options?.find?.((each: Values) => each.value === value);
  return option?.label ?? value;
}

const collator = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

export function sorted(db: Db, name: string, rows: Row[], order: [string, string][]): Row[] {
  if (!order.length) return rows;
  const keys = new Map(rows.map(row => [row, order.map(([path]) => shown(db, name, row, path) ?? null)]));
  const compare = (a: unknown, b: unknown) => {
    if (a === b) return 0;
    if (a === null || a === '') return 1;
    if (b === null || b === '') return -1;
    return typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b));
  };
  return [...rows].sort((a, b) => {
    for (const [index, [, direction]] of order.entries()) {
      const [x, y] = [keys.get(a)![index], keys.get(b)![index]];
      const empty = x === null || x === '' || y === null || y === ''; // empty values come last in both directions
      const result = compare(x, y) * (String(direction).toUpperCase() === 'DESC' && !empty ? -1 : 1);
      if (result) return result;
    }
    // Rows with equal values are sorted by id, in the same direction: the newest first in a descending list.
    return order[0]![1] === 'DESC' ? b.id - a.id : a.id - b.id;
  });
}

export interface GroupPart {
  value: unknown;
  /** Finds the rows of this group. */
  domain: Domain;
  rows: Row[];
  /** Set for dates, which are grouped by month. */
  grain?: 'Month';
}

/** Groups rows by the value of a field. Groups and rows keep the order of `rows`. */
export function partition(db: Db, name: string, rows: Row[], field: string): GroupPart[] {
  const type = db.model(name)?.fields[field]?.type ?? '';
  const dated = type === 'date' || type === 'datetime';
  const found = new Map<string, GroupPart>();
  for (const row of rows) {
    let value = db.value(name, row, field) ?? null;
    if (value === '') value = null;
    const month = dated && value ? String(value).slice(0, 7) : undefined;
    const key = month ?? JSON.stringify(value);
    const group = found.get(key);
    if (group) group.rows.push(row);
    else if (month) {
      const [first, last] = month_of(month, type);
      const domain = [
        [field, '>=', first],
        [field, '<=', last],
      ];
      found.set(key, { value: first, domain, rows: [row], grain: 'Month' });
    } else found.set(key, { value, domain: [[field, '=', value]], rows: [row] });
  }
  return [...found.values()];
}

/** The id of a group's row: a text, so that it never equals a record's id. It depends on all `parts`. */
export const group_id = (parts: unknown[]): string =>
  `group-${createHash('sha1').update(JSON.stringify(parts)).digest('hex').slice(0, 12)}`;

/** One row for each value of a field, as a grouped list shows them. */
export function groups(db: Db, name: string, rows: Row[], field: string, scope: unknown): Values[] {
  return partition(db, name, rows, field).map(({ value, domain, rows: { length }, grain }) => ({
    id: group_id([scope, field, value]),
    [field]: value,
    _childs_domain: domain,
    _grouped_by: field,
    _group_count: length,
    ...(grain && { _time_grain: { [field]: { name: grain } } }),
  }));
}

function month_of(month: string, type: string): [string, string] {
  const [year, number] = month.split('-').map(Number) as [number, number];
  const last = new Date(Date.UTC(year, number, 0)).toISOString().slice(0, 10);
  return type === 'date' ? [`${month}-01`, last] : [`${month}-01 00:00:00`, `${last} 23:59:59`];
}
