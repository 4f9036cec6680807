import { observable, observableRef, runInAction } from 'mobx';
import { plain_copy } from '../../expr/common/json';
import { environment } from '../../expr/environment';
import type { RecordId } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { SearchArgs, SearchState, SmartFilter, ViewId } from '../../screens/types';
import type { Connection } from '../connection/connection';
import { same_id } from '../requests/answers';
import { Failure } from '../requests/failures';
import { ask, is_number, list_of, object_with } from '../requests/reading';
import { place_behind } from './place-behind';

const are_rows = list_of(object_with<{ id: RecordId }>({ id: is_number }));

interface ListSnapshot {
  /** The title that a link has given to the list, such as "Sales of Almeida Bakery". */
  title: string;
  search_state: SearchState;
  /** A link can have replaced these in the meantime. */
  filters: Pick<Screen, 'active_smart_filter' | 'active_tab_domain' | 'search_text'>;
  current_page: number;
  /** By how many records the page begins earlier, because others were deleted. */
  moved_up: number;
  limit: number | null;
  active_record_id: RecordId | null;
  scroll: object | null;
}

/** The records that "next" and "previous" step through. */
type ResultSet = Pick<
  ViewNavigationSession,
  | 'search_args'
  | 'limit'
  | 'count'
  | 'is_counted'
  | 'counting'
  | 'window_offset'
  | 'ids'
  | 'latest'
  | 'index'
  | 'shown_at'
>;

function result_set_of(screen: Screen): ResultSet {
  const { data } = screen;
  const records = screen.rows_in_order ?? data.records;
  const rows = records.filter(record => !record.grouped_by);
  // In a grouped list only the rows of open groups are known, and its pages count groups.
  const grouped = rows.length < records.length;
  const limit = (!grouped && data.pagination_enabled && data.limit) || null;
  const window_offset = limit ? data.page_start : 0;
  const ids = rows.map(record => record.id);
  const known = window_offset + rows.length;
  const is_counted = !limit || data.is_counted;
  return {
    // All filters of the list, including free text and tabs, so that the next record belongs to the list.
    search_args: plain_copy(screen.get_search_args()),
    limit,
    count: (!grouped && data.is_counted && data.count) || known + Number(!is_counted && data.has_more_pages),
    is_counted,
    counting: data.counting,
    window_offset,
    ids,
    latest: { ids, from: window_offset },
    index: -1,
    shown_at: -1,
  };
}

interface LeftList {
  rows: ResultSet;
  /** Where "back" leads to. A tile leads back to its dashboard. False for a list that stays visible under a dialog. */
  origin: ViewId | false;
}

/**
 * The list from which the user has followed a link, until a form opens. It is noted for all lists here, because tiles
 * and worklists belong to no group.
 */
const left_lists = new WeakMap<Connection, LeftList>();

export function note_left_list(screen: Screen, stays: boolean) {
  const { connection, root_screen } = screen;
  if (screen.single_record) left_lists.delete(connection);
  else left_lists.set(connection, { rows: result_set_of(screen), origin: !stays && root_screen.id });
}

/**
 * What the views of a linked group share: the records of the list that the user has left, and the current place among
 * them. A form steps through them across pages, and the list returns as it was. Positions count from 0 over all pages.
 * They stay the same when records leave the list, so a user who finishes one after the other can still go back.
 */
