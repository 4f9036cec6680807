/*
 * Loads, previews, saves, creates and copies teams for the team editor. `apply` turns a payload
 * into the draft, and `toPayload` turns the draft back for requests. A team without an id is
 * created by its first save; later saves change it. The editor's tasks tell whether an answer is
 * still wanted, as the user may switch teams or ask for a newer preview in the meantime. After a
 * save without an answer, `take_over_saved` gives the draft's new lines the ids that the server
 * already has for them.
 */
import { runInAction } from 'mobx';
import { Failure } from '../../session/requests/failures';
import { is_number, list_of, object_with, optional, type Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_made, open_record } from '../creation';
import { message_of } from '../tasks';
import {
  fromPayload,
  lineFor,
  type StoredTeam,
  type TeamAgent,
  type TeamModel,
  toPayload,
} from './team-config';
import type { TeamEditorScreen, TeamPreview } from './team-editor';

export interface TeamEditorPayload {
  team: StoredTeam;
  models?: TeamModel[];
  agents?: TeamAgent[];
  tenant?: TenantDefault | null;
}
/** The team that new sessions start with. */
export interface TenantDefault {
  configured?: number | null;
  [name: string]: unknown;
}

const is_preview = object_with<TeamPreview>({});
const is_tenant = object_with<TenantDefault>({});
export const is_payload: Shape<TeamEditorPayload> = object_with<TeamEditorPayload>({
  team: object_with({}),
  models: optional(list_of(object_with<TeamModel>({ id: is_number }))),
  agents: optional(list_of(object_with<TeamAgent>({ id: is_number }))),
});

export async function load_team(editor: TeamEditorScreen, given?: number): Promise<void> {
  // An id given by the caller wins over the editor's subject. Nothing is loaded for 'new'; that is
  // the task of `load_blank`.
  const id = given ?? editor.subject;
  const otherwise = 'Could not load the team (it needs the Agent Teams editor).';
  if (id && id !== 'new') await editor.load_draft(id, editor.path_of(id), otherwise);
}

export async function load_blank(editor: TeamEditorScreen): Promise<void> {
  await editor.load_draft('new', '/ai/teams/blank', 'Could not start a new team.');
}

export function apply(editor: TeamEditorScreen, { team, models, agents, tenant }: TeamEditorPayload) {
  // Must be worked out before the draft is replaced. A new team has no id, so null equals null
  // there; the test for a draft keeps the first load from counting as the same team.
  const is_same = !!editor.draft && editor.teamId === (team.id ?? null);
  editor.draft = fromPayload(team);
  editor.models = models ?? [];
  editor.agents = agents ?? [];
  editor.tenant = tenant ?? null;
  editor.changes = 0;
  editor.graph = null;
  // When the same team is loaded again, for example after a save, the user's preview settings
  // stay.
  if (is_same) return;
  forget_preview(editor);
  editor.previewLevel = null;
  editor.previewTier = '';
  // Starts with the first line that has an agent, or with none if no line does.
  editor.previewAgent = editor.draft.lines.find(({ agent }) => agent)?.agent ?? null;
}

/** Clears the preview when another team is shown, and drops the answer of a running one. */
export function forget_preview(editor: TeamEditorScreen) {
  // Starting a task without a request makes any running preview outdated, so its answer is
  // ignored.
  editor.tasks.begin('preview');
  editor.preview = null;
  // An outdated `run_preview` returns before it resets this, so it has to be done here.
  editor.previewLoading = false;
}

export async function run_preview(editor: TeamEditorScreen): Promise<void> {
  const { draft, previewLevel, previewTier } = editor;
  if (!draft) return;
  const is_latest = editor.tasks.begin('preview');
  editor.previewLoading = true;
  // Sends the draft, so the preview includes changes that aren't saved yet. An empty tier is sent
  // as null.
  const body = { team: toPayload(draft), level: previewLevel, tier: previewTier || null };
  const answer = await write(editor, 'POST', '/ai/teams/preview', body, is_preview, { silent: true });
  // A newer preview has its own loading state, which this answer must not end.
  if (!is_latest()) return;
  runInAction(() => {
    // After a failure the last preview stays on screen.
    if (!(answer instanceof Failure)) editor.preview = answer;
    editor.previewLoading = false;
  });
}

