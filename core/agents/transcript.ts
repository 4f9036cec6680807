import { time_of } from './clock';
import { is_stop } from './entries';
import type {
  ActivityStep,
  ChatDisplayItem,
  ConversationEntry,
  DelegationGroup,
  FeedbackGroup,
  TurnActivity,
} from './types';

const SYSTEM_STATUSES = new Set([
  'background_notice',
  'cancelled',
  'reset',
  'thinking',
  'retrying',
  'retrying_empty',
  'retrying_json',
  'continuing_truncated',
  'nested_delegate',
  'waiting_for_subtask',
  'delegating',
  'delegation_done',
]);

const is_feedback = (row: ConversationEntry) => row.type === 'feedback';
const is_delegation_start = (row: ConversationEntry) =>
  is_feedback(row) && row.status === 'delegating' && !row.delegated && !!row.child_session_uuid;

/** One piece of work that a teammate did. The same teammate session can get several, one after another. */
interface DelegationRun {
  number: number;
  start: ConversationEntry;
  inner: ConversationEntry[];
  close: ConversationEntry | null;
  superseded: boolean;
}

/**
 * `opened`: the start row of each delegation. `consumed`: rows that don't show by themselves, as they belong to a
 * delegation or repeat its start.
 */
function find_delegations(entries: readonly ConversationEntry[]) {
  const opened = new Map<ConversationEntry, DelegationRun>();
  const consumed = new Set<ConversationEntry>();
  const current = new Map<string, DelegationRun>();
  const seen = new Set<string>();
  for (const row of entries) {
    if (!row || !is_feedback(row)) continue;
    // A stop also ends the work of teammates, though the server may send no end for it.
    if (is_stop(row))
      for (const open of current.values()) open.close ??= { ...row, error: row.error ?? true };
    const uuid = row.child_session_uuid ?? '';
    const run = current.get(uuid);
    if (row.delegated) {
      consumed.add(row);
      const speaks = row.thought && row.status !== 'delegating' && row.status !== 'delegation_done';
      if (run && speaks) run.inner.push(row);
    } else if (row.status === 'delegation_done') {
      consumed.add(row);
      if (run && !run.superseded) run.close ??= row;
    } else if (is_delegation_start(row)) {
      const is_continuation = row.continued && !seen.has(row.id ?? '');
      if (run && !is_continuation) {
        consumed.add(row);
        continue;
      }
      if (row.id) seen.add(row.id);
      if (run && !run.close) run.superseded = true;
      const next = { number: (run?.number ?? 0) + 1, start: row, inner: [], close: null, superseded: false };
      opened.set(row, next);
      current.set(uuid, next);
    }
  }
  return { opened, consumed };
}

function delegation_group({ number, start, inner, close, superseded }: DelegationRun): DelegationGroup {
  const uuid = start.child_session_uuid!;
  return {
    type: 'delegation_group',
    group_key: number > 1 ? `del:${uuid}:${number}` : `del:${uuid}`,
    child_session_uuid: uuid,
    teammate_name: start.delegation_target,
    open_entry: start,
    inner_entries: inner,
    close_entry: close,
    is_done: !!close || superseded,
    is_error: !!close?.error,
    continued: !!start.continued,
    events_since: start.continued ? (start.timestamp ?? null) : null,
  };
}

/**
 * Makes keys unique: a key that was used before gets a number. Servers may count steps from the start again in each
 * turn.
 */
function unique_keys() {
  const last = new Map<string, number>();
  return (key: string) => {
    let number = (last.get(key) ?? 0) + 1;
    while (number > 1 && last.has(`${key}:${number}`)) number++;
    last.set(key, number);
    if (number === 1) return key;
    last.set(`${key}:${number}`, 1);
    return `${key}:${number}`;
  };
}

/** Groups an agent's activity rows into delegations and steps. Other entries stay as they are. */
export function groupChatEntries(entries?: readonly ConversationEntry[] | null): ChatDisplayItem[] {
  const { opened, consumed } = find_delegations(entries ?? []);
  const rows = (entries ?? []).filter(row => row && !consumed.has(row));
  const items: ChatDisplayItem[] = [];
  const unique = unique_keys();
  for (let at = 0; at < rows.length; at++) {
    const row = rows[at];
    const run = opened.get(row);
    const step = row.turn_step_id;
    if (run) items.push(delegation_group(run));
    else if (is_feedback(row) && step) {
      const first = at;
      while (at + 1 < rows.length && in_step(rows[at + 1], step)) at++;
      items.push(step_item(step, rows.slice(first, at + 1), unique));
    } else items.push(row);
  }
  return items;
}

const in_step = (row: ConversationEntry, step: string) =>
  is_feedback(row) && row.turn_step_id === step && !is_delegation_start(row);

