/*
 * Gives the answers of the developers' tools the form with nulls and errors. Most paths get two
 * passes, one that puts an `error` on rows and one that turns empty lists into null; the others
 * get null members or are cut down to a few. `in_their_way` finds a change by method and route
 * pattern, so a key here must equal the route's pattern to the letter, or the change is silently
 * skipped.
 */
import type { Values } from '../http.ts';
import { with_null_lists } from './empty-lists.ts';
import type { OtherWay, OtherWays } from './index.ts';

// For the developers' tools, some servers send null for an empty list, and only what has changed. Each row may have an
// `error`, such as the one of its last run.

function with_errors(part: any): any {
  if (!part || typeof part !== 'object') return part;
  // Objects directly in a list count as rows. The row is spread after the default, so an `error`
  // of its own wins: { runs: [{ id: 1 }] } becomes { runs: [{ error: 'It failed once', id: 1 }] }.
  if (Array.isArray(part))
    return part.map(row =>
      row && typeof row === 'object' ? { error: 'It failed once', ...with_errors(row) } : row,
    );
  return Object.fromEntries(Object.entries(part).map(([name, value]) => [name, with_errors(value)]));
}
/**
 * If the whole answer is an empty list it stays one, since only lists that are members of an
 * object become null.
 */
const with_nulls_and_errors: OtherWay = answer => with_null_lists(with_errors(answer));

/**
 * The nulls come before `...root` so that they only fill gaps, while `symbols` and `files` come
 * after it to replace the root's own lists.
 */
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

/**
 * Names that the answer lacks are left out instead of being sent as null.
 */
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
/**
 * Makes one entry per prefix: 'GET /file' leads to 'GET /portal-models/:package/file', 'GET
 * /package/:package/file' and so on. The path needs exactly one space, between method and
 * endpoint.
 */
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
  'GET /dev-workspace/status': with_nulls_and_errors,
  'GET /dev-workspace/search': with_nulls_and_errors,
  ...of_packages('GET /files', with_nulls_and_errors),
  ...of_packages('GET /file', content),
  ...of_packages('GET /file_at', content),
  ...of_packages('GET /history', with_nulls_and_errors),
  'GET /scenario-package/:package/runs': with_nulls_and_errors,
  'GET /report-package/:package/sections': with_nulls_and_errors,
  'GET /report-package/:package/i18n': with_nulls_and_errors,
  'GET /app_center/apps/:uuid/completeness': with_nulls_and_errors,
  'GET /app_center/apps/:uuid/changelog/:version': with_nulls_and_errors,
  'GET /app_center/apps/:uuid/conflicts': with_nulls_and_errors,
  'POST /app_center/apps/:uuid/update_from_local': only('versions'),
  'POST /app_center/apps/:uuid/pull': only('sync', 'pull_result'),
  'GET /role/:id/editor': with_nulls_and_errors,
  'POST /role/:id/editor': with_nulls_and_errors,
  'GET /role/:id/views': with_nulls_and_errors,
  'GET /ai/teams/blank': with_nulls_and_errors,
  'GET /ai/teams/:id/editor': with_nulls_and_errors,
  'POST /ai/teams/:id/save': with_nulls_and_errors,
  'POST /ai/teams/preview': with_nulls_and_errors,
  'POST /view_handler/computed/:id/run': with_nulls_and_errors,
};