export async function save(editor: TeamEditorScreen): Promise<boolean> {
  if (!editor.canSave) return false;
  const id = editor.teamId;
  if (!id) return create(editor);
  // Reads the draft when the function is called, not when the save starts.
  const body = () => ({ team: toPayload(editor.draft!) });
  return editor.save_draft(id, `/ai/teams/${id}/save`, body, 'Team saved');
}

/** Creates the team. The draft then belongs to it even if it can't be opened, so the next save changes it. */
async function create(editor: TeamEditorScreen): Promise<boolean> {
  const draft = editor.draft!;
  // The creation can outlast the user's stay on this team; `is_shown` tells that afterwards.
  const is_shown = editor.tasks.begin('draft');
  editor.saving = true;
  try {
    const id = await editor.creation.create(draft.name ?? '', () =>
      write(editor, 'POST', '/ai/teams/new', { team: toPayload(draft) }, is_made),
    );
    if (id instanceof Failure) return false;
    editor._snack('Team created', 'success');
    // The user has switched to another team.
    if (!is_shown()) return true;
    runInAction(() => {
      editor.subject = id;
      // Built from the draft that was sent. With its id set, the next save takes the path for
      // existing teams and doesn't create a second one.
      editor.draft = { ...draft, id };
      editor.changes = 0;
      // The ids of the new team's lines are unknown. With `save_lost` the next save looks them up.
      editor.save_lost = true;
    });
    // A failure to open the team is only reported. The result is still true, because the team has
    // been created.
    await open_record(editor, id).catch(error => editor._snack(message_of(error), 'error'));
    return true;
  } finally {
    editor.saving = false;
  }
}

/** Called when the last save got no answer. Lines that it has created are recognised by their agents. */
export function take_over_saved(editor: TeamEditorScreen, { team }: TeamEditorPayload): void {
  const now = fromPayload(team);
  const draft = editor.draft!;
  // Stored lines that already belong to a line of the draft. They must not be given to another
  // one.
  const known = new Set(draft.lines.map(line => line.id));
  const lines = draft.lines.map(line => {
    // Lines with an id need nothing, and a line without an agent can't be recognised.
    if (line.id || !line.agent) return line;
    const stored = lineFor(now, { id: line.agent, key: line.agent_key });
    return stored && !known.has(stored.id) ? { ...line, id: stored.id } : line;
  });
  editor.draft = { ...draft, lines };
}

export async function duplicate(editor: TeamEditorScreen): Promise<number | null> {
  const id = editor.teamId;
  // The request sends only the id, so unsaved changes would be missing from the copy. The draft
  // must therefore be saved first.
  if (!id || editor.busy || editor.dirty) return null;
  editor.working = true;
  try {
    const path = `/ai/teams/${id}/duplicate`;
    const copy = await write(editor, 'POST', path, {}, is_made, { if_lost: 'uncertain' });
    if (copy instanceof Failure) return null;
    // The message appears only after the copy is open, since it says so. If opening fails, the
    // error is shown instead and the result is null.
    await open_record(editor, copy.id);
    editor._snack(`Opened "${copy.name}": a local copy you can change`, 'success');
    return copy.id;
  } catch (error) {
    editor._snack(message_of(error), 'error');
    return null;
  } finally {
    editor.working = false;
  }
}

export async function set_tenant_default(editor: TeamEditorScreen, clear: boolean): Promise<void> {
  const id = editor.teamId;
  if (!id || editor.busy) return;
  editor.working = true;
  // Read before the request, so the message names the team that was chosen even if another is
  // shown by then.
  const name = editor.draft!.name;
  // Null removes the tenant's own choice, and new sessions go back to the gateway's default.
  const body = { team_id: clear ? null : id };
  const tenant = await write(editor, 'POST', '/ai/teams/tenant_default', body, is_tenant);
  editor.working = false;
  if (tenant instanceof Failure) return;
  editor.tenant = tenant;
  const where = clear ? 'the gateway default team' : `"${name}"`;
  editor._snack(`New sessions start on ${where}`, 'success');
}
