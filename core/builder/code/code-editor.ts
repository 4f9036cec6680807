import { action, computed, observable, observableRef, reaction, runInAction } from 'mobx';
import { by_name } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import { FormScreen } from '../../screens/form';
import type { SaveOptions } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import type { Shape } from '../../session/requests/reading';
import type { RequestArgs } from '../../session/types';
import { expect_answer } from '../expect-answer';
import { CodePackage, is_accepted, type LinkId, link_id } from '../files/package';
import { type FileEntry, type GivenFile, normalize_path, upload_path } from '../files/paths';
import { PutAside } from '../files/put-aside';
import { Tabs } from '../files/tabs';
import { type BinaryFileInfo, type UploadOutcome, WorkingCopy } from '../files/working-copy';
import { log, message_of } from '../tasks';
import { devWorkspacePath } from '../workspace/roots';
import { with_history } from './history';
import * as running from './running';

/** A code package and the open tabs of its files. Each package gets a new object. */
interface OpenPackage {
  copy: WorkingCopy;
  tabs: Tabs;
}

interface TaskTools {
  /** Sends a POST request for the package. Throws an error with a message for the user. */
  make<T>(path: string, keys: RequestArgs, fits: Shape<T>, otherwise: string): Promise<T>;
  /** Changes the screen, unless the result is no longer wanted. */
  show(change: () => void): void;
}

const of_models = ['portal.model', 'portal.view'];

/** A record's form, with an editor for the code that belongs to the record. */
export class CodeEditorScreen extends with_history(FormScreen) {
  @observableRef accessor shown: OpenPackage = this.open_package(null);
  private readonly put_aside = new PutAside(this.notifications);

  @observable accessor modelContextName: string | null = null;
  @observable accessor modelContextLoading = false;
  @observable accessor modelContextLoaded = false;
  @observable accessor modelBrowserOpen = false;
  _resetLoadScheduled = false;
  private agent_was_here = false;
  _disposeTransformerReaction?: () => void;

  override start(): void {
    super.start();
    this.prompt_open = true;
    this.on_load_data = () => this.schedule_load();
    this._disposeTransformerReaction = reaction(
      () => this.package_path,
      path => this.show_package(path),
      { fireImmediately: true },
    );
  }

  // The package

  get _urlPrefix(): string {
    if (this.view.model === 'portal.model') return '/portal-models';
    return this.view.model === 'portal.view' ? '/portal-views' : '/transformer';
  }
  get _mainFilename(): string {
    return of_models.includes(this.view.model ?? '') ? 'methods.py' : 'main.py';
  }
  get protectedFiles(): string[] {
    return [this._mainFilename];
  }
  get _devWorkspaceKind(): 'model' | 'package' | null {
    return this.view.model === 'portal.model' ? 'model' : null;
  }
  _resolvePackageRecordId(): LinkId {
    return this.active_record ? this.active_record.id : null;
  }
  _extractLinkId(value: unknown): LinkId {
    return link_id(value);
  }
  @computed get transformerId(): LinkId {
    return this._resolvePackageRecordId();
  }
  /**
   * Where the package's requests go; null for a record without a package. Undefined while no record is loaded: the
   * former package then stays on the screen.
   */
  @computed get package_path(): string | null | undefined {
    if (!this.initialized || !this.active_record) return undefined;
    const id = this.transformerId;
    const is_usable = id !== null && id !== '' && Number.isInteger(Number(id)) && Number(id) >= 0;
    return is_usable ? `${this._urlPrefix}/${id}` : null;
  }

