import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

/** Some servers send null for settings that the user doesn't have. */
const context = (given: Values): Values => ({
  ...given,
  active_groups: null,
  available_workspaces: null,
  allowed_file_types: null,
  max_file_size: null,
  max_file_size_mb: null,
  single_role: null,
});

/** In the menu, some servers send a view as an entry with an id of its own, not as the view's id. */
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
