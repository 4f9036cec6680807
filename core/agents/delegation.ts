/*
 * Condenses the events of a teammate's session into a small state, and that state into the figures
 * for a card. The reducer takes the previous state and a batch of events and returns a new state,
 * so batches can be fed in one after the other.
 */
import { is_end_status } from './sessions';
import type { DelegationActivity, DelegationSummary, SessionEvent } from './types';

/**
 * Shared as the starting state, so it must not be changed; the reducer copies the map and the list
 * first.
 */
const nothing_yet: DelegationActivity = {
  cursor: null,
  tools: new Map(),
  order: [],
  last_thought: null,
  settled: false,
  error: false,
};

/** Updates the state behind a teammate's card with new events of the teammate's session. */
export function reduceDelegationActivity(
  state?: DelegationActivity | null,
  events?: readonly SessionEvent[] | null,
): DelegationActivity {
  const before = state ?? nothing_yet;
  if (!Array.isArray(events) || !events.length) return before;
  const tools = new Map(before.tools);
  const order = [...before.order];
  let { cursor, last_thought, settled, error } = before;
  for (const event of events as readonly SessionEvent[]) {
    if (!event) continue;
    const { timestamp, type, status, runtime_status = '' } = event;
    // The cursor only moves forward, even if events arrive out of order.
    if (timestamp && (cursor === null || timestamp > cursor)) cursor = timestamp;
    if (type === 'turn_result') settled = true;
    else if (type === 'status_change') {
      // A new run clears the outcome of the one before.
      if (runtime_status === 'running') settled = error = false;
      else if (is_end_status(runtime_status)) {
        settled = true;
        error = runtime_status === 'error';
      }
    } else if (type === 'feedback' && event.tool) {
      const call = event.tool_usage_id || event.id;
      if (!call) continue;
      const known = tools.get(call);
      // A call keeps the place of its first report. After a starts, b starts and a ends, the order
      // is a, b: two steps, with b as the current tool.
      if (!known) order.push(call);
      // A later row without a status keeps the one already known.
      tools.set(call, { tool: event.tool, status: status || known?.status });
    } else if (type === 'feedback' && event.thought && !event.transient && status !== 'thinking') {
      last_thought = event.thought;
    }
  }
  return { cursor, tools, order, last_thought, settled, error };
}

export function summarizeDelegationActivity(state?: DelegationActivity | null): DelegationSummary {
  const { tools, order, last_thought, settled, error } = state ?? nothing_yet;
  const calls = order.map(id => tools.get(id)!);
  return {
    steps: calls.length,
    current_tool: calls.findLast(call => call.status === 'ongoing')?.tool ?? null,
    last_tool: calls.at(-1)?.tool ?? null,
    last_thought,
    settled,
    error,
  };
}
