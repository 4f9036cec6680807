/*
 * Drives a GridState by hand, with made-up heights instead of drawn cells, and compares the tops
 * it works out.
 */
import { expect, test } from 'vitest';
import { GridState } from './grid-state';

const item = (i: string, y: number) => ({ i, x: 0, y, w: 2, h: 1 });
const tops = (state: GridState) => state.placement && Object.fromEntries(state.placement.tops);

test('places the cells once all are measured, and keeps them in place while a new one is measured', () => {
  const state = new GridState(() => undefined);
  const has_element = (key: string) => key !== 'absent';
  state.arrange([item('a', 0), item('absent', 1), item('b', 2)], 2, has_element);
  state.measured('a', 60);
  // b still lacks a height. The item absent doesn't hold things up, as it has no element and
  // counts as 0 high.
  expect(state.placement).toBeUndefined();
  state.measured('b', 10);
  expect(tops(state)).toEqual({ a: 0, absent: 60, b: 60 });

  state.arrange([item('a', 0), item('new', 1), item('b', 2)], 2, has_element);
  expect(tops(state)).toEqual({ a: 0, absent: 60, b: 60 });
  state.measured('new', 40);
  expect(tops(state)).toEqual({ a: 0, new: 60, b: 100 });
});
