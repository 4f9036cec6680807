import { action, computed, observable, observableRef, runInAction } from 'mobx';
import { common } from '../../expr/common';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, tell_failure } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { type AskOptions, object_with_member, object_with_text } from '../../session/requests/reading';
import type { WriteMethod } from '../../session/requests/writing';
import type { RequestArgs } from '../../session/types';
import { log } from '../tasks';
import { type Answer, type CodePackage, is_accepted } from './package';
import {
  type FileEntry,
  type GivenFile,
  name_of,
  normalize_path,
  path_in,
  path_of,
  place_of,
  upload_path,
} from './paths';
import { shared_package } from './shared';

export interface BinaryFileInfo {
  mime: string;
  size: number;
  dataUri: string | null;
  tooLarge: boolean;
}

interface Listing {
  files: FileEntry[];
  folders: FileEntry[];
}

export interface UploadOutcome {
  ok: number;
  failed: string[];
}

/** Called when files change, so that the editor's tabs and messages follow. */
export interface FilesView {
  moved(from: string, to: string): void;
  removed(path: string): void;
  /** The server's text has replaced the unsaved text `typed`. */
  replaced(path: string, typed: string): void;
  /** The server says whether the package's methods can be loaded. */
  status?(status: string): void;
}

const is_listing = object_with_member<{ files: FileEntry[]; dirs?: FileEntry[] }>('files', [], Array.isArray);

/** A file's text, or a description of a binary file. */
const has_text = object_with_text<Answer>('content');
const is_file = (answer: unknown): answer is Answer =>
  is_accepted(answer) && (answer.binary === true || has_text(answer));

const has_place = (entries: readonly FileEntry[], path: string) => {
  const place = place_of(path);
  return entries.some(entry => place_of(path_of(entry)) === place);
};

/**
 * The files of one package while they are edited. An editor that switches to another package creates a new working
 * copy, so late answers can't reach the wrong package. Several editors of one package have a working copy each. These
 * copies tell each other what they load and save, so that older text never overwrites newer text.
 */
export class WorkingCopy {
  @observableRef accessor listing: Listing = { files: [], folders: [] };
  @observable accessor methods_status = 'ok';
  /** The text of each file, with unsaved edits. */
  readonly texts = observable.map<string, string>(undefined, { deep: false });
  readonly binaries = observable.map<string, BinaryFileInfo>(undefined, { deep: false });
  /** Open files with unsaved edits, in the order of the first edit. */
  readonly dirty = observable.set<string>(undefined, { deep: false });
  /** Open files that the package does not have yet. */
  readonly missing = observable.set<string>(undefined, { deep: false });
  @observable private accessor saves = 0;
  @observable private accessor uploads = 0;
  private readonly shared: ReturnType<typeof shared_package>;
  private readonly listings = latest_only();
  /** The texts that the server may have for each file: more than one after a save without an answer. */
  private readonly stored = new Map<string, string[]>();
  /**
   * Counts how often a file's text was replaced by anything but an edit. A waiting save uses it to notice that its text
   * is outdated.
   */
  private readonly replaced = new Map<string, number>();
  private readonly renamed = new Set<string>();

  constructor(
    readonly pkg: CodePackage,
    private readonly view: FilesView,
  ) {
    this.shared = shared_package(pkg);
    this.shared.add(this);
  }
  private get turns() {
    return this.shared.turns;
  }
  /** The working copies of other editors that have loaded this file, too. */
  private others_with(path: string): WorkingCopy[] {
    return this.shared.others_than(this).filter(copy => copy.has(path));
  }
  private has(path: string): boolean {
    return this.can_edit(path) || this.binaries.has(path);
  }

  get exists(): boolean {
    return this.pkg.path !== null;
  }
  @computed get saving(): boolean {
    return this.saves > 0;
  }
  @computed get uploading(): boolean {
    return this.uploads > 0;
  }
  /** False for a file that failed to load: text typed into its empty editor must not overwrite it. */
  can_edit(path: string): boolean {
    return this.texts.has(path) || this.missing.has(path);
  }

  // Reading

  /** Loads the list of files. */
  async list(): Promise<Listing | Failure> {
    const is_latest = this.listings();
    const answer = await this.pkg.ask('/files', {}, is_listing);
    if (answer instanceof Failure) return answer;
    const listing = { files: answer.files, folders: answer.dirs ?? [] };
    if (is_latest()) {
      runInAction(() => {
        this.listing = listing;
        this.methods_status = 'ok';
        this.take_status(answer);
      });
    }
    return listing;
  }
  @action private take_status(answer: unknown) {
    if (!is_accepted(answer) || !('methods_status' in answer)) return;
    this.methods_status = String(answer.methods_status || 'ok');
    this.view.status?.(this.methods_status);
  }

