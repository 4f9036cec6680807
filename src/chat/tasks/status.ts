/*
 * Turns the status codes of plans and background tasks into labels, tones and short texts for the
 * chat. The labels in the tables stay in English, and are translated where they are drawn. For a
 * task, `taskStatusMeta` first checks whether it is being stopped, and only then looks up its
 * status. `toneColors` then turns the tone into colors of the current theme.
 */
import { type AgentSessionRecord, type BackgroundTaskRecord, isActiveTask } from '../../../core';
import type { Colors } from '../../ui';
import { same, type Translate } from '../activity/texts';

type Tone = 'neutral' | 'info' | 'success' | 'warning' | 'error';

export interface StatusMeta {
  label: string;
  tone: Tone;
}

const table = (rows: [status: string, label: string, tone: Tone][]): ReadonlyMap<string, StatusMeta> =>
  new Map(rows.map(([status, label, tone]) => [status, { label, tone }]));

export const PLAN_STATUS = table([
  ['draft', 'Draft', 'neutral'],
  ['proposed', 'Awaiting review', 'warning'],
  ['approved', 'Approved', 'info'],
  ['in_progress', 'In progress', 'info'],
  ['completed', 'Completed', 'success'],
  ['cancelled', 'Cancelled', 'error'],
  ['superseded', 'Superseded', 'neutral'],
]);

export const TASK_STATUS = table([
  ['queued', 'Queued', 'neutral'],
  ['running', 'Running', 'info'],
  ['waiting_parent', 'Waiting for the agent', 'warning'],
  ['waiting_children', 'Waiting for its subtasks', 'info'],
  ['done', 'Done', 'success'],
  ['failed', 'Failed', 'error'],
  ['cancelled', 'Cancelled', 'neutral'],
  ['interrupted', 'Interrupted', 'error'],
]);

/**
 * An unknown code is shown as it is, in a neutral tone, while an empty or missing one gives null.
 * Only the table of tasks is searched: a plan's 'draft' would come back as 'draft', not 'Draft'.
 */
export function statusMeta(status?: string | null): StatusMeta | null {
  return status ? (TASK_STATUS.get(status) ?? { label: status, tone: 'neutral' }) : null;
}

/**
 * The status stays 'running' while a task is being stopped, so the reason tells the difference.
 * With any other status, the reason is ignored.
 */
export const isStoppingTask = (task?: BackgroundTaskRecord | null) =>
  task?.status === 'running' && !!task.cancel_reason;

export const can_cancel = (task?: BackgroundTaskRecord | null) => isActiveTask(task) && !isStoppingTask(task);

export function taskStatusMeta(task?: BackgroundTaskRecord | null): StatusMeta | null {
  return isStoppingTask(task) ? { label: 'Stopping…', tone: 'neutral' } : statusMeta(task?.status);
}

export const shortTaskId = (uuid?: string | null) => (uuid ?? '').slice(0, 8);

export function toneColors(colors: Colors, tone?: Tone | null) {
  // `colors.state` is used for the four other tones. Neutral or no tone takes muted colors, in the
  // same shape.
  if (tone && tone !== 'neutral') return colors.state[tone];
  return { bg: colors.surface.readonly, fg: colors.text.secondary, border: colors.border.subtle };
}

export function tasksSummary(
  tasks?: readonly BackgroundTaskRecord[] | null,
  translate: Translate = same,
): string {
  const active = (tasks ?? []).filter(isActiveTask);
  // Without an active task, all tasks count as finished, also failed ones: two give "2 finished",
  // and null gives "0 finished".
  if (!active.length) return `${tasks?.length ?? 0} ${translate('finished')}`;
  // These are part of the active ones, so the two numbers in the text must not be added up.
  const waiting = active.filter(({ status }) => status === 'waiting_parent').length;
  const text = `${active.length} ${translate('active')}`;
  return waiting ? `${text} · ${waiting} ${translate('waiting for the agent')}` : text;
}

const notices = new Map([
  ['workflow', 'Workflow step running — you can follow it here and write to it once it finishes.'],
  ['await', "Subtask — you can't message it. Talk to the agent that delegated it."],
]);

export function taskSessionNotice(
  info?: AgentSessionRecord['background_task'],
  translate: Translate = same,
): string {
  // A missing or unknown mode gets the general notice.
  return translate(
    notices.get(info?.mode ?? '') ??
      "Background task — you can't message it. Talk to the agent that launched it.",
  );
}
