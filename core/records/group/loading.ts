import { runInAction, when } from 'mobx';
import { uptime } from '../../expr/clock';
import type { Domain } from '../../expr/types';
import type { SearchArgs } from '../../screens/types';
import { missing_in } from '../../session/connection/recovery';
import { translated } from '../../session/language/translated';
import { Unreachable } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, tell_failure, tell_refusal } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { ask, optional, type Shape } from '../../session/requests/reading';
import { changes_since, has_changes, last_edit, next_moment } from '../record/edits';
import { is_one2many } from '../record/field-index';
import { in_place_of } from '../record/group-row';
import { work_to_show } from '../record/outcomes';
import type { Record } from '../record/record';
import { reload_rows, take_row } from '../record/reload';
import { keep_rows_in_saving } from '../record/runs';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import { is_searched, seedsActiveRecord } from '../single-record';
import type { LoadedRows, LoadFailure, LoadOptions, RecordId, StoredRow } from '../types';

/** A load of all rows. It notes what happens to the list meanwhile, because the rows of its answer may be older. */
class FullLoad {
  readonly abort = new AbortController();
  readonly began = next_moment();
  readonly began_at = Date.now();
  readonly deleted = new Set<RecordId>();
  /** Ids of records that got newer values during the load, such as from a save. */
  readonly renewed = new Set<RecordId>();
  readonly created = new Set<RecordId>();
  /** Ids of records that a view has put into the list itself, such as a moved card. They stay in any case. */
  readonly placed = new Set<RecordId>();

  /** `keeps_edits` is true for loads that the app starts by itself: they must not discard what the user has typed. */
  constructor(public keeps_edits: boolean) {}

  /** The changed fields of a record that this load must not discard. */
  kept_changes(record: Record): string[] {
    if (record.is_untouched) return [];
    return this.keeps_edits ? Object.keys(record._changed) : changes_since(record, this.began);
  }
  /** Builds the new list from the answer, together with all that is newer than the answer. */
  records_for(group: RecordGroup, answer: readonly StoredRow[], has_same_rows: boolean): Record[] {
    const rows = this.deleted.size ? answer.filter(({ id }) => !this.deleted.has(id)) : answer;
    return this.with_added(group, this.with_renewed(group, this.with_unchanged(group, rows)), has_same_rows);
  }
  /** Keeps the records whose rows have not changed, so that a long list isn't drawn again. */
  private with_unchanged(group: RecordGroup, rows: readonly StoredRow[]): Record[] {
    const read = group.records_of(rows);
    // A form gets a new record with each load, so that its lists are read again, too.
    if (group.single_record || group.screen.data_origin === 'model_mixin') return read;
    // Comparing ten thousand rows takes longer than drawing the few that the screen shows.
    const drawn = group.records.filter(({ is_watched }) => is_watched);
    const known = new Map(drawn.map(record => [record.id, record]));
    return read.map(record => {
      const former = known.get(record.id);
      return former?.is_still(record) ? former : record;
    });
  }
  /** Rows that were saved during this load may be newer than its answer. Keep them, and read them again. */
  private with_renewed(group: RecordGroup, read: Record[]): Record[] {
    if (!this.renewed.size) return read;
    const is_newer = (row: Record) => this.kept_changes(row).length === Object.keys(row._changed).length;
    const kept = new Map(
      group.records.filter(row => this.renewed.has(row.id) && is_newer(row)).map(row => [row.id, row]),
    );
    in_background(reload_rows(group, [...kept.values()]));
    return in_place_of(read, row => kept.get(row.id));
  }
  /**
   * Adds the records that were put into the list during the load. Those that were created meanwhile only belong there
   * if the search is still the same.
   */
  private with_added({ records }: RecordGroup, read: Record[], has_same_rows: boolean): Record[] {
    const added = new Set([...this.placed, ...(has_same_rows ? this.created : [])]);
    if (!added.size) return read;
    const rows = [...read];
    const ids = new Set(read.map(({ id }) => id));
    records.forEach((row, place) => {
      if (added.has(row.id) && !ids.has(row.id)) rows.splice(place, 0, row);
    });
    return rows;
  }
}

/** All loads of one list. */
export class Loads {
  private running = 0;
  /** The newest load. It replaces all rows, so answers to earlier loads are ignored. */
  latest?: FullLoad;
  readonly counts = latest_only();
  /** When the latest load began that has discarded unsaved edits. */
  asked_at = 0;
  /** Milliseconds that the latest rows took to arrive. */
  answer_time = 0;
  /** The search that the rows answer. Empty before the first answer, false if they answer the next search, too. */
  private answered: string | false = '';

