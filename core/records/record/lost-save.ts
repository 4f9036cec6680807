import type { Clause } from '../../expr/types';
import { in_background } from '../../session/background';
import { Failure, tell_failure } from '../../session/failures';
import { ask_about_twin } from '../../session/questions';
import { is_session_over } from '../../session/session-owner';
import type { Action } from '../action/action';
import type { RecordGroup } from '../record-group';
import { known_to_server, saved_somewhere } from '../record-ids';
import type { RecordValues } from '../types';
import { find_sent, newest_known, search_for_sent, search_for_typed } from './lost-creation';
import type { Record } from './record';
import { read_row } from './reload';
import { latest_record } from './replacing';
import { saves_ended } from './runs';
import { find_rows, has_created_rows, type SentList } from './sent-lists';

/** A save whose answer got lost. The server may have done it, so the app finds out before it saves the record again. */
export type LostSave = { lists: readonly SentList[] } & (
  | { /** New rows of the record's lists may have been created. */ kind: 'update' }
  | {
      /** The record itself may have been created. */
      kind: 'creation';
      /** Finds the record if it was created. Empty if no search can tell it from others. */
      search: Clause[];
      /** The highest id of this model that the app knew before the first try. The lost record has a higher one. */
      newest: number;
      /** The server has refused this search before. */
      refused?: boolean;
    }
  | { /** The user has recognised `row` as the record that was created. */ kind: 'found'; row: RecordValues }
);

/**
 * What to remember of a save in case its answer gets lost. Call this before the request: later, a list of the app may
 * already show the created record.
 */
export function left_if_lost(
  record: Record,
  lists: readonly SentList[],
  sent: RecordValues | false,
): LostSave {
  if (saved_somewhere(record.id)) return { kind: 'update', lists };
  const { lost } = record.work;
  const newest = lost?.kind === 'creation' ? lost.newest : newest_known(record.screen);
  const search = sent ? [...search_for_sent(record, sent), ['id', '>', newest] satisfies Clause] : [];
  return { kind: 'creation', lists, newest, search };
}

/** Whether the record may be sent again after a lost save. If not, the user has been told or asked. */
export async function is_free_to_save(record: Record, lost: LostSave, action?: Action): Promise<boolean> {
  return lost.kind === 'creation' && !saved_somewhere(record.id)
    ? is_free_to_create(record, lost, action)
    : name_lost_rows(record);
}

/** Looks for the record that the lost save may have created. If there is a similar one, the user decides. */
async function is_free_to_create(
  record: Record,
  lost: LostSave & { kind: 'creation' },
  action?: Action,
): Promise<boolean> {
  const { screen, work } = record;
  const typed = search_for_typed(record, lost.search);
  const twin =
    (await find_sent(record, lost.search)) ?? (typed.length ? await find_sent(record, typed) : undefined);
  if (is_session_over(screen)) return false;
  if (twin === undefined) return true;
  // Both answers save again. If the user closes the question, the next save asks again.
  const go_on = (found?: RecordValues) => () => {
    work.lost = found && { kind: 'found', lists: lost.lists, row: found };
    in_background((action ?? screen.default_save_action)?.execute([record], false, true));
  };
  const ask = (found?: RecordValues) => ask_about_twin(screen.connection, found, go_on(), go_on(found));
  if (!(twin instanceof Failure)) ask(twin);
  else if (twin.kind === 'refused' && (lost.refused || !lost.search.length)) ask();
  else {
    // After a passing fault, the next try may succeed. A server that refuses the search will refuse it again, so from
    // then on the user decides.
    work.lost = { ...lost, refused: lost.refused || twin.kind === 'refused' };
    tell_failure(screen, 'repeat');
  }
  return false;
}

/**
 * Gives new rows the ids that the server created them under, after a running save has ended or an answer got lost.
 * False if the server can't tell now. If the record itself may be missing on the server, this is left to the next
 * save.
 */
export async function find_lost_rows(record: Record): Promise<boolean> {
  await saves_ended(record);
  return name_lost_rows(latest_record(record));
}

/**
 * Finds the rows that a lost save has created, so that the next save doesn't create them again. False if the server
 * can't tell now, which the user has been told.
 */
async function name_lost_rows(record: Record): Promise<boolean> {
  const { work, screen } = record;
  const { lost } = work;
  if (!lost || !known_to_server(record.id)) return true;
  if (lost.lists.some(has_created_rows)) {
    const stored = await read_row(record, { server_only: true });
    if (stored instanceof Failure || (stored && !(await find_rows(lost.lists, stored)))) {
      tell_failure(screen, 'repeat');
      return false;
    }
  }
  if (work.lost === lost) work.lost = undefined;
  return true;
}

/** When a list is built again for the same record, its new rows of a lost save are looked for in the new list. */
export function take_along({ work: { lost } }: Record, record: Record, name: string, list: RecordGroup) {
  const sent = lost?.lists.find(each => each.name === name);
  if (!sent) return;
  const now = (row: Record) => list.get_record_by_id(row.id) ?? row;
  const created = new Map([...sent.created].map(([row, values]) => [now(row), values]));
  const own = record.work.lost;
  const others = (own?.lists ?? []).filter(each => each.name !== name);
  const lists = [...others, { ...sent, list, rows: sent.rows.map(now), created }];
  record.work.lost = { ...(own ?? { kind: 'update' }), lists };
}
