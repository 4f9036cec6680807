import { dot } from '../data/samples.ts';
import { type Call, not_found, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { translated } from '../views/index.ts';
import { wire } from './rows.ts';

function view_for({ args, world }: Call) {
  const view = world.designs.view(args.view_id);
  if (!view) throw not_found('No such view');
  return view;
}

function definition(call: Call) {
  const { definition } = view_for(call);
  const access = { view_edition: true, new_field: true };
  const described = call.session.user.designer ? { ...definition, view_edition_access: access } : definition;
  return translated(described, call.session.lang);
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

const escaped = (value: unknown) =>
  String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;');

/** A page with a picture from the attachments, one of its own, and one whose file is gone. */
function html({ world, session, args }: Call) {
  const sales = structured<unknown[]>(args.ids, []).flatMap(id => world.db.get('sale', id) ?? []);
  const drafts = sales.filter(sale => sale.state === 'draft');
  const rows = drafts
    .slice(0, 5)
    .map(sale => {
      const party = world.db.rec_name('party', world.db.get('party', sale.party));
      return `<tr><td>${escaped(sale.number)}</td><td>${escaped(party)}</td><td>${escaped(sale.date)}</td></tr>`;
    })
    .join('');
  return {
    content: `<style>td{padding:6px 12px 6px 0;border-top:1px solid #e5e7eb}img{border-radius:8px}</style>
<img id="3" alt="The shop" width="1200">
<h2>Good morning, ${escaped(session.user.name)}</h2>
<p><b>${drafts.length}</b> sales are drafts. The latest of them:</p>
<table>${rows}</table>
<p><img src="${dot}" alt="A dot" width="16"> Open on Saturday until 14:00. <img id="999" alt="(no map)"></p>`,
  };
}

export const view_routes = routes({
  'GET /view/definition': definition,
  'GET /view/fields': call => translated(view_for(call).fields, call.session.lang),
  'GET /view/actions': call => translated(view_for(call).actions, call.session.lang),
  'GET /view/widgets': call => translated(view_for(call).widgets, call.session.lang),
  'GET /view/default_values': defaults,
  'GET /view/extended_fields': extended_fields,
  'GET /view/render_html_content': html,
  'GET /view/record_log_timeline': () => [],
});
