/** Minimum width of an arrow, in points: narrower than a finger, because it covers a part of the row. */
export const arrow_width = 36;

export type Side = 'left' | 'right';

/** What is measured of a row of buttons that scrolls sideways, in points. */
export interface Measures {
  width: number;
  /** Width of the whole content. */
  content: number;
  /** How far the row is scrolled. */
  x: number;
  /** The widths of the buttons, which lie side by side. */
  buttons: readonly number[];
}

function places_of({ buttons }: Measures) {
  let end = 0;
  return buttons.map(width => {
    end += width;
    return { start: end - width, end };
  });
}

/**
 * The widths of the arrows. An arrow covers the buttons that don't fit, so that the user sees only whole ones. If not
 * even one button fits, a part of it stays visible.
 */
export function arrows_over(measures: Measures): { [side in Side]: number } {
  const { width, content, x } = measures;
  const left = x > 8 ? arrow_width : 0;
  const right = width > 0 && content - width - x > 8 ? arrow_width : 0;
  const whole = places_of(measures).filter(({ start, end }) => start >= x + left && end <= x + width - right);
  if (!whole.length) return { left, right };
  return { left: left && whole[0].start - x, right: right && x + width - whole.at(-1)!.end };
}

/** How far to scroll for a press on an arrow: the next hidden button comes into view, beside the other arrow. */
export function scrolled_to(side: Side, measures: Measures): number {
  const { width, x } = measures;
  const arrows = arrows_over(measures);
  const places = places_of(measures);
  // A button may be wider than the room between the arrows. Then the row moves on by this room.
  const room = Math.max(arrow_width, width - 2 * arrow_width);
  if (side === 'right') {
    const next = places.find(({ end }) => end > x + width - arrows.right);
    const to = next ? next.start - arrow_width : x;
    return to > x ? to : x + room;
  }
  const next = places.findLast(({ start }) => start < x + arrows.left);
  const to = next ? next.end + arrow_width - width : 0;
  return Math.max(0, to < x ? to : x - room);
}
