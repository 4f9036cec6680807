import type { ConversationEntry, SessionEvent } from './types';

type Entries = readonly ConversationEntry[];

/** Questions, approvals and actions are open until the server gives them a status other than "pending". */
export const is_pending = (status?: string | null) => status == null || status === 'pending';

/**
 * Whether the row reports that the whole session was stopped, or was reset because it was stuck. Rows with `tool` or
 * `delegated` only report the end of one call or of a teammate's work.
 */
export const is_stop = ({ type, status, tool, delegated }: SessionEvent | ConversationEntry): boolean =>
  type === 'feedback' && (status === 'cancelled' || status === 'reset') && !tool && !delegated;

/** An id in the form that all clients of the server use: a prefix, the time, and random letters. */
export function client_id(prefix: string, letters = 7): string {
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + letters);
  return `${prefix}_${Date.now()}_${random}`;
}

const replaced = (entries: Entries, at: number, entry: ConversationEntry): Entries =>
  entries.map((old, index) => (index === at ? { ...old, ...entry } : old));

/**
 * The key of the tool call that a row reports on; a later row with the same key replaces it. A call that hands work to
 * a teammate has several rows that must all stay, so its start and end get keys of their own, and the teammate's rows
 * (`delegated`) get none.
 */
function call_of({ tool_usage_id, delegated, status }: ConversationEntry | SessionEvent): string | undefined {
  if (!tool_usage_id || delegated) return undefined;
  return status === 'delegating' || status === 'delegation_done'
    ? `${tool_usage_id} ${status}`
    : tool_usage_id;
}

/**
 * Adds an entry. If it reports on the same tool call as an earlier entry, or has its id, it updates that entry instead.
 */
export function merge_entry(entries: Entries, entry: ConversationEntry): Entries {
  const { id } = entry;
  const call = call_of(entry);
  let at = call ? entries.findIndex(old => call_of(old) === call) : -1;
  if (at < 0 && id) at = entries.findIndex(old => old.id === id);
  return at < 0 ? [...entries, entry] : replaced(entries, at, entry);
}

/** Does what `merge_entry` does for a whole conversation at once. */
export function join_rows<T extends ConversationEntry | SessionEvent>(rows: readonly T[]): T[] {
  const places = new Map<string, number>();
  const joined: T[] = [];
  for (const row of rows) {
    const call = row && call_of(row);
    const keys = [call && `call ${call}`, row?.id && `row ${row.id}`];
    const known = keys.map(key => (key ? places.get(key) : undefined)).find(place => place !== undefined);
    const place = known ?? joined.length;
    joined[place] = known === undefined ? row : { ...joined[place], ...row };
    for (const key of keys) if (key) places.set(key, place);
  }
  return joined;
}

export function change_entry(
  entries: Entries,
  id: string | undefined,
  changes: Partial<ConversationEntry>,
): Entries {
  const at = id ? entries.findIndex(entry => entry.id === id) : -1;
  return at < 0 ? entries : replaced(entries, at, changes);
}

/** Adds messages to a room's transcript and sorts it by time. A message that is already there is replaced. */
export function merge_messages(entries: Entries, messages: Entries): Entries {
  const by_id = new Map(entries.map((entry, index) => [entry.id ?? `#${index}`, entry]));
  for (const [index, message] of messages.entries()) by_id.set(message.id ?? `+${index}`, message);
  const moment = (entry: ConversationEntry) => entry.timestamp ?? '';
  return [...by_id.values()].sort((a, b) => {
    const [one, other] = [moment(a), moment(b)];
    return one < other ? -1 : one > other ? 1 : 0;
  });
}
