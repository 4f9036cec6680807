import type { RecordId, StoredRow } from '../../records/types';
import { is_object } from './answers';

/** Empty for all values that say nothing, such as false, 0 and null. Servers write links as ids or as objects. */
function text_of(value: unknown): string {
  if (Array.isArray(value)) return value.map(text_of).join();
  if (is_object(value)) return 'id' in value ? text_of(value.id) : JSON.stringify(value);
  return String(value || '').trim();
}

/** Rounding to two decimals changes a number by half a cent at the most. A corrected cent is another value. */
const half_a_cent = 0.006;

/**
 * Whether a sent value and a stored one are the same. Servers trim texts, round numbers or write them as text, and have
 * several ways to write nothing. Pass 0 as `rounding` to find out what must still be sent: the price of a screw may be
 * corrected from 0.012 to 0.015.
 */
export const is_same_value = (sent: unknown, stored: unknown, rounding = half_a_cent): boolean =>
  text_of(sent) === text_of(stored) ||
  ([typeof sent, typeof stored].includes('number') && Math.abs(Number(sent) - Number(stored)) <= rounding);

/**
 * Finds the ids of sent rows, the most alike first: many servers change what they store, and add rows of their own.
 * `is_like` tells whether a stored row can be the sent one with up to `differences` changed values.
 */
export function pair_alike<Sent>(
  sent: readonly Sent[],
  stored: readonly StoredRow[],
  most: number,
  is_like: (sent: Sent, stored: StoredRow, differences: number) => boolean,
): Map<Sent, RecordId> {
  const free = [...stored].sort((one, other) => one.id - other.id);
  const pairs = new Map<Sent, RecordId>();
  for (let differences = 0; free.length && pairs.size < sent.length && differences <= most; differences++)
    for (const row of sent) {
      const at = pairs.has(row) ? -1 : free.findIndex(each => is_like(row, each, differences));
      if (at >= 0) pairs.set(row, free.splice(at, 1)[0].id);
    }
  return pairs;
}
