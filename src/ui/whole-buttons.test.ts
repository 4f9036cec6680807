/*
 * Checks the arrows' widths at fixed scroll positions, then presses through the whole row and
 * back, feeding each scroll target into the next measurement.
 */
import { expect, test } from 'vitest';
import { arrows_over, scrolled_to } from './whole-buttons';

/** A row with three buttons of 100 points. */
const row = (width: number, x: number) => ({ width, content: 300, x, buttons: [100, 100, 100] });

test.each([
  { name: 'all buttons fit', width: 300, x: 0, left: 0, right: 0 },
  { name: 'the second button is cut off', width: 180, x: 0, left: 0, right: 80 },
  { name: 'the arrow would cover a part of the second button', width: 220, x: 0, left: 0, right: 120 },
  { name: 'both neighbours are cut off', width: 190, x: 60, left: 40, right: 50 },
  { name: 'the row is at its end', width: 180, x: 120, left: 80, right: 0 },
  { name: 'not even one button fits', width: 120, x: 0, left: 0, right: 36 },
])('arrows leave only whole buttons in sight: $name', ({ width, x, left, right }) => {
  expect(arrows_over(row(width, x))).toEqual({ left, right });
});

test.each([180, 110, 60])('arrows lead to every button of a row %i points wide, and back', width => {
  const end = 300 - width;
  const seen = new Set<number>();
  let x = 0;
  const press = (side: 'left' | 'right') => {
    for (const middle of [50, 150, 250]) if (middle > x && middle < x + width) seen.add(middle);
    // Like a real scroll view, the row stops at its end: at width 180, the second press asks for
    // 164 and gets 120.
    x = Math.min(end, scrolled_to(side, row(width, x)));
  };
  // The limit makes a row that gets stuck fail the check below instead of looping forever.
  for (let presses = 0; presses < 20 && x < end; presses++) press('right');
  expect(x).toBe(end);
  for (let presses = 0; presses < 20 && x > 0; presses++) press('left');
  expect([x, seen.size]).toEqual([0, 3]);
});