export class ViewNavigationSession {
  /** The view in which the shown record was opened: a list of the group, or any other view. */
  @observableRef accessor origin_view_id: ViewId | null = null;
  search_args: SearchArgs | null = null;
  limit: number | null = null;
  /** While `is_counted` is false: the number of records known so far, and one more if the last page was full. */
  @observable accessor count = 0;
  @observable accessor is_counted = false;
  /** The list's own request for the count. */
  counting: Promise<number | undefined> | undefined;
  /** The ids that were read so far, from position `window_offset` on. */
  ids: RecordId[] = [];
  /** The page that was read last, and where it stood in the list then. */
  latest: { ids: readonly RecordId[]; from: number } = { ids: [], from: 0 };
  window_offset = 0;
  /** The position to which the latest step leads. */
  @observable accessor index = -1;
  /** The position of the record that is still shown while the latest step loads its own. */
  shown_at = -1;
  list_snapshot: ListSnapshot | null = null;
  /** The record that was opened from the list, or to which the latest step leads. */
  private reached: RecordId | null = null;
  pending_restore = false;
  restore_target_id: ViewId | null = null;

  constructor(
    readonly connection: Connection,
    readonly group_id: ViewId,
  ) {}

  get has_result_set(): boolean {
    return this.count > 0 && Boolean(this.search_args);
  }

  capture(screen: Screen) {
    const { active_smart_filter, active_tab_domain, data, search_text } = screen;
    this.origin_view_id = screen.id;
    Object.assign(this, result_set_of(screen));
    this.list_snapshot = {
      title: screen.title,
      search_state: plain_copy(screen.editable_search_state),
      filters: { active_smart_filter, active_tab_domain, search_text },
      current_page: data.current_page,
      moved_up: data.moved_up,
      limit: data.limit || null,
      active_record_id: (screen.active_record && screen.active_record.id) || null,
      scroll: screen.scroll_state ? { ...screen.scroll_state } : null,
    };
  }

  /** Finds the position of the shown record. A record that isn't on the loaded page gets the last known position. */
  locate(id: RecordId): number {
    this.reached = id;
    const place = this.ids.findIndex(other => same_id(other, id));
    if (place >= 0) this.shown_at = this.window_offset + place;
    this.index = this.shown_at;
    return this.index;
  }

  /** Called when a form shows a record, from the list that the user has left or from elsewhere. */
  arrive({ id: view_id, model }: Screen, id: RecordId) {
    const left = left_lists.get(this.connection);
    left_lists.delete(this.connection);
    const rows = left?.rows;
    const is_left = rows?.search_args?.model === model && rows.ids.some(other => same_id(other, id));
    if (is_left) {
      Object.assign(this, rows);
      if (!this.is_counted) void this.take_count();
    }
    if (left) this.reached = is_left ? id : null;
    if (left?.origin && !same_id(left.origin, view_id)) this.origin_view_id = left.origin;
    if (same_id(this.reached, id)) this.locate(id);
    else this.index = this.shown_at = -1;
  }

  /** The user may open a record before the server has counted the list. */
  private async take_count() {
    const { counting, search_args } = this;
    const count = await counting;
    // By now, the user may step through another list.
    if (!count || this.search_args !== search_args) return;
    runInAction(() => {
      this.count = Math.max(count, this.window_offset + this.ids.length);
      this.is_counted = true;
    });
  }

  has_next(): boolean {
    return this.index >= 0 && this.index + 1 < this.count;
  }
  has_prev(): boolean {
    return this.index > 0;
  }
  async next(): Promise<RecordId | null> {
    return this.has_next() ? this.step(1) : null;
  }
  async prev(): Promise<RecordId | null> {
    return this.has_prev() ? this.step(-1) : null;
  }

  arm_restore(view_id: ViewId) {
    this.pending_restore = true;
    this.restore_target_id = view_id;
  }
  should_restore(view_id: ViewId): boolean {
    return this.pending_restore && same_id(this.restore_target_id, view_id) && this.list_snapshot !== null;
  }

