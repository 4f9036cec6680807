// A rough layout: enough for lists, which draw only the rows near the visible part.
import { is_away } from './screen.ts';
import type { NativeView } from './views.ts';

export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Android has another class for rows that scroll sideways. */
export const is_scroll_view = ({ name }: NativeView) => /ScrollView$/.test(name);

/** The height of a row of which nothing else is known. */
const row = 100;
const height_of = ({ props }: NativeView) => (typeof props.height === 'number' ? props.height : row);
const sum = (views: NativeView[]) => views.reduce((height, view) => height + height_of(view), 0);

/** Calls `report` for each view with its place in its parent. The rows of a list follow each other. */
export function lay_out(
  view: NativeView,
  place: Place,
  report: (view: NativeView, place: Place) => void,
  has_rows = false,
) {
  if (is_away(view)) return;
  report(view, place);
  let y = 0;
  for (const child of view.children) {
    const inner = { ...place, x: 0, y: 0 };
    if (has_rows) Object.assign(inner, { y, height: height_of(child) });
    if (is_scroll_view(view)) inner.height = sum(child.children);
    y += height_of(child);
    lay_out(child, inner, report, is_scroll_view(view));
  }
}
