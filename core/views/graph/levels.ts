/*
 * Turns a selection in a chart into further screens, and removes them when the selection is
 * cleared. The path leads from select_segment or select_area to add_level_screen, which joins the
 * chart's search with the domain of the selected group and opens a screen for the result. On a
 * board tile, open_fullscreen opens the chart anew and replay repeats the selection there once
 * records have come in. The functions keep no state of their own: they read the GraphScreen and
 * change it mainly through its actions, some of which lead back into this module.
 */
import { runInAction, when } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import type { Domain } from '../../expr/types';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { take_over } from '../../screens/screen/search';
import type { SearchState } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { record_of } from './chart';
import type { GraphScreen } from './graph';
import type { SelectedArea } from './types';

/** Drill-down: a selected group opens a chart of the next level. Below the last level, it opens a list of records. */

/** The key of the list of records below the last level. */
export const last_level = 'last_level';

/**
 * With levels a, b and c and b active, the result is c and last_level. A key that is no level,
 * such as last_level itself, has nothing below it and gives an empty list.
 */
export function next_levels({ grouping_levels, active_level_fname }: GraphScreen): string[] {
  const keys = Object.keys(grouping_levels);
  const place = keys.indexOf(active_level_fname || '');
  return place < 0 ? [] : [...keys.slice(place + 1), last_level];
}

/**
 * With levels a and b, a gives "b" and b gives undefined, which tells add_level_screen to open the
 * list of records. A key that is no level gives last_level.
 */
export function next_level_name({ grouping_levels, active_level_fname }: GraphScreen): string | undefined {
  const keys = Object.keys(grouping_levels);
  const place = keys.indexOf(active_level_fname || '');
  return place < 0 ? last_level : keys[place + 1];
}

/** The chart's search, for the level below it. A filter of the chart applies there, too. */
function search_below(graph: GraphScreen, current_search: Domain): SearchState {
  const { action_params, action_id, order, search_text, active_tab_domain, active_smart_filter } = graph;
  // Only one filter is passed on: that of the active tab or, without one, the smart filter.
  const filter = active_tab_domain || active_smart_filter;
  return {
    current_search,
    action_params: [...action_params],
    action_id,
    order,
    search_text,
    ...(filter && { custom_filter: filter.domain, custom_filter_name: filter.name }),
  };
}

export function select_area(graph: GraphScreen, area: SelectedArea | false): void {
  // The tile's own selection stays unset, because the area gets selected in the chart that opens
  // over the board.
  if (area && graph.in_board) {
    graph.open_board_fullscreen(area);
    return;
  }
  graph.selected_area = area;
  if (area) graph.add_level_screen(area.data);
  else graph.remove_next_levels(graph.next_levels);
}

export function add_level_screen(graph: GraphScreen, { id }: RecordValues): void {
  const record = record_of(graph, id);
  // Returns before anything is closed, so a row that cannot be found leaves the open levels as
  // they are.
  if (!record) return;
  // Closes every deeper level and not just the next, since all of them depend on the former
  // selection. From a in a, b, c these are b, c and last_level.
  graph.remove_next_levels(graph.next_levels);
  // Rows of the new level have to match the chart's own search as well as the group, or the level
  // would show more than the selected part.
  const domain = and_domains(graph.current_search, record.get_group_by_domain());
  const next = graph.next_level_name;
  const key = next ?? last_level;
  const state = search_below(graph, domain);
  // Initial loading is switched off because load_below fetches the rows, for the selected group
  // alone.
  const level = add_screen(
    graph.levels_group,
    { ...graph.view, custom_id: key, filterable: false },
    {
      navigate: graph.history,
      search: state,
      parent: graph,
      initialize_data: false,
      initialize_callback: opened => load_below(opened as GraphScreen, record, domain),
      context: graph.board_context || {},
    },
  ) as GraphScreen | false;
  if (!level) return; // not available offline
  graph.add_child_screen(key, level);
  take_over(level, state);
  // Has to come after the screen is set up, because graph_setup makes the first level the active
  // one.
  level.set_active_level(key);
  // Only the last level has no next one. The new screen then turns show_data from false to true
  // and shows its list.
  if (next === undefined) level.switch_view();
}

/** Shows the selected row, followed by the rows of its group. */
function load_below(level: GraphScreen, selected: Record, domain: Domain): void {
  // Passes a copy of the values, so that the new row does not share its object with the row in the
  // chart above.
  const first = level.data.addRecord({ values: { ...selected._values } });
  first.set_groupby_expanded(true, { domain, remove_parent: true });
}

export function select_segment(
  graph: GraphScreen,
  { indexValue, id }: { indexValue: unknown; id: string },
): void {
  // The value on the axis is made text, as the keys in segmentRecords are: 2024 and "2024" mean
  // the same bar.
  const segment = { indexKey: String(indexValue), stackKey: id };
  const selected = graph.selected_area && graph.selected_area._stack_segment;
  // Choosing the selected segment a second time clears the selection, which also closes the levels
  // below.
  if (selected && selected.indexKey === segment.indexKey && selected.stackKey === id) {
    graph.set_selected_area(false);
    return;
  }
  const record = graph.resolve_stacked_segment(segment.indexKey, id);
  // A segment without a record leaves the present selection alone.
  if (record) graph.set_selected_area({ data: record._values, _stack_segment: segment });
}

export function segment_record(graph: GraphScreen, index_key: string, stack_key: string): Record | false {
  // The key must be built just as stacked builds it, for example "North||Bern". The test for
  // undefined lets an id of 0 through.
  const id = own(graph.stacked_data.segmentRecords, `${index_key}||${stack_key}`);
  return (id !== undefined && graph.data.get_record_by_id(id)) || false;
}

/** A tile is too small to drill down in: the same chart opens over the board, with the same area selected. */
export function open_fullscreen(graph: GraphScreen, area: SelectedArea): void {
  const { modal_childs, view } = graph;
  // For a chart opened here, _on_modal_close stops the wait for its records. Calling it before the
  // removal keeps a pending replay from running on a removed screen.
  modal_childs.screens.get(view.id)?._on_modal_close?.();
  modal_childs.removeScreen(view.id);
  const opened = add_screen(
    modal_childs,
    { ...view, custom_id: false, start_empty: false },
    {
      search: search_below(graph, [...graph.current_search]),
      modal: true,
      context: graph.board_context || {},
    },
  ) as GraphScreen | false;
  if (!opened) return;
  opened.add_style({ modal: { fullscreen: true, height: '100vh' } });
  opened.fullscreen_context = { view_name: graph.title || view.title };
  opened.navigate = false;
  // The area can be selected only when its row is there, so the replay waits for the first
  // records. The effect of when runs once, and the function it returns ends the waiting early.
  opened._on_modal_close = when(
    () => opened.data.records.length > 0,
    () => opened.replay_selected_area(area),
  );
}

export function replay(graph: GraphScreen, { id, data, _stack_segment }: SelectedArea): void {
  // The opened chart has records of its own, so the row is looked up again by its id. If the group
  // is not among them, nothing is selected.
  const record = record_of(graph, data.id);
  if (record) runInAction(() => graph.set_selected_area({ id, data: record._values, _stack_segment }));
}
