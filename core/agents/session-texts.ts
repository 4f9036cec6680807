/*
 * Builds the short texts that describe a session: its age, what it is bound to, and the question
 * before it is deleted. The functions keep no state, and those with a `translate` parameter give
 * back the English text without it.
 */
import { time_of } from './clock';
import { isActiveTask } from './sessions';
import type { AgentSessionRecord, BackgroundTaskRecord } from './types';

type Translate = (text: string) => string;
const same: Translate = text => text;

/** "5m ago"; a date from the seventh day on. */
export function formatRelative(timestamp?: string | null, translate = same): string {
  const time = time_of(timestamp);
  // A missing or unreadable time gives no text.
  if (Number.isNaN(time)) return '';
  const ago = (text: string, count: number) => translate(text).replace('{count}', String(count));
  // Each unit is rounded down from the one before: 179 minutes are 2 hours, 167 hours are 6 days.
  // A time ahead of the clock gives a negative count and so 'just now'.
  const minutes = Math.floor((Date.now() - time) / 60_000);
  if (minutes < 1) return translate('just now');
  if (minutes < 60) return ago('{count}m ago', minutes);
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return ago('{count}h ago', hours);
  const days = Math.floor(hours / 24);
  return days < 7 ? ago('{count}d ago', days) : new Date(time).toLocaleDateString();
}

/** The model and the record that a session is bound to, as a text. */
export function boundLabel(
  session?: Pick<AgentSessionRecord, 'bound_model' | 'bound_record_id'> | null,
): string {
  if (!session) return '';
  const { bound_model, bound_record_id } = session;
  if (!bound_model) return 'General';
  // Compared with null, so a record with id 0 still gets its number.
  return bound_record_id == null ? bound_model : `${bound_model} #${bound_record_id}`;
}

export const archive_question = "Archive this session? It can't be restored.";

export function deleteConfirmMessage(
  { background_tasks }: { background_tasks: readonly BackgroundTaskRecord[] },
  translate = same,
): string {
  const active = background_tasks.filter(isActiveTask).length;
  const question = translate('Delete this session permanently?');
  if (!active) return question;
  const warning = translate(
    'It has {count} background task(s) running or waiting; deleting it will cancel them.',
  );
  // The number goes in after the translation, so a translated text must keep `{count}`.
  return `${question} ${warning.replace('{count}', String(active))}`;
}