  /** Loads a file, unless it is loaded already. */
  open(path: string): Promise<void> {
    return this.turns.take([path], async () => {
      if (this.texts.has(path) || this.binaries.has(path)) return;
      // Editors also open the main file of a package that doesn't have it. The user need not hear of that.
      await this.read(path, true, { tell: has_place(this.listing.files, path) });
    });
  }

  /**
   * Loads the open files again. Unsaved text stays, unless `theirs_first` is set. Then an agent or a revert has changed
   * the files, and the server's text wins.
   */
  async reread(theirs_first = false): Promise<void> {
    const others = theirs_first ? this.shared.others_than(this) : [];
    await Promise.all([this, ...others].map(copy => copy.reread_own(theirs_first)));
  }
  private get known(): Set<string> {
    return new Set([...this.texts.keys(), ...this.binaries.keys(), ...this.missing]);
  }
  private async reread_own(theirs_first: boolean): Promise<void> {
    const paths = this.known;
    await Promise.all([...paths].map(path => this.turns.take([path], () => this.read(path, theirs_first))));
  }

  private ask(path: string, options?: AskOptions): Promise<Answer | Failure> {
    return this.pkg.ask('/file', { path }, is_file, options);
  }
  private async read(path: string, theirs_first: boolean, options?: AskOptions): Promise<void> {
    await this.take(path, await this.ask(path, options), theirs_first);
  }
  private async take(path: string, answer: Answer | Failure, theirs_first: boolean): Promise<void> {
    if (answer instanceof Failure) await this.look_for(path, answer);
    else for (const copy of [this, ...this.others_with(path)]) copy.take_stored(path, answer, theirs_first);
  }
  private take_stored(path: string, answer: Answer, theirs_first: boolean) {
    if (answer.binary === true) this.take_binary(path, answer);
    else this.take_text(path, String(answer.content ?? ''), theirs_first);
  }
  /** Called when a file failed to load. It may have been deleted, so look for it in the list. */
  private async look_for(path: string, { kind }: Failure): Promise<void> {
    if (kind === 'unreachable' || kind === 'ended' || this.is_changed(path)) return;
    const listing = await this.list();
    if (listing instanceof Failure || has_place(listing.files, path) || this.is_changed(path)) return;
    this.note_gone(path);
  }
  @action private note_gone(path: string) {
    if (this.texts.has(path) || this.binaries.has(path)) this.remove(path);
    else this.missing.add(path);
  }

  @action private take_binary(path: string, answer: Answer) {
    const typed = this.is_changed(path) && this.texts.get(path);
    this.forget(path);
    this.binaries.set(path, {
      mime: String(answer.mime || 'application/octet-stream'),
      size: Number(answer.size) || 0,
      dataUri: typeof answer.data_uri === 'string' ? answer.data_uri : null,
      tooLarge: Boolean(answer.too_large),
    });
    if (typeof typed === 'string') this.view.replaced(path, typed);
  }

  @action private take_text(path: string, text: string, theirs_first: boolean) {
    const typed = this.texts.get(path);
    if (typed !== text) {
      if (typed !== undefined && this.is_changed(path)) {
        const is_theirs = !this.stored.get(path)?.includes(text);
        if (!is_theirs || !theirs_first) return;
        this.view.replaced(path, typed);
      }
      this.forget(path);
      this.texts.set(path, text);
    }
    this.stored.set(path, [text]);
    this.dirty.delete(path);
  }

  // Editing and saving

  /** Returns false if the file isn't loaded: a save would overwrite text that the user has never seen. */
  @action edit(path: string, text: string): boolean {
    if (!this.can_edit(path)) return false;
    this.texts.set(path, text);
    this.dirty.add(path);
    return true;
  }

  /** Whether the text may differ from the server's. */
  private is_changed(path: string): boolean {
    const text = this.texts.get(path);
    if (text === undefined) return false;
    const stored = this.stored.get(path);
    return this.dirty.has(path) || stored?.length !== 1 || stored[0] !== text;
  }
  /** Called when the file's tab is closed. Its unsaved text stays, but `save_all` skips it. */
  tab_closed(path: string) {
    this.dirty.delete(path);
  }
  /** Called when a file gets a tab. Text that was unsaved when its last tab was closed is marked again. */
  @action tab_opened(path: string) {
    if (this.is_changed(path)) this.dirty.add(path);
  }
  @action bring_back(path: string, text: string) {
    this.binaries.delete(path);
    this.texts.set(path, text);
    this.dirty.add(path);
  }

