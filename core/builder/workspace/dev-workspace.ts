/*
 * Keeps the state of a code editor that spans many roots: the index of models and packages, the
 * opened roots, the tabs, the search and the history. A file is addressed by a workspace path,
 * which is a root key followed by a path within that root. Methods split such a path with
 * `parseWsPath`, find the root in `opened` and hand the inner path to its working copy, which
 * holds the texts and unsaved edits. Getters join the copies again under full paths. Work on
 * files, search and versions goes to sibling modules that get the screen as an argument.
 */
import { action, computed, observable, observableRef, reaction, runInAction } from 'mobx';
import { by_name } from '../../records/by-name';
import { Screen } from '../../screens/screen/screen';
import { add_screen } from '../../session/open-screens/add-screen';
import { in_background } from '../../session/requests/background';
import type { Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { with_history } from '../code/history';
import { run_tests } from '../code/running';
import { expect_answer, read } from '../expect-answer';
import { is_accepted } from '../files/package';
import { type GivenFile, name_of } from '../files/paths';
import { PutAside } from '../files/put-aside';
import { Tabs } from '../files/tabs';
import type { BinaryFileInfo, UploadOutcome, WorkingCopy } from '../files/working-copy';
import { log, message_of } from '../tasks';
import * as files from './files';
import {
  type CodeSummary,
  is_index,
  label_of,
  match_root,
  type RootMatch,
  summarize,
  type WorkspaceRootInfo,
} from './index-tree';
import { list_candidates, type QuickOpenCandidate, rankCandidates } from './quick-open';
import { unknown_root, WorkspaceRoot } from './root';
import {
  type ParsedWorkspacePath,
  parseRootKey,
  parseWsPath,
  type RootKind,
  rootKey,
  type WorkspacePath,
  type WorkspaceRootKey,
  wsPath,
} from './roots';
import * as search from './search';
import * as versions from './versions';

/**
 * Gives a new number even when the same thing is asked for twice. The random fraction tells apart
 * two calls within one millisecond.
 */
const nonce = () => Date.now() + Math.random();

/** The list of a model's fields, opened over the code. */
interface FieldsBrowser {
  modelName: string;
  label: string;
  rootKey: WorkspaceRootKey | null;
  initialField: string | null;
  /**
   * Set anew by each `browseFields`, so asking again for the same model and field still counts as
   * a new request.
   */
  nonce: number;
}

/** Edits the code of all models and packages in one place. The code of one model or package is a "root". */
export class DevWorkspaceScreen extends with_history(Screen) {
  // The index and the trees
  @observableRef accessor models: readonly WorkspaceRootInfo[] = [];
  @observableRef accessor packages: readonly WorkspaceRootInfo[] = [];
  @observable accessor indexLoading = false;
  @observable accessor indexError: string | null = null;
  /**
   * With `deep: false`, changes of the map are observed, but the roots are stored as the instances
   * they are. Entries come from `root`, and the screen keeps them after their tabs are closed.
   */
  readonly opened = observable.map<WorkspaceRootKey, WorkspaceRoot>(undefined, { deep: false });
  /**
   * Replaced as a whole on each change, because only the reference is observed. A missing key
   * counts as collapsed.
   */
  @observableRef accessor expandedRoots: { readonly [key: WorkspaceRootKey]: boolean } = {};
  @observable accessor treeFilter = '';
  @observable accessor onlyWithCode = false;
  /**
   * The root that was expanded last. It gives the inspector something to show when nothing is
   * pinned and no tab is active.
   */
  @observable accessor lastRootKey: WorkspaceRootKey | null = null;
  @observable accessor inspectorPinnedKey: WorkspaceRootKey | null = null;
  // Files
  readonly tabs = new Tabs();
  /**
   * Set by `reveal`. The nonce makes a second jump to the same line of the same file a change as
   * well.
   */
  @observableRef accessor revealTarget: { path: WorkspacePath; line: number; nonce: number } | null = null;
  /**
   * Receives typed text that a working copy had to replace, through the `replaced` callback in
   * `root`.
   */
  private readonly put_aside = new PutAside(this.notifications);
  // Search
  @observable accessor quickOpenOpen = false;
  @observable accessor searchOpen = false;
  @observable accessor searchQuery = '';
  @observable accessor searchRegex = false;
  @observable accessor searchCase = false;
  @observable accessor searchKinds = 'all';
  @observable accessor searchPath = '';
  @observable accessor searchLoading = false;
  @observable accessor searchError: string | null = null;
  @observableRef accessor searchResults: readonly search.WorkspaceSearchHit[] = [];
  @observable accessor searchTruncated = false;
  @observable accessor searchFilesScanned = 0;
  @observableRef accessor modelFields: { readonly [model: string]: search.ModelFieldsEntry } = by_name([]);
  @observableRef accessor fieldsBrowser: FieldsBrowser | null = null;
  // Versions. While the commits of another root load, those of the former one (`historyRootKey`) stay.
  @observable accessor historyRootKey: WorkspaceRootKey | null = null;
  @observableRef accessor changedRoots: readonly versions.ChangedRoot[] = [];
  @observable accessor changesLoading = false;
  @observable accessor changesOpen = false;
  /** Roots that were changed since the last request for `changedRoots`. */
  readonly marked_since = new Set<WorkspaceRootKey>();

  /**
   * `destroy` empties this list while it runs the functions, so a second `destroy` has nothing
   * left to undo.
   */
  _disposers: (() => void)[] = [];

  /**
   * The reaction is registered before the first root is opened, so the tab which that opens is
   * already followed. Neither load is awaited, and they run side by side.
   */
  override start(): void {
    super.start();
    const follow_tab = (key: WorkspaceRootKey | null) => {
      // A load that is still running may be for another root, so the key alone does not settle it.
      // With the commits of A shown and those of B loading, a return to A must ask again, or B
      // would appear under a tab of A.
      const is_other = key !== this.historyRootKey || this.historyLoading;
      if (this.historyPanelOpen && key !== null && is_other) in_background(this.loadHistory());
    };
    // Runs when the root of the active tab changes, not at registration and not for a switch
    // between two files of one root.
    this._disposers.push(reaction(() => this.activeRootKey, follow_tab));
    in_background(files.open_first_root(this, this.first_search));
    in_background(this.loadChanges());
  }
  /** Called when a link leads to the workspace while it is open. */
  override async follow(...given: Parameters<Screen['follow']>): Promise<void> {
    // Both parts run at the same time. The first argument is the search state, in which
    // `open_linked_root` looks for the root to open.
    await Promise.all([super.follow(...given), files.open_linked_root(this, given[0])]);
  }
  destroy(): void {
    for (const dispose of this._disposers.splice(0)) dispose();
  }

  // Requests

  /** For hosts: returns the unchecked answer. */
  async _dispatch(method: string, path: string, args: object = {}): Promise<unknown> {
    // Gives `false` without sending anything once the session is over, which `_failed` counts as a
    // failure. The connection gets a shallow copy, so keys added to it do not show up in the
    // caller's object.
    return !is_session_over(this) && this.connection.dispatch(method, path, { ...args });
  }
  async rootRequest(
    key: WorkspaceRootKey,
    method: string,
    path: string,
    args: object = {},
  ): Promise<unknown> {
    // The key is parsed first because `root` stores an entry for a key it does not know yet. A
    // malformed key thus throws before it can get into `opened`.
    if (!parseRootKey(key)) throw new Error(unknown_root(key));
    return this.root(key).copy.pkg.request(method, path, args);
  }
  /**
   * Counts null, `false`, zero and an empty string as failures, and also an object that has an
   * `error` key, whatever its value. An empty array or an empty object passes.
   */
  _failed(answer: unknown): boolean {
    return !answer || (typeof answer === 'object' && 'error' in answer);
  }
  /** Returns a checked answer, or throws an error with a message for the user. */
  async read<T>(path: string, keys: RequestArgs, fits: Shape<T>, failure: string): Promise<T> {
    // The inner `read` is the imported function, not this method calling itself. The same `fits`
    // serves the request and the check of its answer.
    return expect_answer(await read(this, path, keys, fits), fits, failure);
  }

  // The index of all models and packages

  async loadIndex(): Promise<void> {
    // A failure ends up in `indexError` and is not thrown, so callers that await this go on with
    // the lists they had. They have to look a root up to learn whether it is known.
    const is_wanted = this.tasks.begin('index');
    // All changes pass through here, the one in `finally` included. A load that is no longer
    // wanted can therefore neither overwrite the lists of a newer one nor switch off its loading
    // flag.
    const show = (change: Partial<DevWorkspaceScreen>) => {
      if (is_wanted()) runInAction(() => Object.assign(this, change));
    };
    show({ indexLoading: true, indexError: null });
    try {
      const failure = 'Could not load the workspace';
      const answer = await this.read('/dev-workspace/index', {}, is_index, failure);
      show({ models: answer.models ?? [], packages: answer.packages ?? [] });
    } catch (error) {
      log('DevWorkspaceScreen.loadIndex')(error);
      show({ indexError: message_of(error) });
    } finally {
      show({ indexLoading: false });
    }
  }
  /** Loads the whole workspace again. Unsaved text stays. */
  async loadFiles(): Promise<void> {
    await this.loadIndex();
    // Copied after the index has loaded, so roots that are opened during the requests below are
    // not visited.
    const known = [...this.opened.values()];
    await Promise.all(
      known.map(async ({ key, copy, loaded }) => {
        // A root whose files were never listed is not listed now either, but its copy is still
        // read again. Within one root the list comes before the texts.
        if (loaded) await this.loadRootFiles(key);
        await copy.reread();
      }),
    );
    await this.loadChanges();
  }

  /**
   * Searches only the list of the key's own kind, so a model and a package with equal ids are not
   * mixed up. Gives null for a malformed key and for a root the index does not hold, which is each
   * root until the first load is done.
   */
  rootInfo(key: WorkspaceRootKey | null): WorkspaceRootInfo | null {
    const { kind, id } = parseRootKey(key) ?? {};
    if (!kind) return null;
    return (kind === 'model' ? this.models : this.packages).find(root => root.id === id) ?? null;
  }
  /**
   * Falls back to the raw key, so a title can be shown before the index is there.
   */
  rootLabel(key: WorkspaceRootKey): string {
    const root = this.rootInfo(key);
    return root ? label_of(root) : key;
  }
  mainFileOf(key: WorkspaceRootKey): string {
    // Used when the index has no entry or an empty `main_file`. A key that can't be parsed also
    // gets the package default, so a result is no proof that the root exists.
    const otherwise = parseRootKey(key)?.kind === 'model' ? 'methods.py' : '__init__.py';
    return this.rootInfo(key)?.main_file || otherwise;
  }
  findModelByRef(ref?: string | null): WorkspaceRootInfo | null {
    if (!ref) return null;
    // A ref may be one of the listed refs or the model's own name. The first model that fits wins.
    return this.models.find(root => root.refs?.includes(ref) || root.model_name === ref) ?? null;
  }
  /**
   * Follows from the active tab alone and is not stored, so it can't disagree with the tabs. Its
   * value stays the same while tabs of one root are switched.
   */
  @computed get activeRootKey(): WorkspaceRootKey | null {
    return parseWsPath(this.activeTab)?.key ?? null;
  }
  @computed get methodsStatus(): string {
    // Reads 'ok' without an active tab, for a root the index lacks and for an empty status.
    return this.rootInfo(this.activeRootKey)?.status || 'ok';
  }
  get inspectorKey(): WorkspaceRootKey | null {
    // A pinned root wins over the active tab, and the active tab over the root expanded last. With
    // A pinned and a file of B active, the inspector stays on A.
    return this.inspectorPinnedKey ?? this.activeRootKey ?? this.lastRootKey;
  }
  /** The main files of all opened roots. These can't be deleted. */
  @computed get protectedFiles(): readonly WorkspacePath[] {
    // `delete_file` looks paths up in this list. The names come from the index, so they follow
    // when it is loaded again.
    return [...this.opened.keys()].map(key => `${key}/${this.mainFileOf(key)}`);
  }

  // The trees

  setTreeFilter(text?: string | null): void {
    this.treeFilter = text || '';
  }
  setOnlyWithCode(only: unknown): void {
    this.onlyWithCode = Boolean(only);
  }
  rootMatches(root: WorkspaceRootInfo, filter = this.treeFilter): RootMatch | null {
    return match_root(root, filter);
  }
  codeSummary(root: WorkspaceRootInfo): CodeSummary {
    return summarize(root);
  }
  filteredRoots(kind: RootKind): readonly WorkspaceRootInfo[] {
    const is_model = kind === 'model';
    const filter = this.treeFilter.trim();
    // `onlyWithCode` restricts models alone; packages ignore it. A filter of nothing but blanks is
    // trimmed away and lets all roots through.
    return (is_model ? this.models : this.packages).filter(
      root =>
        (!is_model || !this.onlyWithCode || summarize(root).hasCode) && (!filter || match_root(root, filter)),
    );
  }
  toggleRoot(key: WorkspaceRootKey): void {
    // Collapsing changes only the flag. The root stays in `opened` with its texts and edits.
    if (this.expandedRoots[key]) this.expandedRoots = { ...this.expandedRoots, [key]: false };
    else this.expandRoot(key);
  }
  @action expandRoot(key: WorkspaceRootKey): void {
    this.expandedRoots = { ...this.expandedRoots, [key]: true };
    this.lastRootKey = key;
    const root = this.opened.get(key);
    // Starts the first load of the root's files. One that is loaded or loading is left alone, so
    // collapsing and expanding again costs no request.
    if (!root?.loaded && !root?.loading) in_background(this.loadRootFiles(key));
  }
  get roots(): { readonly [key: WorkspaceRootKey]: WorkspaceRoot } {
    return by_name(this.opened);
  }
  /** The opened root with this key. The first call creates it. */
  @action root(key: WorkspaceRootKey): WorkspaceRoot {
    const known = this.opened.get(key);
    // Callers rely on getting the same instance for a key, because the unsaved edits live in its
    // copy.
    if (known) return known;
    // The callbacks turn paths within the root into workspace paths, so the copy need not know its
    // key or the tabs. For a root with key K, a move from `a.py` to `lib/a.py` renames the tab
    // `K/a.py` to `K/lib/a.py`.
    const root: WorkspaceRoot = new WorkspaceRoot(key, this.connection, {
      moved: (from, to) => this.tabs.rename(`${key}/${from}`, `${key}/${to}`),
      removed: gone => this.tabs.close(`${key}/${gone}`),
      replaced: (rel, typed) => {
        const path = `${key}/${rel}`;
        // The replaced text is kept within this function. When called, it gives the text back to
        // the copy and shows the tab, which may have been closed meanwhile.
        this.put_aside.add(this.tabTitle(path), () => {
          root.copy.bring_back(rel, typed);
          this.tabs.show(path);
        });
      },
      status: status => this._setStatus(key, status),
    });
    this.opened.set(key, root);
    return root;
  }
  async loadRootFiles(key: WorkspaceRootKey): Promise<void> {
    const { kind, id } = parseRootKey(key) ?? {};
    const root = this.root(key);
    // The server is asked to ensure the root before the open files are read below. The order
    // matters, since a file may exist only after this request.
    await root.list(async () => {
      const path = `/dev-workspace/roots/${kind}/${id}/ensure`;
      // `is_accepted` serves twice: as the shape handed to `write` and as the test whose result
      // `list` receives.
      return is_accepted(await write(this, 'POST', path, {}, is_accepted));
    });
    // Files that were opened before the server had created them are not loaded yet.
    await Promise.all(files.open_files_of(this, key).map(rel => root.copy.open(rel)));
  }
  @action _setStatus(key: WorkspaceRootKey, status?: string | null): void {
    const { kind, id } = parseRootKey(key) ?? {};
    // An undefined status means that nothing was said about it and changes nothing. Null and an
    // empty string do count, and become 'ok'. Packages are passed over.
    if (kind !== 'model' || status === undefined) return;
    const known = status || 'ok';
    // The array is replaced only if the status differs, so observers are not woken for nothing. A
    // model without a status that is told 'ok' leaves `models` as it is.
    if (this.models.some(root => root.id === id && (root.status || 'ok') !== known))
      this.models = this.models.map(root => (root.id === id ? { ...root, status: known } : root));
  }

  pinInspector(key?: WorkspaceRootKey | null): void {
    // A call without a key removes the pin, and the inspector follows the tabs again.
    this.inspectorPinnedKey = key || null;
  }
  /** Opens the model's view in a dialog over the workspace. */
  async openModelView(root: WorkspaceRootInfo): Promise<boolean> {
    const group = this.modal_childs;
    // The result tells whether a dialog was opened. A missing view, a missing definition and a
    // logged error all give false, so callers need not catch anything.
    if (!root.main_view_id) return false;
    try {
      const view = await this.connection.ensureRouteDefinition(root.main_view_id);
      if (!view) return false;
      const nothing = { current_search: [], action_params: [] };
      const screen = add_screen(group, view, {
        search: nothing,
        modal: true,
        parent: this,
        context: {},
        type_override: view.type,
      });
      if (screen) screen.set_modal_attrs({ modal_target: 'modal', modal_attrs: {} });
      return Boolean(screen);
    } catch (error) {
      log('DevWorkspaceScreen.openModelView')(error);
      return false;
    }
  }

  // Tabs and files, by their workspace paths

  get openTabs(): readonly WorkspacePath[] {
    return this.tabs.open;
  }
  get activeTab(): WorkspacePath | null {
    return this.tabs.active;
  }
  /**
   * Puts the entries of all opened copies into one list under their workspace paths. The entry
   * `['a.py', 'x']` of a root K becomes `['K/a.py', 'x']`, so equal file names in two roots stay
   * apart.
   */
  private of_all<T>(entries_of: (copy: WorkingCopy) => Iterable<readonly [string, T]>): [string, T][] {
    return [...this.opened.values()].flatMap(({ key, copy }) =>
      [...entries_of(copy)].map(([rel, value]): [string, T] => [`${key}/${rel}`, value]),
    );
  }
  @computed get fileContents(): { readonly [path: WorkspacePath]: string } {
    return by_name(this.of_all(copy => copy.texts));
  }
  @computed get binaryFiles(): { readonly [path: WorkspacePath]: BinaryFileInfo } {
    return by_name(this.of_all(copy => copy.binaries));
  }
  @computed get dirtyFiles(): ReadonlySet<WorkspacePath> {
    // Only the paths are kept; `entries()` is used because `of_all` expects pairs.
    return new Set(this.of_all(copy => copy.dirty.entries()).map(([path]) => path));
  }
  @computed get saving(): boolean {
    // Also true during a commit, not just while a copy writes its files.
    return this.committing || [...this.opened.values()].some(({ copy }) => copy.saving);
  }
  @computed get uploading(): boolean {
    return [...this.opened.values()].some(({ copy }) => copy.uploading);
  }
  /** False until the file is loaded. Until then, typed text is ignored. */
  canEdit(path: WorkspacePath | null): boolean {
    const { key, rel } = parseWsPath(path) ?? {};
    // Looks in `opened` directly, because `root` would create an entry for a root that is merely
    // asked about.
    return Boolean(key && rel && this.opened.get(key)?.copy.can_edit(rel));
  }
  tabLabel(path: WorkspacePath): string {
    const place = parseWsPath(path);
    return place ? `${name_of(place.rel)} · ${this.rootLabel(place.key)}` : path;
  }
  tabTitle(path: WorkspacePath): string {
    const place = parseWsPath(path);
    // Keeps the whole inner path, unlike `tabLabel`, so files of one name in different folders can
    // be told apart in messages.
    return place ? `${this.rootLabel(place.key)} — ${place.rel}` : path;
  }
  @action setActiveTab(path: WorkspacePath): void {
    this.tabs.active = path;
  }
  openFile(path: WorkspacePath, line: number | null = null): Promise<void> {
    return files.open_file(this, path, line);
  }
  openRoot(key: WorkspaceRootKey, line: number | null = null): void {
    const { kind, id } = parseRootKey(key) ?? {};
    // The list of files loads while the main file is being opened. If the server creates that file
    // only now, `loadRootFiles` opens it again afterwards.
    this.expandRoot(key);
    in_background(this.openFile(wsPath(kind, id, this.mainFileOf(key)) ?? '', line));
  }
  reveal(path: WorkspacePath, line: number): void {
    this.revealTarget = { path, line, nonce: nonce() };
  }
  closeTab(path: WorkspacePath, event?: { stopPropagation?(): void }): void {
    // Comes first, so handlers further out do not get the event even if the user then decides to
    // keep the tab.
    event?.stopPropagation?.();
    files.close_tab(this, path);
  }
  @action onCodeChange(text: string): void {
    // The text is taken for that of the active tab, so a caller must not report text of another
    // file. Without an active tab it is dropped.
    const { key, rel } = parseWsPath(this.activeTab) ?? {};
    if (key && rel) this.opened.get(key)?.copy.edit(rel, text);
  }
  saveFile(path: WorkspacePath): Promise<boolean> {
    return files.save_file(this, path);
  }
  /** Returns whether all files were saved. */
  async saveAll(): Promise<boolean> {
    return !(await files.save_all(this)).length;
  }
  not_saved(paths: readonly WorkspacePath[]): string {
    return `Could not save ${paths.map(path => this.tabTitle(path)).join(', ')}`;
  }
  async save_first(): Promise<string | undefined> {
    // Undefined means that all files were saved; a string is the message that names those that
    // were not.
    const failed = await files.save_all(this);
    return failed.length ? this.not_saved(failed) : undefined;
  }
  override get has_drafts(): boolean {
    return this.dirtyFiles.size > 0;
  }
  override async save_active_record(): Promise<boolean> {
    return this.saveAll();
  }
  override async discard_changes(): Promise<void> {
    // Covers all opened roots, not only that of the active tab, just as `has_drafts` does.
    await Promise.all([...this.opened.values()].map(({ copy }) => copy.discard()));
  }
  _resolveTarget(target: unknown, key: WorkspaceRootKey | null = null): ParsedWorkspacePath | null {
    return files.resolve_target(this, target, key);
  }
  createFile(target: string, key: WorkspaceRootKey | null = null): Promise<boolean> {
    return files.create_file(this, target, key);
  }
  createFolder(target: string, key: WorkspaceRootKey | null = null): Promise<boolean> {
    return files.create_folder(this, target, key);
  }
  deleteFile(path: WorkspacePath): Promise<boolean> {
    return files.delete_file(this, path);
  }
  moveFile(path: WorkspacePath, destination = ''): Promise<boolean> {
    return files.move_file(this, path, destination);
  }
  uploadFiles(given: ArrayLike<GivenFile> | null | undefined, target = ''): Promise<UploadOutcome> {
    return files.upload_files(this, given, target);
  }

  // Quick open and search

  setQuickOpen(open: unknown): void {
    this.quickOpenOpen = Boolean(open);
  }
  /** Cached between key presses, because an index has thousands of files. */
  @computed({ keepAlive: true }) private get candidates(): readonly QuickOpenCandidate[] {
    // `keepAlive` holds the list even while nothing observes it. It is built again once `models`
    // or `packages` is replaced, which `_setStatus` does too.
    return list_candidates([...this.models, ...this.packages]);
  }
  quickOpenCandidates(): readonly QuickOpenCandidate[] {
    return this.candidates;
  }
  quickOpenResults(query?: string | null, limit?: number): QuickOpenCandidate[] {
    return rankCandidates(this.candidates, query, limit);
  }
  pickQuickOpen(candidate?: QuickOpenCandidate | null): void {
    this.setQuickOpen(false);
    // Without a candidate, the call only closes the dialog.
    if (!candidate) return;
    const { key, path, line = null } = candidate;
    // A candidate with a path leads to that file and line. One without a path stands for a whole
    // root and leads to its main file.
    if (path) {
      this.expandRoot(key);
      in_background(this.openFile(path, line));
    } else {
      this.openRoot(key);
    }
  }
  setSearchOpen(open: unknown): void {
    this.searchOpen = Boolean(open);
  }
  setSearchOption(name: string, value: string | boolean): void {
    // The name becomes a property key of the screen, so only these fields can be set this way.
    // Other names are ignored, and no search starts.
    const options = ['searchQuery', 'searchRegex', 'searchCase', 'searchKinds', 'searchPath'];
    if (options.includes(name)) Object.assign(this, { [name]: value });
  }
  runSearch(): Promise<void> {
    return search.run_search(this);
  }
  searchContentsFor(text?: string | null): Promise<void> {
    // The query must be set before `runSearch`, which gets nothing but the screen. The other
    // options keep their last values.
    this.setSearchOption('searchQuery', text ?? '');
    this.setSearchOpen(true);
    return this.runSearch();
  }
  groupedSearchResults(): search.SearchResultGroup[] {
    return search.group_hits(this);
  }
  openSearchHit(hit: search.WorkspaceSearchHit): void {
    search.open_hit(this, hit);
  }
  loadModelFields(model: string, force = false): Promise<void> {
    return search.load_model_fields(this, model, force);
  }
  browseFields(root: WorkspaceRootInfo, field: string | null = null): void {
    const { model_name: modelName, label, name, id } = root;
    // A root without a model name has no fields to show, so an already open browser stays as it
    // is.
    if (!modelName) return;
    const key = rootKey('model', id);
    this.fieldsBrowser = {
      modelName,
      label: label || name,
      rootKey: key,
      initialField: field,
      nonce: nonce(),
    };
  }
  closeFieldsBrowser(): void {
    this.fieldsBrowser = null;
  }

  // Tests and versions

  async runTests(): Promise<void> {
    if (this.activeRootKey) await run_tests(this, this.root(this.activeRootKey).copy.pkg);
  }
  toggleHistoryPanel(): void {
    this.historyPanelOpen = !this.historyPanelOpen;
    // Tab changes are not followed while the panel is closed, so opening it has to load the
    // commits itself.
    if (this.historyPanelOpen) in_background(this.loadHistory());
  }
  loadHistory(): Promise<void> {
    return versions.load_history(this);
  }
  get history_copy(): WorkingCopy | null {
    // Belongs to the root whose commits are shown. While another root's commits load, that is not
    // the root of the active tab.
    return this.historyRootKey === null ? null : this.root(this.historyRootKey).copy;
  }
  revertToCommit(sha: string): Promise<boolean> {
    return versions.revert(this, sha);
  }
  commitChanges(message?: string): Promise<boolean> {
    return versions.commit(this, message);
  }
  async loadFileAtCommit(sha: string, path: WorkspacePath | null = this.activeTab): Promise<void> {
    const { key, rel } = parseWsPath(path) ?? {};
    // `path` can't be null here, because a key and an inner path were parsed from it.
    if (key && rel) await this.read_file_at(this.root(key).copy, sha, rel, path!);
  }
  @computed get changedRootKeys(): readonly WorkspaceRootKey[] {
    return versions.keys_of(this.changedRoots);
  }
  /**
   * Called after a file was saved, created, moved, deleted or uploaded.
   */
  _markChanged(key: WorkspaceRootKey): void {
    versions.mark_changed(this, key);
  }
  loadChanges(): Promise<void> {
    return versions.load_changes(this);
  }
  setChangesOpen(open: unknown): void {
    this.changesOpen = Boolean(open);
    // Each opening asks for the list again; closing sends nothing.
    if (this.changesOpen) in_background(this.loadChanges());
  }
  commitRoots(keys: readonly string[], message?: string): Promise<unknown[] | null> {
    return versions.commit_roots(this, keys, message);
  }
}
