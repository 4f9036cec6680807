/*
 * Turns the rows of a kanban or graph view into group rows, following the levels in the view's
 * definition. `group_rows` picks the levels that the request calls for, `groups_of` splits rows by
 * one level and measures them, and `all_levels` repeats this inside each group for the levels
 * below. The records of a group travel along with its outgoing row, because deeper levels and
 * exploded groups are made from them.
 */
import type { Domain } from '../db/domain.ts';
import type { Row } from '../db/model.ts';
import { group_id, partition, sorted } from '../db/search.ts';
import type { Values } from '../http.ts';
import type { View } from '../views/build.ts';
import type { World } from '../world.ts';
import { present, wire } from './rows.ts';

/** Groups the rows of boards and charts. */

interface Level {
  id: number;
  /** Names of the fields to group by, joined by ";". */
  name: string;
  /**
   * Levels are used in ascending sequence, whatever their order in the definition.
   */
  sequence: number;
  drilldown?: boolean;
}
interface Metric {
  key: string;
  operation: string;
}
interface Group {
  /**
   * What the client gets; `rows` holds the records behind it.
   */
  row: Values;
  rows: Row[];
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
/**
 * Rounding the sum to two places hides binary fractions: 0.1 + 0.2 gives 0.3. The mean is not
 * rounded. An operation not named here is treated as sum.
 */
const operations: { [name: string]: (values: unknown[]) => number } = {
  count: values => values.length,
  nunique: values => new Set(values).size,
  sum: values => Math.round(sum(values.map(Number)) * 100) / 100,
  mean: values => sum(values.map(Number)) / values.length,
};

function groups_of(world: World, model: string, rows: Row[], level: Level, metrics: Metric[]): Group[] {
  const { db } = world;
  const names = level.name.split(';').filter(name => db.model(model)?.fields[name]);
  const in_order = sorted(
    db,
    model,
    rows,
    names.map(name => [name, 'ASC']),
  );
  // Starts as one part with all rows, and each field splits the parts found so far. With
  // party;state, the rows of party 7 in state draft end in one part, whose domain holds the
  // conditions of both fields.
  let parts: { values: Values; domain: Domain; rows: Row[] }[] = [{ values: {}, domain: [], rows: in_order }];
  for (const name of names)
    parts = parts.flatMap(part =>
      partition(db, model, part.rows, name).map(({ value, domain, rows, grain }) => ({
        rows,
        domain: [...part.domain, ...domain],
        values: {
          ...part.values,
          ...wire(world, model, { [name]: value }, name),
          ...(grain && { _time_grain: { ...part.values._time_grain, [name]: { name: grain } } }),
        },
      })),
    );
  return parts.map(({ values, domain, rows }) => {
    const measured = metrics.map(({ key, operation }) => {
      const measure = operations[operation] ?? operations.sum!;
      return [key, measure(rows.map(row => db.value(model, row, key)))];
    });
    // Later entries win: a measure replaces a grouping value with the same key, and the id, domain
    // and level that follow replace both.
    return {
      rows,
      row: {
        ...values,
        ...Object.fromEntries(measured),
        id: group_id([level.id, domain, rows[0]!.id]),
        _childs_domain: domain,
        _grouped_by: level.id,
      },
    };
  });
}

/** The groups of all levels in one list: each group is followed by its subgroups. */
function all_levels(
  world: World,
  model: string,
  rows: Row[],
  [level, ...below]: Level[],
  metrics: Metric[],
  parent?: string,
): Values[] {
  if (!level) return [];
  return groups_of(world, model, rows, level, metrics).flatMap(group => [
    {
      ...group.row,
      ...(parent && { _groupby_parent: parent }),
      ...(below.length && { _groupby_expanded: true }),
    },
    ...all_levels(world, model, group.rows, below, metrics, group.row.id),
  ]);
}

/** The rows of a board or a chart by groups, or undefined when the request is for the records themselves. */
export function group_rows(world: World, view: View, rows: Row[], args: Values): Values[] | undefined {
  const { definition, model } = view;
  const { levels = {}, metrics = [] } = definition.grouping_levels ?? {};
  const ordered = Object.values(levels as { [name: string]: Level }).sort((a, b) => a.sequence - b.sequence);
  const [first] = ordered;
  if (!first) return;
  const opened = args.current_grouping;
  if (definition.type === 'kanban') {
    if (definition.kanban?.mode !== 'grouping' || opened !== undefined || args.partial) return;
    // Boards use just the first field of the first level, without metrics. `_grouped_by` then
    // holds the group's value in place of the level's id.
    const [field = ''] = first.name.split(';');
    return groups_of(world, model, rows, { ...first, name: field }, []).map(({ row }) => ({
      ...row,
      _grouped_by: row[field],
    }));
  }
  if (definition.type !== 'graph') return;
  if (opened !== undefined) {
    // `opened` is a level's id, and the answer is the groups one level below it. With levels 4 and
    // 7, opening 4 gives the groups of 7, while opening 7 finds nothing below and so asks for the
    // records. An id that matches no level has index -1, which leads to the first level.
    const next = ordered[ordered.findIndex(level => level.id === Number(opened)) + 1];
    return next && groups_of(world, model, rows, next, metrics).map(({ row }) => row);
  }
  if (args.partial) return;
  if (!args.explode_groups) return all_levels(world, model, rows, ordered, metrics);
  // At the last level, a bar chart shows the records themselves. A line chart shows them below their groups.
  if (args.graph) return;
  return groups_of(world, model, rows, first, metrics).flatMap(group => [
    group.row,
    ...group.rows.map(row => ({ ...present(world, view, model, row), _groupby_parent: group.row.id })),
  ]);
}
