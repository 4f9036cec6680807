import { compareStructural, runInAction } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Domain } from '../../expr/types';
import type { Record } from '../../records/record/record';
import { RecordGroup } from '../../records/record-group';
import type { RecordGroupHost } from '../../records/record-group-host';
import { begin_search } from '../../screens/screen/search';
import type { MaybeSearch } from '../../screens/types';
import { given_search } from '../../session/open-screens/search-state';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { write_design } from '../../session/requests/design-write';
import type { KanbanScreen } from './kanban';
import type { ColumnDescriptor, KanbanColumn, KanbanColumnEntry } from './types';

/**
 * The server's groups can change with each search, so their columns are built again. Other columns are defined by the
 * view, and only their cards are loaded again.
 */
export async function search(kanban: KanbanScreen, given: MaybeSearch): Promise<void> {
  begin_search(kanban, given_search(given));
  if (!kanban.columns.length || kanban.kanban_mode === 'grouping') await kanban.build_columns();
  await kanban.reload_columns();
}

/** The field of the first grouping level. A level's name may join several fields with ";". */
export function first_grouping_field(kanban: KanbanScreen): string | null {
  const levels = Object.values(kanban.view.grouping_levels?.levels ?? {}).filter(is_object);
  const [first] = levels.sort((one, other) => (one.sequence || 0) - (other.sequence || 0));
  return first?.name ? String(first.name).split(';', 1)[0] : null;
}

/**
 * Gives one column for each group that the server finds. Records without a value get no column. If the request fails,
 * the columns stay as they are.
 */
export async function discover_columns(kanban: KanbanScreen): Promise<ColumnDescriptor[]> {
  const groups = new RecordGroup(kanban.connection, { show_records_count: false }, kanban);
  // `loadData` has shown the failure. The next search tries again.
  const rows = await groups.loadData().catch(() => false);
  if (!rows) return kanban.columns.map(({ descriptor }) => descriptor);
  return groups.records
    .filter(row => row.groupby_childs_domain && (row.grouped_by ?? null) !== null)
    .map((row, sequence) => ({
      key: String(row.grouped_by),
      value: row.grouped_by,
      grouped_by: row.grouped_by,
      label: kanban._grouping_label(row),
      sequence,
      childs_domain: row.get_group_by_domain(),
    }));
}

export function grouping_label(kanban: KanbanScreen, row: Record): string {
  const field = kanban.group_field && kanban.get_field_by_name(kanban.group_field);
  try {
    const text = field && field.get_string_value(row);
    if (text) return text;
  } catch {
    // A group row may lack values that the field needs for its text.
  }
  return String(row.grouped_by ?? '') || '—';
}

export function column_domain(
  { group_field }: KanbanScreen,
  { childs_domain, value }: ColumnDescriptor,
): Domain {
  if (childs_domain) return childs_domain;
  return group_field ? [[group_field, '=', value]] : [];
}

/**
 * The kanban as the cards of one column see it: the same screen with a narrower search. All other members are read from
 * the kanban and written to it.
 */
export function column_host(kanban: KanbanScreen, descriptor: ColumnDescriptor): RecordGroupHost {
  const domain = kanban.column_domain(descriptor);
  const search = () => and_domains(kanban.current_search, domain);
  const own: { [member: PropertyKey]: () => unknown } = {
    records_screen: () => kanban,
    current_search: search,
    get_search_args: () => () => ({ ...kanban.get_search_args(), search: search() }),
    // The kanban itself does this for the cards of all columns at once.
    refresh_chat_unread: () => undefined,
    find_background_steps: () => undefined,
  };
  return new Proxy<KanbanScreen>(kanban, {
    get: (target, name) => (Object.hasOwn(own, name) ? own[name]() : Reflect.get(target, name, target)),
    set: (target, name, value) => Reflect.set(target, name, value, target),
  });
}

export function make_column(kanban: KanbanScreen, descriptor: ColumnDescriptor): KanbanColumn {
  const { pagination_enabled, default_page_size, page_size_options } = kanban.view;
  const show_records_count = kanban.kanban_mode !== 'grouping';
  const options = { pagination_enabled, default_page_size, page_size_options, show_records_count };
  const data = new RecordGroup(kanban.connection, options, kanban._make_column_screen(descriptor));
  return { descriptor, data };
}

