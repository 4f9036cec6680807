import { runInAction } from 'mobx';
import { frozen } from '../../expr/common/data';
import { made_once } from '../../expr/common/made-once';
import { execute_with } from '../../records/action/execute';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import { latest_record } from '../../records/record/replacing';
import { is_same_record } from '../../records/same-record';
import type { ActionDefinition, RecordId, RecordValues } from '../../records/types';
import { may_change } from '../../screens/may-change';
import type { Screen } from '../../screens/screen/screen';
import { is_object, succeeded } from '../../session/requests/answers';
import { tell_failure } from '../../session/requests/failures';
import { set_place, take_back_place } from '../what-follows';

import { load_columns } from './columns';
import type { KanbanScreen } from './kanban';
import type { KanbanColumn, KanbanTransition } from './types';

/** All transitions run through this action, to get everything that actions do around their request. */
export const transition_action: ActionDefinition = frozen({
  id: '',
  type: 'classmethod',
  name: 'run_transition',
  description: 'Transition',
  invisible: true,
  key_fields: 'records',
});

/** The transitions that the user may run on a card. */
function transitions_of(kanban: KanbanScreen, card: Record): KanbanTransition[] {
  const leaving = own(kanban.kanban_config.transitions, String(kanban.record_column_value(card)));
  return Array.isArray(leaving) ? leaving.filter(({ authorized }) => authorized) : [];
}

const is_locked = (kanban: KanbanScreen, card: Record) => kanban.readonly || card._readonly;

export function allowed_columns(kanban: KanbanScreen, card: Record): KanbanColumn[] {
  if (kanban.is_readonly_board || is_locked(kanban, card)) return [];
  if (kanban.kanban_mode !== 'workflow') {
    const field = kanban.get_field_by_name(kanban.group_field ?? '');
    if (field && !may_change(card, field)) return [];
    const value = kanban.record_column_value(card);
    // The card may lack the group field. Then its column is found by its group of records.
    const own_column = kanban.group_of(card);
    return kanban.columns.filter(({ descriptor, data }) => descriptor.value !== value && data !== own_column);
  }
  const targets = new Set(transitions_of(kanban, card).map(({ target_state_id }) => target_state_id));
  return kanban.columns.filter(({ descriptor }) => targets.has(descriptor.value));
}

export function transition_to(
  kanban: KanbanScreen,
  card: Record,
  { descriptor }: KanbanColumn,
): KanbanTransition | null {
  const leads_there = ({ target_state_id }: KanbanTransition) => target_state_id === descriptor.value;
  return transitions_of(kanban, card).find(leads_there) ?? null;
}

interface Move {
  card: Record;
  source: KanbanColumn;
  target: KanbanColumn;
  /** The chosen place in the target column, if any. */
  index: number | null;
}

const is_within = ({ source, target }: Move) => source.data === target.data;

function is_allowed(kanban: KanbanScreen, move: Move): boolean {
  if (!is_within(move)) return kanban.can_drop(move.card, move.target);
  return move.index !== null && kanban.can_reorder_records && !is_locked(kanban, move.card);
}

/** The latest move of each card. */
const running = new WeakMap<KanbanScreen, Map<RecordId, Promise<boolean>>>();

/**
 * Moves a card after its former move is over. A save doesn't include changes that are made while its request is under
 * way.
 */
export async function move_card(kanban: KanbanScreen, move: Move): Promise<boolean> {
  if (!is_allowed(kanban, move)) return false;
  const moves = made_once(running, kanban, () => new Map());
  const { id } = move.card;
  const former = moves.get(id);
  const moving = former ? move_again(kanban, move, former) : move_now(kanban, move);
  moves.set(id, moving);
  try {
    return await moving;
  } finally {
    if (moves.get(id) === moving) moves.delete(id);
  }
}

/**
 * Shows the card in its next column at once, waits for the former move, and then moves the card on from where it is.
 */
async function move_again(kanban: KanbanScreen, move: Move, former: Promise<boolean>): Promise<boolean> {
  const { source, target, index } = move;
  kanban._relocate_card(move.card, source, target, index);
  await former;
  const card_in = ({ data }: KanbanColumn) => data.get_record_by_id(move.card.id);
  const read_in = kanban.columns.find(column => column.data !== target.data && card_in(column));
  // Columns that were read meanwhile may lack the card on their first page.
  const card = card_in(read_in ?? target) ?? latest_record(move.card);
  // So far the card only shows in the target column. Put it back, so that `move_now` can move it.
  const is_there = is_within(move) || kanban.record_column_value(card) === target.descriptor.value;
  if (!read_in && !is_there) kanban._relocate_card(card, target, source, null);
  const next = { card, source: read_in ?? source, target, index };
  if (is_allowed(kanban, next)) return move_now(kanban, next);
  await load_columns(kanban, [target]);
  return true;
}

