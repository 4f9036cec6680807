import type { Clause, Json } from '../../expr/types';
import type { RecordGroup } from '../record-group';

/**
 * The first row of a search that has nothing to do with what the list shows: its page and its filters stay out.
 * Nothing when there is none, false when the server refused. Rejects when it can't be reached.
 */
export async function read_apart(group: RecordGroup, search: Clause[], more: Json = {}): Promise<Json> {
  const others = { limit: undefined, offset: undefined, custom_filter: undefined, search_text: undefined };
  const options = { search, partial: true, action_id: false, action_params: [], ...others, ...more };
  const rows = await group.loadData(false, false, options);
  return Array.isArray(rows) && rows[0];
}
