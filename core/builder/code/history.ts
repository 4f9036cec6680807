import { runInAction } from 'mobx';
import { isRecord } from '../../session/answers';
import { tellNetworkFailure } from '../../session/network-failure';
import { is_text, list_of, object_with } from '../../session/reading';
import { type CodePackage, is_done } from '../files/package';
import type { WorkingCopy } from '../files/working-copy';
import { log, type Tasks } from '../tasks';
import type { CodeEditorScreen } from './code-editor';

/** The server sends more, which the host shows as it comes. */
export interface Commit {
  sha: string;
  [more: string]: unknown;
}
export interface CommitDetail {
  sha: string;
  diff: unknown;
}

/** What a package's history answers; nothing where it could not be read. */
export function commits_in(answer: unknown): { commits: Commit[]; has_uncommitted: boolean } | null {
  if (!is_done(answer) || !is_commits(answer.commits)) return null;
  return { commits: answer.commits, has_uncommitted: Boolean(answer.has_uncommitted) };
}
const is_commits = list_of(object_with<Commit>({ sha: is_text }));

/** Who shows one commit, and a file as it was then. */
export interface CommitViewer {
  readonly tasks: Tasks;
  selectedCommit: string | null;
  commitDetail: CommitDetail | null;
  commitDetailLoading: boolean;
  fileAtContent: { sha: string; path: string; content: string } | null;
  fileAtLoading: boolean;
}

export async function load_history(screen: CodeEditorScreen): Promise<void> {
  const { copy } = screen.shown;
  if (!copy.exists) return;
  const is_wanted = screen.tasks.begin('history');
  screen.historyLoading = true;
  const answer = await copy.pkg.request('GET', '/history').catch(log('CodeEditorScreen.loadHistory'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.historyLoading = false;
    const history = commits_in(answer);
    if (!history) return;
    screen.commitHistory = history.commits;
    screen.hasUncommitted = history.has_uncommitted;
  });
}

export async function load_commit(screen: CommitViewer, pkg: CodePackage, sha: string): Promise<void> {
  const is_wanted = screen.tasks.begin('commit detail');
  runInAction(() => {
    screen.selectedCommit = sha;
    screen.commitDetail = null;
    screen.commitDetailLoading = true;
  });
  const answer = await pkg.request('GET', `/commit/${sha}`).catch(log('A commit could not be read'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.commitDetailLoading = false;
    // The person may have closed it.
    const is_selected = screen.selectedCommit === sha;
    if (is_selected && isRecord(answer) && 'diff' in answer) screen.commitDetail = { sha, diff: answer.diff };
  });
}

/** `shown_as` is the file's name on the screen. */
export async function load_file_at(
  screen: CommitViewer,
  pkg: CodePackage,
  sha: string,
  path: string,
  shown_as = path,
): Promise<void> {
  const is_wanted = screen.tasks.begin('file at commit');
  runInAction(() => {
    screen.fileAtLoading = true;
    screen.fileAtContent = null;
  });
  const asked = pkg.request('GET', '/file_at', { sha, path });
  const answer = await asked.catch(log('A former version could not be read'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.fileAtLoading = false;
    if (is_done(answer) && typeof answer.content === 'string')
      screen.fileAtContent = { sha, path: shown_as, content: answer.content };
  });
}

/** `forget` drops what was typed and not saved, at the moment at which the package changes. */
export async function revert_package(copy: WorkingCopy, sha: string, forget: () => void): Promise<boolean> {
  const is_reverted = await copy.as_a_whole(async () => {
    const answer = await copy.pkg.request('POST', '/revert', { sha });
    tellNetworkFailure(copy.pkg.connection, answer);
    if (!is_done(answer) || answer.status !== 'ok') return false;
    runInAction(forget);
    return true;
  });
  // Without a clear answer it may have been done: older texts must not go back.
  if (!is_reverted) await copy.reread(true);
  return is_reverted;
}

/** Of what the server holds. Saves that are under way are part of it. */
export async function commit_package(copy: WorkingCopy, message: string): Promise<boolean> {
  const answer = await copy.as_a_whole(() => copy.pkg.request('POST', '/commit', { message }));
  tellNetworkFailure(copy.pkg.connection, answer);
  return is_done(answer) && (answer.status === 'ok' || answer.status === 'nothing_to_commit');
}

export async function revert(screen: CodeEditorScreen, sha: string): Promise<boolean> {
  const { copy, tabs } = screen.shown;
  if (!copy.exists) return false;
  const is_wanted = screen.tasks.begin('run');
  screen.loading = true;
  try {
    const is_reverted = await revert_package(copy, sha, () => {
      copy.forget_texts();
      tabs.clear();
      if (copy === screen.shown.copy) screen.clearCommitDetail();
    });
    if (copy === screen.shown.copy) {
      await screen.loadFiles();
      await screen.loadHistory();
    }
    return is_reverted;
  } catch (error) {
    log('CodeEditorScreen.revertToCommit')(error);
    return false;
  } finally {
    if (is_wanted()) screen.loading = false;
  }
}

export async function commit(screen: CodeEditorScreen, given: string | undefined): Promise<boolean> {
  const message = String(given ?? '').trim();
  const { copy } = screen.shown;
  if (!message) return false;
  const is_wanted = screen.tasks.begin('commit');
  screen.committing = true;
  try {
    if (!(await commit_package(copy, message))) return false;
    if (copy === screen.shown.copy) await screen.loadHistory();
    return true;
  } catch (error) {
    log('CodeEditorScreen.commitChanges')(error);
    return false;
  } finally {
    if (is_wanted()) screen.committing = false;
  }
}
