/*
 * Keeps the state of the App Center and turns the user's actions into requests. Loading the list
 * selects an app, selecting it loads its detail, and the detail is followed by a check of its
 * completeness. These loads register with `tasks`, so that an answer overtaken by a newer load or
 * another selection is dropped. Changes go through take_step or _call, while the work on versions
 * is handed to functions that receive this screen and work on its state. Questions to the agent
 * are left in `agent_prompt_request` for the prompt to pick up.
 */
import { action, observable, observableRef, runInAction } from 'mobx';
import { Record } from '../../records/record/record';
import { Screen } from '../../screens/screen/screen';
import type { FilterDomain } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import type { WriteMethod } from '../../session/requests/writing';
import { expect_answer, read } from '../expect-answer';
import { type Answer, is_accepted } from '../files/package';
import { log, message_of, Tasks } from '../tasks';
import {
  type AppDetail,
  type AppSummary,
  type CompletenessReport,
  completenessMessage,
  type FailedStep,
  helpMessage,
  is_app,
  is_app_list,
} from './apps';
import { base_path, type CallResult, call, type StepOptions, take_step } from './steps';
import * as versions from './versions';

/**
 * While `loading` is true, `report` may still hold the result of the previous check of the same
 * app. After a failed check it is null and `error` is set.
 */
export interface Completeness {
  uuid: string;
  loading: boolean;
  report: CompletenessReport | null;
  error?: string;
}

const app_model = 'portal.role.template';
/**
 * In milliseconds. Errors stay longer, as they take more time to read.
 */
const toast_time = { normal: 2600, error: 8000 };

/** The App Center: installs the server's apps, manages their versions, and checks whether they are complete. */
export class AppManagerScreen extends Screen {
  /**
   * Only the reference is observed, here and in the similar fields below. Assign a new list or
   * object for a change; one made in place would not update the view.
   */
  @observableRef accessor apps: readonly AppSummary[] = [];
  @observable accessor appsLoading = false;
  @observable accessor appsLoaded = false;
  @observable accessor appsError: string | null = null;
  @observable accessor originConfigured = false;
  @observable accessor selectedUuid: string | null = null;
  @observableRef accessor detail: AppDetail | null = null;
  @observable accessor detailLoading = false;
  @observable accessor detailError: string | null = null;
  @observable accessor activeTab = 'contents';
  @observableRef accessor expandedGroups: { readonly [group: string]: boolean } = {};
  @observableRef accessor expandedVersions: { readonly [uuid: string]: boolean } = {};
  /**
   * A version has no entry until it is first opened, then "loading", then its list. A failed load
   * leaves an empty list.
   */
  @observableRef accessor changelogDetails: { readonly [uuid: string]: 'loading' | readonly unknown[] } = {};
  @observableRef accessor completeness: Completeness | null = null;
  /** Running steps, such as an installation. */
  @observableRef accessor running: readonly { label: string }[] = [];
  /**
   * One field for all dialogs, so at most one is open. Code that changes a dialog has to check its
   * `type` first, because another may have taken its place.
   */
  @observableRef accessor acModal:
    | { type: 'confirm_uninstall' }
    | versions.FinalizeDialog
    | versions.MergeDialog
    | null = null;
  @observable accessor toast: string | null = null;
  @observable accessor toastTone: 'error' | null = null;
  private toast_timer?: ReturnType<typeof setTimeout>;
  @observableRef accessor lastError: FailedStep | null = null;
  @observableRef accessor agent_prompt_request: { text: string; at: number } | null = null;
  /** The texts last typed for a draft version, until the server has saved them. */
  typed_texts: versions.DraftTexts | null = null;
  /** The latest save of a draft's texts. It resolves to the app as the server returned it. */
  draft_saves: Promise<AppDetail | undefined> = Promise.resolve(undefined);
  /** Tells whether an answer is still wanted when it arrives. */
  readonly tasks = new Tasks();

