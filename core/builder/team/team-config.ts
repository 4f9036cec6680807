/*
 * Turns a stored team into an immutable draft for the editor, changes it and turns it back.
 * `fromPayload` fills gaps and drops invalid efforts, so the other functions can rely on complete
 * tiers, effort objects and a key for each line; `toPayload` takes the keys off again. The edit
 * functions copy what they change and share the rest, which lets callers detect a change by
 * comparing references. The remaining functions answer questions about a draft, such as which
 * models it uses and which agents its lines belong to.
 */
import { is_object } from '../../session/requests/answers';

export const levels = ['low', 'medium', 'high'] as const;
export const tiers = ['light', 'standard', 'deep'] as const;
/**
 * Accepted values of a cell: besides the three levels, a cell can hold `default` or `none`. The
 * element type is `unknown` so that unchecked input can be looked up.
 */
const efforts = new Set<unknown>(['default', 'none', 'low', 'medium', 'high']);

export type Level = (typeof levels)[number];
export type Tier = (typeof tiers)[number];
/** The effort of a model or an agent at each level of a session. Levels without a setting are missing. */
type EffortMap = { readonly [level in Level]?: string };

/** The settings of one agent that replace those of its team, as the server stores them. */
interface StoredLine {
  id?: number | null;
  agent?: number | null;
  /** Identifies the agent if its id doesn't. */
  agent_key?: string | null;
  model?: number | null;
  effort?: EffortMap | null;
  iterations?: number | null;
  min_tier?: Tier | null;
}
/**
 * `effort` is required here, unlike in the stored form, so edits can spread it without a null
 * check.
 */
export interface TeamLine extends StoredLine {
  effort: EffortMap;
  /** Identifies the line inside the editor. It isn't sent to the server. */
  _k: string;
}

/** The models and efforts for the agents of a session, as the server stores them. */
export interface StoredTeam {
  id?: number | null;
  name: string;
  readonly: boolean;
  default_level: Level;
  default_model: number | null;
  tiers?: { readonly [tier in Tier]?: number | null } | null;
  efforts?: { readonly [model_id: string]: EffortMap } | null;
  lines?: readonly StoredLine[] | null;
  /**
   * Fields that the editor doesn't know are carried through loading, editing and sending by the
   * object spreads.
   */
  [name: string]: unknown;
}
/** A team in the editor. It is immutable: edits return a new one. */
export interface TeamConfig extends StoredTeam {
  /**
   * Each tier has an entry; null means that no model is set for it.
   */
  tiers: { readonly [tier in Tier]: number | null };
  /**
   * The keys are model ids as text, so convert them before comparing them with numeric ids.
   */
  efforts: { readonly [model_id: string]: EffortMap };
  lines: readonly TeamLine[];
}

export interface TeamAgent {
  id: number;
  key?: string | null;
  /** True for agents of the framework, false for custom ones. */
  base?: boolean;
  members?: number[];
  [name: string]: unknown;
}
/** The host's select boxes give ids as text. */
export type ModelId = number | string | null | undefined;
export interface TeamModel {
  id: number;
  name: string;
  code: string;
  active: boolean;
}

/**
 * Shared by all drafts of this module, so a generated key isn't given out twice while the page
 * lives. The prefix `l` keeps these keys apart from the `id12` form of stored lines.
 */
let keys = 0;
const new_key = () => `l${++keys}`;

/**
 * Walks through the known levels instead of the input's own keys, so unknown keys vanish together
 * with invalid values: `{ low: 'high', odd: 'low' }` becomes `{ low: 'high' }`. Anything that
 * isn't an object gives an empty map.
 */
export const cleanCells = (cells?: unknown): EffortMap =>
  is_object(cells)
    ? Object.fromEntries(
        levels.filter(level => efforts.has(cells[level])).map(level => [level, cells[level]]),
      )
    : {};

/**
 * Accepts null or missing tiers, efforts and lines. The null tiers come before the spread so that
 * stored values win. A row whose cells are all invalid stays as an empty row, and `modelsUsed`
 * still lists its model. A stored line gets the same key at each load, such as `id12`, while a
 * line without an id gets a fresh one.
 */
