import { runInAction } from 'mobx';
import { place_behind } from '../../session/navigation/place-behind';
import { Unreachable } from '../../session/requests/answers';
import type { RecordGroup } from '../record-group';
import { saved_somewhere } from '../record-ids';
import type { StoredRow } from '../types';

/** Reads rows of the list without showing them. */
const read_behind = (group: RecordGroup) => async (offset: number, limit: number) =>
  (await group
    .loadData(false, false, { partial: true, behind: true, offset, limit })
    .catch(() => undefined)) || undefined;

/** Turns to another page. The next one begins behind the rows that are shown, wherever these stand by now. */
export async function show_page(group: RecordGroup, page: number): Promise<void> {
  const { current_page, moved_up, deleted_here, limit, loading, page_start, records } = group;
  // After several quick turns, a failure returns to the page whose rows are still shown.
  const turn = { former: group.turn?.former ?? { current_page, moved_up, deleted_here } };
  const gone = page > current_page ? moved_up + deleted_here : moved_up;
  // The first page begins with the first record, and no page before it.
  const turned = {
    current_page: page,
    moved_up: page > 1 ? Math.min(gone, (page - 1) * (limit ?? 0)) : 0,
    deleted_here: 0,
  };
  runInAction(() => Object.assign(group, turned, { turn }));
  // From now on, the user knows that the rows of the former page are out of sight, so they stay selected.
  group.screen.records_screen.acted_on.clear();

  // During a load, the rows may be those of another search or page.
  const goes_on = page > current_page && !loading && !records.some(row => row.grouped_by);
  const read = read_behind(group);
  const find_start = async () => {
    // Request the page itself first. The user may also turn further by then.
    await null;
    if (!goes_on || !is_wanted()) return group.page_start;
    const shown = records.map(({ id }) => id).filter(saved_somewhere);
    return place_behind(shown, page_start, read);
  };
  const finding = find_start();
  const revise = async (rows: StoredRow[]) => {
    const start = await finding;
    if (start === group.page_start || !limit || !is_wanted()) return rows;
    const moved = start !== undefined && (await read(start, limit));
    if (!moved) throw new Unreachable('The place of the next page was not read');
    if (!is_wanted()) return rows;
    runInAction(() => {
      group.moved_up += group.page_start - start;
    });
    return moved;
  };
  const loaded = group.loadData(false, false, { revise });
  const { latest } = group.loads;
  const is_wanted = () => group.loads.latest === latest;
  const answer = await loaded.catch(() => false);
  if (group.turn !== turn) return;
  // After a failure, the rows of the former page are still shown.
  const place = answer === false && group.current_page === page && turn.former;
  runInAction(() => Object.assign(group, place, { turn: undefined }));
}
