import type { Clause } from '../../expr/types';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, StoredRow } from '../types';

/**
 * The rows of a search that has nothing to do with what the list shows: its page and its filters stay out. False when
 * the server refused. Rejects when it can't be reached.
 */
export async function read_rows_apart(
  group: RecordGroup,
  search: Clause[],
  more: LoadOptions = {},
): Promise<StoredRow[] | false> {
  const others = { limit: undefined, offset: undefined, custom_filter: undefined, search_text: undefined };
  const options = { search, partial: true, action_id: false, action_params: [], ...others, ...more };
  return (await group.loadData(false, false, options)) ?? false;
}

/** The first of them; nothing when there is none. */
export async function read_apart(
  group: RecordGroup,
  search: Clause[],
  more: LoadOptions = {},
): Promise<StoredRow | undefined | false> {
  const rows = await read_rows_apart(group, search, more);
  return rows && rows[0];
}
