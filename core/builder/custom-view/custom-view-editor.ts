/*
 * Edits the code of a custom view's component, builds it, shows the build in a real screen and
 * publishes it. A preview saves the code, requests a build, loads the result into the preview
 * channel and then mounts a screen in a group of its own. Publishing runs that same preview first
 * and goes on only if the status is "ok". Package and `is_wanted` are taken before the first
 * await: requests keep going to the package they began with, while late answers leave the state of
 * a newly opened package alone.
 */
import { action, computed, observable, observableRef, runInAction } from 'mobx';
import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import type { Screen } from '../../screens/screen/screen';
import type { SearchState, ViewId } from '../../screens/types';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import { is_object, refusal_of } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, plain_answer, tell_failure } from '../../session/requests/failures';
import { is_id, object_with } from '../../session/requests/reading';
import { CodeEditorScreen } from '../code/code-editor';
import { type CodePackage, is_accepted, is_new, link_id } from '../files/package';
import { log, message_of } from '../tasks';
import { make_preview } from './preview';

interface PreviewView {
  id: ViewId;
  label: string;
}
/** The builds of the component that the server has. */
interface BundleMeta {
  published_hash?: string | null;
  preview_hash?: string | null;
  /**
   * True counts as unpublished changes even if both hashes are equal.
   */
  preview_stale?: boolean;
}
/**
 * No member is listed because all are optional, so readers must cope with absent hashes, as
 * `publishState` does.
 */
const is_bundle_meta = object_with<BundleMeta>({});
const is_made = object_with<{ id: ViewId }>({ id: is_id });

/** Reads a list of views. The server sends each view as an id, as a pair of id and name, or as an object. */
export function preview_views(views: unknown): PreviewView[] {
  if (!Array.isArray(views)) return [];
  return views.flatMap((view: unknown) => {
    const { id, label } = described(view);
    // Entries without a usable id are dropped. An empty name falls back to the id: [7, ''] becomes
    // id 7 with the label "View 7".
    return is_id(id) ? { id, label: String(label || `View ${id}`) } : [];
  });
}
function described(view: unknown): { id?: unknown; label?: unknown } {
  if (Array.isArray(view)) return { id: view[0], label: view[1] };
  // A bare value counts only if it is a number; a bare text such as "7" gets no id.
  if (!is_object(view)) return { id: typeof view === 'number' ? view : undefined };
  return { id: view.id, label: view.rec_name || view.title || view.name };
}

/** Edits the component of a custom view. It is built and previewed here, then published for all views that use it. */
export class CustomViewEditorScreen extends CodeEditorScreen {
  readonly canRun = false;
  @observable accessor centerView = 'code';
  /** The answer to the last build. The host shows all of it. */
  @observableRef accessor buildResult: unknown = null;
  @observable accessor building = false;
  @observable accessor publishing = false;
  @observable accessor publishConfirmOpen = false;
  /**
   * Null until the first answer arrives, which `publishState` reports as "never_published".
   */
  @observableRef accessor bundleMeta: BundleMeta | null = null;
  @observableRef accessor previewView: ViewId | null = null;
  @observable accessor previewRecordId = '';
  @observableRef accessor previewScreen: Screen | null = null;
  @observable accessor previewError: string | null = null;
  /**
   * Created on first use and kept when the editor is reset, so later previews share it.
   */
  _previewScreenGroup: ScreenGroup | null = null;
  /**
   * Lets `publish` wait for a build that someone else started.
   */
  private running_build?: Promise<unknown>;

  override get _urlPrefix(): string {
    return '/custom-view';
  }
  override get _mainFilename(): string {
    return 'CustomView.jsx';
  }
  override get protectedFiles(): string[] {
    return ['index.js', 'package.json'];
  }
  /**
   * Any falsy value, such as 0 or an empty text, comes back as null.
   */
  private value_of(name: string): unknown {
    return (this.active_record && this.active_record.get_value(name)) || null;
  }
  get isNewPackage(): boolean {
    return is_new(this.active_record);
  }
  get custom_package_key(): string | null {
    const key = this.value_of('key');
    return key ? String(key) : null;
  }
  /**
   * Needs both modes: with either one unset there is nothing to compare, and the result is false.
   */
  @computed get modeMismatch(): boolean {
    const [made_for, shown_as] = [this.value_of('scaffold_mode'), this.value_of('record_mode')];
    return Boolean(made_for && shown_as && made_for !== shown_as);
  }
  @computed get publishState(): 'never_published' | 'unpublished_changes' | 'published' {
    const meta = this.bundleMeta;
    if (!meta?.published_hash) return 'never_published';
    // Published "a" with preview "b" is behind, and so is published "a" with no preview hash at
    // all.
    const is_behind = meta.published_hash !== meta.preview_hash || meta.preview_stale === true;
    return is_behind ? 'unpublished_changes' : 'published';
  }
  get availablePreviewViews(): PreviewView[] {
    return preview_views(this.value_of('views'));
  }
  /** Screens of this group use the preview build of the component. All others use the published one. */
  get previewScreenGroup(): ScreenGroup {
    if (!this._previewScreenGroup) {
      this._previewScreenGroup = this.group.createGroup(this.connection, true);
      // Set before the group is handed out, so no screen can join it while it still uses the
      // published build.
      this._previewScreenGroup.custom_views_channel = 'preview';
    }
    return this._previewScreenGroup;
  }

