import { runInAction } from 'mobx';
import { tellNetworkFailure } from '../../session/network-failure';
import { is_number, list_of, object_with } from '../../session/reading';
import { type Commit, commit_package, commits_in, revert_package } from '../code/history';
import { is_done } from '../files/package';
import { log } from '../tasks';
import type { DevWorkspaceScreen } from './dev-workspace';
import { save_all } from './files';
import type { WorkspaceRoot } from './root';
import { parseRootKey, type RootKind, rootKey, type WorkspaceRootKey } from './roots';

/** A root with changes that are in no commit yet. */
export interface ChangedRoot {
  kind: RootKind;
  id: number;
  files: readonly unknown[];
  [more: string]: unknown;
}

const has_changes = object_with<{ dirty: ChangedRoot[] }>({
  dirty: list_of(object_with<ChangedRoot>({ id: is_number })),
});

/**
 * Of the root whose file is shown. Until its commits are here, those of the former root stay, and with them
 * `historyRootKey`: what people do with a commit goes to the root that it belongs to.
 */
export async function load_history(screen: DevWorkspaceScreen): Promise<void> {
  const key = screen.activeRootKey;
  const is_wanted = screen.tasks.begin('history');
  const show = (root: WorkspaceRootKey | null, commits: readonly Commit[], has_uncommitted: boolean) => {
    screen.historyRootKey = root;
    screen.commitHistory = commits;
    screen.hasUncommitted = has_uncommitted;
  };
  runInAction(() => {
    screen.selectedCommit = null;
    screen.commitDetail = null;
    screen.historyLoading = key !== null;
    if (key === null) show(null, [], false);
  });
  if (key === null) return;
  const answer = await screen
    .rootRequest(key, 'GET', '/history')
    .catch(log('DevWorkspaceScreen.loadHistory'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.historyLoading = false;
    const history = commits_in(answer);
    if (!history) return;
    if (key !== screen.historyRootKey) screen.clearCommitDetail();
    show(key, history.commits, history.has_uncommitted);
  });
}

/** Drops what was typed in this root and not saved. */
export async function revert(screen: DevWorkspaceScreen, sha: string): Promise<boolean> {
  const key = screen.historyRootKey;
  if (key === null) return false;
  const root = screen.root(key);
  const { copy } = root;
  const is_wanted = screen.tasks.begin('run');
  screen.loading = true;
  try {
    const is_reverted = await revert_package(copy, sha, () => {
      copy.forget_texts();
      for (const path of [...copy.binaries.keys()]) copy.forget(path);
      screen.clearCommitDetail();
    });
    if (!is_reverted) return false;
    await screen.loadRootFiles(key);
    await reopen_tabs(screen, root);
    await screen.loadHistory();
    await screen.loadIndex();
    await screen.loadChanges();
    return true;
  } catch (error) {
    log('DevWorkspaceScreen.revertToCommit')(error);
    return false;
  } finally {
    if (is_wanted()) screen.loading = false;
  }
}

/** Texts only. A tab that can't be read now stays, and is read when somebody opens it again. */
async function reopen_tabs({ tabs }: DevWorkspaceScreen, { key, copy }: WorkspaceRoot): Promise<void> {
  const open = tabs.open.filter(path => path.startsWith(`${key}/`));
  await Promise.all(
    open.map(async path => {
      const rel = path.slice(key.length + 1);
      await copy.open(rel);
      if (!copy.missing.has(rel) && !copy.binaries.has(rel)) return;
      copy.forget(rel);
      tabs.close(path);
    }),
  );
}

export async function commit(screen: DevWorkspaceScreen, given: string | undefined): Promise<boolean> {
  const message = String(given ?? '').trim();
  const key = screen.historyRootKey ?? screen.activeRootKey;
  if (key === null || !message) return false;
  return committing(screen, 'commitChanges', false, async () => {
    if (!(await commit_package(screen.root(key).copy, message))) return false;
    await screen.loadHistory();
    await screen.loadChanges();
    return true;
  });
}

/** Several roots under one message, with what was typed in them. */
export async function commit_roots(
  screen: DevWorkspaceScreen,
  keys: readonly string[],
  given: string | undefined,
): Promise<unknown[] | null> {
  const message = String(given ?? '').trim();
  const chosen = keys.filter(key => parseRootKey(key));
  if (!chosen.length || !message) return null;
  return committing(screen, 'commitRoots', null, async () => {
    const unsaved = (await save_all(screen)).filter(path => chosen.some(key => path.startsWith(`${key}/`)));
    // A commit without them would look as if it had them.
    if (unsaved.length) {
      screen.notifications.addSnack({ message: screen.not_saved(unsaved), level: 'error' });
      return null;
    }
    // Uploads and moves that are still on their way are part of it, too.
    await Promise.all(chosen.map(key => screen.root(key).copy.as_a_whole(async () => {})));
    const roots = chosen.map(key => parseRootKey(key));
    const answer = await screen._dispatch('POST', '/dev-workspace/commit', { message, roots });
    tellNetworkFailure(screen.connection, answer);
    if (!is_done(answer)) return null;
    await screen.loadChanges();
    if (screen.historyPanelOpen) await screen.loadHistory();
    return Array.isArray(answer.results) ? answer.results : [];
  });
}

async function committing<T>(
  screen: DevWorkspaceScreen,
  operation: string,
  otherwise: T,
  work: () => Promise<T>,
): Promise<T> {
  screen.commits++;
  try {
    return await work();
  } catch (error) {
    log(`DevWorkspaceScreen.${operation}`)(error);
    return otherwise;
  } finally {
    runInAction(() => {
      screen.commits--;
    });
  }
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
  const answer = await screen
    ._dispatch('GET', '/dev-workspace/status')
    .catch(log('DevWorkspaceScreen.loadChanges'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.changesLoading = false;
    if (!has_changes(answer)) return;
    screen.changedRoots = answer.dirty;
    // The server may have looked before these were saved.
    for (const key of screen.marked_since) mark_changed(screen, key);
  });
}

export const keys_of = (changed: readonly ChangedRoot[]): WorkspaceRootKey[] =>
  changed.flatMap(({ kind, id }) => rootKey(kind, id) ?? []);
