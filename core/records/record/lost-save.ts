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

/** What is to be found out after a save without an answer, before the record is saved again. */
export type LostSave = { lists: readonly SentList[] } & (
  | { /** New rows of its lists may be on the server. */ kind: 'update' }
  | {
      /** The record itself may be there. */
      kind: 'creation';
      /** Finds it; empty where nothing could. */
      search: Clause[];
      /** The newest record of this kind that was known before the first try. */
      newest: number;
      /** The server has refused that search before. */
      refused?: boolean;
    }
  | { /** A person has said which record of the server it is. */ kind: 'found'; row: RecordValues }
);

/**
 * What the save would leave if its answer got lost. Asked for before the request: afterwards the lists of the app may
 * show what it has created.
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

/** Whether the record may be sent again. If not, the user has been told or asked. */
export async function is_free_to_save(record: Record, lost: LostSave, action?: Action): Promise<boolean> {
  return lost.kind === 'creation' && !saved_somewhere(record.id)
    ? is_free_to_create(record, lost, action)
    : name_lost_rows(record);
}

/** The server may have created this record by the save whose answer got lost: then a person decides. */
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
  // Either answer saves again; without one the record stays as it is and the next save asks anew.
  const go_on = (found?: RecordValues) => () => {
    work.lost = found && { kind: 'found', lists: lost.lists, row: found };
    in_background((action ?? screen.default_save_action)?.execute([record], false, true));
  };
  const ask = (found?: RecordValues) => ask_about_twin(screen.connection, found, go_on(), go_on(found));
  if (!(twin instanceof Failure)) ask(twin);
  else if (twin.kind === 'refused' && (lost.refused || !lost.search.length)) ask();
  else {
    // A server that is out of order may be able to say it soon; one that refuses the question never will.
    work.lost = { ...lost, refused: lost.refused || twin.kind === 'refused' };
    tell_failure(screen, 'repeat');
  }
  return false;
}

/**
 * Names the rows that a save has created whose answer is to come or got lost. False while nobody can say. Of a record that
 * may itself be unknown to the server, the next save has to.
 */
export async function find_lost_rows(record: Record): Promise<boolean> {
  await saves_ended(record);
  return name_lost_rows(latest_record(record));
}

/** The rows that the lost save has created must not be created again. False while nobody can say which they are. */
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

/** Rows that still wait for an answer go on in another list, of the same record read anew. */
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
