import { runInAction } from 'mobx';
import type { ScreenAgentManager } from '../../agents/screen-manager';
import type { Screen } from '../../screens/screen/screen';
import { same_id } from '../../session/requests/answers';
import { known_to_server } from '../record-ids';
import type { RecordId, WorkflowWait } from '../types';

/** The key for steps that belong to no record. */
const without_record = '0';

type ByRecord<Item> = { [record_id: string]: Item[] };

function with_list<Item>(lists: ByRecord<Item>, key: RecordId | string, items: Item[]): ByRecord<Item> {
  const { [key]: _, ...others } = lists;
  return items.length ? { ...others, [key]: items } : others;
}

export function add_waits(screen: Screen, waits: readonly WorkflowWait[]) {
  let lists = screen.workflow_waits;
  const keys = new Set<string>();
  for (const wait of waits) {
    const key = String(wait.record?.id ?? without_record);
    const others = (lists[key] ?? []).filter(({ id }) => !same_id(id, wait.id));
    lists = with_list(lists, key, [...others, wait]);
    keys.add(key);
  }
  runInAction(() => {
    screen.workflow_waits = lists;
    for (const key of keys) apply_lock(screen, Number(key));
  });
}

export function set_record_waits(screen: Screen, record_id: RecordId, waits: WorkflowWait[]) {
  runInAction(() => {
    screen.workflow_waits = with_list(screen.workflow_waits, record_id, waits);
    apply_lock(screen, record_id);
  });
}

/** Doesn't change the locks, because a reload follows that renews them. */
export function remove_wait(screen: Screen, wait_id: WorkflowWait['id']) {
  let lists = screen.workflow_waits;
  for (const [key, waits] of Object.entries(lists)) {
    const others = waits.filter(({ id }) => !same_id(id, wait_id));
    if (others.length < waits.length) lists = with_list(lists, key, others);
  }
  screen.workflow_waits = lists;
}

export function set_agent_turn(
  screen: Screen,
  record_id: RecordId,
  manager: ScreenAgentManager,
  on: boolean,
) {
  if (!known_to_server(record_id) || !manager) return;
  const others = (screen.agent_turns[record_id] ?? []).filter(other => other !== manager);
  runInAction(() => {
    screen.agent_turns = with_list(screen.agent_turns, record_id, on ? [...others, manager] : others);
    apply_lock(screen, record_id);
  });
}

/** A record is read-only while a background step or an agent works on it, but not while a step waits for a user's answer. */
export function is_locked(screen: Screen, record_id: RecordId): boolean {
  if (!known_to_server(record_id)) return false;
  // A run over a set of records has a record of another model, which may have the same id as a row here.
  const locks = ({ lock, next_action, record: of }: WorkflowWait) =>
    lock !== false && !next_action && (of?.model ?? screen.model) === screen.model;
  const waits = screen.workflow_waits[record_id] ?? [];
  return waits.some(locks) || Boolean(screen.agent_turns[record_id]?.length);
}

export function apply_lock(screen: Screen, record_id: RecordId) {
  if (known_to_server(record_id)) screen.get_record_by_id(record_id)?.set_record_status();
}

/** Locks the rows again after a load, because new rows come without locks. */
export function apply_locks(screen: Screen) {
  const ids = new Set([...Object.keys(screen.workflow_waits), ...Object.keys(screen.agent_turns)]);
  for (const id of ids) apply_lock(screen, Number(id));
}