function step_item(
  step: string,
  rows: ConversationEntry[],
  unique: (key: string) => string,
): ConversationEntry | FeedbackGroup {
  if (rows.length === 1 && rows[0].tool) return rows[0];
  return {
    type: 'feedback_group',
    group_key: unique(step),
    turn_step_id: step,
    thought_entry: rows.find(row => !row.tool && row.thought) ?? null,
    tools: rows.filter(row => row.tool),
  };
}

/** The tool calls of one block. `hoisted` holds what arrived between them; it shows after the block. */
class Segment {
  steps: ActivityStep[] = [];
  hoisted: ChatDisplayItem[] = [];
  first: string | null = null;
  last: string | null = null;
  private readonly unique = unique_keys();

  add(key: string, tools: ConversationEntry[]) {
    if (!tools.length) return;
    this.steps.push({ key: this.unique(key), tools });
    for (const { timestamp } of tools) {
      if (!timestamp) continue;
      if (this.first === null || timestamp < this.first) this.first = timestamp;
      if (this.last === null || timestamp > this.last) this.last = timestamp;
    }
  }

  /**
   * When an agent asks the user something, the tool call that asks is still running. The question itself shows, so the
   * block leaves the call out.
   */
  drop_running() {
    this.steps = this.steps
      .map(({ key, tools }) => ({ key, tools: tools.filter(tool => tool.status !== 'ongoing') }))
      .filter(({ tools }) => tools.length);
  }

  block(key: string): TurnActivity {
    const tools = this.steps.flatMap(step => step.tools);
    const errors = tools.filter(tool => tool.status === 'error');
    const current = tools.findLast(tool => tool.status === 'ongoing');
    const delegations = this.hoisted.filter(item => item.type === 'delegation_group');
    return {
      type: 'turn_activity',
      group_key: key,
      steps: this.steps,
      tool_count: tools.length,
      error_count: errors.length,
      errors,
      subagent_count: delegations.length,
      running: !!current || delegations.some(group => !group.is_done),
      current_tool: current?.tool ?? null,
      started_at: this.first,
      ended_at: this.last,
    };
  }
}

const hands_back = (item: ChatDisplayItem) =>
  'content_type' in item && (item.content_type === 'hitl_question' || item.content_type === 'hitl_approval');

/** Turns what `groupChatEntries` gives into what a transcript shows: blocks of tool calls between messages. */
export function groupTurnActivity(items?: readonly ChatDisplayItem[] | null): ChatDisplayItem[] {
  const shown: ChatDisplayItem[] = [];
  const unique = unique_keys();
  let segment = new Segment();
  let block_key = '';

  const close = (to_user = false) => {
    if (!segment.steps.length) return; // without steps, `hoisted` is empty, too
    if (to_user) segment.drop_running();
    if (segment.steps.length) shown.push(segment.block(unique(block_key)));
    for (const item of segment.hoisted) shown.push(item);
    segment = new Segment();
    block_key = '';
  };
  const add_step = (key: string, tools: ConversationEntry[]) => {
    if (tools.length) block_key ||= `act:${key}`;
    segment.add(key, tools);
  };
  const say = (thought: ConversationEntry, key: string | number) => {
    close();
    shown.push({ ...thought, type: 'narration', group_key: unique(`nar:${key}`) });
  };
  const hoist = (item: ChatDisplayItem) => {
    if (segment.steps.length) segment.hoisted.push(item);
    else shown.push(item);
  };

  for (const [position, item] of (items ?? []).entries()) {
    if (!item) continue;
    if (item.type === 'delegation_group') hoist(item);
    else if (item.type === 'feedback_group') {
      if (item.thought_entry) say(item.thought_entry, item.group_key);
      add_step(item.group_key, item.tools);
    } else if (item.type !== 'feedback') {
      close(hands_back(item));
      shown.push(item);
    } else if (item.status === 'waiting_for_human') {
      // The question shows as an entry of its own.
    } else if (item.tool) {
      add_step(item.turn_step_id || item.tool_usage_id || item.id || `i${position}`, [item]);
    } else if (!item.thought) {
      close(hands_back(item));
      shown.push(item);
    } else if (SYSTEM_STATUSES.has(item.status ?? '')) {
      hoist({ ...item, type: 'system_line' });
    } else say(item, item.id || item.turn_step_id || position);
  }
  close();
  return shown;
}

/** "59s", "2m 5s", "1h 0m"; null for less than a second or without two times. */
export function formatActivityDuration(start?: string | null, end?: string | null): string | null {
  if (!start || !end) return null;
  const span = time_of(end) - time_of(start);
  if (!Number.isFinite(span) || span < 1000) return null;
  const seconds = Math.round(span / 1000);
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  if (hours) return `${hours}h ${minutes % 60}m`;
  return minutes ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
