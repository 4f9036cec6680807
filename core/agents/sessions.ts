import { sound_rows } from '../session/requests/rows';
import { time_of } from './clock';
import { join_rows } from './entries';
import type {
  AgentSessionDetail,
  AgentSessionRecord,
  BackgroundTaskRecord,
  ConversationEntry,
  PlanRef,
  PlanSummary,
  SessionEvent,
} from './types';

export const path_of = (uuid: string) => `/ai/sessions/${encodeURIComponent(uuid)}`;

/** Key of the route that shows plans, unless a plan names another one. */
export const PLAN_VIEW_KEY = 'agent_plan';

const WORKING = new Set(['running', 'waiting_for_human', 'waiting_for_subtask']);
const ENDED = new Set(['idle', 'error', 'cancelled', 'done', 'completed']);
const ACTIVE_TASK = new Set(['queued', 'running', 'waiting_parent', 'waiting_children']);
const NO_ENTRIES = new Set(['status_change', 'background_task', 'turn_result']);

export const isWorkingStatus = (status?: string | null): boolean => WORKING.has(status ?? '');
export const is_end_status = (status?: string | null): boolean => ENDED.has(status ?? '');
export const isActiveTask = (task?: BackgroundTaskRecord | null): boolean =>
  ACTIVE_TASK.has(task?.status ?? '');
export const hasActiveTasks = (tasks?: readonly BackgroundTaskRecord[] | null): boolean =>
  !!tasks?.some(isActiveTask);
/** Changes whenever a task comes, goes or changes its status. */
export const tasksSignature = (tasks?: readonly BackgroundTaskRecord[] | null): string =>
  (tasks ?? []).map(task => `${task.uuid}:${task.status}`).join('|');

/**
 * Whether a session is reported as running but has been silent for `threshold` milliseconds. Such a session can only be
 * stopped by force.
 */
export function isSessionRunStale(session?: AgentSessionRecord | null, threshold = 300_000): boolean {
  if (session?.runtime_status !== 'running' || !session.last_activity_at) return false;
  return Date.now() - time_of(session.last_activity_at) > threshold;
}

const is_stored_prompt = (item: SessionEvent) => !item.type && item.role === 'user';
export const text_of = (entry?: { content?: string | null }) => String(entry?.content ?? '').trim();

interface OrphanIndex {
  byContent: Map<string, number[]>;
  persistedIds: Set<string>;
}

/**
 * Stored prompts without a "user_message" event of the same id: their positions, by text. The server may report a
 * prompt as an event with one id and store it with another one. `takeOrphan` matches the two by their text.
 */
export function orphanUserContents(conversation: readonly SessionEvent[]): OrphanIndex {
  const announced = new Set(
    conversation.map(item => (item?.type === 'user_message' ? item.entry?.id : undefined)),
  );
  const byContent = new Map<string, number[]>();
  const persistedIds = new Set<string>();
  for (const [position, item] of conversation.entries()) {
    if (!item || !is_stored_prompt(item)) continue;
    if (item.id) persistedIds.add(item.id);
    if (item.id && announced.has(item.id)) continue;
    const text = text_of(item);
    const positions = byContent.get(text);
    if (positions) positions.push(position);
    else byContent.set(text, [position]);
  }
  return { byContent, persistedIds };
}

/**
 * Whether a stored prompt after this event is the same prompt, so that the event must not show, too. Each stored prompt
 * stands for one event only.
 */
export function takeOrphan(index: OrphanIndex, entry: ConversationEntry, position: number): boolean {
  if (entry.id && index.persistedIds.has(entry.id)) return false;
  const positions = index.byContent.get(text_of(entry));
  const later = positions?.findIndex(other => other > position) ?? -1;
  if (later < 0) return false;
  positions!.splice(later, 1);
  return true;
}

