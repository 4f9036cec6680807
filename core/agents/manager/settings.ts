/*
 * Keeps the selected team, level, plan mode and target role of a conversation in step with the
 * settings of its session. Without a session, choices are kept in `manager.unsent.choices`, and
 * `chosen_settings` turns the current selection into request fields. With one, `change_session`
 * sends each change as a PATCH, chained through `manager._last_setting`, and the last change in
 * the chain selects again from the session's metadata. The setters therefore select first and
 * write afterwards.
 */
import { action, runInAction } from 'mobx';
import { missing } from '../../session/connection/recovery';
import { same_id } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { ask, object_with_list } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import type { RequestArgs } from '../../session/types';
import { is_session } from '../reading';
import { path_of } from '../sessions';
import type { AgentTeam, TargetRole } from '../types';
import type { AgentManager } from './manager';

const are_roles = object_with_list<{ target_roles: TargetRole[]; default_id?: number }>('target_roles');
const usual_level = 'medium';

export function find_team(manager: AgentManager, id: number | null | undefined): AgentTeam | null {
  if (id === null || id === undefined) return null;
  return manager.agent?.teams?.find(team => same_id(team.id, id)) ?? null;
}

/**
 * Without a team the level becomes null too. Otherwise the first non-empty value wins: the given
 * level, the team's default, then `medium`. A team with default `high` and a null `level` gets
 * `high`.
 */
function select_team(manager: AgentManager, team: AgentTeam | null, level?: string | null) {
  manager.selected_team = team;
  manager.selected_level = team && (level || team.default_level || usual_level);
}

export function reset_team_selection(manager: AgentManager) {
  select_team(manager, find_team(manager, manager.agent?.default_team_id));
}

/** If a session has no team, none is selected, whatever the agent's default is. */
export function sync_selected_team(manager: AgentManager) {
  const session = manager.session_metadata;
  if (!session?.uuid) return reset_team_selection(manager);
  const { team_config, effort_level } = session;
  if (!team_config) return select_team(manager, null);
  const { id, name, source } = team_config;
  // The session's team may be absent from the agent's list. It is then built from the session's
  // own record, so the selection still shows what the session uses.
  const own = { id, name, source, default_level: effort_level || usual_level };
  // The session's level goes before the default of a listed team: with a default of `low` and an
  // `effort_level` of `high`, `high` is selected.
  select_team(manager, find_team(manager, id) ?? own, effort_level);
}

/**
 * Writes settings to the session, one write after another: each answer holds all settings, and an early one would undo
 * a later choice. Then selects what the session has.
 */
export async function change_session(manager: AgentManager, changes: RequestArgs): Promise<void> {
  const uuid = manager.session_uuid;
  // `changes` isn't used here. What is kept is the selection on the manager, so callers must
  // update that before they call.
  if (!uuid) return keep_choices(manager);
  // Nothing is awaited between reading `_last_setting` and replacing it, so two calls in a row
  // can't both follow the same former write.
  const change = write_change(manager, uuid, changes, manager._last_setting);
  manager._last_setting = change;
  await change;
  // A later choice is still on its way, or another session is open.
  if (manager._last_setting !== change) return;
  runInAction(() => {
    manager._sync_selected_team();
    manager._sync_selected_target_role();
  });
}

/** The settings for a new session. */
export function chosen_settings(manager: AgentManager): RequestArgs {
  const { agent, selected_team, selected_level, selected_target_role } = manager;
  // A setting that isn't chosen is left out, not sent as null. `send_later_choices` has to allow
  // for that.
  return {
    ...(selected_team && { team_config_id: selected_team.id }),
    ...(selected_team && selected_level && { effort_level: selected_level }),
    ...(agent?.allow_plan_mode && { plan_mode: manager.selected_plan_mode }),
    ...(agent?.builds_views && selected_target_role && { target_role_id: selected_target_role.id }),
  };
}
/** Writes the settings that the user has changed while the session was being created. */
export async function send_later_choices(manager: AgentManager, sent: RequestArgs): Promise<void> {
  const chosen = chosen_settings(manager);
  // The null stands in for a team that was deselected. If 5 was sent and no team is selected now,
  // null differs from 5 and is written. If no team was sent either, null equals null and the entry
  // is dropped.
  const later = Object.entries({ team_config_id: null, ...chosen }).filter(
    ([name, value]) => value !== (sent[name] ?? null),
  );
  if (later.length) await change_session(manager, Object.fromEntries(later));
}

