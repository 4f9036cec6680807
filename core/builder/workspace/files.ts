/*
 * Carries out what the workspace screen offers for links, tabs and files. A function splits the
 * given path into a root and an inner path, then lets that root's working copy do the work. After
 * a file was created, moved or deleted, the root is marked as changed and its list is loaded
 * again, in that order. Ordinary failures come back as false, null or a list of paths, so callers
 * must look at the result.
 */
import { runInAction } from 'mobx';
import { environment } from '../../expr/environment';
import type { MaybeSearch } from '../../screens/types';
import { given_search } from '../../session/open-screens/search-state';
import { in_background } from '../../session/requests/background';
import { type GivenFile, name_of, path_in } from '../files/paths';
import type { UploadOutcome } from '../files/working-copy';
import type { DevWorkspaceScreen } from './dev-workspace';
import { unknown_root, type WorkspaceRoot } from './root';
import {
  normalizeRel,
  type ParsedWorkspacePath,
  parseRootKey,
  parseWsPath,
  readOpenRequest,
  request_in,
  type WorkspacePath,
  type WorkspaceRootKey,
} from './roots';

/**
 * A workspace path taken apart, together with its root.
 */
interface Place {
  key: WorkspaceRootKey;
  rel: string;
  root: WorkspaceRoot;
}

/** The file at a workspace path; null for the path of a root. */
function place_of(screen: DevWorkspaceScreen, path: unknown): Place | null {
  const { key, rel } = parseWsPath(path) ?? {};
  // `screen.root` creates the root if it is not opened yet, so even a lookup can add an entry to
  // `opened`.
  return key && rel ? { key, rel, root: screen.root(key) } : null;
}

// Links

function asked_in(state: MaybeSearch) {
  const address = environment() === 'web' ? globalThis.location?.search : '';
  // A request in the given state wins. The page address, which is read only on the web, counts if
  // the state holds none.
  return request_in(given_search(state)?.workspace) ?? readOpenRequest(address);
}

export async function open_first_root(screen: DevWorkspaceScreen, state: MaybeSearch): Promise<void> {
  // Read before the wait for the index, so an address that changes in the meantime has no effect.
  const asked = asked_in(state);
  await screen.loadIndex();
  // Opens nothing if the index lacks the root, which is also the outcome when the first index
  // failed to load.
  if (asked && screen.rootInfo(asked.key)) screen.openRoot(asked.key, asked.line);
}

/** Opens the root that a link names. If the index lacks it, it may be new, so the index is loaded again. */
export async function open_linked_root(screen: DevWorkspaceScreen, state: MaybeSearch): Promise<void> {
  const asked = asked_in(state);
  // A root that the index already holds opens without a new request for the index.
  if (asked && screen.rootInfo(asked.key)) screen.openRoot(asked.key, asked.line);
  else if (asked) await open_first_root(screen, state);
}

// Tabs

/** The open files of a root, by their paths within it. */
export const open_files_of = ({ openTabs }: DevWorkspaceScreen, key: WorkspaceRootKey): string[] =>
  openTabs.filter(path => path.startsWith(`${key}/`)).map(path => path.slice(key.length + 1));

export async function open_file(screen: DevWorkspaceScreen, path: WorkspacePath, line: number | null) {
  const place = place_of(screen, path);
  if (!place) return;
  runInAction(() => {
    // A load may have finished after the tab was closed. Its text is outdated.
    if (!screen.openTabs.includes(path)) place.root.copy.forget(place.rel);
    // The tab appears before its text is loaded. `loadRootFiles` goes by the open tabs, so it can
    // load a file that did not exist on the server at first.
    screen.tabs.show(path);
    // Null and 0 both leave the position in the file alone.
    if (line) screen.reveal(path, line);
  });
  await place.root.copy.open(place.rel);
}

function may_discard(title: string): boolean {
  // Where no browser dialog exists the answer is yes, since a changed tab could otherwise never be
  // closed there.
  if (environment() !== 'web' || typeof globalThis.confirm !== 'function') return true;
  return globalThis.confirm(`Discard unsaved changes to ${title}?`);
}

export function close_tab(screen: DevWorkspaceScreen, path: WorkspacePath) {
  // The question comes before any change, so a refusal leaves the tab and its text as they were.
  if (screen.dirtyFiles.has(path) && !may_discard(screen.tabTitle(path))) return;
  const place = place_of(screen, path);
  // One action for both steps, so observers never see the tab gone while its text is still held.
  runInAction(() => {
    screen.tabs.close(path);
    place?.root.copy.forget(place.rel);
  });
}

// Saving

/** Marks the roots of saved files as changed since their last commit. */
function note_saved(screen: DevWorkspaceScreen, paths: readonly WorkspacePath[]) {
  const places = paths.map(path => parseWsPath(path)!);
  for (const { key } of places) screen._markChanged(key);
  // The index lists the symbols of the main files.
  if (places.some(({ key, rel }) => rel === screen.mainFileOf(key))) in_background(screen.loadIndex());
}

