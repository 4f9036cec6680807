import type { RecordId } from '../../records/types';
import { same_id } from '../requests/answers';

/** Reads rows of the list as it is now. Undefined if they could not be read. */
type Read = (offset: number, limit: number) => Promise<readonly { id: RecordId }[] | undefined>;

/**
 * The position behind the records that were shown, of which the first stood at `from`. Records that are finished leave
 * the list, and those behind them move up: with the former positions, the user would never see them. Undefined if the
 * place could not be read.
 */
export async function place_behind(
  shown: readonly RecordId[],
  from: number,
  read: Read,
): Promise<number | undefined> {
  const end = from + shown.length;
  if (!shown.length) return end;
  const last = await read(end - 1, 1);
  if (!last || (last[0] && same_id(last[0].id, shown.at(-1)))) return last && end;
  const first = Math.max(0, from - shown.length);
  const rows = await read(first, end + shown.length - first);
  if (!rows) return undefined;
  const ids = new Set(shown);
  const are_shown = rows.map(({ id }) => ids.has(id));
  const place = are_shown.lastIndexOf(true, end - 1 - first);
  if (place < 0) return from;
  const next = are_shown.indexOf(false, place);
  return first + (next < 0 ? rows.length : next);
}