  private open_package(path: string | null): OpenPackage {
    const tabs = new Tabs();
    const copy: WorkingCopy = new WorkingCopy(new CodePackage(this.connection, path), {
      moved: (from, to) => tabs.rename(from, to),
      removed: gone => tabs.close(gone),
      replaced: (changed, typed) => {
        if (copy !== this.shown.copy) return;
        this.put_aside.add(changed, () => {
          copy.bring_back(changed, typed);
          tabs.show(changed);
        });
      },
    });
    return { copy, tabs };
  }
  private show_package(path: string | null | undefined) {
    if (path === undefined || path === this.shown.copy.pkg.path) return;
    this._resetEditorState();
    this.schedule_load();
  }
  /** Running requests go on for the former package, but their answers no longer change this screen. */
  @action _resetEditorState(): void {
    this.tasks.forget();
    this.put_aside.clear();
    const { package_path } = this;
    this.shown = this.open_package(package_path === undefined ? this.shown.copy.pkg.path : package_path);
    this.output = null;
    this.loading = false;
    this.committing = false;
    this.commitHistory = [];
    this.historyLoading = false;
    this.hasUncommitted = false;
    this.clearCommitDetail();
    this.commitDetailLoading = false;
    this.fileAtLoading = false;
    this.modelContextName = null;
    this.modelContextLoading = false;
    this.modelContextLoaded = false;
  }

  /** Called when an agent has changed the package. Later saves wait until the changed files are loaded. */
  @action scheduleResetAndLoadFiles(): void {
    if (!this.agent_was_here) in_background(this.shown.copy.reread(true));
    this.agent_was_here = true;
    this.schedule_load();
  }
  /** Loads the package again, once for all calls of the same moment. Unsaved text stays. */
  private schedule_load() {
    if (this._resetLoadScheduled) return;
    this._resetLoadScheduled = true;
    queueMicrotask(() => {
      this._resetLoadScheduled = false;
      if (!this.agent_was_here) in_background(this.shown.copy.reread());
      this.agent_was_here = false;
      in_background(this.loadFiles());
      in_background(this.loadHistory());
      in_background(this.loadModelContext());
      this.load_more();
    });
  }
  /** Overridden by editors that show more of a package than its files. */
  protected load_more(): void {}

  /**
   * Runs a request whose result the screen shows. Saves the files first. `busy` and `error` name the members that hold
   * the busy flag and the error text. The result is dropped if the user switches to another package, or if a newer
   * request of this kind starts.
   */
  protected async task(
    kind: string,
    busy: string,
    error: string,
    work: (tools: TaskTools) => Promise<void>,
  ): Promise<void> {
    const { pkg } = this.shown.copy;
    const is_wanted = this.tasks.begin(kind);
    const show = (change: () => void) => {
      if (is_wanted()) runInAction(change);
    };
    const set = (name: string, value: unknown) => show(() => Object.assign(this, { [name]: value }));
    try {
      const unsaved = await this.save_first();
      if (unsaved) throw new Error(unsaved);
      set(busy, true);
      set(error, null);
      const make: TaskTools['make'] = async (path, keys, fits, otherwise) =>
        expect_answer(await pkg.write('POST', path, keys), fits, otherwise);
      await work({ make, show });
    } catch (failure) {
      set(error, message_of(failure));
    } finally {
      set(busy, false);
    }
  }
  /** Loads the record again after a run that may have changed it. Unsaved edits stay. */
  protected async reload_record(operation: string): Promise<void> {
    if (this.active_record)
      await this.active_record.reload_values({ keep_changes: true }).catch(log(operation));
  }
  /** For hosts: sends a request for the package that is shown. */
  transformerRequest(method: string, path: string, keys: object = {}): Promise<unknown> {
    return this.shown.copy.pkg.request(method, path, keys);
  }

  // Files and tabs

  get files(): readonly FileEntry[] {
    return this.shown.copy.listing.files;
  }
  get folders(): readonly FileEntry[] {
    return this.shown.copy.listing.folders;
  }
  get openTabs(): readonly string[] {
    return this.shown.tabs.open;
  }
  get activeTab(): string | null {
    return this.shown.tabs.active;
  }
  @computed get fileContents(): { readonly [path: string]: string } {
    return by_name(this.shown.copy.texts);
  }
  @computed get binaryFiles(): { readonly [path: string]: BinaryFileInfo } {
    return by_name(this.shown.copy.binaries);
  }
  get dirtyFiles(): ReadonlySet<string> {
    return this.shown.copy.dirty;
  }
  get methodsStatus(): string {
    return this.shown.copy.methods_status;
  }
  get saving(): boolean {
    return this.committing || this.shown.copy.saving;
  }
  get uploading(): boolean {
    return this.shown.copy.uploading;
  }
  /** False until the file is loaded. Until then, typed text is ignored. */
  canEdit(path: string | null): boolean {
    return path !== null && this.shown.copy.can_edit(path);
  }

