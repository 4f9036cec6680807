import { and_domains } from '../../expr/domain/join';
import type { Clause, Domain } from '../../expr/types';
import type { Missing } from '../../session/connection/recovery';
import { Failure } from '../../session/requests/failures';
import { portions_of } from '../../session/requests/portions';
import type { Record } from '../record/record';
import type { RecordGroup } from '../record-group';
import type { LoadOptions, RecordId, StoredRow } from '../types';

/** Limits of a list that don't apply to a search for known records. */
const no_limits = {
  limit: undefined,
  offset: undefined,
  custom_filter: undefined,
  search_text: undefined,
  base_domain: undefined,
  base_domain_search: undefined,
  group_by: [],
};

/** Reads rows by a search of its own, whatever the list shows and however it is grouped. */
export async function read_rows_apart(
  group: RecordGroup,
  search: Domain,
  more: LoadOptions = {},
): Promise<StoredRow[] | Failure> {
  // With the context of a dashboard's tile, the server would only find rows that fit the tile.
  const in_tile = group.screen.context?.board_widget_id && { _view_context: undefined };
  const own = { search, partial: true, action_id: false, action_params: [], ...no_limits, ...in_tile };
  const options = { ...own, ...more };
  const rows = await group.loadData(false, false, options).catch(() => new Failure('unreachable'));
  return rows || new Failure(rows === false ? 'refused' : 'ended');
}

/** Returns those of the rows that the server still has. The device's copies can't tell: some records aren't there. */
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

/** Returns the ids of those records that the list's own search still finds, on whichever page. */
export async function find_again(
  group: RecordGroup,
  records: readonly Record[],
  again: Missing,
): Promise<Set<RecordId> | Failure> {
  const { search, ...limits } = group.get_args();
  const mixed = group.screen.data_origin === 'model_mixin';
  const found = new Set<RecordId>();
  for (const asked of portions_of(records)) {
    // In a list that mixes models, records of several models may share an id, so there may be more rows.
    const clause: Clause = mixed
      ? ['real_id', 'in', asked.map(record => record.get_value('real_id'))]
      : ['id', 'in', asked.map(({ id }) => id)];
    const rows = await read_rows_apart(group, and_domains(search, [clause]), {
      ...limits,
      group_by: [],
      behind: true,
      limit: mixed ? undefined : asked.length,
      offset: undefined,
      again,
    });
    if (rows instanceof Failure) return rows;
    for (const { id } of rows) found.add(id);
  }
  return found;
}

/** The first row that the search finds. Undefined if there is none. */
export async function read_apart(
  group: RecordGroup,
  search: Clause[],
  more: LoadOptions = {},
): Promise<StoredRow | undefined | Failure> {
  const rows = await read_rows_apart(group, search, more);
  return rows instanceof Failure ? rows : rows[0];
}
