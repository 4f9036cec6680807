import type { Connection } from '../../session/connection/connection';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import { is_record_dirty } from './edits';
import type { Record } from './record';
import { latest_record, server_id } from './replacing';
import type { SavedRecord } from './save';
import { embedded_list, embeds } from './values';

/** What a person had done to a record by a certain moment. */
export interface Taken {
  record: Record;
  edits: number;
}

/** One save, from the press on. */
export interface SaveTurn {
  record: Record;
  /** Set when it is sent: what is typed later doesn't go along. */
  taken?: Taken;
  done: Promise<SavedRecord | false>;
}

const edits_in_lists = (record: Record, group: RecordGroup): number =>
  group.o2m_fields
    .filter(field => embeds(field, record))
    .flatMap(field => embedded_list(field) ?? [])
    .reduce((count, list) => count + list.changes, 0);

export function taken_now(record: Record): Taken {
  const { group, work } = record;
  return { record, edits: work.edits.position + (group ? edits_in_lists(record, group) : 0) };
}

/** Whether there is more to save than was taken along. */
export function has_more(taken: Taken, given: Record): boolean {
  const record = latest_record(given);
  if (!is_record_dirty(record)) return false;
  return record !== taken.record || taken_now(record).edits > taken.edits;
}

/** The latest save of each record, by model and id: reading it again makes another object of it. */
const all_turns = new WeakMap<Connection, Map<string, SaveTurn>>();

function turns_of({ connection }: Record['screen']): Map<string, SaveTurn> {
  const turns = all_turns.get(connection) ?? new Map<string, SaveTurn>();
  all_turns.set(connection, turns);
  return turns;
}

function key_of(record: Record): string {
  const { screen, id } = record;
  const model = (screen.data_origin === 'model_mixin' && record.get_value('model')) || screen.model;
  return saved_somewhere(id) ? `${model},${server_id(screen, record)}` : '';
}

/** Unsaved records share their provisional ids. */
function find_turn(record: Record): SaveTurn | undefined {
  const key = key_of(record);
  return key ? turns_of(record.screen).get(key) : record.work.saving;
}
function set_turn(record: Record, turn: SaveTurn | undefined) {
  const key = key_of(record);
  if (!key) record.work.saving = turn;
  else if (turn) turns_of(record.screen).set(key, turn);
  else turns_of(record.screen).delete(key);
}

/** Until no save of the record is under way, whatever came of it. */
export async function saves_ended(given: Record): Promise<void> {
  await find_turn(latest_record(given))?.done.catch(() => {});
}

function takes_part({ record: of, taken }: SaveTurn, record: Record): boolean {
  if (taken) return !has_more(taken, record);
  return latest_record(of) === record || !is_record_dirty(record);
}

/**
 * One save of a record at a time, in the order of the person's acts. Who saves again takes part in the latest save as
 * long as that takes all along that was typed; otherwise the rest follows it.
 */
export function in_turn(
  given: Record,
  save: (record: Record, turn: SaveTurn) => Promise<SavedRecord | false>,
): Promise<SavedRecord | false> {
  const record = latest_record(given);
  const former = find_turn(record);
  if (former && takes_part(former, record)) return former.done;
  const turn = { record } as SaveTurn;
  const begin = () => save(latest_record(record), turn);
  const saving = former ? former.done.then(begin, begin) : begin();
  turn.done = saving.finally(() => end_turn(turn));
  set_turn(record, turn);
  return turn.done;
}

function end_turn(turn: SaveTurn) {
  const { record } = turn;
  const saved = latest_record(record);
  for (const each of [record, saved]) if (find_turn(each) === turn) set_turn(each, undefined);
  // The server has given it an id, by which the next save will be looked for.
  const next = record.work.saving;
  if (!next || !key_of(saved)) return;
  record.work.saving = undefined;
  set_turn(saved, next);
}

/**
 * Rows that were read while one of them is being saved may be older than the save: the row that is on its way stays,
 * until its own answer comes. In a form a person may have read the record again to give up what was typed.
 */
export function keep_rows_in_saving(group: RecordGroup, read: readonly Record[]): Record[] {
  if (group.single_record) return [...read];
  const kept = new Map<unknown, Record>();
  for (const { record: saved, taken } of turns_of(group.screen.records_screen).values()) {
    const record = latest_record(saved);
    if (group.records.includes(record) && !(taken && has_more(taken, record))) kept.set(record.id, record);
  }
  return read.map(row => kept.get(row.id) ?? row);
}
