import type { User } from '../data/users.ts';
import type { Values } from '../http.ts';
import type { Session } from '../world.ts';
import type { View } from './build.ts';
import { translated, views } from './index.ts';

/** An entry of the menu: the key of a view, or an object as clients read it, with keys for view ids. */
type Node = string | (Values & { childs?: Node[] });

const trading: Node[] = [
  'today',
  {
    id: 1,
    name: 'Sales and customers',
    bg_color: '#e4f0f1',
    text_color: '#15484e',
    childs: ['sale.list', 'sale.board', 'party.list', { id: 11, name: 'Papers', childs: ['document.list'] }],
  },
  {
    id: 2,
    name: 'Warehouse',
    childs: ['product.list', 'movement.list', 'delivery.calendar', 'delivery.plan'],
  },
  {
    id: 3,
    name: 'Work',
    childs: ['task.list', 'task.calendar', 'worklist', 'party.directory', 'work.board'],
  },
  {
    id: 4,
    name: 'Samples',
    childs: [
      'specimen.list',
      'home',
      {
        id: 41,
        name: 'Every kind of setting',
        view_id: 'machine.list',
        childs: [
          'machine.list',
          { type: 'view', view: 'machine.search', line: 1, key: 'search', icon: 2 },
          'machine.calendar',
          'machine.scale',
          'machine.board',
          'specimen.page',
        ],
      },
      {
        type: 'child_records',
        id: 42,
        name: 'Single machines',
        child_records_view: 'machine.search',
        child_records_action: { id: 50401 },
        child_records_rec_name: 'name',
      },
      'welcome',
      'inspection.list',
    ],
  },
];
const foods: Node[] = [
  { id: 5, name: 'Food business', childs: ['sale.list', 'product.list'] },
  'party.list',
  'document.list',
];
const warehouse: Node[] = ['movement.list', 'product.list', 'task.list', 'sale.list'];
const development: Node[] = [
  'dev_workspace',
  'app_manager',
  {
    id: 6,
    name: 'Editors',
    childs: [300, 301, 302, 303, 304, 305, 306, 307, 308].map(id => `code_list.${id}`),
  },
];

/** The menu for the user's role and company. */
function menu(session: Session): Node[] {
  if (session.role === 3) return [];
  if (session.role === 2) return warehouse;
  if (session.role === 4) return development;
  return session.company === 2 ? foods : trading;
}

const keys = (nodes: Node[]): string[] =>
  nodes.flatMap(node =>
    typeof node === 'string' ? [node] : [node.view ?? [], keys(node.childs ?? [])].flat(),
  );

const offline_models = new Set(['movement', 'product', 'sale', 'task']);
const offline_lines = new Set(['sale.line']);

/** Whether the user can open a view without a network. Devices keep the records of these views. */
export const is_offline = ({ model, place }: View, user: User) =>
  !!user.offline && (place === 'embedded' ? offline_lines : offline_models).has(model);

export const path_of = ({ key }: View) => `/${key.replace('.', '-')}`;

/** The outline of a view. Clients load its full description when they open it. */
function manifest(view: View, user: User): Values {
  const { definition, place } = view;
  const { id, key, name, title, type, model, icon } = definition;
  return {
    id,
    key,
    name,
    title,
    type,
    model,
    icon,
    visible_menu: place === 'menu',
    offline_master: is_offline(view, user) && definition.type === 'list',
    offline_available: is_offline(view, user),
    __manifest: true,
  };
}

export function menu_of(session: Session, environment: unknown) {
  const tree = menu(session);
  const by_key = new Map([...views.values()].map(view => [view.key, view]));
  const reachable = new Set(keys(tree));
  const routes = [...views.values()]
    .filter(view => {
      const { place, key, definition } = view;
      // Devices keep the lines of records only if they know the list that shows them.
      if (place === 'embedded') return is_offline(view, session.user) && reachable.size > 0;
      // A hidden view is sent if the menu leads to another view of its group, such as the list of a form.
      const members: number[] = definition.view_group ?? [];
      return (
        // Every user with a menu may open the plans of agents.
        (key === 'agent_plan' && reachable.size > 0) ||
        reachable.has(key) ||
        (place === 'hidden' && members.some(id => reachable.has(views.get(id)!.key)))
      );
    })
    .map(view => {
      // The list of products comes with its full description, because some servers send that at once.
      const route =
        view.key === 'product.list'
          ? { ...view.definition, ...manifest(view, session.user), __manifest: false }
          : manifest(view, session.user);
      return environment === 'web' ? { ...route, path: path_of(view) } : route;
    });

  const entry = (node: Node): unknown => {
    if (typeof node === 'string') return by_key.get(node)!.id;
    const { childs, view, view_id, child_records_view, ...more } = node;
    return {
      type: 'category',
      ...(more.name && { title: more.name }),
      ...(view && { view: entry(view) }),
      ...(view_id && { view_id: entry(view_id) }),
      ...(child_records_view && { child_records_view: by_key.get(child_records_view)!.definition }),
      ...more,
      ...(childs && { childs: childs.map(entry) }),
    };
  };
  return translated(
    { routes, tree: tree.map(entry), tree_breaks: [] as unknown[], custom_home_view: null },
    session.lang,
  );
}
