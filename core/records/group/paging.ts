import { runInAction } from 'mobx';
import type { Missing } from '../../session/connection/recovery';
import { place_behind } from '../../session/navigation/place-behind';
import { same_id, Unreachable } from '../../session/requests/answers';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import type { StoredRow } from '../types';

/** Reads rows of the list without showing them. */
const read_behind = (group: RecordGroup, again?: Missing) => async (offset: number, limit: number) =>
  (await group
    .loadData(false, false, { partial: true, behind: true, offset, limit, again })
    .catch(() => undefined)) || undefined;

/** Turns to another page. The next one begins behind the rows that are shown, wherever these stand by now. */
export async function show_page(group: RecordGroup, page: number): Promise<void> {
  const { current_page, moved_up, deleted_here, limit, loading, page_start: former_start, records } = group;
  // After several quick turns, a failure returns to the page whose rows are still shown.
  const turn = { former: group.turn?.former ?? { current_page, moved_up, deleted_here } };
  const gone = page > current_page ? moved_up + deleted_here : moved_up;
  // The first page begins with the first record, and no page before it.
  const turned = {
    current_page: page,
    moved_up: page > 1 ? Math.min(gone, (page - 1) * (limit ?? 0)) : 0,
    deleted_here: 0,
  };
  runInAction(() => {
    Object.assign(group, turned, { turn });
    // From now on, the user knows that the rows of the former page are out of sight, so they stay selected.
    group.screen.records_screen.acted_on.clear();
  });

  // During a load, the rows may be those of another search or page.
  const goes_on = page > current_page && !loading && !records.some(row => row.grouped_by);
  const shown = goes_on ? records.map(({ id }) => id).filter(saved_somewhere) : [];
  const { page_start } = group;
  // Read the last shown record again, to see whether the rows behind it still stand where they did.
  const place =
    shown.length && page_start && limit ? { offset: page_start - 1, limit: limit + 1 } : undefined;
  const revise = async (rows: StoredRow[], again?: Missing) => {
    // The user may have turned further by now.
    if (!place || !limit || !is_latest()) return rows;
    if (same_id(rows[0]?.id, shown.at(-1))) return rows.slice(1);
    const read = read_behind(group, again);
    const start = await place_behind(shown, former_start, read);
    const moved = start !== undefined && (await read(start, limit));
    if (!moved) throw new Unreachable('The next page was not read');
    if (is_latest())
      runInAction(() => {
        group.moved_up += page_start - start;
      });
    return moved;
  };
  const loaded = group.loadData(false, false, { ...place, revise });
  const { latest } = group.loads;
  const is_latest = () => group.loads.latest === latest;
  const answer = await loaded.catch(() => false);
  if (group.turn !== turn) return;
  // After a failure, the rows of the former page are still shown.
  const former = answer === false && group.current_page === page && turn.former;
  runInAction(() => Object.assign(group, former, { turn: undefined }));
}
