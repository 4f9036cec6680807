import { runInAction } from 'mobx';
import { in_background } from '../../session/background';
import { is_number, list_of, object_with, optional, type Shape } from '../../session/reading';
import { open_record } from '../creation';
import { LostAnswer, reason_of, request } from '../request';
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
/** Which team new sessions start on. */
export interface TenantDefault {
  configured?: number | null;
  [name: string]: unknown;
}

const is_made = object_with<{ id: number; name?: string }>({ id: is_number });
const is_preview = object_with<TeamPreview>({});
const is_tenant = object_with<TenantDefault>({});
const is_payload: Shape<TeamEditorPayload> = object_with<TeamEditorPayload>({
  team: object_with({}),
  models: optional(list_of(object_with<TeamModel>({ id: is_number }))),
  agents: optional(list_of(object_with<TeamAgent>({ id: is_number }))),
});

export function load_team(editor: TeamEditorScreen, given?: number): Promise<void> {
  const record = editor.active_record;
  const id = given ?? editor.teamId ?? (record && record.id > 0 ? record.id : null);
  if (!id) return Promise.resolve();
  return load(editor, `/ai/teams/${id}/editor`, 'Could not load the team (it needs the Agent Teams editor).');
}

export const load_blank = (editor: TeamEditorScreen): Promise<void> =>
  load(editor, '/ai/teams/blank', 'Could not start a new team.');

async function load(editor: TeamEditorScreen, path: string, otherwise: string): Promise<void> {
  const is_latest = editor.tasks.begin('team');
  runInAction(() => {
    editor.loading = true;
    editor.loadError = null;
  });
  try {
    const payload = await request(editor, 'GET', path, {}, is_payload, { otherwise });
    if (!is_latest()) return;
    runInAction(() => {
      editor._apply(payload);
      editor.save_lost = false;
      editor.loading = false;
    });
  } catch (error) {
    if (!is_latest()) return;
    runInAction(() => {
      editor.loading = false;
      editor.loadError = reason_of(error, otherwise);
    });
  }
}

export function apply(editor: TeamEditorScreen, { team, models, agents, tenant }: TeamEditorPayload) {
  const is_same = !!editor.draft && editor.teamId === (team.id ?? null);
  editor.draft = fromPayload(team);
  editor.models = models ?? [];
  editor.agents = agents ?? [];
  editor.tenant = tenant ?? null;
  editor.changes = 0;
  editor.graph = null;
  if (is_same) return;
  // It tells of another team.
  editor.preview = null;
  editor.previewLevel = null;
  editor.previewTier = '';
  editor.previewAgent = editor.draft.lines.find(({ agent }) => agent)?.agent ?? null;
}

export async function run_preview(editor: TeamEditorScreen): Promise<void> {
  const { draft, previewLevel, previewTier } = editor;
  if (!draft) return;
  const is_latest = editor.tasks.begin('preview');
  editor.previewLoading = true;
  const body = { team: toPayload(draft), level: previewLevel, tier: previewTier || null };
  const options = { silent: true };
  const answer = await request(editor, 'POST', '/ai/teams/preview', body, is_preview, options).catch(
    () => undefined,
  );
  if (!is_latest()) return;
  runInAction(() => {
    if (answer) editor.preview = answer;
    editor.previewLoading = false;
  });
}

export async function save(editor: TeamEditorScreen): Promise<boolean> {
  if (!editor.canSave) return false;
  const id = editor.teamId;
  const is_latest = editor.tasks.begin('team');
  editor.saving = true;
  try {
    if (!id) return await create(editor);
    if (editor.save_lost) await find_saved(editor, id);
    const team = toPayload(editor.draft!);
    const payload = await request(editor, 'POST', `/ai/teams/${id}/save`, { team }, is_payload);
    if (is_latest()) editor._apply(payload);
    else if (editor.teamId === id && editor.active_record && editor.active_record.id === id)
      // What was read meanwhile may be from before.
      in_background(editor.loadTeam(id));
    editor._snack('Team saved', 'success');
    return true;
  } catch (error) {
    if (error instanceof LostAnswer && is_latest()) editor.save_lost = true;
    return false;
  } finally {
    editor.saving = false;
  }
}

/** From here on the draft is the new team's, whether it can be opened or not: the next save changes that team. */
async function create(editor: TeamEditorScreen): Promise<boolean> {
  const draft = editor.draft!;
  const id = await editor.creation.create(draft.name ?? '', () =>
    request(editor, 'POST', '/ai/teams/new', { team: toPayload(draft) }, is_made),
  );
  runInAction(() => {
    editor.draft = { ...draft, id };
    editor.changes = 0;
    // Nobody knows the ids of its lines yet.
    editor.save_lost = true;
  });
  editor._snack('Team created', 'success');
  await open_record(editor, id).catch(error => editor._snack(message_of(error), 'error'));
  return true;
}

/** Lines that the save before this one has made, although its answer got lost, are not made again. */
async function find_saved(editor: TeamEditorScreen, id: number): Promise<void> {
  const { team } = await request(editor, 'GET', `/ai/teams/${id}/editor`, {}, is_payload);
  const now = fromPayload(team);
  const draft = editor.draft!;
  const known = new Set(draft.lines.map(line => line.id));
  const lines = draft.lines.map(line => {
    if (line.id || !line.agent) return line;
    const stored = lineFor(now, { id: line.agent, key: line.agent_key });
    return stored && !known.has(stored.id) ? { ...line, id: stored.id } : line;
  });
  runInAction(() => {
    editor.draft = { ...draft, lines };
    editor.save_lost = false;
  });
}

export async function duplicate(editor: TeamEditorScreen): Promise<number | null> {
  const id = editor.teamId;
  if (!id || editor.busy || editor.dirty) return null;
  editor.working = true;
  try {
    const copy = await request(editor, 'POST', `/ai/teams/${id}/duplicate`, {}, is_made);
    await open_record(editor, copy.id);
    editor._snack(`Opened "${copy.name}": a local copy you can change`, 'success');
    return copy.id;
  } catch {
    return null;
  } finally {
    editor.working = false;
  }
}

export async function set_tenant_default(editor: TeamEditorScreen, clear: boolean): Promise<void> {
  const id = editor.teamId;
  if (!id || editor.busy) return;
  editor.working = true;
  const name = editor.draft!.name;
  try {
    const body = { team_id: clear ? null : id };
    editor.tenant = await request(editor, 'POST', '/ai/teams/tenant_default', body, is_tenant);
    const where = clear ? 'the gateway default team' : `"${name}"`;
    editor._snack(`New sessions start on ${where}`, 'success');
  } catch {
    // The server's words, or that it can't be reached, have been shown.
  } finally {
    editor.working = false;
  }
}
