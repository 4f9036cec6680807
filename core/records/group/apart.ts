import type { Clause } from '../../expr/types';
import { Failure } from '../../session/failures';
import { portions_of } from '../../session/portions';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, RecordId, StoredRow } from '../types';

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

/**
 * Those of these ids that the server has. The device's copies can't tell: it keeps some of the records alone.
 */
export async function read_stored(
  group: RecordGroup,
  ids: readonly RecordId[],
): Promise<StoredRow[] | Failure> {
  const found: StoredRow[][] = [];
  for (const asked of portions_of(ids)) {
    const more = { limit: asked.length, server_only: true };
    const rows = await read_rows_apart(group, [['id', 'in', asked]], more);
    if (rows instanceof Failure) return rows;
    found.push(rows);
  }
  return found.flat();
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