  _normalizeRelativePath(value: unknown): string {
    return normalize_path(value);
  }
  _uploadTargetPath(file: GivenFile | null | undefined, folder = ''): string {
    return upload_path(file, folder);
  }
  @action setActiveTab(path: string): void {
    this.shown.tabs.active = path;
  }
  async loadFiles(): Promise<void> {
    const { copy, tabs } = this.shown;
    const listing = await copy.list();
    if (listing instanceof Failure || !listing.files.length || tabs.open.length) return;
    await open_in({ copy, tabs }, this._mainFilename);
  }
  openFile(path: string): Promise<void> {
    return open_in(this.shown, path);
  }
  /** Closes a tab but keeps its unsaved text, which shows when the file is opened again. */
  @action closeTab(path: string, event?: { stopPropagation?(): void }): void {
    event?.stopPropagation?.();
    this.shown.tabs.close(path);
    this.shown.copy.tab_closed(path);
  }
  @action onCodeChange(text: string): void {
    const { copy, tabs } = this.shown;
    if (tabs.active !== null) copy.edit(tabs.active, text);
  }

  async createFile(given: string): Promise<boolean> {
    const path = normalize_path(given);
    const place = this.shown;
    if (!(await place.copy.create(path))) return false;
    await this.load_files_of(place);
    await open_in(place, path);
    return true;
  }
  private async change_files(change: (copy: WorkingCopy) => Promise<boolean>): Promise<boolean> {
    const place = this.shown;
    if (!(await change(place.copy))) return false;
    await this.load_files_of(place);
    return true;
  }
  createFolder(given: string): Promise<boolean> {
    return this.change_files(copy => copy.create_folder(normalize_path(given)));
  }
  async moveFile(given: string, folder = ''): Promise<boolean> {
    const path = normalize_path(given);
    return !!path && this.change_files(copy => copy.move(path, folder));
  }
  deleteFile(path: string): Promise<boolean> {
    return this.change_files(copy => copy.delete(path));
  }
  async uploadFiles(given: ArrayLike<GivenFile> | null | undefined, folder = ''): Promise<UploadOutcome> {
    const files = Array.from(given ?? []);
    const place = this.shown;
    if (!files.length || !place.copy.exists) return { ok: 0, failed: files.map(file => file.name || 'file') };
    const { ok, failed, last } = await place.copy.upload(files, folder);
    await this.load_files_of(place);
    if (last) await open_in(place, last);
    return { ok, failed };
  }
  /** Loads the list of files, unless the user has switched to another package. */
  private async load_files_of({ copy }: OpenPackage) {
    if (copy === this.shown.copy) await this.loadFiles();
  }

  // Saving

  saveFile(path: string): Promise<boolean> {
    return this.shown.copy.save(path);
  }
  /** Returns whether all files were saved. */
  async saveAll(): Promise<boolean> {
    return !(await this.save_first());
  }
  /** Saves all files, for work that needs them on the server. Returns an error text if that fails. */
  async save_first(): Promise<string | undefined> {
    const failed = await this.shown.copy.save_all();
    return failed.length ? `Could not save ${failed.join(', ')}` : undefined;
  }
  /** Saves all files, and shows a failure in a snack. */
  async save_files(): Promise<boolean> {
    const failure = await this.save_first();
    if (failure) this.notify(failure, 'error');
    return !failure;
  }
  notify(message: string, level: string): void {
    this.notifications.addSnack({ message, level, persistant: false });
  }

