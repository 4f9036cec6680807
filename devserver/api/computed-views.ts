/*
 * Creates views whose rows are computed by code, and runs them for their designer. `create` stores
 * the view's row and lets its model finish the setup. `run` computes the rows and compares their
 * keys with the view's fields, so the designer sees where the two differ.
 */
import { type Call, not_found, Refusal, structured, type Values } from '../http.ts';
import { computed_rows, computed_view } from '../packages/made-views.ts';
import { routes } from '../router.ts';

const known_fields = ['name', 'title', 'type', 'transformer_apply_modifiers', 'role_parent'];

function create({ world, args }: Call) {
  // The new record comes under the key `-1`, and the reply uses the same key for it.
  const values = structured<Values>(args.values, {})['-1'] ?? {};
  if (!values.title) throw new Refusal(400, 'A view needs a title');
  // Keeps known fields only; those that are missing become null.
  const kept = Object.fromEntries(known_fields.map(name => [name, values[name] ?? null]));
  const row = world.db.insert('portal.computed.view', kept);
  // Runs after the insert, since the hook gets the stored row with its id. The reply reads the row
  // after that.
  world.db.model('portal.computed.view')?.created?.(row);
  return { '-1': { id: row.id, name: row.name } };
}

/**
 * Sorts a value into one of four types: 3 is an integer, 3.5 a float, and null or text is char.
 */
const type_of = (value: unknown) => {
  if (typeof value === 'boolean') return 'boolean';
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'float';
  return 'char';
};

function run({ world, params, args }: Call) {
  const view = computed_view(world, params.id);
  if (!view) throw not_found('No such view');
  const { rows, error, traceback } = computed_rows(world, params.id);
  const calls = [args.data_query && 'data', args.count_query && 'count'].filter(Boolean);
  // A failed computation is an ordinary reply with its traceback, not a refusal, so the editor can
  // show it.
  if (error) return { success: false, error, traceback, calls };
  // Maps each key to its value in the last row that has it. If `a` is 1 and then 2.5, its inferred
  // type is float.
  const keys = new Map(rows.flatMap(row => Object.entries(row)).filter(([key]) => key !== 'id'));
  const fields = view.fields.map(({ name }) => name);
  // Compares both ways: rows with `a` and `b` and fields `b` and `c` report `a` as a key without a
  // field and `c` as a field without a key.
  const contract = {
    keys_without_field: [...keys]
      .filter(([key]) => !fields.includes(key))
      .map(([key, value]) => ({ key, inferred: type_of(value) })),
    fields_without_key: fields.filter(field => !keys.has(field)).map(field => ({ field })),
    type_hints: [],
  };
  // A sample that is missing, zero or no number means 20 rows. The contract above still covers all
  // rows.
  return { success: true, rows: rows.slice(0, Number(args.sample) || 20), calls, contract };
}

export const computed_view_routes = routes({
  'POST /view_handler/wizards/new_computed_view': create,
  'POST /view_handler/computed/:id/run': run,
});