export async function save_file(screen: DevWorkspaceScreen, path: WorkspacePath): Promise<boolean> {
  const place = place_of(screen, path);
  // False stands both for a path that names no file and for a save that failed. Neither marks the
  // root.
  if (!place || !(await place.root.copy.save(place.rel))) return false;
  note_saved(screen, [path]);
  return true;
}

/** Saves the files of all roots at the same time. Returns those that could not be saved. */
export async function save_all(screen: DevWorkspaceScreen): Promise<WorkspacePath[]> {
  // Noted before saving, because saved files leave `dirtyFiles`. If `K/a.py` and `K/b.py` were
  // changed and the second fails, `K/a.py` is marked and `['K/b.py']` is returned.
  const asked = [...screen.dirtyFiles];
  const save = async ({ key, copy }: WorkspaceRoot) => (await copy.save_all()).map(rel => `${key}/${rel}`);
  const failed = (await Promise.all([...screen.opened.values()].map(save))).flat();
  note_saved(
    screen,
    asked.filter(path => !failed.includes(path)),
  );
  return failed;
}

// The trees

/** Resolves a typed path: a full workspace path, or one in the given or the active root. */
export function resolve_target(
  screen: DevWorkspaceScreen,
  target: unknown,
  given: WorkspaceRootKey | null,
): ParsedWorkspacePath | null {
  const path = parseWsPath(target);
  // A full path keeps its own root, even if `given` names another one.
  if (path?.rel) return path;
  // The given root goes before the active one. With none given and K active, `lib/a.py` becomes
  // that file in K.
  const key = given ?? screen.activeRootKey;
  const rel = normalizeRel(target);
  if (!key || !rel) return null;
  const root = parseRootKey(key);
  // A malformed key throws, whereas a missing root or path gives null.
  if (!root) throw new Error(unknown_root(key));
  return { ...root, key, rel };
}

export async function create_file(
  screen: DevWorkspaceScreen,
  target: string,
  given: WorkspaceRootKey | null,
): Promise<boolean> {
  const place = resolve_target(screen, target, given);
  if (!place || !(await screen.root(place.key).copy.create(place.rel))) return false;
  // The list is loaded before the new file is opened, so the tree already has it when the tab
  // appears.
  await note_changed_tree(screen, place.key);
  await screen.openFile(`${place.key}/${place.rel}`);
  return true;
}

export async function create_folder(
  screen: DevWorkspaceScreen,
  target: string,
  given: WorkspaceRootKey | null,
): Promise<boolean> {
  const place = resolve_target(screen, target, given);
  if (!place || !(await screen.root(place.key).copy.create_folder(place.rel))) return false;
  // A new folder only reloads the list; the root is not marked as changed.
  await screen.loadRootFiles(place.key);
  return true;
}

async function note_changed_tree(screen: DevWorkspaceScreen, key: WorkspaceRootKey) {
  screen._markChanged(key);
  await screen.loadRootFiles(key);
}

export async function delete_file(screen: DevWorkspaceScreen, path: WorkspacePath): Promise<boolean> {
  // Main files are refused before any request. For others, closing the tab is left to the
  // `removed` callback set in `root`.
  if (screen.protectedFiles.includes(path)) return false;
  const place = place_of(screen, path);
  if (!place || !(await place.root.copy.delete(place.rel))) return false;
  await note_changed_tree(screen, place.key);
  return true;
}

/** Moves a file to another folder of the same root. */
export async function move_file(
  screen: DevWorkspaceScreen,
  path: WorkspacePath,
  destination: string,
): Promise<boolean> {
  const place = place_of(screen, path);
  const target = parseWsPath(destination);
  // The destination may be a full path or a folder within the root, but a full path into another
  // root is refused.
  if (!place || (target && target.key !== place.key)) return false;
  const folder = normalizeRel(target ? target.rel : destination);
  // A file that is already in the folder counts as moved, without a request. Moving `lib/a.py` to
  // `lib` ends here.
  if (path_in(folder, name_of(place.rel)) === place.rel) return true;
  if (!(await place.root.copy.move(place.rel, folder))) return false;
  await note_changed_tree(screen, place.key);
  return true;
}

export async function upload_files(
  screen: DevWorkspaceScreen,
  given: ArrayLike<GivenFile> | null | undefined,
  target: string,
): Promise<UploadOutcome> {
  const files = Array.from(given ?? []);
  const path = parseWsPath(target);
  const key = path?.key ?? screen.activeRootKey;
  // With no root to upload to, all files are reported as failed, a nameless one as 'file'. Without
  // files, both results are empty.
  if (!files.length || !key) return { ok: 0, failed: files.map(file => file.name || 'file') };
  // A target that is no workspace path is taken as a folder in the active root.
  const { ok, failed } = await screen.root(key).copy.upload(files, path ? path.rel : target);
  // One uploaded file is enough to mark the root. The list is loaded again even if all of them
  // failed.
  if (ok) screen._markChanged(key);
  await screen.loadRootFiles(key);
  return { ok, failed };
}