/**
 * The columns for these groups. A group that was already there keeps its place and its colour, and shows its cards
 * until they are loaded again.
 */
export function follow_groups(kanban: KanbanScreen, groups: readonly ColumnDescriptor[]): KanbanColumn[] {
  const found = new Map(groups.map(descriptor => [descriptor.value, descriptor]));
  const kept = kanban.columns.flatMap(column => {
    const { value, color, childs_domain } = column.descriptor;
    const group = found.get(value);
    found.delete(value);
    if (!group) return [];
    const descriptor = { ...group, color };
    const is_same = compareStructural(group.childs_domain, childs_domain);
    return is_same ? { ...column, descriptor } : make_column(kanban, descriptor);
  });
  return [...kept, ...[...found.values()].map(descriptor => make_column(kanban, descriptor))];
}

/**
 * Loads the first page of each column. A column that can't be read keeps its cards and shows the failure, and the
 * others still load.
 */
export async function load_columns(kanban: KanbanScreen, columns: readonly KanbanColumn[]): Promise<void> {
  // A new colour replaces the column's object, so the same column may come twice.
  const distinct = new Map(columns.map(column => [column.data, column])).values();
  const loads = [...distinct].map(({ descriptor: { grouped_by }, data }) => {
    const options = (grouped_by ?? null) === null ? {} : { current_grouping: grouped_by };
    return data.loadData(false, true, options).catch(() => false);
  });
  await Promise.all(loads);
  update_card_states(kanban);
}

function update_card_states(kanban: KanbanScreen): void {
  kanban.apply_workflow_locks();
  kanban.find_background_steps();
  in_background(kanban.refresh_chat_unread());
}

/** Requests for further pages, by the load that they continue. A second press waits for the first request. */
const running = new WeakMap<object, Promise<void>>();

export async function load_more(kanban: KanbanScreen, { data }: KanbanColumn): Promise<void> {
  const { latest } = data.loads;
  if (!latest) return;
  const page = running.get(latest) ?? append_page(kanban, data).finally(() => running.delete(latest));
  running.set(latest, page);
  await page;
}

/** Loads the next page. `current_page` only changes when the rows arrive, so that a failed page is requested again. */
async function append_page(kanban: KanbanScreen, data: RecordGroup): Promise<void> {
  if (!data.has_more_pages) return;
  const { current_page: read, limit } = data;
  const { latest } = data.loads;
  const options = { partial: true, limit: limit ?? undefined, offset: data.page_end };
  const rows = await data.loadData(false, false, options).catch(() => false);
  // A reload has begun again with the first page.
  if (!Array.isArray(rows) || data.loads.latest !== latest) return;
  runInAction(() => {
    data.current_page = read + 1;
    // The pages shift when colleagues move cards, so a card may come twice.
    const added = rows.filter(({ id }) => !data.get_record_by_id(id));
    data.insertRows(added, data.records.length);
  });
  update_card_states(kanban);
}

/** The columns after one was moved to the place before column `to`. Undefined if that changes nothing. */
export function reordered<T>(columns: readonly T[], from: number, to: number): T[] | undefined {
  const moved = columns[from];
  if (moved === undefined || !Number.isInteger(to) || to === from || to === from + 1) return undefined;
  const others = columns.filter((_column, place) => place !== from);
  others.splice(Math.min(Math.max(to > from ? to - 1 : to, 0), others.length), 0, moved);
  return others;
}

export async function save_columns(kanban: KanbanScreen): Promise<unknown> {
  const saved = new Map(kanban._raw_column_overrides.map(entry => [String(entry.value), entry]));
  const entries = kanban.columns.map(
    ({ descriptor: { value, color } }, sequence): KanbanColumnEntry => ({
      ...saved.get(String(value)),
      value,
      sequence,
      ...(color && { color }),
    }),
  );
  // Changes a copy, because all screens of this view share the definition.
  kanban.view = { ...kanban.view, kanban_columns: entries };
  const body = { view_id: kanban.id, key: 'kanban_columns', value: entries };
  return write_design(kanban, '/view_handler/view/set_extended_attribute', body);
}
