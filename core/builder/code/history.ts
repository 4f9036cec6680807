import { runInAction } from 'mobx';
import { isRecord } from '../../session/answers';
import { tellNetworkFailure } from '../../session/network-failure';
import { is_done } from '../files/package';
import { log } from '../tasks';
import type { CodeEditorScreen } from './code-editor';

export async function load_history(screen: CodeEditorScreen): Promise<void> {
  const { copy } = screen.shown;
  if (!copy.exists) return;
  const is_wanted = screen.tasks.begin('history');
  screen.historyLoading = true;
  const answer = await copy.pkg.request('GET', '/history').catch(log('CodeEditorScreen.loadHistory'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.historyLoading = false;
    if (!Array.isArray(answer?.commits)) return;
    screen.commitHistory = answer.commits;
    screen.hasUncommitted = Boolean(answer.has_uncommitted);
  });
}

export async function load_commit(screen: CodeEditorScreen, sha: string): Promise<void> {
  const is_wanted = screen.tasks.begin('commit detail');
  runInAction(() => {
    screen.selectedCommit = sha;
    screen.commitDetail = null;
    screen.commitDetailLoading = true;
  });
  const answer = await screen
    .transformerRequest('GET', `/commit/${sha}`)
    .catch(log('CodeEditorScreen.loadCommitDetail'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.commitDetailLoading = false;
    // The person may have closed it.
    const is_selected = screen.selectedCommit === sha;
    if (is_selected && isRecord(answer) && 'diff' in answer) screen.commitDetail = { sha, diff: answer.diff };
  });
}

export async function load_file_at(
  screen: CodeEditorScreen,
  sha: string,
  path: string | null,
): Promise<void> {
  if (!path) return;
  const is_wanted = screen.tasks.begin('file at commit');
  runInAction(() => {
    screen.fileAtLoading = true;
    screen.fileAtContent = null;
  });
  const asked = screen.transformerRequest('GET', '/file_at', { sha, path });
  const answer = await asked.catch(log('CodeEditorScreen.loadFileAtCommit'));
  if (!is_wanted()) return;
  runInAction(() => {
    screen.fileAtLoading = false;
    if (is_done(answer) && typeof answer.content === 'string')
      screen.fileAtContent = { sha, path, content: answer.content };
  });
}

/** Drops what was typed and not saved. */
export async function revert(screen: CodeEditorScreen, sha: string): Promise<boolean> {
  const { copy, tabs } = screen.shown;
  if (!copy.exists) return false;
  const is_wanted = screen.tasks.begin('run');
  screen.loading = true;
  try {
    const is_reverted = await copy.as_a_whole(async () => {
      const answer = tellNetworkFailure(
        screen.connection,
        await copy.pkg.request('POST', '/revert', { sha }),
      );
      if (!is_done(answer) || answer.status !== 'ok') return false;
      runInAction(() => {
        copy.forget_texts();
        tabs.clear();
        if (copy === screen.shown.copy) screen.clearCommitDetail();
      });
      return true;
    });
    // Without a clear answer it may have been done: older texts must not go back.
    if (!is_reverted) await copy.reread(true);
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

/** Of what the server holds. Saves that are under way are part of it. */
export async function commit(screen: CodeEditorScreen, given: string | undefined): Promise<boolean> {
  const message = String(given ?? '').trim();
  const { copy } = screen.shown;
  if (!message) return false;
  const is_wanted = screen.tasks.begin('commit');
  screen.committing = true;
  try {
    const answer = await copy.as_a_whole(() => copy.pkg.request('POST', '/commit', { message }));
    tellNetworkFailure(screen.connection, answer);
    if (!is_done(answer) || !['ok', 'nothing_to_commit'].includes(answer.status)) return false;
    if (copy === screen.shown.copy) await screen.loadHistory();
    return true;
  } catch (error) {
    log('CodeEditorScreen.commitChanges')(error);
    return false;
  } finally {
    if (is_wanted()) screen.committing = false;
  }
}