  /** Shows the list as it was left: same search, page, record and place on the page. */
  async restore_into(screen: Screen): Promise<boolean> {
    this.pending_restore = false;
    const snapshot = this.list_snapshot;
    if (!snapshot) return false;
    const state = snapshot.search_state;
    screen.set_title(snapshot.title);
    screen.current_search = state.current_search || [];
    screen.order = state.order || screen.order;
    screen.group_by = state.group_by || screen.group_by;
    screen.action_params = state.action_params || [];
    screen.action_id = state.action_id || false;
    const { active_smart_filter, active_tab_domain, search_text } = snapshot.filters;
    // After another sign-in, this is a new screen with its own filter objects, by which the host marks the active ones.
    const own_filter = (former: SmartFilter | false) =>
      former && (screen.smart_filters.find(({ id }) => same_id(id, former.id)) ?? former);
    screen.active_smart_filter = own_filter(active_smart_filter);
    screen.active_tab_domain = own_filter(active_tab_domain);
    screen.search_text = search_text;
    if (screen.filters) screen.filters.setInitialFilters();

    const { data } = screen;
    // `setLimit` would also load the first page, which could arrive last.
    if (snapshot.limit !== null) data.limit = snapshot.limit;
    data.setCurrentPage(snapshot.current_page || 1);
    data.moved_up = snapshot.moved_up;
    if (data.records.some(record => record.grouped_by)) await data.reloadPreservingGroups(undefined, false);
    else await data.loadData(undefined, false);
    const record = snapshot.active_record_id && data.get_record_by_id(snapshot.active_record_id);
    if (record) screen.set_active_record(record);
    if (snapshot.scroll) screen.set_pending_scroll_restore?.(snapshot.scroll);
    return true;
  }

  private async step(by: 1 | -1): Promise<RecordId | null> {
    // Change the position before the record is loaded, so that the next press continues from there.
    this.index += by;
    const position = this.index;
    const id = await this._id_at(position);
    if (this.index === position) {
      if (id === null) this.index = this.shown_at;
      else this.reached = id;
    }
    return id;
  }

  async _id_at(position: number): Promise<RecordId | null> {
    if (position < 0 || position >= this.count) return null;
    await this._ensure_window(position);
    return this.ids[position - this.window_offset] ?? null;
  }

  /** Reads further records until the one at `position` is known, or none is left. */
  async _ensure_window(position: number): Promise<void> {
    const { ids, latest, limit, window_offset } = this;
    if (!limit || (position >= window_offset && position < window_offset + ids.length)) return;
    const read = async (offset: number, size: number) => {
      const args = { ...this.search_args, limit: size, offset, environment: environment() };
      const rows = await ask(this.connection, '/data/get', args, are_rows, { tell: true });
      return rows instanceof Failure ? undefined : rows;
    };
    const is_before = position < window_offset;
    let from = is_before ? Math.max(0, window_offset - limit) : latest.from + latest.ids.length;
    // Read the last known record again, to see whether the rows behind it still stand where they did.
    const again = is_before ? 0 : 1;
    const answer = await read(from - again, limit + again);
    let rows = answer?.slice(again);
    if (again && answer && !same_id(answer[0]?.id, latest.ids.at(-1))) {
      const place = await place_behind(latest.ids, latest.from, read, ids);
      if (place === undefined) return;
      from = place;
      rows = await read(from, limit);
    }
    // A quicker step may have read the same rows.
    if (this.ids !== ids) return this._ensure_window(position);
    if (!rows) return;
    const known = new Set(ids);
    const others = rows.map(({ id }) => id).filter(id => !known.has(id));
    if (is_before) {
      this.ids = [...others, ...ids];
      this.window_offset -= others.length;
    } else {
      this.ids = [...ids, ...others];
      this.latest = { ids: rows.map(({ id }) => id), from };
      if (!this.is_counted) this.count = window_offset + this.ids.length + Number(rows.length >= limit);
    }
    // Records that were shown may stand here again, such as those that got a later date.
    const may_go_on = !is_before && rows.length > 0 && from < this.count;
    if (others.length || may_go_on) return this._ensure_window(position);
    // The list has become shorter, because colleagues have finished records that this user has not seen.
    if (!is_before) this.count = window_offset + ids.length;
  }
}
