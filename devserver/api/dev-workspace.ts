/*
 * Serves the source code behind models and packages: it lists the code with its symbols, searches
 * it, tells what is uncommitted and commits it. Handlers work on a Root, which ties a database
 * record to the package that holds its code; `roots` makes them in bulk, and `find` makes one from
 * a kind and id in the request. A bad search, an empty commit message or an unknown model is
 * answered with an `error` value, while an unknown root is thrown as not found.
 */
import type { Row } from '../db/model.ts';
import { type Call, not_found, type Values } from '../http.ts';
import type { Package } from '../packages/package.ts';
import { routes } from '../router.ts';
import type { World } from '../world.ts';

interface Root {
  kind: 'model' | 'package';
  record: Row;
  code: Package;
}

const kinds = {
  model: { model: 'portal.model', prefix: 'portal-models' },
  package: { model: 'portal.package', prefix: 'package' },
} as const;
/**
 * The order decides: the first of these that a package has is its main file, so methods.py comes
 * before README.md.
 */
const main_files = ['methods.py', '__init__.py', 'styles.css', 'blocks.html', 'README.md'];

const root = (world: World, kind: Root['kind'], record: Row): Root => ({
  kind,
  record,
  code: world.packages.find(kinds[kind].prefix, record.id)!,
});
const roots = (world: World, kind: Root['kind']) =>
  world.db.all(kinds[kind].model).map(record => root(world, kind, record));
const all_roots = (world: World) => [...roots(world, 'model'), ...roots(world, 'package')];

/**
 * Works line by line without parsing Python: a `def` counts when it starts the line and its
 * closing `):` stands on that line too, so nested and multi-line definitions are left out. In a
 * model, `def total(records, tax):` is a method because its first argument is records; in a
 * package the same line is a function.
 */
function symbols(kind: Root['kind'], text: string): Values[] {
  const found = (line: string, index: number) => {
    const [, name, args = ''] = /^def (\w+)\((.*)\):/.exec(line) ?? [];
    if (!name) return [];
    const is_method = kind === 'model' && /^(cls|records?)\b/.test(args);
    return {
      name,
      kind: is_method ? 'method' : 'function',
      signature: `${name}(${args})`,
      is_classmethod: args.startsWith('cls'),
      line: index + 1,
    };
  };
  return text.split('\n').flatMap(found);
}

function described({ kind, record, code }: Root): Values {
  const main_file = main_files.find(path => code.files.has(path)) ?? '';
  const { id, name } = record;
  const common = {
    id,
    kind,
    name,
    main_file,
    files: [...code.files.keys()].sort(),
    symbols: symbols(kind, code.text(main_file)),
  };
  if (kind === 'package') return { ...common, import_name: record.import_name, package_kind: record.kind };
  const { model_name } = record;
  const main_view_id = { sale: 20, party: 10 }[String(model_name)] ?? null;
  return {
    ...common,
    label: name,
    model_name,
    refs: [`models.${model_name}`],
    status: code.status,
    main_view_id,
  };
}

const max_hits = 500;
function search({ args, world }: Call): Values {
  let pattern: RegExp;
  try {
    // Unless a regular expression is asked for, special signs are escaped to match themselves:
    // `a.b` does not find `axb`.
    const source = Number(args.regex)
      ? String(args.q)
      : String(args.q).replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
    // Without the g flag, `test` keeps no position between calls, so one pattern can serve all
    // paths and lines.
    pattern = new RegExp(source, Number(args.case) ? '' : 'i');
  } catch {
    return { error: 'This is no regular expression' };
  }
  const results: Values[] = [];
  let files_scanned = 0;
  for (const { kind, record, code } of all_roots(world)) {
    if (args.kinds && args.kinds !== kind) continue;
    for (const path of code.files.keys()) {
      if (args.path && !path.includes(args.path)) continue;
      files_scanned++;
      const place = { kind, id: record.id, path };
      if (pattern.test(path)) results.push({ ...place, match: 'path' });
      for (const [index, text] of code.text(path).split('\n').entries())
        if (pattern.test(text)) results.push({ ...place, match: 'text', line: index + 1, text });
    }
  }
  // The search runs to its end before the cut, so `files_scanned` covers all of it. A missing or
  // zero max means 500, and a larger one is lowered to 500. With max 20 and 35 matches, 20 are
  // returned and `truncated` is true.
  const limit = Math.min(Number(args.max) || max_hits, max_hits);
  return { results: results.slice(0, limit), truncated: results.length > limit, files_scanned };
}

function fields({ params, world }: Call): Values {
  const model = world.db.model(params.model);
  if (!model) return { error: `There is no model ${params.model}` };
  const described = Object.entries(model.fields).map(([name, { type, description }]) => ({
    name,
    type,
    string: description,
  }));
  return { fields: described, source: 'model', model_name: model.name };
}

function find({ kind, id }: Values, world: World): Root {
  const record = kind in kinds && world.db.get(kinds[kind as Root['kind']].model, id);
  if (!record) throw not_found('No such root');
  return root(world, kind, record);
}

function commit({ args, world }: Call): Values {
  if (!args.message) return { error: 'A commit needs a message' };
  // All roots are looked up before the first commit, so an unknown one throws while nothing has
  // been committed yet.
  const chosen = (args.roots as Values[]).map(each => find(each, world));
  return {
    results: chosen.map(({ kind, record, code }) => ({
      kind,
      id: record.id,
      status: code.commit(args.message),
    })),
  };
}

export const dev_workspace_routes = routes({
  'GET /dev-workspace/index': ({ world }) => ({
    models: roots(world, 'model').map(described),
    packages: roots(world, 'package').map(described),
  }),
  'POST /dev-workspace/roots/:kind/:id/ensure': ({ params, world }) => {
    // The result is dropped: the call is made for the not found that it throws on an unknown root.
    find(params, world);
    return {};
  },
  'GET /dev-workspace/status': ({ world }) => ({
    dirty: all_roots(world)
      .filter(({ code }) => code.has_uncommitted)
      .map(({ kind, record, code }) => ({ kind, id: record.id, files: code.changed })),
  }),
  'POST /dev-workspace/commit': commit,
  'GET /dev-workspace/search': search,
  'GET /dev-workspace/models/:model/fields': fields,
});
