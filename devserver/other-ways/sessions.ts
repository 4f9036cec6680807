import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

/** What the user has no value for is null. */
const context = (given: Values): Values => ({
  ...given,
  active_groups: null,
  available_workspaces: null,
  allowed_file_types: null,
  max_file_size: null,
  max_file_size_mb: null,
  single_role: null,
});

/** Views stand in the menu as lines of their own. */
const entry = (node: unknown): unknown => {
  if (typeof node === 'number') return { type: 'view', view: node, line: node + 5000, id: node + 5000 };
  const { childs, ...category } = node as Values;
  return { ...category, childs: childs?.map(entry) ?? null };
};

export const sessions: OtherWays = {
  'POST /auth/token': ({ token, context: values, couch_db }) => ({
    token,
    context: context(values),
    couch_db: couch_db.enabled ? couch_db : { enabled: false, database_name: null, token: null },
    superset: null,
  }),
  'GET /user/context': context,
  'POST /user/context/update': context,
  'GET /user/menu': menu => ({ ...menu, tree: menu.tree.map(entry) }),
};