  /**
   * The busy flags must be cleared here, because a build or publish that is no longer wanted skips
   * that in its `finally`.
   */
  @action override _resetEditorState(): void {
    super._resetEditorState();
    this.buildResult = null;
    this.bundleMeta = null;
    this.previewError = null;
    this.previewScreen = null;
    this.building = false;
    this.publishing = false;
    this.publishConfirmOpen = false;
    this.centerView = 'code';
    // The selected view and record belong to the former package.
    this.previewView = null;
    this.previewRecordId = '';
  }
  protected override load_more(): void {
    if (this.isNewPackage) return;
    in_background(this.loadBundleMeta());
    this._initPreviewSelection();
  }
  @action _initPreviewSelection(): void {
    // A view that is already selected survives a reload of the record.
    if (this.previewView !== null || !this.active_record) return;
    // The stored link wins, then the first listed view. With no link and views [[5, 'Board']] the
    // selection is 5; with neither it is null.
    this.previewView = link_id(this.value_of('preview_view')) ?? this.availablePreviewViews[0]?.id ?? null;
  }

  setCenterView(name: string): void {
    this.centerView = name;
  }
  setPreviewView(view: ViewId | null = null): void {
    this.previewView = view || null;
  }
  setPreviewRecordId(text: string): void {
    this.previewRecordId = text;
  }
  setPublishConfirmOpen(open: unknown): void {
    this.publishConfirmOpen = Boolean(open);
  }
  clearBuildResult(): void {
    this.buildResult = null;
  }

  async loadBundleMeta(): Promise<void> {
    if (!this.shown.copy.exists) return;
    const is_wanted = this.tasks.begin('bundle state');
    const answer = await this.shown.copy.pkg.ask('/bundle/meta', {}, is_bundle_meta);
    // After a failure the former state stays on display.
    if (is_wanted() && !(answer instanceof Failure)) this.bundleMeta = answer;
  }

  private forget_bundles() {
    const { custom_package_key: key } = this;
    if (key && this.group.custom_views) this.group.custom_views.invalidate(key);
  }

  /** Saves and builds the code, then shows the preview. */
  async preview({ force = false }: { force?: boolean } = {}): Promise<unknown> {
    // A call during a build does not wait and ignores `force`: it returns the previous result,
    // which may be null. That is why `publish` awaits `running_build` itself.
    if (this.building) return this.buildResult;
    this.running_build = this.build(force);
    return this.running_build;
  }
  /**
   * Returns the server's answer whatever its status, and false if a step threw. Callers must
   * therefore check the status as well.
   */
  private async build(force: boolean): Promise<unknown> {
    const { pkg } = this.shown.copy;
    const is_wanted = this.tasks.begin('build');
    runInAction(() => {
      this.building = true;
      this.previewError = null;
    });
    try {
      const unsaved = await this.save_first();
      // The reason why saving failed ends up in `previewError` through the catch below.
      if (unsaved) throw new Error(unsaved);
      const answer = plain_answer(await pkg.write('POST', '/preview', { force }));
      if (!is_wanted()) return answer;
      this.buildResult = answer;
      if (is_accepted(answer) && answer.status === 'ok') {
        // The new bundle must be loaded before the screen is mounted, or the screen could start
        // with an older build.
        await this.load_preview_bundle();
        // Passing on the build's own check makes the mount expire together with the build.
        if (is_wanted()) await this._mountPreviewScreen(is_wanted);
        // This also happens if the mount only set `previewError`, for instance because no view is
        // selected.
        if (is_wanted()) this.centerView = 'preview';
      }
      if (is_wanted()) await this.loadBundleMeta();
      return answer;
    } catch (error) {
      log('CustomViewEditorScreen.preview')(error);
      if (is_wanted()) this.previewError = message_of(error);
      return false;
    } finally {
      // If another package is open by now, the flag belongs to that one.
      if (is_wanted()) this.building = false;
    }
  }
  private async load_preview_bundle(): Promise<void> {
    const { custom_package_key: key, transformerId: id } = this;
    const { custom_views } = this.group;
    if (!key || id === null || !custom_views) return;
    this.forget_bundles();
    await custom_views.ensure({ id, key }, 'preview', { force: true });
  }