  override start(): void {
    super.start();
    in_background(this.loadApps());
  }
  @action override setup(...given: Parameters<Screen['setup']>): void {
    super.setup(...given);
    this.model = app_model;
  }

  get busy(): boolean {
    return this.running.length > 0;
  }
  /**
   * With several steps running, the one started last gives the label.
   */
  get busyLabel(): string | null {
    return this.running.at(-1)?.label ?? null;
  }

  // Reading

  /** Returns the answered object, or throws an error with the server's message. */
  async read(path: string): Promise<Answer> {
    return expect_answer(await read(this, base_path + path, {}, is_accepted), is_accepted, '');
  }

  /**
   * Selects the first app that isn't a base app, or else the first of all, unless `keep_selection`
   * is true and an app is already selected. A refresh therefore leaves the user where they are.
   */
  async loadApps(keep_selection = true): Promise<void> {
    const is_wanted = this.tasks.begin('apps');
    runInAction(() => {
      this.appsLoading = true;
      this.appsError = null;
    });
    try {
      const answer = await this.read('');
      // A missing list counts as empty only if the answer has `origin_configured`, which shows
      // that it came from the right place. Otherwise `apps` stays undefined and is left to the
      // check below.
      const { origin_configured, apps = origin_configured === undefined ? undefined : [] } = answer;
      if (!is_app_list(apps)) throw new Error();
      if (!is_wanted()) return;
      runInAction(() => {
        this.apps = apps;
        this.originConfigured = Boolean(origin_configured);
        this.appsLoaded = true;
      });
      const first = apps.find(({ is_base }) => !is_base) ?? apps[0];
      if (first && !(keep_selection && this.selectedUuid)) in_background(this.selectApp(first.uuid));
    } catch (error) {
      // The former list stays in place after a failure; only the error is added.
      if (is_wanted()) this.appsError = message_of(error) || 'Failed to load apps';
    } finally {
      // An older load must not end the loading state while a newer one is still running.
      if (is_wanted()) this.appsLoading = false;
    }
  }
  refreshApps(): Promise<void> {
    return this.loadApps();
  }

  async selectApp(uuid: string): Promise<void> {
    this.turn_to(uuid);
    await this.loadDetail(uuid);
    // Read again after the wait, since the user may have turned to another app meanwhile. If only
    // the reload of the same app failed, its former detail is still here and the check goes ahead.
    const { detail } = this;
    if (detail?.uuid === uuid && !detail.is_base) in_background(this.loadCompleteness(uuid));
  }
  /**
   * Selecting the same app again resets the tab and what is expanded, but keeps its detail and an
   * open dialog until fresh data arrives.
   */
  @action private turn_to(uuid: string) {
    if (uuid !== this.selectedUuid) {
      // Open dialogs and prompts belong to the former app.
      this.show_detail(null);
      this.acModal = null;
      this.agent_prompt_request = null;
    }
    this.selectedUuid = uuid;
    this.activeTab = 'contents';
    this.expandedGroups = {};
    this.expandedVersions = {};
    this.changelogDetails = {};
    this.lastError = null;
    this.completeness = null;
  }

