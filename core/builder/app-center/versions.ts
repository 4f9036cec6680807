/*
 * Carries an app through its version steps: a draft is prepared, staged, described, committed and
 * pushed, or an update is pulled, applied and merged. Steps that change an app go through `step`,
 * which turns a failure into `false`, so callers need one check before they show a toast, switch
 * tabs or close a dialog. Shared state lives on the screen: the selected app, the open dialog, the
 * typed texts and the chain of draft saves. The selection can change during an await, so the code
 * compares `uuid` with the selected app before it touches what is shown.
 */
import { runInAction } from 'mobx';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { is_id, list_of, object_with } from '../../session/requests/reading';
import type { Answer } from '../files/package';
import { log } from '../tasks';
import type { AppManagerScreen } from './app-manager';
import { type AppDetail, draft_of, is_detail, is_versions } from './apps';
import { base_path, StepFailed, type StepOptions } from './steps';

/** The server sends more members than those named here. The host gets them all. */
export interface Conflict {
  id: string | number;
  /**
   * Null and undefined both mean that no choice has been made yet.
   */
  resolution?: unknown;
  [more: string]: unknown;
}

/** A dialog belongs to one app (`uuid`). The user may select another app while the dialog is open. */
export interface FinalizeDialog {
  type: 'finalize';
  uuid: string;
  /**
   * If true, `finalize` runs a push as a separate step after the commit.
   */
  push: boolean;
  message: string;
  notes: string;
}
export interface MergeDialog {
  type: 'merge';
  uuid: string;
  conflicts: Conflict[];
  /**
   * Keyed by conflict id. Object keys are strings, so the choice for id 7 is found under '7'.
   */
  resolutions: { [conflict: string]: unknown };
}

/** Runs a step for an app. Returns false if it failed; the user has seen why. */
async function step(
  screen: AppManagerScreen,
  uuid: string,
  name: string,
  options: StepOptions,
  on_failure?: (failure: StepFailed) => void,
): Promise<Answer | false> {
  try {
    const answer = await screen.take_step(`${base_path}/${uuid}/${name}`, options);
    // An answer that is not an object becomes `{}`, which is truthy, so callers can detect a
    // failure with `!answer`.
    return is_object(answer) ? answer : {};
  } catch (error) {
    // The step has already shown its own error, so a toast from `on_failure` comes after that one.
    // Other errors skip the callback but give `false` too.
    if (error instanceof StepFailed) on_failure?.(error);
    return false;
  }
}

function show_versions(screen: AppManagerScreen, uuid: string, toast: string) {
  // The toast appears whichever app is selected, but the tab belongs to the selected app and
  // changes only for that one.
  if (screen.selectedUuid === uuid) screen.setTab('versions');
  screen.setToast(toast);
}

const has_draft = (detail: AppDetail) => Boolean(draft_of(detail));
/**
 * Follows one version by its uuid, so a newer draft is not mistaken for the old one. Gives
 * undefined if there was no draft before, or if that version is gone now.
 */
const state_of_draft = (before: AppDetail, now: AppDetail) =>
  now.versions?.find(({ uuid }) => uuid === draft_of(before)?.uuid)?.state;
/**
 * Needs a change from available to not available. If no update was known before the step, a lost
 * answer stays a failure.
 */
const is_updated = (before: AppDetail, now: AppDetail) =>
  Boolean(before.sync?.update_available && !now.sync?.update_available);

export async function start(screen: AppManagerScreen, uuid: string): Promise<void> {
  const was_done = (before: AppDetail, now: AppDetail) => !has_draft(before) && has_draft(now);
  const answer = await step(screen, uuid, 'start_vcs', { busy: 'Preparing version 1…', was_done });
  // A step can succeed and still carry an `error` member; the toast would then claim too much.
  if (answer && !answer.error)
    show_versions(screen, uuid, 'Version 1 prepared — review below, add a message, then Commit');
}

export async function stage(screen: AppManagerScreen, uuid: string): Promise<void> {
  const busy = 'Scanning the local app for changes — this can take a moment…';
  // `no_changes` arrives in the body of a failed step, so it is read in the failure callback, and
  // the function then ends at the check below.
  const answer = await step(screen, uuid, 'update_from_local', { busy }, ({ body }) => {
    if (is_object(body) && body.no_changes) screen.setToast('No local changes detected — nothing to stage');
  });
  if (!answer) return;
  const is_shown = screen.selectedUuid === uuid;
  if (is_shown) screen.setTab('versions');
  const draft = is_versions(answer.versions) && draft_of({ versions: answer.versions });
  if (is_shown && draft) {
    // Staging may have changed the draft's contents, so a changelog loaded earlier is out of date.
    // An expanded one is loaded again at once, a collapsed one is just dropped.
    if (screen.expandedVersions[draft.uuid]) await screen.loadChangelogDetail(draft.uuid);
    else screen.forget_changelog(draft.uuid);
  }
  screen.setToast('Draft updated with local changes — review below, then Commit');
  // Compares again instead of using `is_shown`, because the user may have selected another app
  // while the changelog loaded.
  if (screen.selectedUuid === uuid) in_background(screen.loadCompleteness(uuid));
}

