import { api_routes } from '../api/index.ts';
import type { User } from '../data/users.ts';
import { type Call, Refusal, type Values } from '../http.ts';
import { Router } from '../router.ts';
import { views } from '../views/index.ts';
import { is_offline } from '../views/menu.ts';
import type { World } from '../world.ts';

const business = new Router(api_routes);

/** Replaces the temporary ids that a device gave to new records by their real ids. */
function with_real_ids(value: any, ids: Map<number, number>): any {
  if (typeof value === 'number') return ids.get(value) ?? value;
  if (Array.isArray(value)) return value.map(item => with_real_ids(item, ids));
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [ids.get(Number(key)) ?? key, with_real_ids(item, ids)]),
  );
}

/** The rows that a record sends in its lists, and the rows in their lists. */
const rows_in = (record: Values): Values[] =>
  Object.values(record)
    .flatMap(value => (Array.isArray(value) ? value : []))
    .filter(row => row && typeof row === 'object')
    .flatMap(row => [row, ...rows_in(row)]);

/** What a device may call the records that it has created: by these ids, it names them in later transactions. */
export interface Named {
  records: Map<number, number>;
  /** New rows of lists. Only the transaction that creates them may name them. */
  rows: Set<number>;
}

/**
 * Runs a write that was made offline, and gives the new status of its document. It runs as the owner of the
 * database, whatever user the document names.
 */
export async function carry_out(
  world: World,
  user: User,
  named: Named,
  transaction: Values,
): Promise<Values> {
  const args = with_real_ids(transaction.args, named.records);
  const path = String(transaction.path).replace(/^\/app\/v1/, '');
  const [sent] = Object.values(transaction.args.values) as [Values];
  const rows = rows_in(sent).flatMap(({ id }) => (id < 0 ? [id] : []));
  try {
    if (rows.some(id => named.rows.has(id))) throw new Refusal(400, 'This line is not known');
    const { route, params } = business.find(transaction.type, path);
    const session = world.session_for(user, '', args);
    const call: Call = {
      method: transaction.type,
      path,
      params,
      args,
      headers: {},
      origin: '',
      world,
      session,
    };
    const saved: Values = (await route.handler(call)) as Values;
    const [row] = Object.values(saved);
    if (sent.id < 0) named.records.set(sent.id, row.id);
    for (const id of rows) named.rows.add(id);
    const shown = [...views.values()].find(view => view.model === args.model && is_offline(view, user));
    return { status: 'done', ...(shown && { update_records: { view: shown.id, ids: [row.id] } }) };
  } catch (error) {
    if (error instanceof Refusal) return { status: 'refused', error: error.body.error };
    throw error;
  }
}
