/*
 * Puts a team preview into sentences, telling for one agent which model, effort and iterations it
 * gets and which setting decided each. The row holds short source keys; the maps here turn them
 * into words, and `explain` joins everything in a fixed order.
 */
import type { Level, TeamConfig } from './team-config';

/** The model, effort and iterations that one agent gets, and the settings that they come from. */
export interface TeamPreviewRow {
  agent: number;
  model_name?: string;
  source: string;
  effort: string;
  effort_source: string;
  iterations: number;
  iterations_source: string;
  tier_note?: string;
  [name: string]: unknown;
}

/**
 * The type demands a name for every `Level`, so a new level without one doesn't compile.
 */
const level_names: { [level in Level]: string } = { low: 'Low', medium: 'Medium', high: 'High' };

/**
 * A key that isn't listed here is shown as it is.
 */
const model_sources = new Map([
  ['line', 'its line'],
  ['team', 'the team default model'],
  ['agent', "the agent's own model (the team sets none)"],
  ['tier', 'the requested tier'],
  ['node', 'the workflow node'],
]);
const iteration_sources = new Map([
  ['line', 'its line'],
  ['team', 'the team default'],
  ['agent', "the agent's own Max Iterations"],
  ['fallback', 'the platform fallback'],
]);

/**
 * `level` is the name for display, such as 'High', and not the key.
 */
function effort_sentence({ effort, effort_source, model_name }: TeamPreviewRow, level: string): string {
  if (effort_source === 'line') return `Effort: ${effort}, from its line's ${level} override.`;
  if (effort_source === 'map') return `Effort: ${effort}, from the level map of ${model_name} at ${level}.`;
  // Covers every source other than 'line' and 'map'.
  return `Effort: ${effort}. No override and an empty level-map cell, so it follows the level.`;
}

export function explain(row: TeamPreviewRow, draft: TeamConfig, level: Level, tier: string): string[] {
  const name = level_names[level];
  // For a team Sales with the default level high, a preview at high starts with "Session on Sales
  // at High (the team default level)."
  const is_default = level === draft.default_level ? ' (the team default level)' : '';
  const { source, iterations, iterations_source } = row;
  // The two sentences about tiers are separate: the first appears if a tier was requested, the
  // second only if the tier decided the model.
  return [
    `Session on ${draft.name || 'this team'} at ${name}${is_default}.`,
    ...(tier ? [`A delegator asks for ${tier}: ${row.tier_note || 'no effect'}.`] : []),
    `Model: ${row.model_name || 'none'}, from ${model_sources.get(source) ?? source}.`,
    effort_sentence(row, name),
    ...(source === 'tier' ? ['Tiered runs skip the line effort overrides.'] : []),
    `Iterations: ${iterations} per run segment, from ${iteration_sources.get(iterations_source) ?? iterations_source}.`,
  ];
}
