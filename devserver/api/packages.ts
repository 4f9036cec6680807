/*
 * Builds the HTTP routes for reading, changing, running and versioning packages of code.
 * `package_routes` turns a table of handlers into routes under one prefix and looks the package up
 * first, so a handler works with one that exists. The `common` table is mounted under every prefix
 * in `package_kinds`, while `code_routes` adds what belongs to a single kind.
 */
import { type Call, not_found, Refusal, type Values } from '../http.ts';
import { package_kinds } from '../packages/kinds.ts';
import type { Package } from '../packages/package.ts';
import { run_code, run_tests } from '../packages/run.ts';
import { pdf } from '../pdf.ts';
import { type Handler, type Route, routes } from '../router.ts';

type PackageHandler = (code: Package, call: Call) => unknown;

/** Routes of one kind of package, such as `/report-package/3/files`. Handlers are given the package. */
export function package_routes(prefix: string, table: { [name: string]: PackageHandler }): Route[] {
  const entries = Object.entries(table).map(([entry, work]): [string, Handler] => {
    // With the prefix report-package, the entry `GET /file` becomes `GET
    // /report-package/:package/file`.
    const [method, path] = entry.split(' ');
    const handler = async (call: Call) => {
      const code = call.world.packages.find(prefix, call.params.package);
      if (!code) throw not_found('No such package');
      // Clients take a response without a body for a failure.
      return (await work(code, call)) ?? {};
    };
    return [`${method} /${prefix}/:package${path}`, handler];
  });
  return routes(Object.fromEntries(entries));
}

/** Runs the package's main file. */
function run(code: Package): Values {
  // The first name found wins, so methods.py is run only in a package without main.py.
  const main = ['main.py', 'methods.py', '__init__.py'].find(path => code.files.has(path));
  return main ? run_code(code.text(main)) : { success: false, error: 'There is nothing to run' };
}

function test_and_note(code: Package): Values {
  const report = run_tests(code);
  const status = report.success ? 'passed' : 'failed';
  // `message` carries the error text whatever the result, but `error` is set just for the result
  // error, so a plain failure lacks that key.
  const results = report.tests.map(({ test, result, error }: Values) => ({
    case: test,
    passed: result === 'pass',
    ...(result === 'error' && { error }),
    message: error,
  }));
  // The newest run comes first. The list is kept on the package, is made at the first run, and is
  // what `GET /runs` of a scenario package returns.
  (code.extra.runs ??= []).unshift({ status, summary: report.summary, results });
  return report;
}

function preview(code: Package, { args }: Call): Values {
  // With no file asked for and neither default present, the name is undefined and the check below
  // answers with an error.
  const file = args.file || ['blocks.html', 'styles.css'].find(path => code.files.has(path));
  if (!code.files.has(file)) return { error: `No file ${file}` };
  const text = code.text(file);
  const html = file.endsWith('.css') ? `<style>${text}</style><h1>Heading</h1>` : text;
  if (args.format !== 'pdf') return { html };
  // A style block goes together with its content, while other tags go alone and leave their text.
  // The s flag lets a block span lines. `<style>h1{}</style><h1>Heading</h1>` leaves Heading.
  const lines = html.replace(/<style>.*<\/style>|<[^>]*>/gs, '').split('\n');
  return { pdf: `data:application/pdf;base64,${pdf(lines).toString('base64')}` };
}

const common: { [name: string]: PackageHandler } = {
  'GET /files': code => code.list(),
  'GET /file': (code, { args }) => code.read(args.path),
  'PUT /file': (code, { args }) => code.write(args.path, args.content, args.encoding),
  'DELETE /file': (code, { args }) => code.remove(args.path),
  'POST /file/move': (code, { args }) => code.move(args.from, args.to),
  'POST /folder': (code, { args }) => void code.folders.add(String(args.path)),
  'POST /run': run,
  'POST /test': test_and_note,
  'GET /history': code => ({
    commits: code.commits.map(({ sha, message, date }) => ({ sha, message, date })),
    has_uncommitted: code.has_uncommitted,
  }),
  'GET /commit/:sha': (code, { params }) => ({ diff: code.diff(params.sha) }),
  'POST /revert': (code, { args }) => {
    code.revert(args.sha);
    return { status: 'ok' };
  },
  'POST /commit': (code, { args }) => {
    if (!args.message) throw new Refusal(400, 'A commit needs a message');
    return { status: code.commit(args.message) };
  },
  'GET /file_at': (code, { args }) => {
    // Content that is absent from that commit and content that is not text both end as not found.
    const content = code.at(args.sha).tree.get(String(args.path));
    if (typeof content !== 'string') throw not_found('No such text then');
    return { content };
  },
  'GET /model_context': (_code, { path, params, world }) => {
    // One handler serves all kinds, so the prefix in the path decides: report packages get party,
    // models the name in their own record, and others an empty answer.
    if (path.startsWith('/report-package/')) return { model_name: 'party' };
    if (!path.startsWith('/portal-models/')) return {};
    return { model_name: world.db.get('portal.model', params.package)?.model_name };
  },
};

export const code_routes = [
  ...routes({ 'GET /scenario-package/env': () => ({ test_environment: true }) }),
  ...package_routes('package', { 'POST /preview': preview }),
  ...package_routes('scenario-package', { 'GET /runs': code => ({ runs: code.extra.runs ?? [] }) }),
];
export const common_package_routes = [...package_kinds.keys()].flatMap(prefix =>
  package_routes(prefix, common),
);
