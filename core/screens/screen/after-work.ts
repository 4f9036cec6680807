import { runInAction, when } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { list_around } from '../../records/action/embedded-rows';
import { next_moment } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { latest_records } from '../../records/record/replacing';
import { actions_ended, at_work_on, type Pressed } from '../../records/record/runs';
import { saved_somewhere } from '../../records/record-ids';
import type { RecordId } from '../../records/types';
import { is_kept, screens_of } from '../../session/open-screens/in-sight';
import { in_background } from '../../session/requests/background';
import { is_session_over } from '../../session/session-owner';
import { read_record, reload_behind } from './reload';
import type { Screen } from './screen';

/*
 * What is read after a press. Whoever has work done on the server calls `show_work`, such as the save before an action and
 * the action itself. When no action is running on the records any more, each screen that may show the work is read once.
 * Long actions are not waited for.
 */

/** Milliseconds. Printing a record or working on it may take minutes. Work that was done before is shown meanwhile. */
const longest_action = 2000;

/** Milliseconds. If a record can't be read for so long after an action, its buttons can be pressed again. */
const patience = 15_000;

/** The latest reads, and when they began, by what was read: a screen, or the record around an embedded list. */
const reads = new WeakMap<object, { began: number; done: Promise<void> }>();

/** Runs `read`, or shares the one that has begun after the moment `since`. */
function read_once(what: object, since: number, read: () => Promise<void>): Promise<void> {
  const former = reads.get(what);
  if (former && former.began > since) return former.done;
  const reading = { began: next_moment(), done: read() };
  reads.set(what, reading);
  return reading.done;
}

/** Runs `read`, unless a load has begun after the moment `since`. An embedded list is read with its record. */
function read_screen(screen: Screen, since: number, read: () => Promise<void>): Promise<void> {
  const { latest } = screen.data.loads;
  const is_read = (latest && latest.began > since) || (!screen.single_record && !!list_around(screen));
  return read_once(screen, since, () => (is_read ? when(() => !screen.data.loading) : read()));
}
/** Reads a screen after a press. Unsaved edits stay. */
const read_again = (screen: Screen, since: number) =>
  read_screen(screen, since, () => screen.reload_behind(since));

/** Reads all that the screen shows, because any of it may have changed. Unsaved edits stay. */
const read_whole = (screen: Screen, since = next_moment()) =>
  read_screen(screen, since, () => reload_behind(screen, since));

/** Reads the record around an embedded list again, and all its lists. */
export async function read_record_around(screen: Screen, since = next_moment()): Promise<void> {
  const { field_instance, parent } = screen;
  const record = field_instance && parent && parent.active_record;
  if (!record) return;
  await read_once(field_instance, since, () => {
    in_background(list_around(screen)?.reload(record, true));
    return read_record(parent, since, field_instance);
  });
}

export async function show_work(
  screen: Screen,
  records: readonly Record[],
  in_place: boolean,
  by: readonly Pressed[] = at_work_on(screen, records),
): Promise<void> {
  // After a refusal, the same button can be pressed again at once.
  in_background(note_work(screen, records, in_place ? [] : by));
  const since = next_moment();
  await at_most(longest_action, actions_ended(screen, records));
  await read_all(screen, records, in_place, since);
}

async function read_all(
  screen: Screen,
  records: readonly Record[],
  in_place: boolean,
  since: number,
): Promise<void> {
  if (is_session_over(screen)) return;
  read_others(screen, records, since);
  // The action may have closed its dialog.
  if (is_kept(screen)) await (in_place ? screen.reload_field_childs() : read_again(screen, since));
}

/**
 * Reads the other screens that may show what was done: the record around a list, and all in sight that have the same model,
 * or several. These are the list under a dialog, the other tiles of a dashboard, and the list to which the user has gone
 * meanwhile. Otherwise users think that a new record is missing, and enter it again.
 */