export interface DraftTexts {
  /**
   * The uuid of the version that the texts were typed for. Texts for another version are ignored.
   */
  draft: string;
  message?: string;
  description?: string;
}

/** The app's draft version, with the texts that the user has typed since it was loaded. */
function typed_draft({ typed_texts }: AppManagerScreen, detail: AppDetail | undefined) {
  const draft = draft_of(detail);
  // Later spreads win, so typed texts replace the saved ones. Without a draft or with texts for
  // another version, the second spread adds nothing.
  return { ...draft, ...(draft && typed_texts?.draft === draft.uuid && typed_texts) };
}

/**
 * Saves the message or the notes of a draft version. Saves run one after another, because a save of the notes sends the
 * latest message with them.
 */
export function save_draft(
  screen: AppManagerScreen,
  uuid: string,
  what: string,
  typed: Omit<DraftTexts, 'draft'>,
  keys_for: (draft: { message?: string }) => object,
): Promise<void> {
  // A function, because the shown app has to be looked up again when a queued save finally runs.
  const shown = () => (screen.detail?.uuid === uuid ? screen.detail : undefined);
  const before = shown();
  const draft = draft_of(before)?.uuid;
  // Adds to what was typed earlier for the same draft: after the message 'A', typing the notes 'B'
  // gives both. Without a draft there is nothing to attach texts to, hence null.
  const texts = draft
    ? { ...(screen.typed_texts?.draft === draft && screen.typed_texts), draft, ...typed }
    : null;
  screen.typed_texts = texts;
  const work = async (saved: AppDetail | undefined) => {
    // Prefers the app on the screen, then the result of the save before this one, then the state
    // at the time of typing. The later choices matter when the user has moved to another app.
    const known = shown() ?? (saved?.uuid === uuid ? saved : before);
    const keys = keys_for({ ...draft_of(known), ...texts });
    const { ok, body, error } = await screen._call('POST', `${base_path}/${uuid}/draft_message`, keys);
    if (!ok) screen.setToast(`Could not save ${what}: ${error}`, 'error');
    // Returns the best known state instead of throwing, so the next save in the chain still runs.
    // The typed texts are kept.
    if (!ok || !is_detail(body) || body.uuid !== uuid) return known;
    // Compares identity: if the user typed again during the request, `typed_texts` is a newer
    // object and must survive.
    if (screen.typed_texts === texts) screen.typed_texts = null;
    if (screen.selectedUuid === uuid) screen.show_detail(body);
    return body;
  };
  // Each save starts after the one before and receives the app which that one returned.
  screen.draft_saves = screen.draft_saves.then(work);
  return screen.draft_saves.then(() => {});
}

export function open_finalize(screen: AppManagerScreen) {
  const { detail } = screen;
  if (!detail) return;
  const { message, description } = typed_draft(screen, detail);
  const texts = { message: message || '', notes: description || '' };
  screen.acModal = { type: 'finalize', uuid: detail.uuid, push: true, ...texts };
}

/** Closes this dialog, unless another one has taken its place. */
function close(screen: AppManagerScreen, { type, uuid }: FinalizeDialog | MergeDialog) {
  if (screen.acModal?.type === type && screen.acModal.uuid === uuid) screen.closeModal();
}

export async function finalize(screen: AppManagerScreen, uuid: string): Promise<void> {
  const dialog = screen.acModal;
  if (dialog?.type !== 'finalize' || dialog.uuid !== uuid) return;
  // Taken before the first await, so later changes to the dialog do not affect this commit.
  const { message, notes, push: pushes } = dialog;
  // Lets queued draft saves finish first; otherwise one could reach the server after the commit.
  await screen.draft_saves;
  const answer = await step(screen, uuid, 'commit', {
    body: { message, description: notes, push: false },
    busy: 'Committing the draft…',
    // The same version must still be there in a state other than 'draft'. Undefined means that it
    // is gone or there was no draft, which does not prove a commit.
    was_done: (before, now) => ![undefined, 'draft'].includes(state_of_draft(before, now)),
  });
  if (!answer) return;
  close(screen, dialog);
  if (pushes) await push(screen, uuid, true);
  else screen.setToast('Committed — not pushed to the repository yet');
}