export function fromPayload(team: StoredTeam): TeamConfig {
  return {
    ...team,
    tiers: { light: null, standard: null, deep: null, ...team.tiers },
    efforts: Object.fromEntries(
      Object.entries(team.efforts ?? {}).map(([model, cells]) => [model, cleanCells(cells)]),
    ),
    lines: (team.lines ?? []).map(line => ({
      ...line,
      effort: cleanCells(line.effort),
      _k: line.id ? `id${line.id}` : new_key(),
    })),
  };
}

export const toPayload = (draft: TeamConfig): StoredTeam => ({
  ...draft,
  lines: draft.lines.map(({ _k, ...line }) => line),
});

export const setField = (draft: TeamConfig, name: string, value: unknown): TeamConfig => ({
  ...draft,
  [name]: value,
});

/**
 * Stores 0 as null, so an unset tier has one form.
 */
export const setTier = (draft: TeamConfig, tier: Tier, model: number | null): TeamConfig => ({
  ...draft,
  tiers: { ...draft.tiers, [tier]: model || null },
});

/**
 * Takes the level out first, then puts it back if there is a value. An empty value therefore
 * clears the cell: `{ low: 'high' }` with `low` and `''` gives `{}`.
 */
function with_cell(cells: EffortMap | undefined, level: Level, value: string): EffortMap {
  const { [level]: _former, ...others } = cells ?? {};
  return value ? { ...others, [level]: value } : others;
}

/**
 * Gives `''` for a missing row or cell, which callers use as "not set". The parameter `efforts`
 * hides the set of the same name above.
 */
export const mapCell = ({ efforts }: TeamConfig, model: ModelId, level: Level): string =>
  efforts[String(model)]?.[level] ?? '';

export function dropMapRow(draft: TeamConfig, model: ModelId): TeamConfig {
  const { [String(model)]: _row, ...others } = draft.efforts;
  return { ...draft, efforts: others };
}

/**
 * Removes the row with its last cell, since `modelsUsed` counts a model as used for as long as its
 * row exists. Clearing a cell of a model without a row adds none.
 */
export function setMapCell(draft: TeamConfig, model: ModelId, level: Level, value: string): TeamConfig {
  const row = with_cell(draft.efforts[String(model)], level, value);
  if (!Object.keys(row).length) return dropMapRow(draft, model);
  return { ...draft, efforts: { ...draft.efforts, [String(model)]: row } };
}

/**
 * Keeps both the id and the key of the agent, so the line can still be matched by key where the id
 * is unknown.
 */
export const newLine = ({ id, key }: TeamAgent): TeamLine => ({
  id: null,
  agent: id,
  agent_key: key || null,
  model: null,
  effort: {},
  iterations: null,
  min_tier: null,
  _k: new_key(),
});

/**
 * Skips agents that have a line in the draft, but doesn't compare `agents` with each other, so the
 * list must name each agent once. If nothing is added, the same draft is returned.
 */
export function addLines(draft: TeamConfig, agents: readonly TeamAgent[]): TeamConfig {
  const added = agents.filter(agent => !lineFor(draft, agent)).map(newLine);
  return added.length ? { ...draft, lines: [...draft.lines, ...added] } : draft;
}

export const removeLine = (draft: TeamConfig, key: string): TeamConfig => ({
  ...draft,
  lines: draft.lines.filter(({ _k }) => _k !== key),
});

/**
 * Other lines keep their identity, and an unknown key changes no line.
 */
const change_line = (draft: TeamConfig, key: string, change: (line: TeamLine) => TeamLine): TeamConfig => ({
  ...draft,
  lines: draft.lines.map(line => (line._k === key ? change(line) : line)),
});

export const setLine = (draft: TeamConfig, key: string, name: string, value: unknown): TeamConfig =>
  change_line(draft, key, line => ({ ...line, [name]: value }));

export const setLineEffort = (draft: TeamConfig, key: string, level: Level, value: string): TeamConfig =>
  change_line(draft, key, line => ({ ...line, effort: with_cell(line.effort, level, value) }));