function read_others(screen: Screen, records: readonly Record[], since: number) {
  /** The records that have changed, by model. */
  const changed = new Map([[screen.model, latest_records(records)]]);
  const seen = new Set([screen]);
  for (const inner of seen) {
    const { field_instance, parent } = inner;
    // A script may have made a screen its own ancestor. `seen` then ends the loop.
    if (parent) seen.add(parent);
    if (parent && field_instance) {
      changed.set(parent.model, parent.active_record ? [parent.active_record] : []);
      in_background(read_record_around(inner, since));
      continue;
    }
    const shown = parent ? (parent.tiles ? screens_of(parent.tiles) : [parent]) : lists_instead_of(inner);
    for (const other of shown) {
      const own = changed.get(other.model);
      const may_show = own || other.data_origin === 'model_mixin';
      // Skip screens without a search so far: they stay empty.
      if (other === inner || !may_show || !other.running_search || !is_kept(other)) continue;
      const { acted_on, data } = other;
      // The user knows that the rows of other pages are out of sight.
      runInAction(() => {
        for (const { id } of own ?? [])
          if (!data.pagination_enabled || data.get_record_by_id(id)) acted_on.add({ id, by: [] });
      });
      in_background(read_again(other, since));
    }
  }
}

export async function reload_root_screen(screen: Screen): Promise<void> {
  if (screen.parent) in_background(screen.parent.reload_root_screen());
  else await read_whole(screen);
}

export async function reload_parent({ parent }: Screen): Promise<void> {
  if (!parent) return;
  // If the parent is the list of a record, the totals of that record may have changed with its rows.
  in_background(read_record_around(parent));
  await read_whole(parent);
}

export async function reload_after_workflow(screen: Screen): Promise<void> {
  const since = next_moment();
  await read_record_around(screen, since);
  read_others(screen, [], since);
  await read_whole(screen, since);
}

/** What the user sees if they have left this main screen. */
function lists_instead_of(screen: Screen): Screen[] {
  const group = screen.connection.main_screen_group;
  const shown = group && group.active_screen;
  if (!shown || shown === screen) return [];
  return [shown, ...screens_of(shown.tiles)].filter(({ single_record }) => !single_record);
}

/** The records of an action by screen: its own ones, and the rows that the dialogs around it were opened for. */
function* records_around(screen: Screen, records: readonly Record[]): Generator<[Screen, Set<RecordId>]> {
  const seen = new Set([screen]);
  let own: readonly Record[] | undefined = records;
  for (const each of seen) {
    if (own?.length) yield [each, new Set(latest_records(own).map(({ id }) => id))];
    own = each.opened_for;
    if (each.parent) seen.add(each.parent);
  }
}

/**
 * Notes what was done in all lists and forms that show the records. The records may lie elsewhere now, so the next load of
 * their list removes and deselects those that no longer belong there. Until then, the buttons in `by` are busy.
 */
async function note_work(screen: Screen, records: readonly Record[], by: readonly Pressed[]) {
  const noted = [...records_around(screen, records)].map(([{ acted_on, data, model }, ids]) => {
    // Unsaved records and the form of another model behind a dialog aren't read again, so their buttons don't wait.
    const is_read = (id: RecordId) => model === screen.model && saved_somewhere(id);
    // The user knows that the rows of other pages are out of sight.
    const works = data.records
      .filter(({ id }) => ids.has(id))
      .map(({ id }) => ({ id, by: is_read(id) ? by : [] }));
    runInAction(() => {
      for (const work of works) acted_on.add(work);
    });
    return { acted_on, works };
  });
  if (!by.length) return;
  const is_shown = () => noted.every(({ acted_on, works }) => !works.some(work => acted_on.has(work)));
  await at_most(patience, when(is_shown));
  runInAction(() => {
    for (const { acted_on, works } of noted)
      for (const work of works) if (acted_on.delete(work)) acted_on.add({ ...work, by: [] });
  });
}

/** Call this when an action on these records has succeeded. The next action is meant for others. */
export function deselect_done(screen: Screen, records: readonly Record[]): void {
  for (const [{ data }, ids] of records_around(screen, records)) data.deselect(({ id }) => ids.has(id));
}