  _previewInitialSearch(): SearchState {
    if (this.value_of('record_mode') !== 'single') return {};
    // `parseInt` reads "42" as 42 and an empty text as NaN. In single mode, 42 gives the search
    // [['id', '=', 42]].
    const id = Number.parseInt(this.previewRecordId, 10);
    return { current_search: known_to_server(id) ? [['id', '=', id]] : [] };
  }
  /**
   * Called without a check, it starts a task of its own, which outdates an earlier mount of that
   * kind.
   */
  async _mountPreviewScreen(is_wanted = this.tasks.begin('mount')): Promise<void> {
    const view_id = this.previewView;
    if (!view_id) {
      this.previewError = 'Select a preview view to render.';
      return;
    }
    const view = await this.connection.ensureRouteDefinition(view_id, { force: true });
    if (!is_wanted()) return;
    runInAction(() => {
      const search = this._previewInitialSearch();
      const screen = view && make_preview(this.previewScreenGroup, view, search, this.navigate);
      // If no screen results, an earlier preview screen stays in place beside the error.
      if (screen) this.previewScreen = screen;
      else this.previewError = 'Preview view could not be resolved.';
    });
  }

  /** Builds the current code and publishes that build. */
  async publish(message = ''): Promise<unknown> {
    if (this.publishing) return false;
    const { pkg } = this.shown.copy;
    const is_wanted = this.tasks.begin('publish');
    this.publishing = true;
    try {
      // The running build may lack the latest text, so wait for it and build again.
      if (this.building) await this.running_build;
      const result = is_wanted() && (await this.preview());
      // The user may have switched to another package during the build.
      if (!is_wanted() || !is_accepted(result) || result.status !== 'ok') return false;
      // The `await` matters: without it, `finally` would clear `publishing` while the request is
      // still running.
      return await this.publish_build(pkg, message, is_wanted);
    } finally {
      if (is_wanted()) this.publishing = false;
    }
  }
  /** Publishes the latest build. Returns false unless the server confirms it. */
  private async publish_build(pkg: CodePackage, message: string, is_wanted: () => boolean): Promise<unknown> {
    try {
      const answer = await pkg.write('POST', '/publish', { message });
      if (is_wanted()) {
        // Done before the check for acceptance, so build output that comes with a refusal is shown
        // too.
        if (!(answer instanceof Failure) && answer.preview) this.buildResult = answer.preview;
        await this.loadBundleMeta();
      }
      if (!is_accepted(answer)) {
        // The user already knows of a `Failure`.
        if (!(answer instanceof Failure)) this.notify(refusal_of(answer), 'error');
        return false;
      }
      // Drops the cached bundles of this key, which predate the publish.
      if (is_wanted()) this.forget_bundles();
      return answer;
    } catch (error) {
      log('CustomViewEditorScreen.publish')(error);
      return false;
    } finally {
      // The dialog closes after a refusal or an error as well.
      if (is_wanted()) this.publishConfirmOpen = false;
    }
  }

  async createPreviewView(name?: string): Promise<ViewId | false> {
    const is_wanted = this.tasks.begin('new view');
    const label = 'CustomViewEditorScreen.createPreviewView';
    // Noted before the request, so that a new id can be recognised after the reload.
    const known = this.availablePreviewViews.map(({ id }) => id);
    try {
      const body = name ? { name } : {};
      const { pkg } = this.shown.copy;
      // With `if_lost: 'caller'`, a lost answer is dealt with below, where the reloaded record may
      // still show success.
      const answer = await pkg.write('POST', '/preview_view', body, { if_lost: 'caller' });
      const answered = is_made(answer) && answer.id;
      if (!is_wanted()) return answered;
      await this.reload_record(`${label} reload`);
      if (!is_wanted()) return answered;
      // If the answer was lost, the reloaded record tells whether there is a new view.
      const made = this.availablePreviewViews.find(({ id }) => !known.includes(id));
      // Known ids 4 and 5 and reloaded ids 4, 5 and 9 mean that view 9 was made although its
      // answer never came.
      const id = is_accepted(answer) ? answered : made?.id;
      if (!id) {
        if (is_lost(answer)) tell_failure(this, 'repeat');
        return false;
      }
      this.previewView = id;
      return id;
    } catch (error) {
      log(label)(error);
      return false;
    }
  }

  savePackage(): Promise<Record[] | false> {
    return this.saveRecord();
  }
  async previewAfterAgentChange(): Promise<void> {
    await this.preview();
  }
}