  /** Loads the selected app. Returns false if that fails, or if the user selects another app meanwhile. */
  async loadDetail(uuid: string): Promise<AppDetail | false> {
    // This comes before the load is registered: a request for an app that isn't selected would
    // otherwise outdate the running load of the one that is.
    if (uuid !== this.selectedUuid) return false;
    const is_latest = this.tasks.begin('detail');
    const is_wanted = () => is_latest() && uuid === this.selectedUuid;
    runInAction(() => {
      this.detailLoading = true;
      this.detailError = null;
    });
    try {
      const detail = await this.read(`/${uuid}`);
      // An answer about another app is treated like a failed load, so it can't appear under the
      // wrong selection.
      if (!is_app(detail) || detail.uuid !== uuid) throw new Error();
      if (!is_wanted()) return false;
      this.show_detail(detail);
      return detail;
    } catch (error) {
      if (is_wanted()) this.detailError = message_of(error) || 'Failed to load app';
      return false;
    } finally {
      // After a success show_detail has already reset the flag and outdated this load, so this
      // line takes effect after a failure.
      if (is_latest()) this.detailLoading = false;
    }
  }
  /** Shows an app and makes its record the active one, because the agent works on the active record. */
  @action show_detail(detail: AppDetail | null): void {
    // Answers that are still on their way are older, so drop them.
    this.tasks.begin('detail');
    this.detailLoading = false;
    this.detail = detail;
    // A base app gets no active record, and neither does an empty detail. The agent therefore
    // can't be opened for them.
    const id = (detail && !detail.is_base && detail.id) || null;
    const bound = this.active_record ? this.active_record.id : null;
    // The record is replaced only when the id differs. Reloading the same app keeps the record
    // object, and with it whatever is bound to it.
    if (id !== bound) this.active_record = id !== null && new Record({ id }, this);
  }

  async loadCompleteness(uuid = this.selectedUuid): Promise<void> {
    if (!uuid) return;
    const is_latest = this.tasks.begin('completeness');
    // The known report stays visible during a new check of the same app. A report on another app
    // is not carried over.
    const known = this.completeness?.uuid === uuid ? this.completeness.report : null;
    this.completeness = { uuid, loading: true, report: known };
    const report = await this.read(`/${uuid}/completeness`).catch(log('AppManagerScreen.loadCompleteness'));
    // This drops the answer if a newer check has begun or another app is selected, whose own entry
    // it would overwrite.
    if (!is_latest() || uuid !== this.selectedUuid) return;
    this.completeness = report
      ? { uuid, loading: false, report }
      : { uuid, loading: false, report: null, error: 'Could not check what the app ships' };
  }

  async loadChangelogDetail(version: string): Promise<void> {
    const uuid = this.selectedUuid;
    // Each version is tracked under its own name, so several can load at once, and loading one
    // again outdates only its own earlier request.
    const is_latest = this.tasks.begin(`changelog ${version}`);
    const show = (entry: 'loading' | readonly unknown[]) => {
      // Copies the entries as they are at this moment, not as they were when the request began.
      // Otherwise two versions loading together would erase each other's results.
      this.changelogDetails = { ...this.changelogDetails, [version]: entry };
    };
    show('loading');
    const asked = this.read(`/${uuid}/changelog/${version}`);
    const answer = await asked.catch(log('AppManagerScreen.loadChangelogDetail'));
    if (is_latest() && uuid === this.selectedUuid)
      show(answer && Array.isArray(answer.detail) ? answer.detail : []);
  }
  /**
   * Without an entry, the version is loaded afresh the next time toggleVersion opens it.
   */
  forget_changelog(version: string): void {
    const { [version]: _, ...others } = this.changelogDetails;
    this.changelogDetails = others;
  }

  // Tabs, dialogs and toasts

  setTab(name: string): void {
    this.activeTab = name;
  }
  toggleGroup(group: string): void {
    this.expandedGroups = { ...this.expandedGroups, [group]: !this.expandedGroups[group] };
  }
  @action toggleVersion(uuid: string): void {
    const is_open = !this.expandedVersions[uuid];
    this.expandedVersions = { ...this.expandedVersions, [uuid]: is_open };
    // "loading" and an empty list count as present too, so closing and reopening a version doesn't
    // ask again.
    if (is_open && !this.changelogDetails[uuid]) in_background(this.loadChangelogDetail(uuid));
  }
  closeModal(): void {
    this.acModal = null;
  }
  @action setToast(text: string | null, tone: 'error' | null = null): void {
    // Without this, the timer of the former toast would hide the new one early: an error shown
    // 2000 ms after a normal toast would vanish after 600 ms.
    clearTimeout(this.toast_timer);
    this.toast = text || null;
    this.toastTone = text ? tone : null;
    // When the time is up, the call with null clears text and tone and starts no further timer.
    if (text) this.toast_timer = setTimeout(() => this.setToast(null), toast_time[tone ?? 'normal']);
  }