/** A stored conversation mixes messages and events: this gives the entries that a transcript shows. */
export function normalizeReloadEntries(conversation?: readonly SessionEvent[] | null): ConversationEntry[] {
  if (!Array.isArray(conversation)) return [];
  const stored = conversation as readonly SessionEvent[];
  const orphans = orphanUserContents(stored);
  const taken = new Set<string>();
  const entries: ConversationEntry[] = [];
  for (const [position, item] of stored.entries()) {
    if (!item || NO_ENTRIES.has(item.type ?? '')) continue;
    const entry = item.type === 'user_message' ? item.entry : (item as ConversationEntry);
    if (!entry || (item.type === 'user_message' && takeOrphan(orphans, entry, position))) continue;
    if (entry.id) {
      if (taken.has(entry.id)) continue;
      taken.add(entry.id);
    }
    entries.push(entry);
  }
  return entries;
}

/** Statuses of rows that only matter while the agent works, such as "thinking". */
const PASSING = new Set(['thinking', 'retrying', 'retrying_empty', 'nested_delegate']);

export const without_passing = (entries: readonly ConversationEntry[]) =>
  entries.filter(({ status }) => !PASSING.has(status ?? ''));

/**
 * The entries of a session without a run. The server may never report the end of a tool call or a text, so those that
 * still seem to be in progress are marked as ended.
 */
export const at_rest = (entries: readonly ConversationEntry[]) =>
  without_passing(entries).map(entry => {
    if (entry.status === 'ongoing') return { ...entry, status: 'cancelled' };
    return entry.status_state === 'working' ? { ...entry, status_state: 'done' } : entry;
  });

/**
 * The transcript of a stored session, just as a view shows it that followed the session live: each tool call and each
 * text once, in its latest state.
 */
export function as_followed(
  { session, conversation }: Partial<AgentSessionDetail>,
  normalize: (rows: readonly SessionEvent[]) => ConversationEntry[] = normalizeReloadEntries,
): ConversationEntry[] {
  const entries = normalize(join_rows(conversation ?? []));
  if (!isWorkingStatus(session?.runtime_status)) return at_rest(entries);
  // Only the current run is at work. The server may never have reported the end of a call in a run that was stopped.
  const ended = conversation?.findLast(row => is_end_status(row?.runtime_status))?.timestamp ?? '';
  const is_over = ({ timestamp }: ConversationEntry) => !!timestamp && timestamp <= ended;
  return entries.flatMap(entry => (is_over(entry) ? at_rest([entry]) : entry));
}

/** The plans that a session or room knows, and those its transcript names, in the order of their ids. */
export function collectPlanRefs(
  entries: readonly ConversationEntry[],
  plans?: readonly PlanSummary[] | null,
): PlanRef[] {
  const found = new Map<number, Partial<PlanRef>>();
  const add = (plan_id: number | string | null | undefined, values: Partial<PlanRef>) => {
    const id = Number(plan_id);
    if (!id) return;
    const plan: { [name: string]: unknown } = found.get(id) ?? {};
    for (const [name, value] of Object.entries(values)) {
      // Agents write these values, and other views draw them as text: an object would break those views.
      if (!plan[name] && value && typeof value !== 'object') plan[name] = value;
    }
    found.set(id, plan);
  };
  for (const plan of sound_rows<PlanSummary>(plans, ['plan_view_key'])) {
    const { plan_id, plan_view_key, number, name, status } = plan;
    add(plan_id, { plan_view_key, number, name, status });
  }
  for (const { plan_id, plan_view_key, plan_summary } of entries) {
    if (plan_id === undefined || plan_id === null) continue;
    add(plan_id, {
      plan_view_key: plan_view_key ?? undefined,
      number: plan_summary?.number,
      name: plan_summary?.title,
    });
  }
  return [...found]
    .sort(([a], [b]) => a - b)
    .map(([plan_id, plan], index) => ({
      plan_id,
      plan_view_key: plan.plan_view_key || PLAN_VIEW_KEY,
      number: plan.number || index + 1,
      name: plan.name ?? null,
      status: plan.status ?? null,
    }));
}
