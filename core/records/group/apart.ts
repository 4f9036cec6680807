import type { Clause } from '../../expr/types';
import { Failure } from '../../session/failures';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, StoredRow } from '../types';

/** The rows of a search that has nothing to do with what the list shows: its page and its filters stay out. */
export async function read_rows_apart(
  group: RecordGroup,
  search: Clause[],
  more: LoadOptions = {},
): Promise<StoredRow[] | Failure> {
  const others = { limit: undefined, offset: undefined, custom_filter: undefined, search_text: undefined };
  const options = { search, partial: true, action_id: false, action_params: [], ...others, ...more };
  const rows = await group.loadData(false, false, options).catch(() => new Failure('unreachable'));
  return rows || new Failure(rows === false ? 'refused' : 'ended');
}

/** The first of them; nothing when there is none. */
export async function read_apart(
  group: RecordGroup,
  search: Clause[],
  more: LoadOptions = {},
): Promise<StoredRow | undefined | Failure> {
  const rows = await read_rows_apart(group, search, more);
  return rows instanceof Failure ? rows : rows[0];
}