  // Steps

  _call(method: WriteMethod, path: string, body?: object): Promise<CallResult> {
    // Reports a failure in `ok` and `error` and leaves it to the caller to show, whereas take_step
    // rejects.
    return call(this, method, path, body);
  }
  take_step(path: string, options?: StepOptions): Promise<unknown> {
    return take_step(this, path, options);
  }
  _post(
    path: string,
    body?: object,
    done: string | null = null,
    busy: string | null = null,
  ): Promise<unknown> {
    return this.take_step(path, { body, done, busy });
  }
  private name_of(uuid: string): string {
    return (this.detail?.uuid === uuid && this.detail.name) || '';
  }
  async install(uuid: string): Promise<void> {
    await this.take_step(`${base_path}/${uuid}/install`, {
      done: `Installed ${this.name_of(uuid)}`,
      busy: 'Installing the app…',
      // Settles the case of a lost answer: the app's state tells whether the installation took
      // place, so a step that succeeded isn't reported as failed.
      was_done: (_before, now) => Boolean(now.sync?.installed),
    }).catch(log('AppManagerScreen.install'));
  }
  confirmUninstall(): void {
    this.acModal = { type: 'confirm_uninstall' };
  }
  async uninstall(uuid: string): Promise<void> {
    this.closeModal();
    await this.take_step(`${base_path}/${uuid}/uninstall`, {
      done: `Uninstalled ${this.name_of(uuid)}`,
      busy: 'Uninstalling the app…',
      // An app without any `sync` data counts as uninstalled.
      was_done: (_before, now) => !now.sync?.installed,
    }).catch(log('AppManagerScreen.uninstall'));
  }

  async addExtra(uuid: string, model_name: string, domain: FilterDomain): Promise<boolean> {
    const path = `${base_path}/${uuid}/extra_records`;
    try {
      await this._post(path, { model_name, domain }, null, 'Adding records to the app…');
    } catch {
      return false;
    }
    // The detail is loaded again before this returns true, so the caller finds the new entry in
    // `extra_records`.
    await this.look_again(uuid);
    return true;
  }
  async deleteExtra(uuid: string, extra: number | string): Promise<void> {
    const { ok, error } = await this._call('DELETE', `${base_path}/${uuid}/extra_records/${extra}`);
    if (ok) await this.look_again(uuid);
    else this.setToast(`Could not remove it: ${error}`, 'error');
  }
  private async look_again(uuid: string): Promise<void> {
    await this.loadDetail(uuid);
    // The user may have turned to another app during the reload, and that app has a check of its
    // own.
    if (uuid === this.selectedUuid) in_background(this.loadCompleteness(uuid));
  }
  /**
   * Gives either the preview or an object with just `error`, so callers have to look for that key.
   * Nothing is stored on the screen.
   */
  async previewExtra(model_name: string, domain: FilterDomain): Promise<unknown> {
    const path = `${base_path}/${this.selectedUuid}/extra_records/preview`;
    const { ok, body, error } = await this._call('POST', path, { model_name, domain });
    return ok ? body : { error };
  }

  // The agent

