import { folded, with_few_accents } from '../../expr/common/accents';
import { is_set } from '../../expr/common/is-set';
import { dated_as } from '../../expr/field-types';
import type { Domain } from '../../expr/types';
import type { RecordValues, StoredRow } from '../../records/types';
import type { OfflineArgs } from '../../session/services';
import { is_lasting } from '../saves/lasting-ids';
import { not_searchable, shown } from './selectors';

/** Members of a copy that only the store uses. */
const own_members = ['_id', '_rev', 'model_', 'no_sync_', 'origin_transaction', 'related_transactions'];

export function as_row(copy: RecordValues): RecordValues {
  const row = { ...copy };
  for (const name of own_members) delete row[name];
  return row;
}

/** False for an unknown field. */
type FieldType = string | false | undefined;

/** The rows in which the user sees every word of the text. */
export function with_text(rows: readonly StoredRow[], text: unknown): readonly StoredRow[] {
  const words = folded(text).split(/\s+/).filter(Boolean);
  if (!words.length) return rows;
  return rows.filter(row => {
    const seen = folded(readable(row));
    return words.every(word => seen.includes(word));
  });
}

function readable(row: RecordValues): string {
  const texts: unknown[] = [];
  for (const [name, value] of Object.entries(row)) {
    if (own_members.includes(name)) continue;
    if (name.endsWith('.')) texts.push(shown(row, name.slice(0, -1)));
    else if (typeof value === 'string') texts.push(value);
  }
  return texts.join(' ');
}

const collator =
  typeof Intl === 'object' && Intl.Collator
    ? new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
    : { compare: (one: string, other: string) => (one < other ? -1 : one === other ? 0 : 1) };

/** Sorts by age. Records that only this device has are the newest, although their ids are the lowest. */
export const by_age = (one: StoredRow, other: StoredRow) =>
  Number(is_lasting(one.id)) - Number(is_lasting(other.id)) || one.id - other.id;

/** Sorts by what the user sees, with empty values last and equal rows by id. Without an order the rows stay. */
export function in_order(rows: readonly StoredRow[], order: OfflineArgs['order']): StoredRow[] {
  const wanted = Array.isArray(order) ? order : [];
  if (!wanted.length) return [...rows];
  const newest_first = String(wanted[0][1]).toUpperCase() === 'DESC';
  const keyed = rows.map(row => ({ row, keys: wanted.map(([path]) => shown(row, path)) }));
  keyed.sort((one, other) => {
    for (const [at, [, direction]] of wanted.entries()) {
      const [left, right] = [one.keys[at], other.keys[at]];
      if (!is_set(left) || !is_set(right)) {
        if (is_set(left) !== is_set(right)) return is_set(left) ? -1 : 1;
        continue;
      }
      const numbers = typeof left === 'number' && typeof right === 'number';
      const difference = numbers
        ? left - right
        : collator.compare(with_few_accents(String(left)), with_few_accents(String(right)));
      if (difference) return String(direction).toUpperCase() === 'DESC' ? -difference : difference;
    }
    return newest_first ? by_age(other.row, one.row) : by_age(one.row, other.row);
  });
  return keyed.map(({ row }) => row);
}

function page_of<T>(rows: readonly T[], { limit, offset }: OfflineArgs): T[] {
  const from = Number(offset) || 0;
  return is_set(limit) ? rows.slice(from, from + Number(limit)) : rows.slice(from);
}

/** The rows of a list. With `group_by`, there is one row for each group of the next level. */
export function listed(found: readonly StoredRow[], args: OfflineArgs, type_of: (name: string) => FieldType) {
  const rows = in_order(found, args.order);
  const names = Array.isArray(args.group_by) ? args.group_by : [];
  const opened = args.current_grouping ? names.indexOf(args.current_grouping) : -1;
  const grouping = names[opened + 1];
  // An opened group is given as a whole. `limit` and `offset` count groups, not the rows inside them.
  const page = opened < 0 ? args : {};
  if (!grouping) return page_of(rows, page).map(as_row);
  if (found.length && !found.some(row => Object.hasOwn(row, grouping))) throw not_searchable(grouping);
  const scope = JSON.stringify(opened < 0 ? [] : args.search);
  return page_of(groups(rows, grouping, type_of(grouping), scope), page);
}

/** The row of a group. Its id is a text that no record has, and that differs below each parent group. */
interface GroupRow {
  id: string;
  _group_count: number;
  [name: string]: unknown;
}

function groups(rows: readonly StoredRow[], name: string, type: FieldType, scope: string): GroupRow[] {
  const dated = !!dated_as(type);
  const found = new Map<string, GroupRow>();
  for (const row of rows) {
    const value = Object.hasOwn(row, name) && is_set(row[name]) ? row[name] : null;
    const month = dated && value ? String(value).slice(0, 7) : undefined;
    const key = month ?? JSON.stringify(value);
    const known = found.get(key);
    if (known) {
      known._group_count++;
      continue;
    }
    const domain: Domain = month ? days_of(name, month, type) : [[name, '=', value]];
    found.set(key, {
      id: `group-${name}-${key}-${scope}`,
      [name]: month ? `${month}-01` : value,
      ...(`${name}.` in row && { [`${name}.`]: row[`${name}.`] }),
      _childs_domain: domain,
      _grouped_by: name,
      _group_count: 1,
      ...(month && { _time_grain: { [name]: { name: 'Month' } } }),
    });
  }
  return [...found.values()];
}

function days_of(name: string, month: string, type: FieldType): Domain {
  const [year, number] = month.split('-').map(Number) as [number, number];
  const last = new Date(Date.UTC(year, number, 0)).toISOString().slice(0, 10);
  const [from, to] = dated_as(type) === 'date' ? ['', ''] : [' 00:00:00', ' 23:59:59'];
  return [
    [name, '>=', `${month}-01${from}`],
    [name, '<=', `${last}${to}`],
  ];
}
