/*
 * Answers GET requests about a single view. A handler that needs the view resolves it through
 * view_for first, so an unknown view_id ends as "not found" before any other work. Descriptions go
 * out in the session's language, while default values and extended fields are built from the model
 * that the view names. The timeline route needs no view and answers with an empty list.
 */
import { type Call, not_found, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { translated } from '../views/index.ts';
import { page_of } from './pages.ts';
import { wire } from './rows.ts';

function view_for({ args, world }: Call) {
  const view = world.designs.view(args.view_id);
  if (!view) throw not_found('No such view');
  return view;
}

/**
 * Designers get a copy with the access flags added. Spreading into a new object keeps the flags
 * out of the view's own definition, which other users' requests read as well.
 */
function definition(call: Call) {
  const { definition } = view_for(call);
  const access = { view_edition: true, new_field: true };
  const described = call.session.user.designer ? { ...definition, view_edition_access: access } : definition;
  return translated(described, call.session.lang);
}

/**
 * The model may propose values for fields that this view lacks, so only names found among
 * view.fields go through wire. A model without defaults gives one empty object, still inside a
 * list.
 */
function defaults(call: Call) {
  const { world, session } = call;
  const view = view_for(call);
  const model = world.db.model(view.model);
  const values = model?.defaults?.({ db: world.db, session }) ?? {};
  const shown: Values = {};
  for (const name of Object.keys(values))
    if (view.fields.some(field => field.name === name))
      Object.assign(shown, wire(world, view.model, values, name));
  return [shown];
}

/** The additional fields of a single record: one if its id is odd, two if it is even, and none if the record is new. */
function extended_fields(call: Call) {
  const view = view_for(call);
  const id = Number(call.args.record);
  // A missing or non-numeric record becomes NaN, which fails the comparison and counts as new. Id
  // 7 gives 2 - 1 = 1 and id 8 gives 2 - 0 = 2.
  const count = id > 0 ? 2 - (id % 2) : 0;
  const described = Object.entries(call.world.db.model(view.model)?.fields ?? {});
  // The answer is keyed by the id of each dynamic_one2many field. With at most two entries per
  // field, field 12 yields the ids 120 and 121, which can't meet those of field 13.
  return Object.fromEntries(
    view.fields
      .filter(({ type }) => type === 'dynamic_one2many')
      .map(field => [
        field.id,
        described
          .filter(([, { part_of }]) => part_of === field.name)
          .slice(0, count)
          .map(([name, { part_of, ...more }], index) => ({
            id: field.id * 10 + index,
            name,
            visible: true,
            ...more,
          })),
      ]),
  );
}

export const view_routes = routes({
  'GET /view/definition': definition,
  'GET /view/fields': call => translated(view_for(call).fields, call.session.lang),
  'GET /view/actions': call => translated(view_for(call).actions, call.session.lang),
  'GET /view/widgets': call => translated(view_for(call).widgets, call.session.lang),
  'GET /view/default_values': defaults,
  'GET /view/extended_fields': extended_fields,
  'GET /view/render_html_content': call => ({ content: page_of(call, view_for(call).key) }),
  'GET /view/record_log_timeline': () => [],
});
