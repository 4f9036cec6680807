import type { Domain } from '../../expr/types';
import { few_at_once } from '../../session/requests/few-at-once';
import { ids_at_once } from '../../session/requests/portions';
import { groups_above, read_childs, read_opened } from '../record/group-row';
import type { Record } from '../record/record';
import type { RecordGroup } from '../record-group';
import type { LoadedRows, LoadOptions, RecordId, StoredRow } from '../types';

const open_in = ({ records }: RecordGroup) =>
  records.filter(record => record.groupby_childs_domain && record.groupby_expanded);

/** The domains that lead to a group, from the outermost group to its own. */
const path_to = (record: Record): Domain[] =>
  [...groups_above(record).reverse(), record].flatMap(({ groupby_childs_domain: own }) => (own ? [own] : []));

/** The paths of all open groups. */
export const capture = (group: RecordGroup): Domain[][] => open_in(group).map(path_to);

/** Opens the outer groups first, because the inner ones only appear then. */
export async function restore(group: RecordGroup, chains: Domain[][]): Promise<void> {
  const { latest } = group.loads;
  for (const chain of [...chains].sort((one, other) => one.length - other.length)) {
    let candidates = group.records.filter(record => record.groupby_childs_domain && !record.groupby_parent);
    for (const domain of chain) {
      const wanted = JSON.stringify(domain);
      const found = candidates.find(record => JSON.stringify(record.groupby_childs_domain) === wanted);
      if (!found) break;
      if (!found.groupby_expanded) {
        found.groupby_expanded = true;
        const is_read = await read_opened(found);
        // A newer load has replaced the rows, and opens the groups itself.
        if (group.loads.latest !== latest) return;
        // The other groups still open.
        if (!is_read) break;
      }
      candidates = found.groupby_childs;
    }
  }
}

/** Reads the rows of all open groups, and gives them by the group's path. */
async function read_open(
  group: RecordGroup,
  { behind, again }: LoadOptions,
): Promise<Map<string, readonly StoredRow[]>> {
  const read = new Map<string, readonly StoredRow[]>();
  const unread = new Map<string, readonly StoredRow[]>();
  await few_at_once(open_in(group), async record => {
    const path = JSON.stringify(path_to(record));
    // A load that the user doesn't notice must not be slow, and must not close a group that can't be read.
    const shown = behind ? record.groupby_childs.map(({ _values, id }) => ({ ..._values, id })) : undefined;
    const is_long = shown && shown.length > ids_at_once;
    const rows = !is_long && (await read_childs(record, {}, { behind, again }).catch(() => false as const));
    if (rows) read.set(path, rows);
    else if (shown) unread.set(path, shown);
  });
  // Rows of a group that was not read may have moved to one that was.
  const found = new Set([...read.values()].flat().map(({ id }) => id));
  for (const [path, rows] of unread)
    read.set(
      path,
      rows.filter(({ id, _childs_domain }) => _childs_domain || !found.has(id)),
    );
  return read;
}

/** Puts the rows of open groups below the groups' own rows, as servers do that answer with open groups. */
function put_below(
  rows: readonly StoredRow[],
  read: ReadonlyMap<string, readonly StoredRow[]>,
  above: Domain[] = [],
  parent?: RecordId,
): StoredRow[] {
  return rows.flatMap(row => {
    const own = parent && !row._groupby_parent ? { ...row, _groupby_parent: parent } : row;
    if (!row._childs_domain || row._groupby_expanded) return [own];
    const path = [...above, row._childs_domain];
    const key = JSON.stringify(path);
    const below = read.get(key) ?? [];
    if (!below.length) return [own];
    // Servers may send groups without ids, and other ids than numbers.
    const id = row.id ?? (key as unknown as RecordId);
    return [{ ...own, id, _groupby_expanded: true }, ...put_below(below, read, path, id)];
  });
}

/** Reads the list and its open groups, and shows all of it at once, so that the list doesn't jump. */
export async function reload(group: RecordGroup, reset: boolean, options: LoadOptions): Promise<LoadedRows> {
  const { _preserve_groups, ...others } = options;
  let open: Domain[][] = [];
  const reading = read_open(group, others);
  const revise = async (rows: StoredRow[]) => {
    const read = await reading;
    // The user may have opened or closed groups during the load.
    open = capture(group);
    const paths = new Set(open.map(path => JSON.stringify(path)));
    return put_below(rows, new Map([...read].filter(([path]) => paths.has(path))));
  };
  const answer = await group.loadData(false, reset, { ...others, revise });
  await group._restoreExpandedGroups(open);
  return answer;
}
