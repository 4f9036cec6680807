import { runInAction } from 'mobx';
import { Failure } from '../../session/requests/failures';
import { is_number, list_of, object_with, object_with_list } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { read } from '../expect-answer';
import { is_accepted } from '../files/package';
import type { DevWorkspaceScreen } from './dev-workspace';
import { open_files_of, save_all } from './files';
import type { WorkspaceRoot } from './root';
import { parseRootKey, type RootKind, rootKey, type WorkspaceRootKey } from './roots';

/** A root with uncommitted changes. */
export interface ChangedRoot {
  kind: RootKind;
  id: number;
  files: readonly unknown[];
  [more: string]: unknown;
}

const has_changes = object_with_list<{ dirty: ChangedRoot[] }>(
  'dirty',
  list_of(object_with<ChangedRoot>({ id: is_number })),
);

/**
 * Loads the commits of the active root. Until they arrive, the former root's commits and `historyRootKey` stay, so that
 * a revert goes to the root whose commits the user sees.
 */
export async function load_history(screen: DevWorkspaceScreen): Promise<void> {
  const key = screen.activeRootKey;
  runInAction(() => {
    screen.selectedCommit = null;
    screen.commitDetail = null;
    if (key !== null) return;
    // The answer of a running load is no longer wanted.
    screen.tasks.begin('history');
    screen.historyLoading = false;
    screen.historyRootKey = null;
    screen.commitHistory = [];
    screen.hasUncommitted = false;
  });
  if (key === null) return;
  await screen.read_history(screen.root(key).copy, () => {
    if (key !== screen.historyRootKey) screen.clearCommitDetail();
    screen.historyRootKey = key;
  });
}

/** Reverts the root whose commits are shown, and drops its unsaved text. */
export async function revert(screen: DevWorkspaceScreen, sha: string): Promise<boolean> {
  const key = screen.historyRootKey;
  if (key === null) return false;
  const root = screen.root(key);
  const { copy } = root;
  const forget = () => {
    copy.forget_texts();
    for (const path of [...copy.binaries.keys()]) copy.forget(path);
    screen.clearCommitDetail();
  };
  return screen.revert_package(copy, sha, forget, async is_reverted => {
    if (!is_reverted) return;
    await screen.loadRootFiles(key);
    close_lost_tabs(screen, root);
    await screen.loadHistory();
    await screen.loadIndex();
    await screen.loadChanges();
  });
}

/**
 * Closes the tabs of missing and binary files after a revert. A file that failed to load keeps its tab, and loads when
 * it is opened again.
 */
function close_lost_tabs(screen: DevWorkspaceScreen, { key, copy }: WorkspaceRoot) {
  for (const rel of open_files_of(screen, key)) {
    if (!copy.missing.has(rel) && !copy.binaries.has(rel)) continue;
    copy.forget(rel);
    screen.tabs.close(`${key}/${rel}`);
  }
}

export async function commit(screen: DevWorkspaceScreen, message: string | undefined): Promise<boolean> {
  const key = screen.historyRootKey ?? screen.activeRootKey;
  if (key === null || !(await screen.commit_package(screen.root(key).copy, message))) return false;
  await screen.loadHistory();
  await screen.loadChanges();
  return true;
}

/** Saves and commits several roots with one message. */
export async function commit_roots(
  screen: DevWorkspaceScreen,
  keys: readonly string[],
  given: string | undefined,
): Promise<unknown[] | null> {
  const chosen = keys.filter(key => parseRootKey(key));
  if (!chosen.length) return null;
  const results = await screen.commit_as(given, async message => {
    const unsaved = (await save_all(screen)).filter(path => chosen.some(key => path.startsWith(`${key}/`)));
    // Don't commit without these files: the user expects them in the commit.
    if (unsaved.length) {
      screen.notifications.addSnack({ message: screen.not_saved(unsaved), level: 'error' });
      return false;
    }
    // Wait for running uploads and moves, which belong to the commit as well.
    await Promise.all(chosen.map(key => screen.root(key).copy.as_a_whole(async () => {})));
    const roots = chosen.map(key => parseRootKey(key));
    const answer = await write(screen, 'POST', '/dev-workspace/commit', { message, roots }, is_accepted);
    if (answer instanceof Failure) return false;
    await screen.loadChanges();
    if (screen.historyPanelOpen) await screen.loadHistory();
    return Array.isArray(answer.results) ? answer.results : [];
  });
  return results || null;
}

// The roots with uncommitted changes

export function mark_changed(screen: DevWorkspaceScreen, key: WorkspaceRootKey): void {
  screen.marked_since.add(key);
  const root = parseRootKey(key);
  if (!root || screen.changedRootKeys.includes(key)) return;
  screen.changedRoots = [...screen.changedRoots, { ...root, files: [] }];
}

export async function load_changes(screen: DevWorkspaceScreen): Promise<void> {
  const is_wanted = screen.tasks.begin('changes');
  screen.marked_since.clear();
  screen.changesLoading = true;
  const answer = await read(screen, '/dev-workspace/status', {}, has_changes);
  if (!is_wanted()) return;
  runInAction(() => {
    screen.changesLoading = false;
    if (answer instanceof Failure) return;
    screen.changedRoots = answer.dirty;
    // The server may have answered before these changes were saved.
    for (const key of screen.marked_since) mark_changed(screen, key);
  });
}

export const keys_of = (changed: readonly ChangedRoot[]): WorkspaceRootKey[] =>
  changed.flatMap(({ kind, id }) => rootKey(kind, id) ?? []);
