/*
 * Answers what a form asks about one of its fields: the options of a relation, the records already
 * chosen, a stored file or a style. Requests name a field of a view design by id. `field_of` finds
 * it there, and `target_of` goes on to the linked model, which it reads from the database model
 * and not from the design; either throws not found when its step fails.
 */
import { type Domain, read_domain } from '../db/domain.ts';
import { search } from '../db/search.ts';
import { type Call, file, not_found, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { companion, read_fields } from './rows.ts';

function field_of({ world }: Call, id: unknown) {
  const found = world.designs.find('fields', id);
  if (!found) throw not_found('No such field');
  return { view: found.view, field: found.item };
}

function target_of(call: Call) {
  const { view, field } = field_of(call, call.args.id);
  const target = call.world.db.model(view.model)?.fields[field.name]?.target;
  if (!target) throw not_found('This field links to nothing');
  return { field, target };
}

/**
 * The options of a relation. Other fields of the form narrow them: only contacts of the chosen party. A field
 * that is still empty is sent as -1, which matches no record.
 */
function options(call: Call) {
  const { world, session, args } = call;
  const { field, target } = target_of(call);
  // Keeps the last part of the path and ignores the operator that was sent: `['sale.party', '=',
  // 7]` becomes `['party', '=', 7]`, and a list of values turns the operator into `in`.
  const keys = structured<[string, string, unknown][]>(args.search, []).map(
    ([path, , value]): Domain => [path.split('.').pop(), Array.isArray(value) ? 'in' : '=', value],
  );
  const rows = search(world.db, {
    model: target,
    company: session.company,
    domains: [...keys, read_domain(field.domain?.includes('{') ? '' : field.domain)],
  });
  return rows.map(row => companion(world, target, row.id, read_fields(field)));
}

function option_values(call: Call) {
  const { field, target } = target_of(call);
  // One id and a list take the same way: 5 gives [5], and [5, 6] stays as it is. Ids without a
  // companion are dropped below, so the answer can be shorter than the request.
  const ids = [structured<unknown>(call.args.ids, call.args.ids)].flat();
  return ids.map(id => companion(call.world, target, id, read_fields(field))).filter(Boolean);
}

function binary(call: Call) {
  const { world, args } = call;
  const { view, field } = field_of(call, args.field);
  const content = world.db.get(view.model, args.id)?.[field.name];
  if (!content?.data) throw not_found('No file');
  return file(content.name, content.type, Buffer.from(content.data, 'base64'));
}

export const field_routes = routes({
  'GET /field/field_options': options,
  'GET /field/get_option_values': option_values,
  'GET /field/field_category_options': ({ world }) =>
    world.db.all('tag').map(({ id }) => companion(world, 'tag', id)),
  'GET /field/binary_value': binary,
  'GET /field/conditional_style': ({ args }) => {
    // The first value alone decides. Without data it is undefined, which becomes NaN, is not below
    // 0 and gets no style.
    const [value] = Object.values(structured<Values>(args.data, {}));
    return Number(value) < 0 ? { color: '#b3261e' } : {};
  },
});
