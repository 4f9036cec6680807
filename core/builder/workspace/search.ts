/*
 * Searches the code of all roots, groups and opens the hits, and loads the fields of a model on
 * demand. The functions keep no state of their own: they read the query from the screen and write
 * answers, errors and loading flags back to it. `run_search` guards each write, so an overtaken
 * search changes nothing, and `group_hits` derives its groups from `searchResults`.
 */
import { runInAction } from 'mobx';
import { in_background } from '../../session/requests/background';
import { is_number, is_text, list_of, object_with, object_with_list } from '../../session/requests/reading';
import { log, message_of } from '../tasks';
import type { DevWorkspaceScreen } from './dev-workspace';
import { type RootKind, rootKey, type WorkspaceRootKey } from './roots';

/** The server sends more members than those named here. The host gets them all. */
export interface WorkspaceSearchHit {
  /** "path" if the query matches the file's name and not its text. */
  match: string;
  kind: RootKind;
  id: number;
  path: string;
  line?: number;
  [more: string]: unknown;
}

export interface SearchResultGroup {
  key: 'files' | WorkspaceRootKey;
  label: string;
  kind: 'files' | RootKind;
  hits: WorkspaceSearchHit[];
}

/**
 * The entry of one model is in exactly one of these states. They are told apart by which member is
 * present, so a new state needs a member of its own.
 */
export type ModelFieldsEntry =
  { loading: true } | { fields: readonly unknown[]; source: unknown; modelName: unknown } | { error: string };

/**
 * A hit without a numeric id or a text as path could not be opened, so both are checked before the
 * hits reach the screen.
 */
const is_found = object_with_list<{
  results: WorkspaceSearchHit[];
  truncated?: boolean;
  files_scanned?: number;
}>('results', list_of(object_with<WorkspaceSearchHit>({ id: is_number, path: is_text })));
const has_fields = object_with_list<{ fields: unknown[]; source?: unknown; model_name?: unknown }>('fields');

const max_hits = 500;

export async function run_search(screen: DevWorkspaceScreen): Promise<void> {
  const { searchQuery, searchRegex, searchCase, searchKinds, searchPath, tasks } = screen;
  // Begins before the test for a blank query, so that clearing the query also makes the answer of
  // a running search unwanted.
  const is_wanted = tasks.begin('search');
  const show = (change: Partial<DevWorkspaceScreen>) => {
    if (is_wanted()) runInAction(() => Object.assign(screen, change));
  };
  if (!searchQuery.trim()) {
    show({ searchResults: [], searchError: null, searchTruncated: false, searchLoading: false });
    return;
  }
  show({ searchOpen: true, searchLoading: true, searchError: null });
  const path = searchPath.trim();
  // The query is sent untrimmed, since spaces may be part of what is searched for. `kinds` and
  // `path` are left out when they don't narrow the search.
  const keys = {
    q: searchQuery,
    regex: searchRegex ? 1 : 0,
    case: searchCase ? 1 : 0,
    max: max_hits,
    ...(searchKinds !== 'all' && { kinds: searchKinds }),
    ...(path && { path }),
  };
  try {
    const answer = await screen.read('/dev-workspace/search', keys, is_found, 'Search failed');
    show({
      searchResults: answer.results,
      searchTruncated: Boolean(answer.truncated),
      searchFilesScanned: answer.files_scanned ?? 0,
    });
  } catch (error) {
    log('DevWorkspaceScreen.runSearch')(error);
    show({ searchResults: [], searchError: message_of(error) });
  } finally {
    // Goes through `show` like the rest, so an old search that ends late can't switch off the
    // loading flag of a newer one.
    show({ searchLoading: false });
  }
}

export function group_hits(screen: DevWorkspaceScreen): SearchResultGroup[] {
  const names: SearchResultGroup = { key: 'files', label: 'File names', kind: 'files', hits: [] };
  const groups = new Map<WorkspaceRootKey, SearchResultGroup>();
  for (const hit of screen.searchResults) {
    const key = rootKey(hit.kind, hit.id) ?? '';
    // A match on the file name goes to the common group, whichever root it is in. Three hits, by
    // text in m:1, by path in m:1 and by text in p:3, give the groups files, m:1 and p:3.
    let group = hit.match === 'path' ? names : groups.get(key);
    if (!group) groups.set(key, (group = { key, label: screen.rootLabel(key), kind: hit.kind, hits: [] }));
    group.hits.push(hit);
  }
  // The Map keeps the order in which roots first appear in the results. The group of file names
  // comes first, and is left out when empty.
  return [...(names.hits.length ? [names] : []), ...groups.values()];
}

export function open_hit(screen: DevWorkspaceScreen, { kind, id, path, line }: WorkspaceSearchHit): void {
  const key = rootKey(kind, id);
  if (!key) return;
  screen.expandRoot(key);
  // Not awaited, so the root expands at once while the file loads. A hit without a line passes
  // null.
  in_background(screen.openFile(`${key}/${path}`, line ?? null));
}

export async function load_model_fields(
  screen: DevWorkspaceScreen,
  model: string,
  force: boolean,
): Promise<void> {
  const known = screen.modelFields[model];
  // A running load is never doubled, not even with `force`. Loaded fields are kept unless `force`
  // is set, and an entry with an error is loaded again in any case.
  if (known && ('loading' in known || ('fields' in known && !force))) return;
  const show = (entry: ModelFieldsEntry) =>
    runInAction(() => {
      // Copies the object as it is at this moment, so entries of other models that arrived during
      // the request are kept.
      screen.modelFields = { ...screen.modelFields, [model]: entry };
    });
  show({ loading: true });
  try {
    // Encoding keeps a slash or a question mark in the name from changing the path.
    const path = `/dev-workspace/models/${encodeURIComponent(model)}/fields`;
    const answer = await screen.read(path, {}, has_fields, 'Could not load fields');
    show({ fields: answer.fields, source: answer.source, modelName: answer.model_name });
  } catch (error) {
    log('DevWorkspaceScreen.loadModelFields')(error);
    show({ error: message_of(error) });
  }
}
