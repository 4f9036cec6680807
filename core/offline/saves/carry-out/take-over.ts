import { runInAction } from 'mobx';
import type { Record } from '../../../records/record/record';
import type { RecordId, RecordValues } from '../../../records/types';
import type { Screen } from '../../../screens/screen/screen';
import { screens_of, screens_within } from '../../../session/open-screens/in-sight';
import type { ScreenGroup } from '../../../session/open-screens/screen-group';
import { bare_id } from '../../../session/requests/answers';
import { in_background } from '../../../session/requests/background';
import { is_lasting, with_ids } from '../lasting-ids';
import type { PendingWork } from '../pending';

/**
 * Gives the server's ids to open records made offline, also in links and searches. These records, and those with copies
 * in `sent`, are read again, because the server may have changed them, such as their totals. Typed changes stay.
 */
export function take_over_sent(
  screens: readonly Screen[],
  pending: PendingWork,
  sent: ReadonlySet<string> = new Set(),
) {
  const { created } = pending;
  if (!created.size && !sent.size) return;
  const is_sent = ({ id, screen }: Record) => created.has(id) || sent.has(`${screen.model}:${id}`);
  for (const screen of screens) {
    runInAction(() => {
      const search = JSON.stringify(screen.current_search);
      if (search.includes('-')) {
        const current = with_ids(screen.current_search, created) as typeof screen.current_search;
        if (JSON.stringify(current) === search) return;
        screen.current_search = current;
        // The server didn't know the record yet when this screen searched for it.
        if (!screen.data.records.length) in_background(screen.do_search());
      }
    });
    const { data, field_instance: list } = screen;
    const records = data.records.filter(record => {
      follow_links(record, created);
      return is_sent(record) || (list && is_lasting(record.id) && !pending.origin_of(record.id));
    });
    runInAction(() => {
      for (const record of records) take_over(record, created.get(record.id));
    });
    // The server may have changed the rows, and added some of its own.
    if (list && 'list_screen' in list && list.list_screen === screen) {
      const owner = list.current_record;
      if (owner && (records.length || is_sent(owner))) in_background(list.reload(owner, true));
    } else if (records.length > 1) in_background(data.reload_rows(records));
    else for (const record of records) in_background(record.reload_values({ keep_changes: true }));
    take_over_sent(screens_within(screen), pending, sent);
  }
}

export interface Discarded {
  model: string;
  id: RecordId;
  /** The values as they were sent. */
  values: RecordValues;
}

/** After a change was discarded: removes a record that was never created, and reloads others from the server. */
export async function take_back_discarded(screens: readonly Screen[], discarded: Discarded): Promise<void> {
  const { model, id, values } = discarded;
  for (const screen of screens) {
    const shown = screen.model === model ? screen.loaded_records.filter(record => record.id === id) : [];
    if (is_lasting(id)) take_out(screen, shown);
    else
      for (const record of shown) {
        // Changes typed after the discarded save stay.
        const is_sent = (name: string) =>
          JSON.stringify(record.get_value(name)) === JSON.stringify(values[name]);
        const kept = Object.entries(record._changed).filter(([name]) => !(name in values && is_sent(name)));
        record._changed = Object.fromEntries(kept);
        await record.reload_values({ keep_changes: true });
      }
    await take_back_discarded(screens_within(screen), discarded);
  }
}

function take_out(screen: Screen, records: readonly Record[]) {
  if (!records.length) return;
  runInAction(() => {
    for (const record of records) screen.group_of(record).removeStored([record]);
    if (!screen.single_record) return;
    // The search that has led to the record finds nothing now.
    screen.current_search = [];
    screen.data.setChanged(false);
    screen.set_active_record(screen.data.addRecord());
  });
}

/** Works out again whether open forms are read-only. */
export function update_states(screens: readonly Screen[]) {
  for (const screen of screens) {
    if (screen.active_record) screen.apply_view_states(screen.active_record);
    update_states(screens_within(screen));
  }
}

/**
 * Loads what open forms have shown from the device: the fields that depend on their record, and complete records where the
 * device has a partial copy. Typed changes stay.
 */
export function complete_open_forms(group: ScreenGroup | false) {
  for (const screen of screens_of(group)) {
    const { active_record: record, single_record, fields, modal_childs } = screen;
    in_background(screen.on_set_active_record(record));
    if (single_record && record && fields.some(field => field.is_unread(record)))
      in_background(record.reload_values({ keep_changes: true }));
    complete_open_forms(modal_childs);
  }
}

function follow_links(record: Record, created: ReadonlyMap<number, number>) {
  const links = Object.entries(record._values).filter(
    ([name, value]) => name !== 'id' && is_lasting(bare_id(value)),
  );
  const known = links.map(([name, value]) => [name, with_ids(value, created)]);
  if (known.length) runInAction(() => record.store(Object.fromEntries(known)));
}

/** A row of a list has no id if the server has merged it with another one. It leaves the list with the next read. */
function take_over(record: Record, id: number | undefined) {
  if (!id) return;
  const group = record.screen.group_of(record);
  // The list may have read the stored row already.
  const twin = group.get_record_by_id(id);
  if (twin) group.records = group.records.filter(each => each !== twin);
  record.id = id;
  record.store({ id });
  // The server describes the questions of a questionnaire only for records that it knows.
  const { screen } = record;
  if (screen.active_record === record) in_background(screen.on_set_active_record(record));
}
