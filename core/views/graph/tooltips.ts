/*
 * Uses a graph's tooltip definition twice: for the labelled values in a row's tooltip, and for the
 * context menu that runs actions on the row. The steps reach each other through the graph: the
 * menu asks it for the options, a chosen option calls its `execute_tooltip_action`, and running an
 * action asks it for the search. Nothing is kept between calls.
 */
import { and_domains } from '../../expr/domain/join';
import { browseObject } from '../../expr/templates';
import type { Domain } from '../../expr/types';
import type { ContextMenuOption } from '../../fields/types';
import { execute_with } from '../../records/action/execute';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { fill_domain } from '../../screens/screen/open-domain';
import type { GraphScreen } from './graph';
import type { ActionId, MaybeRecord, TooltipData } from './types';

/** The tooltip and the context menu of a row in a chart. */

export function tooltip_data({ tooltip_definition }: GraphScreen, values: RecordValues): TooltipData {
  // The labels become the keys of the result, so of two entries with the same label the later one
  // wins. An entry that is skipped here can still put its action in the menu.
  const told = tooltip_definition.flatMap(({ expression, tooltip_display, expression_context, action }) => {
    if (!expression || !tooltip_display) return [];
    const label = (expression_context && expression_context.expression_label) || expression;
    return [[label, { value: browseObject(values, expression), action }] as const];
  });
  return Object.fromEntries(told);
}

export function menu_options(graph: GraphScreen, record: MaybeRecord): ContextMenuOption[] {
  if (!record) return [];
  return graph.tooltip_definition.flatMap(({ action: id }) => {
    if (!id) return [];
    // An id whose action isn't found still gives an option, with the label 'Open' and no icon.
    const action = graph.get_action_by_id(id);
    const label = action?.description || 'Open';
    const run = () => graph.execute_tooltip_action(record, id);
    return [
      {
        id,
        label,
        title: label,
        ...(action?.button_icon && { icon: { name: action.button_icon } }),
        action: run,
      },
    ];
  });
}

export function open_menu(
  graph: GraphScreen,
  record: MaybeRecord,
  event: { target: unknown } | false,
): boolean {
  const menu = graph.group.context_menu_handler;
  // Without a row there are no options, so that case also ends in false and no empty menu opens.
  const options = graph.get_tooltip_menu_options(record);
  if (!menu || !options.length) return false;
  menu.open({ get_context_menu_options: () => options }, (event && event.target) || false, record, '', event);
  return true;
}

/** Selects the records that a row of the chart stands for. */
export function action_domain(graph: GraphScreen, record: Record): Domain {
  const given = graph.context.board_widget_domain;
  const base: Domain = typeof given === 'string' ? fill_domain(given, () => null) : given || [];
  // The order of these cases matters. A group row with a child domain takes the current search and
  // its group's domain. A single row is found by its id, without the current search. What remains,
  // such as a group row without a child domain, takes the whole current search.
  if (record.groupby_childs_domain?.length)
    return and_domains(base, graph.current_search, record.get_group_by_domain());
  if (record.id && !record.grouped_by) return and_domains(base, ['id', '=', record.id]);
  return and_domains(base, graph.current_search);
}

export async function run_action(
  graph: GraphScreen,
  record: MaybeRecord,
  id: ActionId | undefined,
): Promise<unknown> {
  const action = record && id ? graph.get_action_by_id(id) : undefined;
  if (!record || !action) return;
  const takes_search = action.include_current_search || action.sao_include_current_search;
  // Without one of the two flags, the action gets the row but an empty search.
  return execute_with(action, [record], takes_search ? graph.tooltip_action_domain(record) : []);
}
