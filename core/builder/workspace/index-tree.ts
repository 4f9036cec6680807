/*
 * Describes the code of models and packages as the server's index lists it, and derives from one
 * such root what is shown of it. An answer goes through `is_index` first, which fills in a missing
 * list of models and checks the lists. The small functions then give a root its key, label and
 * file paths. `match_root` and `summarize` build on them, read the root without changing it, and
 * treat absent symbols or files as empty lists.
 */
import { is_object } from '../../session/requests/answers';
import { without_nulls } from '../../session/requests/nulls';
import { is_number, list_of, object_with, optional, read_first } from '../../session/requests/reading';
import { type FileEntry, path_of } from '../files/paths';
import { type RootKind, rootKey, type WorkspaceRootKey } from './roots';

export interface WorkspaceSymbol {
  name: string;
  kind: string;
  signature?: string;
  is_classmethod?: boolean;
  line?: number;
}

/** The code of one model, or one package, as the server's index describes it. */
export interface WorkspaceRootInfo {
  id: number;
  kind: RootKind;
  name: string;
  symbols?: WorkspaceSymbol[];
  files?: FileEntry[];
  main_file?: string;
  label?: string;
  model_name?: string;
  alias?: string;
  refs?: string[];
  status?: string;
  main_view_id?: number | null;
  import_name?: string;
  package_kind?: string;
}

/** One of the two lists may be missing, but not both. Null counts as an empty list. */
export const is_index = read_first(
  answer =>
    without_nulls(
      is_object(answer) && ('models' in answer || 'packages' in answer)
        ? { ...answer, models: answer.models ?? [] }
        : answer,
    ),
  (answer): answer is { models?: WorkspaceRootInfo[]; packages?: WorkspaceRootInfo[] } =>
    is_lists(answer) && Boolean(answer.models || answer.packages),
);
/**
 * Only `id` is named here, because keys are built from it. The other members of a root are taken
 * as their types promise.
 */
const is_roots = optional(list_of(object_with<WorkspaceRootInfo>({ id: is_number })));
/**
 * `is_index` uses this constant above its declaration. That works because the use is inside a
 * function, which runs when an answer is checked and not while the module loads.
 */
const is_lists = object_with<{ models?: WorkspaceRootInfo[]; packages?: WorkspaceRootInfo[] }>({
  models: is_roots,
  packages: is_roots,
});

export interface CodeSummary {
  methods: WorkspaceSymbol[];
  helpers: WorkspaceSymbol[];
  extraFiles: string[];
  hasCode: boolean;
}

/** Why a root matches a filter: by its own names (`self`), or by symbols or files in it. */
export interface RootMatch {
  self: boolean;
  symbols: WorkspaceSymbol[];
  files: string[];
}

/**
 * `rootKey` gives null for an unknown kind or a missing id. The empty string in its place keeps
 * the result a string, and `parseRootKey` rejects it later.
 */
export const key_of = (root: WorkspaceRootInfo): WorkspaceRootKey => rootKey(root.kind, root.id) ?? '';
/**
 * An empty label or import name falls back to `name` as well, since `||` skips empty strings.
 */
export const label_of = ({ kind, label, import_name, name }: WorkspaceRootInfo): string =>
  (kind === 'model' ? label : import_name) || name;
export const files_of = ({ files }: WorkspaceRootInfo): string[] => (files ?? []).map(path_of);

/**
 * Null means either a blank filter or no match, so a caller that shows all roots without a filter
 * has to test for that itself.
 */
export function match_root(root: WorkspaceRootInfo, filter: string): RootMatch | null {
  const wanted = filter.trim().toLowerCase();
  if (!wanted) return null;
  const fits = (value: string | undefined) => Boolean(value) && String(value).toLowerCase().includes(wanted);
  const { label, name, model_name, alias, import_name, refs = [] } = root;
  const self = [label, name, model_name, alias, import_name, ...refs].some(fits);
  const symbols = (root.symbols ?? []).filter(symbol => fits(symbol.name));
  const files = files_of(root).filter(fits);
  return self || symbols.length || files.length ? { self, symbols, files } : null;
}

/**
 * Every symbol of a package counts as a method, so `helpers` is filled for models only. With the
 * main file `methods.py` and the files `methods.py`, `helpers.py` and `tests/test_a.py`,
 * `extraFiles` is `['helpers.py']`. A root without symbols whose other files are all tests has
 * `hasCode` false.
 */
export function summarize(root: WorkspaceRootInfo): CodeSummary {
  const { symbols = [], main_file } = root;
  const is_method = ({ kind }: WorkspaceSymbol) => root.kind !== 'model' || kind === 'method';
  const methods = symbols.filter(is_method);
  const helpers = symbols.filter(symbol => !is_method(symbol));
  const extraFiles = files_of(root).filter(path => path !== main_file && !path.startsWith('tests/'));
  return { methods, helpers, extraFiles, hasCode: symbols.length + extraFiles.length > 0 };
}