  /**
   * Saves the text as it is now, and returns whether the server has it. Later edits stay marked as unsaved. If the
   * server's text replaces this one before the save starts, nothing is sent.
   */
  save(path: string): Promise<boolean> {
    return this.turns.take([path], this.saving_of(path));
  }
  private saving_of(path: string, only_changes = false): () => Promise<boolean> {
    const text = this.texts.get(path);
    const replaced = this.replaced.get(path);
    if (text === undefined || !this.exists) return async () => false;
    return async () => {
      if (this.renamed.has(path) && !this.texts.has(path)) return false;
      if (only_changes && !this.dirty.has(path)) return true;
      if (replaced !== this.replaced.get(path)) return only_changes;
      this.stored.set(path, [...(this.stored.get(path) ?? []), text]);
      this.saves++;
      const is_saved = await this.put({ path, content: text });
      runInAction(() => {
        this.saves--;
        if (!is_saved) return;
        this.stored.set(path, [text]);
        this.missing.delete(path);
        if (this.texts.get(path) === text) this.dirty.delete(path);
        for (const copy of this.others_with(path)) copy.take_text(path, text, true);
      });
      return is_saved;
    };
  }

  /** Returns the files that could not be saved. */
  async save_all(): Promise<string[]> {
    const paths = [...this.dirty];
    const row = paths.map(path => ({ path, work: this.saving_of(path, true) }));
    const done = await this.turns.take_in_row(row);
    return paths.filter((_, index) => !done[index]);
  }

  private async write(...request: Parameters<CodePackage['write']>): Promise<Answer | Failure> {
    const answer = await this.pkg.write(...request);
    this.take_status(answer);
    return answer;
  }
  private async put(body: RequestArgs): Promise<boolean> {
    return is_accepted(await this.write('PUT', '/file', body));
  }

  // Creating, moving and deleting. If the answer is lost, the list of files tells whether it was done.

  create(path: string): Promise<boolean> {
    return this.change_tree(
      [path],
      before => is_free(before, path),
      ['PUT', '/file', { path, content: '' }],
      after => has_place(after.files, path),
      () => this.stored.set(path, ['']),
    );
  }
  create_folder(path: string): Promise<boolean> {
    return this.change_tree(
      [path],
      before => is_free(before, path),
      ['POST', '/folder', { path }],
      after => has_place(after.folders, path),
    );
  }
  /** Moves a file to another folder. Its name stays. */
  async move(from: string, folder: string): Promise<boolean> {
    const to = path_in(normalize_path(folder), name_of(from));
    if (to === from) return true;
    return this.change_tree(
      [from, to],
      before => is_free(before, to),
      ['POST', '/file/move', { from, to }],
      after => has_place(after.files, to) && !has_place(after.files, from),
      () => {
        for (const copy of [this, ...this.others_with(from)]) copy.rename(from, to);
      },
    );
  }
  delete(path: string): Promise<boolean> {
    return this.change_tree(
      [path],
      null,
      ['DELETE', '/file', { path }],
      after => !has_place(after.files, path),
      () => {
        this.remove(path);
        // Other editors keep unsaved text of the deleted file. It can be saved as a new file.
        for (const copy of this.others_with(path)) if (!copy.is_changed(path)) copy.note_gone(path);
      },
    );
  }

  private change_tree(
    paths: string[],
    is_free_for: ((before: Listing) => boolean) | null,
    request: [method: WriteMethod, endpoint: string, body: RequestArgs],
    was_done: (after: Listing) => boolean,
    take_over?: () => void,
  ): Promise<boolean> {
    if (!this.exists || !paths[0]) return Promise.resolve(false);
    return this.turns.take(paths, async () => {
      if (is_free_for) {
        // Another user may have created a file at this path since the list was loaded.
        const before = await this.list();
        // A package without files may have no list yet.
        const has_no_list = before instanceof Failure && before.status === 404 && !this.listing.files.length;
        if (!has_no_list && (before instanceof Failure || !is_free_for(before))) return false;
      }
      const answer = await this.write(...request, { if_lost: 'caller' });
      if (!is_accepted(answer)) {
        const after = await this.list();
        if (after instanceof Failure || !was_done(after)) {
          if (is_lost(answer)) tell_failure(this.pkg, 'repeat');
          return false;
        }
      }
      runInAction(() => take_over?.());
      return true;
    });
  }

