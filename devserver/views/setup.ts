import { save, type ViewSource } from './build.ts';

const editor = (id: number, type: string, name: string, model: string, field = 'name'): ViewSource => ({
  id,
  key: `setup.${id}`,
  name,
  type,
  model,
  fields: [field],
  actions: [save],
});

/** Editors of roles and teams, and viewers of the agents' work. Only the browser host has them. */
export const setup_views: ViewSource[] = [
  editor(350, 'role_editor', 'Roles', 'portal.role'),
  editor(351, 'team_config_editor', 'Teams of agents', 'agent.team'),
  editor(352, 'agent_session_viewer', 'Sessions of agents', 'agent.session', 'uuid'),
  editor(353, 'agent_plan_viewer', 'Plans of agents', 'agent.plan'),
];