export async function push(screen: AppManagerScreen, uuid: string, after_commit: boolean): Promise<void> {
  // After a commit the plain error would hide that the commit itself worked, so a second toast
  // says so.
  const answer = await step(screen, uuid, 'push', { busy: 'Pushing to repository…' }, ({ message }) => {
    if (after_commit) screen.setToast(`Committed, but the push failed: ${message}`, 'error');
  });
  if (!answer) return;
  if (answer.push_result !== 'nothing_to_push')
    screen.setToast(after_commit ? 'Committed & pushed' : 'Pushed to repository');
  else if (after_commit)
    screen.setToast('Committed — the repository already had every version, nothing was pushed');
  else screen.setToast('Nothing to push — the repository already has every committed version');
}

export async function pull(screen: AppManagerScreen, uuid: string): Promise<void> {
  const answer = await step(screen, uuid, 'pull', { busy: 'Fetching from repository…' });
  if (!answer) return;
  if (answer.pull_result === 'up_to_date') {
    screen.setToast('Already up to date — the repository has nothing new');
    return;
  }
  let next = '';
  // Without a `sync` object both flags are undefined, and the toast suggests no next step.
  const { installed, update_available } = is_object(answer.sync) ? answer.sync : {};
  if (installed) next = ', then Install update';
  else if (update_available) next = ', then Apply update to bring it into the records authored here';
  show_versions(screen, uuid, `Fetched — review the new version below${next}`);
}

const is_conflicts = list_of(object_with<Conflict>({ id: is_id }));
/**
 * A list that does not pass the check counts as no conflicts.
 */
const conflicts_in = (answer: unknown): Conflict[] =>
  is_object(answer) && is_conflicts(answer.conflicts) ? answer.conflicts : [];

/** Opens the merge dialog if the answer contains conflicts, and returns whether it does. */
function ask_about(screen: AppManagerScreen, uuid: string, answer: unknown): boolean {
  const conflicts = conflicts_in(answer);
  if (!conflicts.length) return false;
  // `open_merge` ties the dialog to the selected app, so conflicts of another app must not be
  // opened here.
  if (screen.selectedUuid === uuid) screen.openMerge(conflicts);
  else screen.setToast('The update has conflicts — open the app to resolve them', 'error');
  return true;
}

export async function apply(screen: AppManagerScreen, uuid: string): Promise<void> {
  // Read before the step, because the step can replace `screen.detail` and the final toast should
  // match the busy text.
  const is_installed = screen.detail?.uuid === uuid && screen.detail.sync?.installed;
  const busy = is_installed ? 'Installing update…' : 'Applying update…';
  const answer = await step(screen, uuid, 'apply_update', { busy, was_done: is_updated });
  // A successful answer can still hold conflicts; the update is reported as done only without
  // them.
  if (answer && !ask_about(screen, uuid, answer))
    screen.setToast(is_installed ? 'Update installed' : 'Update applied');
}

export function open_merge(screen: AppManagerScreen, conflicts: Conflict[]) {
  if (!screen.selectedUuid) return;
  // Tests for null and undefined only, so a falsy choice such as '' or 0 is kept. Of the ids 7 and
  // 8 with the resolutions 0 and null, just 7 is prefilled.
  const chosen = conflicts.filter(({ resolution }) => resolution !== undefined && resolution !== null);
  const resolutions = Object.fromEntries(chosen.map(({ id, resolution }) => [id, resolution]));
  screen.acModal = { type: 'merge', uuid: screen.selectedUuid, conflicts, resolutions };
}

export async function resume_merge(screen: AppManagerScreen, uuid: string): Promise<void> {
  const answer = await screen.read(`/${uuid}/conflicts`).catch(log('AppManagerScreen.resumeMerge'));
  // An answer without conflicts ends here as well, because there is nothing to show in the dialog.
  if (!ask_about(screen, uuid, answer)) screen.setToast('Could not load the pending conflicts', 'error');
}

export async function merge(screen: AppManagerScreen, uuid: string): Promise<void> {
  const dialog = screen.acModal?.type === 'merge' ? screen.acModal : null;
  // The open dialog holds choices for another app. With no merge dialog at all, the step goes on
  // with empty resolutions.
  if (dialog && dialog.uuid !== uuid) return;
  const body = { resolutions: { ...dialog?.resolutions } };
  const answer = await step(screen, uuid, 'resolve', {
    body,
    busy: 'Applying update…',
    was_done: is_updated,
  });
  // If conflicts remain, `ask_about` has asked for the dialog again, so it must not be closed
  // here.
  if (!answer || ask_about(screen, uuid, answer)) return;
  runInAction(() => {
    if (dialog) close(screen, dialog);
    screen.setToast('Update applied');
  });
}

export async function discard(screen: AppManagerScreen, uuid: string): Promise<void> {
  await step(screen, uuid, 'discard_draft', {
    busy: 'Discarding draft…',
    done: 'Draft discarded',
    // The draft known before must be gone. Without one, its absence now proves nothing.
    was_done: (before, now) => has_draft(before) && !state_of_draft(before, now),
  });
}
