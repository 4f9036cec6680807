/*
 * Turns activity data into the short texts of the chat, without state or React. Functions that put
 * words into their text take a translator, which defaults to returning its input, so they also
 * work without one.
 */
import type { ConversationEntry, DelegationSummary, TurnActivity } from '../../../core';

export type Translate = (text: string) => string;
export const same: Translate = text => text;

export const ACTIVITY_LEVELS = ['summary', 'steps', 'full'] as const;
export type ActivityLevel = (typeof ACTIVITY_LEVELS)[number];

/**
 * A value that isn't a known level, such as undefined or an outdated stored one, becomes
 * 'summary'.
 */
export const as_level = (level: unknown): ActivityLevel =>
  ACTIVITY_LEVELS.find(known => known === level) ?? 'summary';

/**
 * The "s" is added before translating, so a translator gets "step" and "steps" as separate texts.
 * Zero takes the plural.
 */
export const plural = (count: number, word: string, translate: Translate = same) =>
  `${count} ${translate(count === 1 ? word : `${word}s`)}`;

/** Sums up a turn, as in "3 steps · 1 subagent · 2m 5s". */
export function activitySummaryText(
  item?: Partial<TurnActivity>,
  duration?: string | null,
  translate: Translate = same,
): string {
  const parts = [plural(item?.tool_count ?? 0, 'step', translate)];
  if (item?.subagent_count) parts.push(plural(item.subagent_count, 'subagent', translate));
  if (duration) parts.push(duration);
  return parts.join(' · ');
}

export function stepState({ tools }: { tools: readonly ConversationEntry[] }): 'running' | 'error' | 'done' {
  // Running is tested first: a step with one failed and one ongoing call is still running.
  if (tools.some(({ status }) => status === 'ongoing')) return 'running';
  return tools.some(({ status }) => status === 'error') ? 'error' : 'done';
}

/** The names of the first called tools, and the number of the others, as in "read · write · +2". */
export function tool_names(tools: readonly ConversationEntry[], shown: number, more = ''): string {
  // Empty names are dropped before counting, so they neither take a place nor raise the rest.
  const names = tools.map(({ tool }) => tool).filter(Boolean);
  const rest = names.length - shown;
  return [...names.slice(0, shown), ...(rest > 0 ? [`+${rest}${more}`] : [])].join(' · ');
}

export const toolPreview = (tools: readonly ConversationEntry[]) => tool_names(tools, 3);

export function delegationHeaderText(
  name: string | null | undefined,
  { isDone, isError }: { isDone?: boolean; isError?: boolean },
  translate: Translate = same,
): string {
  const text = isError
    ? 'Teammate {name} failed'
    : isDone
      ? 'Teammate {name} responded'
      : 'Working with teammate {name}…';
  // The name goes in after translating, so translations must keep `{name}`. The function as
  // replacement keeps a `$` in a name literal.
  return translate(text).replace('{name}', () => name || 'teammate');
}

/** The teammate's current or last tool call, shown while its card is folded. Null if there is none. */
export function delegationLiveLine(
  summary: DelegationSummary | null | undefined,
  isDone?: boolean,
  translate: Translate = same,
): string | null {
  // Zero steps count as no activity, just like a missing summary.
  if (isDone || !summary?.steps) return null;
  const { current_tool, last_tool, steps } = summary;
  const call = current_tool ? `${translate('Now')}: ${current_tool}` : `${translate('Last')}: ${last_tool}`;
  return `${call} · ${plural(steps, 'step', translate)}`;
}