  @action private rename(from: string, to: string) {
    this.forget(to);
    const carry = <T>(kept: Pick<Map<string, T>, 'get' | 'set'>) => {
      const value = kept.get(from);
      if (value !== undefined) kept.set(to, value);
    };
    carry(this.texts);
    carry(this.binaries);
    carry(this.stored);
    const is_dirty = this.dirty.has(from);
    this.forget(from);
    if (is_dirty) this.dirty.add(to);
    this.renamed.add(from);
    this.view.moved(from, to);
  }
  @action private remove(path: string) {
    this.forget(path);
    this.view.removed(path);
  }
  /** Drops a file's text, so that it is loaded again when it is opened. */
  @action forget(path: string) {
    this.replaced.set(path, (this.replaced.get(path) ?? 0) + 1);
    for (const kept of [this.texts, this.binaries, this.dirty, this.missing, this.stored]) kept.delete(path);
  }
  /** Called when the package was reverted: all texts are outdated. */
  @action forget_texts() {
    this.listing = { ...this.listing, files: [] };
    for (const path of [...this.texts.keys(), ...this.missing]) this.forget(path);
    for (const copy of this.shared.others_than(this))
      for (const path of copy.known) in_background(copy.renew(path));
  }
  /**
   * Called when the server's text has changed. Drops the old text first, so that it can't be saved again if the load
   * fails.
   */
  private async renew(path: string): Promise<void> {
    const was_there = !this.missing.has(path);
    this.drop_text(path);
    await this.open(path);
    if (was_there && this.missing.has(path) && !this.texts.has(path)) this.remove(path);
  }
  /** Drops a file's text. If it was unsaved, the user can restore it. */
  @action private drop_text(path: string) {
    const typed = this.is_changed(path) ? this.texts.get(path) : undefined;
    this.forget(path);
    if (typed !== undefined) this.view.replaced(path, typed);
  }
  /** Discards unsaved text, also in closed files, and loads the open ones again. */
  async discard(): Promise<void> {
    const open = [...this.dirty];
    runInAction(() => {
      for (const path of [...this.texts.keys()]) if (this.is_changed(path)) this.forget(path);
    });
    await Promise.all(open.map(path => this.open(path)));
  }

  /** Uploads files one after another. An open file shows its new content, unless the user has edited it meanwhile. */
  async upload(files: readonly GivenFile[], folder: string): Promise<UploadOutcome & { last: string }> {
    this.uploads++;
    const row = files.flatMap(file => {
      const path = this.exists && upload_path(file, folder);
      if (!path) return [];
      const before = this.texts.get(path);
      return { file, path, work: () => this.upload_one(file, path, before) };
    });
    const done = await this.turns.take_in_row(row);
    const uploaded = row.filter((_, index) => done[index]);
    runInAction(() => this.uploads--);
    const failed = files.filter(file => !uploaded.some(each => each.file === file));
    return {
      ok: uploaded.length,
      failed: failed.map(file => file.name || 'file'),
      last: uploaded.at(-1)?.path ?? '',
    };
  }
  private async upload_one(file: GivenFile, path: string, before: string | undefined): Promise<boolean> {
    let content: string;
    try {
      content = await common.readFile(file, 'data_url');
    } catch (error) {
      log('A file could not be read')(error);
      return false;
    }
    const is_written = await this.put({ path, content, encoding: 'base64' });
    const is_open = this.has(path);
    const is_typed_since = () => this.is_changed(path) && this.texts.get(path) !== before;
    if (is_written && !is_typed_since()) this.drop_text(path);
    if (is_written) for (const copy of this.others_with(path)) in_background(copy.renew(path));
    // The server may have the file although the upload seemed to fail. So load it in any case.
    const answer = is_open && (await this.ask(path));
    if (answer && !is_typed_since()) await this.take(path, answer, true);
    else if (is_accepted(answer) && typeof answer.content === 'string')
      this.stored.set(path, [answer.content]);
    return is_written;
  }

  /** Runs work on the whole package, such as a commit, after all earlier writes. */
  as_a_whole<T>(work: () => Promise<T>): Promise<T> {
    return this.turns.take_all(work);
  }
}

const is_free = ({ files, folders }: Listing, path: string) =>
  !has_place(files, path) && !has_place(folders, path);