/** Keeps the settings of a conversation that has no session yet, for when the user returns to it. */
const keep_choices = action((manager: AgentManager) => {
  manager.unsent.choices = {
    team: manager.selected_team,
    level: manager.selected_level,
    plan_mode: manager.selected_plan_mode,
    target_role: manager.selected_target_role,
  };
});
export const restore_choices = action((manager: AgentManager) => {
  const { choices } = manager.unsent;
  if (!choices) return;
  manager.selected_team = choices.team;
  manager.selected_level = choices.level;
  manager.selected_plan_mode = choices.plan_mode;
  manager.selected_target_role = choices.target_role;
});

async function write_change(
  manager: AgentManager,
  uuid: string,
  changes: RequestArgs,
  former?: Promise<void>,
): Promise<void> {
  // A rejected former write must not keep this one from being sent. Its own caller still receives
  // the rejection.
  await former?.catch(() => {});
  // Has to start before the request, or events that arrive while it is under way would be missed.
  const has_news = manager.run.watch();
  const answer = await write(manager, 'PATCH', path_of(uuid), changes, is_session);
  // The metadata stays as it was after a failure, so the sync in `change_session` returns the
  // selection to the session's former settings.
  if (answer instanceof Failure || manager.session_uuid !== uuid) return;
  // If events came meanwhile, they know better whether the agent works.
  const { runtime_status } = has_news() ? manager.session_metadata! : answer;
  manager.set_session_metadata({ ...answer, runtime_status });
}

export async function set_session_team(manager: AgentManager, id: number | null): Promise<void> {
  const team = find_team(manager, id);
  // Selected before the write, so the choice shows at once. An id that no team of the agent has
  // counts as no team, and null is written.
  runInAction(() => select_team(manager, team));
  await change_session(manager, { team_config_id: team?.id ?? null });
}

export async function set_session_level(manager: AgentManager, level: string): Promise<void> {
  // A level belongs to a team, so without one there is nothing to select or write.
  if (!manager.selected_team) return;
  manager.set_selected_level(level);
  await change_session(manager, { effort_level: level });
}

export async function load_target_roles(manager: AgentManager): Promise<readonly TargetRole[]> {
  // An empty list isn't taken as loaded: the next call asks again.
  if (manager.available_target_roles.length) return manager.available_target_roles;
  const again = missing(manager, 'roles', () => !manager._closed && load_target_roles(manager));
  const answer = await ask(manager.connection, '/ai/target-roles', {}, are_roles, { again });
  runInAction(() => (manager.target_roles_unread = answer instanceof Failure));
  if (answer instanceof Failure) return manager.available_target_roles;
  const { target_roles: roles, default_id } = answer;
  runInAction(() => {
    manager.set_available_target_roles(roles);
    // Checked after the answer, since a session or a choice may have come meanwhile. The default
    // must not replace either.
    if (manager.session_uuid || manager.selected_target_role) return;
    manager.set_selected_target_role(roles.find(role => same_id(role.id, default_id)));
  });
  return manager.available_target_roles;
}

export async function set_session_target_role(manager: AgentManager, id: number | null): Promise<void> {
  // Unlike a team's id, this id is written as given, even if no loaded role matches and the
  // selection becomes undefined.
  manager.set_selected_target_role(manager.available_target_roles.find(role => same_id(role.id, id)));
  await change_session(manager, { target_role_id: id });
}
