/*
 * Turns raw parts of a view's definition into values of a known shape, falling back to an empty
 * list or object, 'auto' or the default colours where a part can't be used. The readers share no
 * state and can be called in any order.
 */
import { frozen } from '../../expr/common/data';
import { read_json } from '../../expr/common/json';
import type { ViewDefinition } from '../../screens/types';
import { is_object } from '../../session/requests/answers';
import type { GraphLevel, GraphLevels, GraphMetric, GraphTooltipEntry, ValueBounds } from './types';

/**
 * Readers for the chart settings of a view's definition. Unusable settings are ignored, so that the chart still shows.
 */

const default_colors = frozen(['#e8c1a0', '#f47560', '#f1e15b', '#e8a838', '#61cdbb', '#97e3d5']);

const entries_of = <T>(value: T[] | null | undefined): T[] =>
  Array.isArray(value) ? value.filter(entry => is_object(entry)) : [];

export function read_levels({ grouping_levels }: ViewDefinition): GraphLevels {
  const levels = grouping_levels?.levels;
  if (!is_object(levels)) return {};
  const known = Object.entries(levels).filter((entry): entry is [string, GraphLevel] => is_object(entry[1]));
  // A level without a sequence counts as 0, so the sequences 20, none and 10 come out as none, 10,
  // 20.
  return Object.fromEntries(known.sort(([, a], [, b]) => (a.sequence || 0) - (b.sequence || 0)));
}

export const read_metrics = ({ grouping_levels }: ViewDefinition): GraphMetric[] =>
  entries_of(grouping_levels?.metrics);

function read_bound(value: unknown): number | 'auto' {
  // Blank text is ruled out first because `Number('')` is 0, which would pass as a bound. So
  // '12.5' gives 12.5, while '', 'abc' and null give 'auto'.
  const is_given = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return is_given && Number.isFinite(Number(value)) ? Number(value) : 'auto';
}
export const read_bounds = ({ y_min, y_max }: ViewDefinition): ValueBounds => ({
  minValue: read_bound(y_min),
  maxValue: read_bound(y_max),
});

export function read_colors({ color_scheme }: ViewDefinition): string[] {
  const colors = color_scheme?.colors;
  // An empty list counts as no choice. The default list is one shared array, so copy it before
  // changing it.
  return Array.isArray(colors) && colors.length ? colors : default_colors;
}

export function read_tooltips({ graph_tooltip_data }: ViewDefinition): GraphTooltipEntry[] {
  return entries_of(graph_tooltip_data).map(entry => {
    // Whatever isn't an object in the end becomes false, so callers need only one truth test
    // before they read a label.
    const context = entry.expression_context && read_json(entry.expression_context);
    return { ...entry, expression_context: is_object(context) && context };
  });
}
