import type { Values } from '../http.ts';
import type { View } from '../views/build.ts';
import { view_of } from '../views/index.ts';
import type { World } from '../world.ts';
import { run_code } from './run.ts';

export const first_custom_view = 9000;

const views = new WeakMap<Values, View>();

/** A view that a developer has created in the editor of computed views. It starts without fields. */
export function computed_view(world: World, id: unknown): View | undefined {
  const row = world.db.get('portal.computed.view', id);
  if (!row) return;
  const { name, title, type } = row;
  let view = views.get(row);
  if (!view) {
    view = { id: row.id, key: `computed.${row.id}`, model: '', place: 'hidden' } as View;
    Object.assign(view, { definition: {}, fields: [], actions: [], widgets: [] });
    views.set(row, view);
  }
  const model = `computed.${row.id}`;
  const own = { id: row.id, key: view.key, name, title, type, model, data_origin: 'computed' };
  Object.assign(view.definition, own);
  return view;
}

/** A view that is drawn by a package's own component. */
function custom_view(world: World, id: number): View | undefined {
  const row = world.db.all('portal.custom.view').find(({ views: made }) => made.includes(id));
  const parties = view_of(10);
  if (!row || !parties) return;
  const { key, record_mode, name: title } = row;
  const definition = { id, key: `custom.${id}`, name: title, title, type: 'custom', model: parties.model };
  const custom_package = { id: row.id, key, record_mode };
  return { ...parties, id, place: 'hidden', definition: { ...definition, custom_package }, widgets: [] };
}

/** A view that a developer has created while the server runs. */
export const made_view = (world: World, id: unknown) =>
  Number(id) > first_custom_view ? custom_view(world, Number(id)) : computed_view(world, id);

/** Runs the function of a computed view. Gives the rows that it returns, or its error. */
export function computed_rows(
  world: World,
  id: unknown,
): { rows: Values[]; error?: string; traceback?: string } {
  const row = world.db.get('portal.computed.view', id);
  const code = world.packages.find('transformer', row?.source_transformer);
  const { success, result, error, traceback } = run_code(code?.text('main.py') ?? '');
  if (!success) return { rows: [], error, traceback };
  if (!Array.isArray(result)) return { rows: [], error: 'The function must return a list of rows' };
  return { rows: result.map((values, index) => ({ id: index + 1, ...values })) };
}
