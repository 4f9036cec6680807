/*
 * Checks the functions of `team-config` against one small team and six agents that the tests
 * share. Sharing works because an edit returns a new team and leaves `team` as it was. The data
 * mixes valid with invalid settings and lines that match an agent by id, by key or not at all.
 */
import { expect, test } from 'vitest';
import * as config from './team-config';

/**
 * Model 5 keeps one valid cell and model 7 keeps none. No agent has the key `lost`, so that line
 * must end up waiting.
 */
const team = config.fromPayload({
  name: 'T',
  default_model: 3,
  tiers: { light: 1, deep: 3 },
  efforts: { 5: { low: 'high', odd: 'low' }, 7: { odd: 'low', low: 'much' } },
  lines: [
    { id: 12, agent: 1, model: 2, effort: { high: 'none' } },
    { agent_key: 'b' },
    { agent_key: 'lost' },
  ],
  extra: true,
} as any);
/**
 * Delegation runs 2, 3, 4, 5, 6, with a loop from 4 back to 2.
 */
const agents = [
  { id: 1, key: 'a', base: true },
  { id: 2, key: 'b', members: [3] },
  { id: 3, key: 'c', base: true, members: [4] },
  { id: 4, members: [5, 2] },
  { id: 5, members: [6] },
  { id: 6 },
];

test('invalid settings of a loaded team are dropped, and keys of the editor are not sent', () => {
  expect([team.efforts, team.tiers]).toEqual([
    { 5: { low: 'high' }, 7: {} },
    { light: 1, standard: null, deep: 3 },
  ]);
  const keys = team.lines.map(({ _k }) => _k);
  expect([keys[0], new Set(keys).size]).toEqual(['id12', 3]);
  const sent: any = config.toPayload(team);
  expect([sent.extra, '_k' in sent.lines[0], sent.lines[0].effort]).toEqual([true, false, { high: 'none' }]);
});

test('lists all models that a team uses', () => {
  expect(config.modelsUsed(team)).toEqual([3, 1, 2, 5, 7]);
  // This was the last cell of model 5, so its row goes too and the model leaves the list.
  const cleared = config.setMapCell(team, 5, 'low', '');
  expect(config.modelsUsed(cleared)).toEqual([3, 1, 2, 7]);
  expect(config.mapCell(team, 5, 'low')).toBe('high');
  expect(config.setTier(team, 'deep', 0).tiers.deep).toBeNull();
});

test('lines are matched to agents by id, then by key', () => {
  const { withLine, waiting, framework, custom } = config.agentGroups(team, agents);
  expect(withLine.map(({ agent }) => agent.id)).toEqual([1, 2]);
  expect([waiting.length, framework.map(({ id }) => id), custom.map(({ id }) => id)]).toEqual([
    1,
    [3],
    [4, 5, 6],
  ]);
  // `toBe` checks identity: agent 2 already has a line by its key, so the same draft comes back.
  expect(config.addLines(team, [agents[1]!])).toBe(team);
  expect(config.addLines(team, [agents[2]!]).lines.at(-1)).toMatchObject({
    id: null,
    agent: 3,
    agent_key: 'c',
  });
});

// Agent 6 is four levels below agent 2, so it stays out.
test('a graph of agents has three levels below its root, and each agent once', () => {
  expect(config.graphAgents(agents, 2).map(({ id }) => id)).toEqual([2, 3, 4, 5]);
});

test('an effort is inherited from the level map, else from the level', () => {
  const mapped = config.setMapCell(team, 3, 'low', 'high');
  const line = team.lines[1]!;
  const efforts = config.levels.map(level => config.inheritedLineEffort(mapped, line, level));
  expect(efforts).toEqual(['high', 'medium', 'high']);
});
