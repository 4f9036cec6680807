import { action, observable, observableRef, runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/failures';
import { is_text, list_of, object_with, object_with_list, object_with_text } from '../../session/reading';
import { is_done } from '../files/package';
import type { WorkingCopy } from '../files/working-copy';
import { log, Tasks } from '../tasks';
import type { RunOutput } from './running';

/** The server sends more, which the host shows as it comes. */
export interface Commit {
  sha: string;
  [more: string]: unknown;
}

const is_history = object_with_list<{ commits: Commit[]; has_uncommitted?: unknown }>(
  'commits',
  list_of(object_with<Commit>({ sha: is_text })),
);
const has_diff = (answer: unknown): answer is { diff: unknown } => is_done(answer) && 'diff' in answer;
const has_content = object_with_text<{ content: string }>('content');

// biome-ignore lint/suspicious/noExplicitAny: the compiler asks it of classes that extend a given one
type AnyScreen = abstract new (...args: any[]) => Screen;

/** What every editor of code has beside the files: the commits of one package at a time, and a file as it was then. */
export function with_history<Base extends AnyScreen>(Base: Base) {
  abstract class ScreenWithHistory extends Base {
    /** What waits for answers. */
    readonly tasks = new Tasks();
    @observableRef accessor output: RunOutput | null = null;
    @observable accessor loading = false;
    @observable accessor committing = false;
    @observableRef accessor commitHistory: readonly Commit[] = [];
    @observable accessor historyLoading = false;
    @observable accessor hasUncommitted = false;
    @observable accessor historyPanelOpen = false;
    @observable accessor selectedCommit: string | null = null;
    @observableRef accessor commitDetail: { sha: string; diff: unknown } | null = null;
    @observable accessor commitDetailLoading = false;
    @observableRef accessor fileAtContent: { sha: string; path: string; content: string } | null = null;
    @observable accessor fileAtLoading = false;
    @observableRef accessor diffMode: string | null = null;

    /** Whose commits are listed. */
    abstract get history_copy(): WorkingCopy | null;
    abstract loadHistory(): Promise<void>;

    @action clearOutput(): void {
      this.output = null;
    }
    @action clearCommitDetail(): void {
      this.selectedCommit = null;
      this.commitDetail = null;
      this.closeDiff();
    }
    @action closeDiff(): void {
      this.diffMode = null;
      this.fileAtContent = null;
    }

    /** Until they are here, the commits that were listed before stay. */
    async read_history({ pkg }: WorkingCopy, before_shown?: () => void): Promise<void> {
      const is_wanted = this.tasks.begin('history');
      this.historyLoading = true;
      const history = await pkg.ask('/history', {}, is_history);
      if (!is_wanted()) return;
      runInAction(() => {
        this.historyLoading = false;
        if (history instanceof Failure) return;
        before_shown?.();
        this.commitHistory = history.commits;
        this.hasUncommitted = Boolean(history.has_uncommitted);
      });
    }
    async loadCommitDetail(sha: string): Promise<void> {
      const { history_copy: copy } = this;
      if (!copy) return;
      const is_wanted = this.tasks.begin('commit detail');
      runInAction(() => {
        this.selectedCommit = sha;
        this.commitDetail = null;
        this.commitDetailLoading = true;
      });
      const answer = await copy.pkg.ask(`/commit/${sha}`, {}, has_diff, { tell: true });
      if (!is_wanted()) return;
      runInAction(() => {
        this.commitDetailLoading = false;
        // The person may have closed it.
        const is_selected = this.selectedCommit === sha;
        if (is_selected && !(answer instanceof Failure)) this.commitDetail = { sha, diff: answer.diff };
      });
    }
    /** `shown_as` is the file's name on the screen. */
    async read_file_at({ pkg }: WorkingCopy, sha: string, path: string, shown_as = path): Promise<void> {
      const is_wanted = this.tasks.begin('file at commit');
      runInAction(() => {
        this.fileAtLoading = true;
        this.fileAtContent = null;
      });
      const answer = await pkg.ask('/file_at', { sha, path }, has_content, { tell: true });
      if (!is_wanted()) return;
      runInAction(() => {
        this.fileAtLoading = false;
        if (!(answer instanceof Failure))
          this.fileAtContent = { sha, path: shown_as, content: answer.content };
      });
    }

    /** `forget` drops what was typed and not saved, at the moment at which the package changes. */
    async revert_package(
      copy: WorkingCopy,
      sha: string,
      forget: () => void,
      look_again: (is_reverted: boolean) => Promise<void>,
    ): Promise<boolean> {
      const is_wanted = this.tasks.begin('run');
      this.loading = true;
      try {
        const is_reverted = await copy.as_a_whole(async () => {
          const answer = await copy.pkg.write('POST', '/revert', { sha });
          if (!is_done(answer) || answer.status !== 'ok') return false;
          runInAction(forget);
          return true;
        });
        // Without a clear answer it may have been done: older texts must not go back.
        if (!is_reverted) await copy.reread(true);
        await look_again(is_reverted);
        return is_reverted;
      } catch (error) {
        log('A package could not be put back')(error);
        return false;
      } finally {
        if (is_wanted()) this.loading = false;
      }
    }

    /** Runs a commit under its message, unless that is blank. */
    async commit_as<T>(given: string | undefined, work: (message: string) => Promise<T>): Promise<T | false> {
      const message = String(given ?? '').trim();
      if (!message) return false;
      const is_wanted = this.tasks.begin('commit');
      this.committing = true;
      try {
        return await work(message);
      } catch (error) {
        log('A commit failed')(error);
        return false;
      } finally {
        if (is_wanted()) this.committing = false;
      }
    }
    /** Of what the server holds. Saves that are under way are part of it. */
    commit_package(copy: WorkingCopy, given: string | undefined): Promise<boolean> {
      return this.commit_as(given, async message => {
        const answer = await copy.as_a_whole(() => copy.pkg.write('POST', '/commit', { message }));
        return is_done(answer) && (answer.status === 'ok' || answer.status === 'nothing_to_commit');
      });
    }
  }
  return ScreenWithHistory;
}
