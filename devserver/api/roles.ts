/*
 * Lets designers edit the menus of roles, finds views to add to them and shows which role has
 * which view. Menu entries and plain grants share the table portal.role.line: rows of type 'line'
 * are grants, and the others are nodes of the menu. Reading, previewing and saving a menu start
 * with role_of, which checks the user and finds the role. A save answers with the same structure
 * that the editor reads, built by editor_of from the rows as they are after the changes.
 */
import type { Row } from '../db/model.ts';
import { type Call, not_found, Refusal, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { views } from '../views/index.ts';
import type { World } from '../world.ts';

/**
 * Compares strictly, so callers turn a role id from the path, which is text, into a number first.
 */
const lines_of = ({ db }: World, role: number) =>
  db.all('portal.role.line').filter(line => line.role === role);

function role_of({ world, session, params }: Call): Row {
  // The user is checked before the role is looked up, so others get the same refusal whether or
  // not the role exists.
  if (!session.user.designer) throw new Refusal(400, 'Only designers may change roles');
  const role = world.db.get('portal.role', params.id);
  if (!role) throw not_found('No such role');
  return role;
}

function editor_of(world: World, role: Row): Values {
  const lines = lines_of(world, role.id);
  // Any line that names the view counts, be it a menu node or a plain grant.
  const granted = (view: number) => lines.find(line => line.view?.id === view)?.id ?? null;
  const linked = [2, 3, 4].map(id => ({ line: granted(id), view: { id } }));
  return {
    role: {
      id: role.id,
      name: role.name,
      sequence: role.sequence,
      custom_home_view: role.custom_home_view ?? null,
      readonly: !!role.is_fixed,
    },
    nodes: lines.filter(({ type }) => type !== 'line').map(({ role: _role, ...node }) => node),
    supporting: lines
      .filter(({ type }) => type === 'line')
      .map(({ id, view }) => ({ id, view, linked: true })),
    linked: Object.fromEntries(linked.map(entry => [`view_${entry.view.id}`, entry])),
  };
}

/** Saves the menu of a role. New entries carry temporary ids, which others may name as their parent. */
function save_menu(call: Call) {
  const role = role_of(call);
  const { world, args } = call;
  const { db } = world;
  // Refused before the first write. Clients can tell from the readonly flag of editor_of.
  if (role.is_fixed) throw new Refusal(400, 'This role is managed elsewhere');
  const nodes = structured<Values[]>(args.nodes, []);
  const ids: { [name: string]: number } = {};
  for (const { id, ...node } of nodes) {
    // The role comes last, so a role named in the sent entry can't place it in another menu.
    const stored = { ...node, role: role.id };
    // A text id is temporary: if "n1" is stored as row 12, ids.n1 becomes 12. Any other id must
    // belong to a stored line, which is changed in place.
    if (typeof id === 'string') ids[id] = db.insert('portal.role.line', stored).id;
    else {
      const line = db.get('portal.role.line', id);
      if (!line) throw new Refusal(400, 'An entry is gone already');
      Object.assign(line, stored);
    }
  }
  // Parents wait until all entries are stored, because an entry may come before its parent in the
  // list. A parent that isn't a temporary id stays as it is.
  for (const line of lines_of(world, role.id)) if (ids[line.parent]) line.parent = ids[line.parent];
  for (const id of [...structured<number[]>(args.deleted, []), ...structured<number[]>(args.revoke, [])])
    db.remove('portal.role.line', id);
  // Grants get no parent and the type 'line', so editor_of lists them under supporting and not
  // among the nodes.
  for (const { view } of structured<Values[]>(args.grant, []))
    db.insert('portal.role.line', { role: role.id, type: 'line', view: { id: view }, parent: null });
  Object.assign(role, args.role);
  return { ...editor_of(world, role), saved: { ids } };
}

function find_views({ world, args, params }: Call) {
  const menu = [...views.values()].filter(({ place }) => place === 'menu');
  const all = menu.map(({ id, definition }) => ({
    id,
    name: definition.name,
    type: definition.type,
    visible_menu: true,
  }));
  if (!args.browse) {
    const used = lines_of(world, Number(params.id)).map(({ view }) => view?.id);
    // Without browse, the answer is at most five menu views that no line of this role names.
    return { suggested: all.filter(({ id }) => !used.includes(id)).slice(0, 5) };
  }
  const wanted = String(args.q ?? '').toLowerCase();
  const found = all.filter(
    view => view.name.toLowerCase().includes(wanted) && (!args.type || view.type === args.type),
  );
  const from = Number(args.offset) || 0;
  // The total is counted before the cut, so clients can page: offset 20 with limit 10 gives the
  // matches 21 to 30.
  return { results: found.slice(from, from + Number(args.limit)), total: found.length };
}

/**
 * Lines without a view, such as mere headings of a menu, add nothing to the list, because flatMap
 * drops the empty array.
 */
const matrix = (world: World) => ({
  rows: world.db
    .all('portal.role')
    .map(({ id, name }) => ({ id, name, views: lines_of(world, id).flatMap(({ view }) => view?.id ?? []) })),
});

export const role_routes = routes({
  'GET /role/groups': () => [{ id: 1, name: 'Office' }],
  'GET /role/icons': () => ({ records: [{ id: 1, name: 'cart' }], bundled: ['home'] }),
  'POST /role/new': ({ world, args }) => {
    if (!args.name) throw new Refusal(400, 'A role needs a name');
    return { id: world.db.insert('portal.role', { name: args.name, group: args.group, sequence: 99 }).id };
  },
  'GET /role/view_fields/:view': ({ world, params }) =>
    (world.designs.view(params.view)?.fields ?? []).map(({ name, description }) => ({ name, description })),
  'GET /role/view_actions/:view': ({ world, params }) =>
    (world.designs.view(params.view)?.actions ?? []).map(({ id, name }) => ({ id, name })),
  'GET /role/:id/editor': call => editor_of(call.world, role_of(call)),
  'POST /role/:id/editor': save_menu,
  'GET /role/:id/views': find_views,
  'GET /role/:id/matrix': ({ world }) => matrix(world),
  'POST /role/:id/matrix': ({ world, args }) => {
    const { db } = world;
    const line = lines_of(world, Number(args.role)).find(({ view }) => view?.id === args.view_id);
    if (args.level === 'none' && line) db.remove('portal.role.line', line.id);
    // Levels other than 'none' all have the same effect here: a line is added if none was found
    // for the view.
    if (args.level !== 'none' && !line)
      db.insert('portal.role.line', {
        role: args.role,
        type: 'line',
        view: { id: args.view_id },
        parent: null,
      });
    return matrix(world);
  },
  'GET /role/:id/preview': call => ({
    user: { id: Number(call.args.user) || 1 },
    env: call.args.env,
    menu: editor_of(call.world, role_of(call)).nodes,
  }),
});
