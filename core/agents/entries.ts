import type { ConversationEntry, SessionEvent } from './types';

type Entries = readonly ConversationEntry[];

/** Questions, approvals and actions are open until the server gives them a status. */
export const is_pending = (status?: string | null) => status == null || status === 'pending';

/** Somebody has stopped the session, or reset a stuck one: not only one call or a teammate. */
export const is_stop = ({ type, status, tool, delegated }: SessionEvent | ConversationEntry): boolean =>
  type === 'feedback' && (status === 'cancelled' || status === 'reset') && !tool && !delegated;

/** An id as the system's clients make them: a prefix, the time, and some letters. */
export function client_id(prefix: string, letters = 7): string {
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + letters);
  return `${prefix}_${Date.now()}_${random}`;
}

const replaced = (entries: Entries, at: number, entry: ConversationEntry): Entries =>
  entries.map((old, index) => (index === at ? { ...old, ...entry } : old));

/**
 * The call that a row belongs to. To ask a colleague may be one as well: how that begins, goes on and ends are rows of
 * their own.
 */
function call_of({ tool_usage_id, delegated, status }: ConversationEntry | SessionEvent): string | undefined {
  if (!tool_usage_id || delegated) return undefined;
  return status === 'delegating' || status === 'delegation_done'
    ? `${tool_usage_id} ${status}`
    : tool_usage_id;
}

/** A later row of the same call, or with the same id, takes the place of the earlier one. */
export function merge_entry(entries: Entries, entry: ConversationEntry): Entries {
  const { id } = entry;
  const call = call_of(entry);
  let at = call ? entries.findIndex(old => call_of(old) === call) : -1;
  if (at < 0 && id) at = entries.findIndex(old => old.id === id);
  return at < 0 ? [...entries, entry] : replaced(entries, at, entry);
}

/** The same for a whole conversation that was read at once. */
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

/** A room's messages in the order of their time; a message that comes again replaces itself. */
export function merge_messages(entries: Entries, messages: Entries): Entries {
  const by_id = new Map(entries.map((entry, index) => [entry.id ?? `#${index}`, entry]));
  for (const [index, message] of messages.entries()) by_id.set(message.id ?? `+${index}`, message);
  const moment = (entry: ConversationEntry) => entry.timestamp ?? '';
  return [...by_id.values()].sort((a, b) => {
    const [one, other] = [moment(a), moment(b)];
    return one < other ? -1 : one > other ? 1 : 0;
  });
}