/**
 * A match by id wins even if a line with the same key comes earlier. The check of `key` matters
 * because an agent without a key would otherwise match a line without one, both being undefined.
 */
export function lineFor({ lines }: TeamConfig, { id, key }: TeamAgent): TeamLine | null {
  const by_id = lines.find(line => line.agent && line.agent === id);
  return by_id ?? (key ? lines.find(line => line.agent_key === key) : undefined) ?? null;
}

/**
 * The order of the result is the order of the sources: deep, standard and light tier, default
 * model, lines, level map. Converting to numbers before building the set merges the text keys of
 * the map with numeric ids. With deep 3, light 1, default 3, a line on 2 and rows for 5 and 7, the
 * result is 3, 1, 2, 5, 7.
 */
export function modelsUsed(draft: TeamConfig): number[] {
  const { deep, standard, light } = draft.tiers;
  const models: ModelId[] = [
    deep,
    standard,
    light,
    draft.default_model,
    ...draft.lines.map(({ model }) => model),
    ...Object.keys(draft.efforts),
  ];
  return [...new Set(models.filter(Boolean).map(Number))];
}

/**
 * The first check is needed because `Number(null)` is 0, so an unset tier would match an empty
 * model.
 */
export const tiersOf = (draft: TeamConfig, model: ModelId): Tier[] =>
  tiers.filter(tier => draft.tiers[tier] && Number(draft.tiers[tier]) === Number(model));

/**
 * Tells what applies when the line has no effort of its own, so it doesn't look at `line.effort`.
 * The line's model decides which row is read, else the team's default model; an empty cell gives
 * the level itself, such as `medium` at medium.
 */
export const inheritedLineEffort = (draft: TeamConfig, line: TeamLine, level: Level): string =>
  mapCell(draft, line.model || draft.default_model, level) || level;

export interface AgentGroups {
  withLine: { line: TeamLine; agent: TeamAgent }[];
  /** Lines whose agent doesn't exist on this server (yet). */
  waiting: { line: TeamLine; agent: null }[];
  framework: TeamAgent[];
  custom: TeamAgent[];
}

/**
 * Matches from the lines to the agents, so `withLine` and `waiting` follow the order of the lines,
 * and an agent with two lines appears twice. The other two groups hold the agents that no line
 * reached, in the order of `agents`.
 */
export function agentGroups({ lines }: TeamConfig, agents: readonly TeamAgent[]): AgentGroups {
  const by_id = new Map(agents.map(agent => [agent.id, agent]));
  const by_key = new Map(agents.filter(({ key }) => key).map(agent => [agent.key, agent]));
  const groups: AgentGroups = { withLine: [], waiting: [], framework: [], custom: [] };
  const reached = new Set<TeamAgent>();
  for (const line of lines) {
    // An id that isn't in `agents` falls through to the key.
    const agent =
      (line.agent && by_id.get(line.agent)) || (line.agent_key && by_key.get(line.agent_key)) || null;
    if (!agent) {
      groups.waiting.push({ line, agent });
      continue;
    }
    groups.withLine.push({ line, agent });
    reached.add(agent);
  }
  for (const agent of agents)
    if (!reached.has(agent)) (agent.base ? groups.framework : groups.custom).push(agent);
  return groups;
}

/** The root agent and those that it can delegate work to, `depth` levels down. */
export function graphAgents(agents: readonly TeamAgent[], root: number, depth = 3): TeamAgent[] {
  const by_id = new Map(agents.map(agent => [agent.id, agent]));
  // Members can form loops, so an id is handled once, even if it belongs to no agent.
  const seen = new Set<number>();
  const found: TeamAgent[] = [];
  let wave = [root];
  // Level 0 is the root itself, so a depth of 3 makes four rounds. Going level by level finds an
  // agent at its shortest distance from the root, so a longer path to it can't cut off its
  // members.
  for (let level = 0; level <= depth; level++) {
    const next: number[] = [];
    for (const id of wave) {
      const agent = seen.has(id) ? undefined : by_id.get(id);
      seen.add(id);
      if (!agent) continue;
      found.push(agent);
      next.push(...(agent.members ?? []));
    }
    wave = next;
  }
  return found;
}
