import { action, observable, observableRef, runInAction } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/requests/failures';
import {
  is_text,
  list_of,
  object_with,
  object_with_list,
  object_with_text,
} from '../../session/requests/reading';
import { is_accepted } from '../files/package';
import type { WorkingCopy } from '../files/working-copy';
import { log, Tasks } from '../tasks';
import type { RunOutput } from './running';

/** The server sends more members than those named here. The host gets them all. */
export interface Commit {
  sha: string;
  [more: string]: unknown;
}

const is_history = object_with_list<{ commits: Commit[]; has_uncommitted?: unknown }>(
  'commits',
  list_of(object_with<Commit>({ sha: is_text })),
);
const has_diff = (answer: unknown): answer is { diff: unknown } => is_accepted(answer) && 'diff' in answer;
const has_content = object_with_text<{ content: string }>('content');

// biome-ignore lint/suspicious/noExplicitAny: TypeScript requires any[] for the base class of a mixin
type AnyScreen = abstract new (...args: any[]) => Screen;

/** Adds the history of a code package to a screen: its commits, their diffs, and files as they were at a commit. */
export function with_history<Base extends AnyScreen>(Base: Base) {
  abstract class ScreenWithHistory extends Base {
    /** Tells whether an answer is still wanted when it arrives. */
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

    /** The package whose commits are listed. */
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

    /** Loads a package's commits. The former list stays until they arrive. */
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
        // The user may have closed the commit meanwhile.
        const is_selected = this.selectedCommit === sha;
        if (is_selected && !(answer instanceof Failure)) this.commitDetail = { sha, diff: answer.diff };
      });
    }
    /** Loads a file as it was at a commit. `shown_as` is its name on the screen. */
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

    /** Reverts a package to a commit. `forget` drops unsaved text, and is called only once the server has reverted. */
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
          if (!is_accepted(answer) || answer.status !== 'ok') return false;
          runInAction(forget);
          return true;
        });
        // The server may have reverted the package all the same. Load the files, so that no older text is saved.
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

    /** Calls `work` with the commit's message. Returns false if the message is blank or the commit fails. */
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
    /** Commits the files as the server has them, after running saves have ended. */
    commit_package(copy: WorkingCopy, given: string | undefined): Promise<boolean> {
      return this.commit_as(given, async message => {
        const answer = await copy.as_a_whole(() => copy.pkg.write('POST', '/commit', { message }));
        return is_accepted(answer) && (answer.status === 'ok' || answer.status === 'nothing_to_commit');
      });
    }
  }
  return ScreenWithHistory;
}
