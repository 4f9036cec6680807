import type { Values } from '../http.ts';
import { without_empty_lists } from './empty-lists.ts';
import type { OtherWay, OtherWays } from './index.ts';

// For the developers' tools, some servers send null for an empty list, and only what has changed.

const root_with_nulls = (root: Values) => ({
  label: null,
  alias: null,
  refs: null,
  import_name: null,
  package_kind: null,
  status: null,
  ...root,
  symbols: root.symbols.length
    ? root.symbols.map((symbol: Values) => ({ ...symbol, signature: null, is_classmethod: null }))
    : null,
  files: root.files.length ? root.files : null,
});

const only =
  (...names: string[]): OtherWay =>
  answer =>
    Object.fromEntries(names.filter(name => name in answer).map(name => [name, answer[name]]));

/** Some servers send null as the content of an empty file. */
const content: OtherWay = answer => ({ ...answer, content: answer.content || null });

const prefixes = [
  'portal-models',
  'portal-views',
  'transformer',
  'report-package',
  'scenario-package',
  'package',
];
const of_packages = (path: string, change: OtherWay): OtherWays =>
  Object.fromEntries(
    prefixes.map(prefix => {
      const [method, endpoint] = path.split(' ');
      return [`${method} /${prefix}/:package${endpoint}`, change];
    }),
  );

export const builder: OtherWays = {
  'GET /dev-workspace/index': ({ models, packages }) => ({
    models: models.map(root_with_nulls),
    packages: packages.map(root_with_nulls),
  }),
  'GET /dev-workspace/status': without_empty_lists,
  'GET /dev-workspace/search': without_empty_lists,
  ...of_packages('GET /files', without_empty_lists),
  ...of_packages('GET /file', content),
  ...of_packages('GET /file_at', content),
  ...of_packages('GET /history', without_empty_lists),
  'GET /scenario-package/:package/runs': without_empty_lists,
  'GET /report-package/:package/sections': without_empty_lists,
  'GET /report-package/:package/i18n': without_empty_lists,
  'GET /app_center/apps/:uuid/completeness': without_empty_lists,
  'GET /app_center/apps/:uuid/changelog/:version': without_empty_lists,
  'GET /app_center/apps/:uuid/conflicts': without_empty_lists,
  'POST /app_center/apps/:uuid/update_from_local': only('versions'),
  'POST /app_center/apps/:uuid/pull': only('sync', 'pull_result'),
  'GET /role/:id/editor': without_empty_lists,
  'POST /role/:id/editor': without_empty_lists,
  'GET /role/:id/views': without_empty_lists,
  'GET /ai/teams/blank': without_empty_lists,
  'GET /ai/teams/:id/editor': without_empty_lists,
  'POST /ai/teams/:id/save': without_empty_lists,
  'POST /ai/teams/preview': without_empty_lists,
  'POST /view_handler/computed/:id/run': without_empty_lists,
};
