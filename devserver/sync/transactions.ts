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

/** Remembers the real ids of new records. Child rows are created in the order of the request. */
function note_ids(ids: Map<number, number>, sent: Values, saved: Values) {
  if (sent.id < 0) ids.set(sent.id, saved.id);
  for (const [name, rows] of Object.entries(sent)) {
    if (!Array.isArray(rows) || !Array.isArray(saved[name])) continue;
    const known = new Set(rows.map(row => row?.id));
    const made: number[] = rows.map(row => row?.id).filter(id => id < 0);
    const real = saved[name].filter((id: number) => !known.has(id)).sort((a: number, b: number) => a - b);
    for (const [at, id] of made.entries()) ids.set(id, real[at]);
  }
}

/**
 * Runs a write that was made offline, and gives the new status of its document. It runs as the owner of the
 * database, whatever user the document names.
 */
export async function carry_out(
  world: World,
  user: User,
  ids: Map<number, number>,
  transaction: Values,
): Promise<Values> {
  const args = with_real_ids(transaction.args, ids);
  const path = String(transaction.path).replace(/^\/app\/v1/, '');
  try {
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
    note_ids(ids, Object.values(transaction.args.values)[0] as Values, row);
    const shown = [...views.values()].find(view => view.model === args.model && is_offline(view, user));
    return { status: 'done', ...(shown && { update_records: { view: shown.id, ids: [row.id] } }) };
  } catch (error) {
    if (error instanceof Refusal) return { status: 'refused', error: error.body.error };
    throw error;
  }
}
