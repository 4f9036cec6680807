/*
 * Serves the editor of agent teams: it reads, saves and copies teams and previews which model and
 * effort each agent would get. Teams are rows of agent.team, whereas the default team is kept in
 * memory for each database. The preview works on the team in the request, so it can show changes
 * that aren't saved yet.
 */
import { team_agents, team_models } from '../data/teams.ts';
import type { Row } from '../db/model.ts';
import { type Call, not_found, Refusal, type Values } from '../http.ts';
import { routes } from '../router.ts';
import type { World } from '../world.ts';

/**
 * One object serves all requests for a blank team, so it must not be changed.
 */
const blank = {
  name: '',
  readonly: false,
  default_level: 'medium',
  default_model: 2,
  tiers: {},
  efforts: {},
  lines: [],
};

/** Id of the team that new agent sessions use, for each database. */
const configured = new WeakMap<World['db'], number | null>();

const payload = ({ db }: World, team: Values) => ({
  team,
  models: team_models,
  agents: team_agents,
  tenant: { configured: configured.get(db) ?? null },
});

function find({ world, params }: Call): Row {
  const team = world.db.get('agent.team', params.id);
  if (!team) throw not_found('No such team');
  return team;
}

/**
 * The position is added because the clock alone would give all new lines of a request the same id.
 * Two new lines at 1000 get 1000 and 1001.
 */
const stored = ({ lines, ...team }: Values): Values => ({
  ...team,
  lines: lines.map((line: Values, at: number) => ({ ...line, id: line.id ?? Date.now() + at })),
});

function preview({ args }: Call) {
  const { team } = args;
  const level = args.level ?? team.default_level;
  const rows = team_agents.map(({ id, key }) => {
    const line = team.lines.find((each: Values) => each.agent === id || each.agent_key === key);
    const tier = args.tier && team.tiers[args.tier];
    // The tier's model wins, then the one of the agent's line, then the team's. With default 2 and
    // a line that names 3, the result is 3, unless the chosen tier has a model.
    const model = tier || line?.model || team.default_model;
    // The effort map is read for the model just chosen, so a tier can change the effort too.
    const cell = team.efforts[model]?.[level];
    // A line's own effort applies only without a tier. If neither the line nor the map has one,
    // the level itself is the effort.
    const own = !tier && line?.effort[level];
    return {
      agent: id,
      model_name: team_models.find(each => each.id === model)?.name,
      source: tier ? 'tier' : line?.model ? 'line' : 'team',
      effort: own || cell || level,
      effort_source: own ? 'line' : cell ? 'map' : 'level',
      iterations: line?.iterations ?? 10,
      iterations_source: line?.iterations ? 'line' : 'fallback',
      tier_note: tier ? 'another model' : '',
    };
  });
  const problems = [
    ...(team.name ? [] : [{ level: 'error', message: 'The team needs a name' }]),
    ...(team.tiers.standard ? [] : [{ level: 'warning', message: 'No model for standard work' }]),
  ];
  return { rows, problems, ranges: { light: { from: 'low', to: 'medium' } } };
}

export const team_routes = routes({
  'GET /ai/teams/blank': ({ world }) => payload(world, blank),
  'POST /ai/teams/preview': preview,
  'POST /ai/teams/new': ({ world, args }) => {
    if (!args.team?.name) throw new Refusal(400, 'The team needs a name');
    const { id: _id, ...team } = args.team;
    return { id: world.db.insert('agent.team', stored(team)).id };
  },
  'POST /ai/teams/tenant_default': ({ world, args }) => {
    configured.set(world.db, args.team_id);
    return { configured: args.team_id };
  },
  'GET /ai/teams/:id/editor': call => payload(call.world, find(call)),
  'POST /ai/teams/:id/save': call => payload(call.world, Object.assign(find(call), stored(call.args.team))),
  'POST /ai/teams/:id/duplicate': call => {
    const { id: _id, ...team } = find(call);
    // The copy is editable even if its original is read-only.
    const copy = call.world.db.insert('agent.team', {
      ...team,
      name: `${team.name} (Copy)`,
      readonly: false,
    });
    return { id: copy.id, name: copy.name };
  },
});
