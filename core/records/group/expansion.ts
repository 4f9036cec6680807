import type { Domain } from '../../expr/types';
import { groups_above } from '../record/group-row';
import type { RecordGroup } from '../record-group';
import type { LoadedRows, LoadOptions } from '../types';

/** For each open group, the domains that lead to it, from the outermost group to its own. */
export function capture(group: RecordGroup): Domain[][] {
  const chains: Domain[][] = [];
  for (const record of group.records) {
    if (!record.groupby_childs_domain || !record.groupby_expanded) continue;
    const path = [record, ...groups_above(record)];
    chains.push(
      path.reverse().flatMap(above => (above.groupby_childs_domain ? [above.groupby_childs_domain] : [])),
    );
  }
  return chains;
}

/** Opens the outer groups first, because the inner ones only appear then. */
export async function restore(group: RecordGroup, chains: Domain[][]): Promise<void> {
  const pending = [...chains].sort((one, other) => one.length - other.length);
  group.unrestored = pending;
  while (pending.length) {
    let candidates = group.records.filter(record => record.groupby_childs_domain && !record.groupby_parent);
    for (const domain of pending[0]) {
      const wanted = JSON.stringify(domain);
      const found = candidates.find(record => JSON.stringify(record.groupby_childs_domain) === wanted);
      if (!found) break;
      if (!found.groupby_expanded) {
        // A group that can't be read stays closed. The others still open.
        const loaded = await found.loadChilds().then(
          () => true,
          () => false,
        );
        // A newer load has replaced the rows, and opens the groups itself.
        if (group.unrestored !== pending) return;
        if (!loaded) break;
        found.groupby_expanded = true;
      }
      candidates = found.groupby_childs;
    }
    pending.shift();
  }
}

export async function reload(group: RecordGroup, reset: boolean, options: LoadOptions): Promise<LoadedRows> {
  const { _preserve_groups, ...others } = options;
  const open = new Map([...capture(group), ...group.unrestored].map(chain => [JSON.stringify(chain), chain]));
  const chains = [...open.values()];
  const loaded = group.loadData(false, reset, others);
  group.unrestored = chains;
  const answer = await loaded;
  if (group.unrestored === chains) await group._restoreExpandedGroups(chains);
  return answer;
}