  override get has_drafts(): boolean {
    return this.dirtyFiles.size > 0;
  }
  override async save_active_record(options: SaveOptions = {}): Promise<unknown> {
    return (await this.save_files()) && super.save_active_record(options);
  }
  override async discard_changes(): Promise<void> {
    await this.shown.copy.discard();
  }

  async saveRecord(): Promise<Record[] | false> {
    const record = this.active_record;
    if (!record) return false;
    const save = this.default_save_action;
    if (!save) {
      console.error('CodeEditorScreen.saveRecord: no default save action');
      this.notify('This editor view has no save action configured.', 'error');
      return false;
    }
    this.set_processing(true);
    try {
      if (!(await this.save_files())) return false;
      const saved = await save.executeCreateUpdate([record]);
      if (!saved) return false;
      // Keep what the user has typed since the save began.
      await saved[0]?.reload_values({ keep_changes: true }).catch(log('CodeEditorScreen.saveRecord reload'));
      this.schedule_load();
      return saved;
    } catch (error) {
      log('CodeEditorScreen.saveRecord')(error);
      return false;
    } finally {
      this.set_processing(false);
    }
  }

  // Links

  devWorkspacePath(): string | null {
    const kind = this._devWorkspaceKind;
    return kind && this.package_path ? devWorkspacePath(this.connection, kind, this.transformerId) : null;
  }
  openInDevWorkspace(): boolean {
    const path = this.devWorkspacePath();
    if (path && typeof this.navigate === 'function') this.navigate(path);
    return Boolean(path);
  }

  @action toggleModelBrowser(): void {
    this.modelBrowserOpen = !this.modelBrowserOpen;
    if (this.modelBrowserOpen && !this.modelContextLoaded) in_background(this.loadModelContext());
  }
  async loadModelContext(): Promise<void> {
    if (!this.shown.copy.exists) return;
    const is_wanted = this.tasks.begin('model context');
    this.modelContextLoading = true;
    const answer = await this.shown.copy.pkg.ask('/model_context', {}, is_accepted);
    if (!is_wanted()) return;
    runInAction(() => {
      const name = !(answer instanceof Failure) && answer.model_name;
      this.modelContextName = name ? String(name) : null;
      this.modelContextLoaded = true;
      if (!this.modelContextName) this.modelBrowserOpen = false;
      this.modelContextLoading = false;
    });
  }

  // Runs and versions

  runCode(): Promise<unknown> {
    return running.run(this, this.shown.copy.pkg, '/run', { inputs: {} });
  }
  runTests(): Promise<void> {
    return running.run_tests(this, this.shown.copy.pkg);
  }
  @action toggleHistoryPanel(): void {
    this.historyPanelOpen = !this.historyPanelOpen;
    if (this.historyPanelOpen && !this.commitHistory.length) in_background(this.loadHistory());
  }
  get history_copy(): WorkingCopy {
    return this.shown.copy;
  }
  async loadHistory(): Promise<void> {
    if (this.shown.copy.exists) await this.read_history(this.shown.copy);
  }
  async revertToCommit(sha: string): Promise<boolean> {
    const { copy, tabs } = this.shown;
    if (!copy.exists) return false;
    const is_shown = () => copy === this.shown.copy;
    const forget = () => {
      copy.forget_texts();
      tabs.clear();
      if (is_shown()) this.clearCommitDetail();
    };
    return this.revert_package(copy, sha, forget, async () => {
      if (!is_shown()) return;
      await this.loadFiles();
      await this.loadHistory();
    });
  }
  async commitChanges(message?: string): Promise<boolean> {
    const { copy } = this.shown;
    if (!(await this.commit_package(copy, message))) return false;
    if (copy === this.shown.copy) await this.loadHistory();
    return true;
  }
  async loadFileAtCommit(sha: string, path: string | null = this.activeTab): Promise<void> {
    if (path) await this.read_file_at(this.shown.copy, sha, path);
  }
}

async function open_in({ copy, tabs }: OpenPackage, path: string): Promise<void> {
  tabs.show(path);
  copy.tab_opened(path);
  await copy.open(path);
}
