import { type Call, not_found, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { translated, view_of } from '../views/index.ts';
import { wire } from './rows.ts';

function view_for({ args }: Call) {
  const view = view_of(args.view_id);
  if (!view) throw not_found('No such view');
  return view;
}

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

/** The fields that a record alone has: here one for every odd id, two for every even one. */
function extended_fields(call: Call) {
  const dynamic = view_for(call).fields.filter(field => field.type === 'dynamic_one2many');
  const count = Number(call.args.record) % 2 === 0 ? 2 : 1;
  return Object.fromEntries(
    dynamic.map(field => [
      field.id,
      Array.from({ length: count }, (_, index) => ({
        id: field.id * 10 + index,
        name: `extra_${index + 1}`,
        type: 'char',
        description: `Extra ${index + 1}`,
        visible: true,
      })),
    ]),
  );
}

function html({ world, args }: Call) {
  const open = world.db.all('sale').filter(sale => sale.state === 'draft').length;
  const ids = structured<unknown[]>(args.ids, []);
  return {
    content: `<h2>Welcome</h2><p>This company has <b>${open}</b> drafts of sales.</p><p><img id="1" alt="Sample"></p>${
      ids.length ? `<p>${ids.length} records chosen.</p>` : ''
    }`,
  };
}

export const view_routes = routes({
  'GET /view/definition': call => translated(view_for(call).definition, call.session.lang),
  'GET /view/fields': call => translated(view_for(call).fields, call.session.lang),
  'GET /view/actions': call => translated(view_for(call).actions, call.session.lang),
  'GET /view/widgets': call => translated(view_for(call).widgets, call.session.lang),
  'GET /view/default_values': defaults,
  'GET /view/extended_fields': extended_fields,
  'GET /view/render_html_content': html,
  'GET /view/record_log_timeline': () => [],
});
