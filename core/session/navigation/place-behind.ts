import type { RecordId } from '../../records/types';
import { same_id } from '../requests/answers';

/** Reads rows of the list as it is now. Undefined if they could not be read. */
type Read = (offset: number, limit: number) => Promise<readonly { id: RecordId }[] | undefined>;

/**
 * The position behind the records that were shown, of which the first stood at `from`. Records that are finished leave
 * the list, and those behind them move up: with the former positions, the user would never see them. `known` are all that
 * the user has seen, if they have come through other pages. Undefined if the place could not be read.
 */
export async function place_behind(
  shown: readonly RecordId[],
  from: number,
  read: Read,
  known: readonly RecordId[] = shown,
): Promise<number | undefined> {
  const end = from + shown.length;
  if (!shown.length) return end;
  const last = await read(end - 1, 1);
  if (!last || (last[0] && same_id(last[0].id, shown.at(-1)))) return last && end;
  const first = Math.max(0, from - shown.length);
  const rows = await read(first, end + shown.length - first);
  if (!rows) return undefined;
  const ids = new Set(known);
  const are_known = rows.map(({ id }) => ids.has(id));
  const place = are_known.lastIndexOf(true, end - 1 - first);
  const behind = place < 0 ? place : are_known.indexOf(false, place);
  // With later dates, the shown records can be the last ones of the list by now. Then the others stand before them.
  const next = behind < 0 ? are_known.indexOf(false, from - first) : behind;
  return first + (next < 0 ? rows.length : next);
}
