/*
 * Holds the state of the editor for computed views and connects its code, its preview screen and
 * the results of its runs. A change of the edited view's id clears what belongs to the former view
 * and mounts a preview of the new one. A run saves the files, sends the preview's queries to the
 * server, and stores a result whose contract tells which fields are missing or left over. Adding
 * or removing a field reloads the preview and trims that contract. Much of this waits for the
 * server, so the code compares ids or screens after a wait before it changes what is shown.
 */
import { action, computed, observable, observableRef, reaction, runInAction } from 'mobx';
import type { ViewWizard } from '../../design/editor-config';
import type { Record } from '../../records/record/record';
import { known_to_server } from '../../records/record-ids';
import type { Screen } from '../../screens/screen/screen';
import { long_timeout } from '../../session/connection/timeout';
import type { ScreenGroup } from '../../session/open-screens/screen-group';
import { is_object, same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { is_anything, is_text, list_of, object_with, optional } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { CodeEditorScreen } from '../code/code-editor';
import { make_preview } from '../custom-view/preview';
import { reason_of } from '../expect-answer';
import { is_new, type LinkId, link_id } from '../files/package';
import { message_of } from '../tasks';
import { create_view } from './creation';
import * as fields from './fields';
import { open_settings } from './settings';

/** How the rows of the latest run fit the view: keys without a field, fields without a key, and hints about types. */
export interface FieldContract {
  /**
   * The check below looks only at key. The inferred type is taken as sent, and a field without one
   * becomes "char".
   */
  keys_without_field?: { key: string; inferred?: string }[];
  fields_without_key?: { field: string }[];
  /**
   * Entries may have any form, since the editor only counts them and passes them on.
   */
  type_hints?: readonly unknown[];
}
/**
 * A contract that doesn't pass this check is treated as absent, so the drift count is 0 rather
 * than an error.
 */
const is_contract = object_with<FieldContract>({
  keys_without_field: optional(list_of(object_with({ key: is_text }))),
  fields_without_key: optional(list_of(object_with({ field: is_text }))),
  type_hints: optional(list_of(is_anything)),
});

/** The result of a run. The server sends more members than those named here. The host gets them all. */
interface DataRun {
  success?: boolean;
  error?: unknown;
  calls?: readonly unknown[];
  /**
   * Unchecked here. Read it through the contract getter, which tests its form first.
   */
  contract?: unknown;
  [more: string]: unknown;
}

const is_texts = list_of(is_text);

/** Edits a computed view, whose rows come from a function: its code, its settings, and a live preview. */
export class ComputedViewEditorScreen extends CodeEditorScreen {
  /**
   * The value "fields" has a meaning of its own: it turns on design mode whenever the preview is
   * in the center.
   */
  @observable accessor leftTab = 'settings';
  @observable accessor centerView = 'code';
  @observableRef accessor previewScreen: Screen | null = null;
  @observable accessor previewError: string | null = null;
  /**
   * Observed by reference only, so a change must put a new object here. A change inside the object
   * would not update the getters below.
   */
  @observableRef accessor runResult: DataRun | null = null;
  @observable accessor running = false;
  /**
   * Set by create_view for as long as it works, so that a second click doesn't start another
   * creation.
   */
  @observable accessor creating = false;
  /**
   * The id whose preview is being mounted, which keeps a second call for the same view from
   * mounting it twice.
   */
  _mountingPreviewFor?: number;
  _previewScreenGroup?: ScreenGroup;

  override start(): void {
    super.start();
    // The id stays null until the editor is initialized, and for a new view. Saving a new view
    // changes null to its id, and that mounts the first preview.
    reaction(
      () => (this.initialized ? this._editedViewId : null),
      id => {
        if (id === null) return;
        // Must come before the mount, because it would otherwise clear state that the mount has
        // just set.
        this.leave_other_view();
        in_background(this._mountPreview());
      },
      { fireImmediately: true },
    );
  }

  override get _urlPrefix(): string {
    return '/transformer';
  }
  override get _mainFilename(): string {
    return 'main.py';
  }
  override get excludedFieldTypes(): string[] {
    const types = this.view.computed_disallowed_ftypes;
    return is_texts(types) ? types : [];
  }
  /**
   * A new view has no stored record to take a package from, so it gives null.
   */
  override _resolvePackageRecordId(): LinkId {
    const record = this.active_record;
    return record && known_to_server(record.id) ? link_id(record.get_value('source_transformer')) : null;
  }
  @computed get isNewView(): boolean {
    return is_new(this.active_record);
  }
  /**
   * Null if there is no record or the server doesn't know its id yet. Code that waits compares
   * this id before and after to notice that the user has moved on.
   */
  get _editedViewId(): number | null {
    return this.active_record && known_to_server(this.active_record.id) ? this.active_record.id : null;
  }
  /**
   * Made on first use and then kept, because a preview has to be removed from the same group that
   * it was added to.
   */
  get previewScreenGroup(): ScreenGroup {
    this._previewScreenGroup ??= this.group.createGroup(this.connection, true);
    return this._previewScreenGroup;
  }
  @computed get designMode(): boolean {
    const editor = this.previewScreen?.editor;
    return editor ? editor.design_mode : false;
  }
  get canEditFields(): boolean {
    return Boolean(this.previewScreen?.editable_view);
  }
  /**
   * Takes the first wizard that has a view of its own, and passes over the attributes that views
   * share.
   */
  @computed get viewSettingsWizard(): ViewWizard | null {
    const { previewScreen: preview } = this;
    if (!preview?.editor || !preview.editable_view) return null;
    return (
      preview.editor.available_view_edition_wizards.find(
        ({ id, view }) => id !== 'shared_view_attributes' && view,
      ) ?? null
    );
  }

  @computed get runCalls(): readonly unknown[] {
    return this.runResult?.calls ?? [];
  }
  /**
   * Everything below that counts or lists differences goes through this getter, so a run without a
   * valid contract gives empty lists.
   */
  get contract(): FieldContract | null {
    const contract = this.runResult?.contract;
    return is_contract(contract) ? contract : null;
  }
  @computed get missingKeys() {
    return this.contract?.keys_without_field ?? [];
  }
  @computed get orphanFields() {
    return this.contract?.fields_without_key ?? [];
  }
  @computed get typeHints(): readonly unknown[] {
    return this.contract?.type_hints ?? [];
  }
  /**
   * Two keys without a field, one field without a key and no hints give 2 + 1 + 0 = 3.
   */
  @computed get driftCount(): number {
    return this.missingKeys.length + this.orphanFields.length + this.typeHints.length;
  }

  override _resetEditorState(): void {
    super._resetEditorState();
    this.leave_other_view();
  }
  /** Clears the preview and the results of the former view. Does nothing if the preview shows the edited view. */
  @action private leave_other_view() {
    const shown = this.previewScreen;
    if (shown && same_id(shown.view.id, this._editedViewId)) return;
    // These are cleared even without a preview, since a run or a failed mount can leave them
    // behind. An outdated run no longer resets the running flag itself.
    this.runResult = null;
    this.running = false;
    this.previewError = null;
    // Without a former preview the tabs stay as they are, so a tab chosen while the first preview
    // loads is kept.
    if (!shown) return;
    // Design mode is ended while the screen still belongs to the group.
    if (shown.editor && shown.editor.design_mode) shown.editor.toogle_design_mode();
    this.previewScreenGroup.removeScreen(shown.view.id);
    this.previewScreen = null;
    this.leftTab = 'settings';
    this.centerView = 'code';
  }

  // Panels

  @action setLeftTab(tab: string): void {
    this.leftTab = tab;
    // Fields are edited on the preview itself, so this tab brings it to the center. Other tabs
    // leave the center alone but end design mode.
    if (tab === 'fields') this.centerView = 'preview';
    this._setDesignMode(tab === 'fields');
  }
  @action setCenterView(view: string): void {
    this.centerView = view;
    // The left tab is not changed, so going from "fields" to the code and back ends design mode
    // and then resumes it.
    if (view !== 'preview') this._setDesignMode(false);
    else if (this.leftTab === 'fields') this._setDesignMode(true);
  }
  _setDesignMode(on: boolean): void {
    const { previewScreen: preview } = this;
    const editor = preview?.editor;
    // The preview may not be mounted yet. The mount calls this method again if the "fields" tab is
    // open by then.
    if (!editor) return;
    editor.left_toolbar_host = 'computed_view_editor';
    // The editor offers a toggle, so the current mode is compared first. If design mode is already
    // on, only its default toolbar is put back.
    if (Boolean(editor.design_mode) !== on) editor.toogle_design_mode();
    else if (on)
      editor.config.set_left_toolbar?.(editor.default_left_toolbar, { origin_screen: preview }, []);
  }

  // The view

  async saveView(): Promise<number | Record[] | false> {
    return this.isNewView ? this.createView() : this.saveRecord();
  }
  createView(): Promise<number | false> {
    return create_view(this);
  }
  /**
   * Loads the stored view in place of the new record. The caller checks afterwards whether the
   * view really became the active record.
   */
  async _bindCreatedView(id: number): Promise<void> {
    await this.do_search({ current_search: [['id', '=', id]] });
  }
  openViewSettings(): Screen | false {
    return open_settings(this);
  }
  _notify(message: string, level = 'info'): void {
    this.notify(message, level);
  }

  /**
   * Ends without doing anything if the view is new, if its preview is shown, or if a mount for it
   * is under way.
   */
  async _mountPreview(): Promise<void> {
    const id = this._editedViewId;
    if (id === null || this._mountingPreviewFor === id) return;
    if (this.previewScreen && same_id(this.previewScreen.view.id, id)) return;
    this._mountingPreviewFor = id;
    // The user may open another view while the definition loads. Neither the screen nor an error
    // of the former view may show then.
    const is_wanted = () => this._editedViewId === id;
    try {
      const view = await this.connection.ensureRouteDefinition(id, { force: true });
      if (!is_wanted()) return;
      const screen = view && make_preview(this.previewScreenGroup, view, {});
      runInAction(() => {
        if (!screen) {
          this.previewError = 'The view definition could not be resolved.';
          return;
        }
        Object.assign(screen, { hide_design_toggle: true });
        this.previewScreen = screen;
        this.previewError = null;
        // The "fields" tab may have been opened before there was a screen to switch to design
        // mode.
        if (this.leftTab === 'fields') this._setDesignMode(true);
      });
    } catch (error) {
      if (is_wanted()) this.previewError = message_of(error);
    } finally {
      // Clears only its own mark. If view 6 is opened while view 5 is mounting, the mark is
      // already 6 and must stay when 5 ends.
      if (this._mountingPreviewFor === id) this._mountingPreviewFor = undefined;
    }
  }
  /**
   * With no options only the rows are loaded again. Changed fields need a new setup of the same
   * screen, and a changed type needs another screen.
   */
  async refreshPreview({ fields: with_fields = false, type = false } = {}): Promise<void> {
    const { previewScreen: preview } = this;
    if (!preview) return this._mountPreview();
    if (type) {
      this.previewScreenGroup.removeScreen(preview.view.id);
      // Must be null before the mount, which would otherwise see this view's preview and return at
      // once.
      this.previewScreen = null;
      return this._mountPreview();
    }
    if (!with_fields) {
      await preview.do_search();
      return;
    }
    await preview.reinitialize({ bypassFieldsCache: true });
    // The new setup may still be running. Callers read the fields as soon as this method returns.
    await preview.running_setup;
  }
  async previewAfterAgentChange(): Promise<void> {
    await this.refreshPreview();
  }

  // Runs

  override runCode(): Promise<DataRun | false> {
    return this.runDataFunction();
  }
  clearRunResult(): void {
    this.runResult = null;
  }
  /** The queries with which the preview loads its rows. */
  _previewQueries(): { data_query?: unknown; count_query?: unknown } {
    const data = this.previewScreen?.data;
    if (!data) return {};
    // Some data has no count query, and the key is then left out of the request.
    const count = data.get_count_args();
    return {
      data_query: this.connection.serializeQueryArgs(data.get_args()),
      ...(count && { count_query: this.connection.serializeQueryArgs(count) }),
    };
  }
  /** Runs the view's function for a sample of the preview's rows. */
  async runDataFunction(): Promise<DataRun | false> {
    const id = this._editedViewId;
    if (id === null) return false;
    const is_latest = this.tasks.begin('run');
    // A result counts only if no later run has begun and the same view is still edited.
    const is_wanted = () => is_latest() && this._editedViewId === id;
    // An outdated run changes nothing on the screen, but its caller still receives the result.
    const show = (changes: Partial<this>) => runInAction(() => is_wanted() && Object.assign(this, changes));
    const fail = (error: string) => ({ success: false, error });
    let result: DataRun;
    try {
      // The server runs its stored files, so unsaved text has to arrive there first. If that
      // fails, its message becomes the result and no run is sent.
      const unsaved = await this.save_first();
      if (unsaved) result = fail(unsaved);
      else {
        show({ running: true, loading: true, runResult: null } as Partial<this>);
        const body = { sample: 20, ...this._previewQueries() };
        const path = `/view_handler/computed/${id}/run`;
        const answer = await write(this, 'POST', path, body, is_object, { timeout: long_timeout });
        // A failed request becomes a result of the same form as an error in the code, so the
        // screen handles both alike.
        result = answer instanceof Failure ? fail(reason_of(answer, 'Request failed')) : answer;
      }
    } catch (error) {
      result = fail(message_of(error));
    }
    show({ running: false, loading: false, runResult: result } as Partial<this>);
    return result;
  }

  // Fields

  addFieldForKey(key: string, type?: string): Promise<boolean> {
    return fields.add_for_key(this, this.previewScreen, key, type);
  }
  async addAllMissingFields(): Promise<void> {
    // The user may open another view meanwhile, and these keys don't belong to that one.
    const { previewScreen: preview } = this;
    // Added keys leave missingKeys during the loop, so it walks over a copy. The fields are added
    // one after the other, because each one sets up the preview again.
    for (const { key, inferred } of [...this.missingKeys]) {
      if (this.previewScreen !== preview) return;
      // A key that can't be added is reported by add_for_key, and the loop goes on with the next
      // one.
      await fields.add_for_key(this, preview, key, inferred);
    }
  }
  removeField(name: string): Promise<boolean> {
    return fields.remove(this, name);
  }
  _awaitEditionRecord(form: Screen): Promise<Record | null> {
    return fields.edition_record(form);
  }
  _dropKeyFromContract(key: string): void {
    this.change_contract('keys_without_field', entry => entry.key !== key);
  }
  change_contract(
    list: 'keys_without_field' | 'fields_without_key',
    keep: (entry: { key?: string; field?: string }) => boolean,
  ): void {
    const { contract } = this;
    if (!contract) return;
    const rest = (contract[list] ?? []).filter(keep);
    // Builds a new result around the shortened list. If "name" is dropped from "name" and
    // "net_amount", the drift count goes from 2 to 1 without another run.
    this.runResult = { ...this.runResult, contract: { ...contract, [list]: rest } };
  }
}