  /** Begins a load. A load of all rows cancels the former one. */
  begin(partial: boolean, keeps_edits = false): FullLoad | undefined {
    this.running++;
    if (partial) return undefined;
    const former = this.latest;
    this.latest = new FullLoad(keeps_edits);
    former?.abort.abort();
    return this.latest;
  }
  /** Ends a load. True if no other one is running. */
  end(): boolean {
    return --this.running === 0;
  }
  note_answered({ keeps_edits, began }: FullLoad, search: string) {
    this.answered = search;
    if (!keeps_edits) this.asked_at = began;
  }
  /** Call this when the record around the list was created: the search for the rows changes, but not the rows. */
  keep_for_next_search() {
    this.answered = false;
  }
  /** True if a search has brought the rows, or if none was needed. */
  get has_answer(): boolean {
    return this.answered !== '';
  }
  /** Call this when the rows were removed after a failure. */
  forget_rows() {
    this.answered = '';
  }
  are_rows_of(search: string): boolean {
    if (this.answered === false) this.answered = search;
    return this.answered === search;
  }
  private get under_way() {
    return this.running ? this.latest : undefined;
  }
  note_deleted(id: RecordId) {
    this.under_way?.deleted.add(id);
  }
  note_placed(id: RecordId) {
    this.under_way?.placed.add(id);
  }
  /** Notes that records got newer values. The map gives the new records by the old ones. */
  note_renewed(replacements: ReadonlyMap<Record, Record>) {
    const load = this.under_way;
    if (!load) return;
    for (const [former, { id, grouped_by }] of replacements) {
      // The answer has all groups. Those without an id of the server would count as new records.
      if (grouped_by) continue;
      load.renewed.add(id);
      if (!saved_somewhere(former.id)) load.created.add(id);
    }
  }
}

/** Checks only that this is a list. Checking ten thousand rows would take too long. */
const are_rows: Shape<StoredRow[]> = (answer): answer is StoredRow[] => Array.isArray(answer);
/** A group only arrives open if its rows come with it. Without them it is closed, and reads them once it is opened. */
function with_filled_groups(rows: StoredRow[]): StoredRow[] {
  if (!rows.some(row => row._groupby_expanded)) return rows;
  const filled = new Set(rows.flatMap(row => row._groupby_parent ?? []));
  const is_empty = (row: StoredRow) => row._groupby_expanded && !filled.has(row.id);
  return rows.map(row => (is_empty(row) ? { ...row, _groupby_expanded: false } : row));
}
const is_count = optional<number>((value): value is number => Number.isSafeInteger(value));

/** Identifies the search that a list's rows answer. */
function search_key({ screen }: RecordGroup, args: SearchArgs): string {
  // The filters of a list inside a record say nothing about whose rows they are.
  const filters = !screen.field_instance && [args.custom_filter, args.search_text];
  return JSON.stringify([args.search, args.base_domain, args.action_params, filters]);
}

/** Reads rows and puts them into the list. Rejects if the server can't be reached. */
export async function load_data(
  group: RecordGroup,
  reset: boolean,
  options: LoadOptions,
): Promise<LoadedRows> {
  const { connection, screen, loads } = group;
  if (group.loadingInitialData || !(connection.status || screen.public)) return undefined;
  const { server_only, is_too_late, unasked, behind, revise, again: given_again, ...asked } = options;
  const partial = Boolean(options.partial);
  // Rows that are read behind the list don't count as one of its loads: it may have to be read again before they come.
  const is_counted = !(partial && behind);
  const load = is_counted ? loads.begin(partial, unasked) : undefined;
  const is_replaced = () => !!load && loads.latest !== load;
  // A list still has to deselect the rows that have moved, see `deselect_gone`.
  const note_shown = group.single_record && !partial && work_to_show(screen.records_screen);
  if (!behind) group.setLoading(true);
  const again =
    given_again ??
    (partial ? undefined : missing_in(screen.records_screen, 'rows', () => read_rows_again(group), screen));
  let search = '';
  try {
    const args = group.get_args(asked, reset);
    search = search_key(group, args);
    const asks = is_asked(group, args);
    const asked_at = uptime();
    const abort = load?.abort;
    const answer = asks
      ? await ask(connection, '/data/get', args, are_rows, { abort, server_only, again })
      : [];
    loads.answer_time = uptime() - asked_at;
    const rows =
      !(answer instanceof Failure) && with_filled_groups((await revise?.(answer, again)) ?? answer);

    if (is_replaced()) return undefined;
    if (is_too_late?.()) return false;
    if (answer instanceof Failure) {
      if (answer.kind === 'unreachable' || answer.kind === 'ended')
        throw new Unreachable('The rows were not read');
      if (!unasked) tell_refusal(connection, answer);
    }
    if (!rows && behind) return false;
    runInAction(() => {
      if (asks) apply_answer(group, rows, load, options, search, args.search);
      else seed_blank_record(group);
      if (rows && note_shown) note_shown();
      finish(group, partial);
    });
    return rows;
  } catch (error) {
    if (is_replaced()) return undefined;
    if (!partial && !behind) fail(group, 'network', search, options);
    throw error;
  } finally {
    if (is_counted && loads.end()) group.setLoading(false);
  }
}