async function move_now(kanban: KanbanScreen, move: Move): Promise<boolean> {
  const { card, source, target, index } = move;
  const within = is_within(move);
  const has_place = index !== null && kanban.can_reorder_records;
  const former_place = source.data.records.indexOf(card);
  const former_values = { ...card._values };
  const position = kanban._relocate_card(card, source, target, index);
  let outcome: Outcome = within ? 'moved' : 'refused';
  try {
    if (!within) outcome = await ask_server(kanban, card, target);
    if (outcome === 'moved' && has_place) await kanban._persist_card_position(card, target, position);
  } catch (error) {
    console.warn('Kanban moveCard failed', error);
    const message = (error as Error)?.message || 'Could not move card';
    kanban.notifications.addSnack({ message, level: 'error' });
  }
  // The card returns before the reload: that may fail, too, and would leave the card in the wrong column.
  if (outcome !== 'moved') take_back(kanban, move, former_place, former_values);
  await load_columns(kanban, within ? [target] : [source, target]);
  // If only the answer was lost, the reload has found the card in the target column.
  const is_back = outcome === 'refused' && !target.data.get_record_by_id(card.id);
  if (is_back) tell_failure(kanban, 'undone');
  return true;
}

/** "asks": the transition first asks the user something, and has not moved the card yet. */
type Outcome = 'moved' | 'asks' | 'refused';

async function ask_server(kanban: KanbanScreen, card: Record, target: KanbanColumn): Promise<Outcome> {
  let answer: unknown;
  if (kanban.kanban_mode === 'workflow') {
    const transition = kanban.resolve_transition(card, target);
    if (!transition) throw new Error('No valid transition');
    answer = await kanban._run_transition(card, transition);
  } else {
    set_place(card, { [kanban.group_field!]: target.descriptor.value });
    card.work.takes_back = true;
    answer = await kanban.save_active_record_proxy(card).finally(() => {
      card.work.takes_back = false;
    });
  }
  if (is_object(answer) && answer.next_action) return 'asks';
  return succeeded(answer) ? 'moved' : 'refused';
}

function take_back(
  kanban: KanbanScreen,
  { card: given, source, target }: Move,
  place: number,
  former: RecordValues,
): void {
  // A save before the transition may have replaced the record.
  const card = latest_record(given);
  runInAction(() => {
    if (kanban.group_field && kanban.kanban_mode !== 'workflow') take_back_place(card, former);
    // If a reload has already moved the card, it stays there.
    if (target.data.records.includes(card)) relocate(card, target, source, Math.max(place, 0));
  });
}

/** Puts the card into its new place, and returns that place. `index` counts the cards as they were before the move. */
export function relocate(
  card: Record,
  source: KanbanColumn,
  target: KanbanColumn,
  index: number | null,
): number {
  // A reload may have added the card again, in the column where the server still has it.
  const without = ({ data }: KanbanColumn) => data.records.filter(other => !is_same_record(other, card));
  const others = without(target);
  const former = source.data === target.data ? source.data.records.indexOf(card) : -1;
  const wanted = index !== null && former >= 0 && index > former ? index - 1 : (index ?? 0);
  const position = Math.min(Math.max(wanted, 0), others.length);
  runInAction(() => {
    source.data.records = without(source);
    others.splice(position, 0, card);
    target.data.records = others;
    // A load of this column that is under way may lack the card; `note_placed` keeps it.
    target.data.loads.note_placed(card.id);
    card.group = target.data;
  });
  return position;
}

/** Stores the card's place between its current neighbours, which a reload may have changed. */
export async function save_position(
  card: Record,
  { data }: KanbanColumn,
  position: number,
): Promise<unknown> {
  const place = data.records.findIndex(({ id }) => id === card.id);
  const at = place < 0 ? position : place;
  const column_screen = data.screen as Screen;
  return column_screen.reorder_record(card, {
    before: data.records[at - 1],
    after: data.records[at + 1],
    to_end: at >= data.records.length - 1 && data.has_more_pages,
  });
}

export async function run_transition(
  kanban: KanbanScreen,
  card: Record,
  { transition_id: transition }: KanbanTransition,
): Promise<unknown> {
  const custom_path = `/workflow/${kanban.id}/run_transition/${encodeURIComponent(transition)}`;
  return execute_with(kanban._transition_action, [card], { transition, custom_path });
}