  get aiAvailable(): boolean {
    return Boolean(this.available_agent);
  }
  toggleAppAgent(): void {
    this.prompt_open = !this.prompt_open;
  }
  openAppAgent(): boolean {
    if (!this.aiAvailable || !this.active_record) return false;
    this.prompt_open = true;
    return true;
  }
  async sendToAppAgent(given: string): Promise<'sent' | false> {
    const text = given.trim();
    if (!text || !this.openAppAgent()) return false;
    // A new object each time, so sending the same text twice counts as two requests. "sent" means
    // that the request was placed here, not that the agent has answered.
    this.agent_prompt_request = { text, at: Date.now() };
    return 'sent';
  }
  clear_agent_prompt_request(): void {
    this.agent_prompt_request = null;
  }
  agent_prompt_busy(): void {
    const text = 'The agent is still working on the previous request. Try again when it finishes.';
    this.setToast(text, 'error');
  }
  async getHelp(failure: FailedStep | null = this.lastError): Promise<'sent' | false> {
    if (!failure || !this.detail) return false;
    return this.sendToAppAgent(helpMessage(this.detail.name, failure));
  }
  async askAboutCompleteness(): Promise<'sent' | false> {
    const report = this.completeness?.report;
    if (!report || !this.detail) return false;
    return this.sendToAppAgent(completenessMessage(this.detail.name, report));
  }
  /**
   * The agent may have changed the app during its turn, so the loaded change logs are dropped, and
   * the list, the detail and the completeness are read again. The selection stays as it is.
   */
  async onAgentTurnEnd(_turn?: { cancelled?: boolean }): Promise<void> {
    const uuid = this.selectedUuid;
    if (!uuid) return;
    this.changelogDetails = {};
    in_background(this.refreshApps());
    await this.look_again(uuid);
  }

  // Versions

  startVcs(uuid: string): Promise<void> {
    return versions.start(this, uuid);
  }
  saveDraftMessage(uuid: string, message: string): Promise<void> {
    return versions.save_draft(this, uuid, 'the message', { message }, () => ({ message }));
  }
  saveDraftNotes(uuid: string, description: string): Promise<void> {
    // The notes travel together with the message. It is handed in by save_draft rather than read
    // from the screen here, so that notes don't overwrite a message that is still being saved.
    const keys_for = ({ message }: { message?: string }) => ({ message: message || '', description });
    return versions.save_draft(this, uuid, 'the release notes', { description }, keys_for);
  }
  updateFromLocal(uuid: string): Promise<void> {
    return versions.stage(this, uuid);
  }
  openFinalize(): void {
    versions.open_finalize(this);
  }
  /**
   * Input that arrives after the dialog was closed or replaced is ignored. The change goes into a
   * copy, because the field is observed by reference.
   */
  private change_finalize(change: Partial<versions.FinalizeDialog>) {
    if (this.acModal?.type === 'finalize') this.acModal = { ...this.acModal, ...change };
  }
  setCommitMessage(message: string): void {
    this.change_finalize({ message });
  }
  setCommitNotes(notes: string): void {
    this.change_finalize({ notes });
  }
  setCommitPush(push: boolean): void {
    this.change_finalize({ push });
  }
  submitFinalize(uuid: string): Promise<void> {
    return versions.finalize(this, uuid);
  }
  push(uuid: string, { afterCommit = false }: { afterCommit?: boolean } = {}): Promise<void> {
    return versions.push(this, uuid, afterCommit);
  }
  pull(uuid: string): Promise<void> {
    return versions.pull(this, uuid);
  }
  applyUpdate(uuid: string): Promise<void> {
    return versions.apply(this, uuid);
  }
  openMerge(conflicts: versions.Conflict[]): void {
    versions.open_merge(this, conflicts);
  }
  resumeMerge(uuid: string): Promise<void> {
    return versions.resume_merge(this, uuid);
  }
  setResolution(conflict: string | number, resolution: unknown): void {
    const dialog = this.acModal;
    if (dialog?.type !== 'merge') return;
    // Resolutions are kept by conflict id, and a second choice for the same conflict replaces the
    // first. A numeric id becomes a text key: 7 is stored under "7".
    this.acModal = { ...dialog, resolutions: { ...dialog.resolutions, [conflict]: resolution } };
  }
  submitMerge(uuid: string): Promise<void> {
    return versions.merge(this, uuid);
  }
  discardDraft(uuid: string): Promise<void> {
    return versions.discard(this, uuid);
  }
}