/** Repeats a load that failed. The app does this by itself, so it must not discard edits. */
async function read_rows_again(group: RecordGroup): Promise<unknown> {
  const { screen } = group;
  // The rows of a group, or of a pressed button, may still be on their way.
  await when(() => !group.loading);
  if (!group.load_failure) return;
  // A form with edits keeps its record, and only reads its other values again.
  if (group.single_record && has_edits(group)) return reload_rows(group, group.records);
  const { records_screen } = screen;
  if (screen !== records_screen) return group.loadData(false, false, { unasked: true });
  await records_screen.do_search(undefined, false, { _preserve_groups: true, unasked: true });
  // Lists only start a search. The pause before the next attempt grows if this one is known to have failed.
  await when(() => !group.loading);
}

/** Whether there is anything to ask the server. A form without a search shows a new record. */
function is_asked({ screen, single_record }: RecordGroup, { search, action_params }: SearchArgs): boolean {
  if (screen.data_origin === 'none') return false;
  return (
    !single_record || is_searched({ singleton: screen.singleton, current_search: search, action_params })
  );
}

/** The id in a search for one saved record. Undefined for any other search. */
export function wanted_id(search: Domain | undefined): RecordId | undefined {
  const clause = search?.find(each => each[0] === 'id' && each[1] === '=');
  const id = Number(clause?.[2]);
  return saved_somewhere(id) ? id : undefined;
}

function apply_answer(
  group: RecordGroup,
  answer: StoredRow[] | false,
  load: FullLoad | undefined,
  options: LoadOptions,
  search: string,
  domain: Domain,
) {
  const { screen, single_record } = group;
  const has_same_rows = !single_record && group.loads.are_rows_of(search);
  if (answer && load) {
    group.load_failure = false;
    group.loads.note_answered(load, search);
  }
  if (single_record && answer && !answer.length) {
    const wanted = wanted_id(domain);
    // This partial load was to read one record again, and didn't find it. Keep the form if the user has typed into
    // it, or if it shows another record by now.
    if (!load && (!wanted || !group.get_record_by_id(wanted) || has_edits(group))) return;
    // A blank form would create the record a second time.
    if (wanted && seedsActiveRecord(screen)) fail(group, 'gone', search, options, load);
    else seed_blank_record(group);
  } else if (!load) {
    return;
  } else if (answer) {
    const former = group.records;
    group.records = keep_rows_in_saving(group, load.records_for(group, answer, has_same_rows));
    group.deleted_here = answer.filter(({ id }) => load.deleted.has(id)).length;
    group.setChanged(false);
    put_back(group, load, former, has_same_rows || !screen.field_instance);
    // The user may have selected rows of the former search while this one was loading. Within one search, selected rows
    // may be on another page.
    if (!has_same_rows) {
      group.is_counted = false;
      const before = new Set(former.map(({ id }) => id));
      const shown = new Set(group.records.map(({ id }) => id));
      group.deselect(({ id }) => before.has(id) && !shown.has(id));
    }
    if (seedsActiveRecord(screen) && group.records.length) {
      screen.set_active_record(group.records[0]);
    }
    const { field_instance: list } = screen;
    if (!single_record && list && is_one2many(list)) list.note_read(load.began);
  } else {
    fail(group, 'refused', search, options, load);
  }
}

/**
 * Puts back the records whose edits this load must keep, and updates their other values. The `Record` objects stay
 * the same, because a save may be sending them. For the same reason, `changes` of the list doesn't grow. Records that
 * the search doesn't find stay as well, unless they are lines of another record.
 */
function put_back(group: RecordGroup, load: FullLoad, former: readonly Record[], are_own: boolean) {
  const { single_record } = group;
  const { field_instance: list } = group.screen;
  const edited = former.filter(row => load.kept_changes(row).length);
  for (const record of edited) {
    const is_stored = saved_somewhere(record.id);
    const row = is_stored && group.get_record_by_id(record.id);
    if (!row && (single_record || (is_stored && !are_own))) continue;
    if (is_stored && row !== record) take_row(record, (row || record)._values, load.keeps_edits, load.began);
    if (row) group.records = in_place_of(group.records, each => (each === row ? record : undefined));
    else group.addRecord({ existing_record: record });
    group._changed = true;
  }
  // The server has worked out the totals from the former rows. What the user has typed since the last edit of a row stays.
  if (group._changed && !single_record && list && is_one2many(list))
    list._notify_parent_on_change(Math.max(...edited.map(last_edit)), true);
}

/**
 * After a failed load, the old rows stay, and a message says that they are old. They are only removed if they could
 * be mistaken for something else: for the record that the form should show, or for lines of this record.
 */
function fail(
  group: RecordGroup,
  reason: LoadFailure,
  search: string,
  { unasked }: LoadOptions,
  load?: FullLoad,
) {
  const { screen, single_record, loads } = group;
  const wanted = wanted_id(screen.current_search);
  // The user leaves the shown record for another one, and has saved or discarded their earlier edits.
  const is_left = !!load && single_record && !!wanted && !group.get_record_by_id(wanted);
  const keeps_edits = is_left ? group.records.some(row => load.kept_changes(row).length) : has_edits(group);
  const are_others =
    (single_record && reason !== 'network') || (!!screen.field_instance && !loads.are_rows_of(search));
  runInAction(() => {
    group.load_failure = reason;
    if (are_others && !keeps_edits) {
      group.records = [];
      loads.forget_rows();
      screen.set_active_record(false);
    }
    if (!group.records.length) group.is_counted = false;
  });
  if (unasked) return;
  if (reason === 'network') {
    // An empty list shows the failure itself, but a list inside a form may be out of sight.
    if (group.records.length || screen.field_instance) tell_failure(screen.records_screen, 'unreachable');
  }
  // A form without its record shows the refusal in its place.
  else if (!single_record || group.records.length) tell_refused(group);
}

const has_edits = ({ records, screen }: RecordGroup): boolean =>
  !!screen.has_pending_changes?.() || records.some(has_changes);

/** True if the record that the form should show could not be read, so it shows another one or none. */
export function lacks_record({ screen, load_failure, loading }: RecordGroup): boolean {
  const { active_record, current_search } = screen;
  if (!load_failure || loading) return false;
  const wanted = wanted_id(current_search);
  return !active_record || (!!wanted && active_record.id !== wanted);
}

/** Shows a new record in a form. */
export function seed_blank_record(group: RecordGroup) {
  if (!seedsActiveRecord(group.screen)) return;
  group.load_failure = false;
  group.clearRecords();
  group.setChanged(false);
  group.screen.set_active_record(group.addRecord());
}

function tell_refused({ connection }: RecordGroup) {
  const text = 'An error occurred while retrieving your data. Please review the changes made to this view.';
  const message = translated(connection.locale, text);
  connection.notifications.addSnack({ message, level: 'error', persistant: false });
}

function finish(group: RecordGroup, partial: boolean) {
  const { screen, records } = group;
  group.setInitialLoading(false);
  if (group.show_records_count && !partial) void group.getRecordsCount();
  group.onLoadData(records);
  if (!partial) screen.refresh_chat_unread?.();
  records.forEach((record, position) => {
    record._original_idx = position;
  });
  screen.apply_workflow_locks?.();
  if (!partial) screen.find_background_steps?.();
}

/** Returns undefined if the count is unknown, or if a later request asks for it. */
export async function load_count(group: RecordGroup): Promise<number | undefined> {
  const { connection, screen, loads } = group;
  if (!(connection.status || screen.public)) return undefined;
  const is_latest = loads.counts();
  const args = group.get_count_args();
  let count = 0;
  if (args) {
    const again = missing_in(screen.records_screen, 'count', () => load_count(group), screen);
    const answer = await ask(connection, '/data/get', args, is_count, { again });
    if (answer instanceof Failure) {
      if (is_latest()) group.is_counted = false;
      return undefined;
    }
    count = answer ?? 0;
  }
  if (!is_latest()) return undefined;
  runInAction(() => {
    group.count = count;
    group.is_counted = true;
  });
  // The list may have become shorter since the user turned to this page.
  if (group.current_page > group.page_qty) in_background(group.refill());
  return count;
}
