import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { in_background } from '../../session/requests/background';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';
import { save_with_parent } from '../action/embedded-rows';
import { run_on_records, save_first } from '../action/run';
import { has_changes } from '../record/edits';
import { Record } from '../record/record';
import { latest_records, replace_named } from '../record/replacing';
import { saved_somewhere } from '../record-ids';
import type { RecordId } from '../types';
import { asked_step } from './asked-step';
import { see_at_press } from './seen';

export interface RunOptions {
  /** Runs once over all records together, as the server has them. Only new records are saved first. */
  as_set?: boolean;
}

/** Returns the records after the run, false if it failed, or undefined if the user has to fill in a form first. */
export async function run_workflow(
  screen: Screen,
  workflow_id: number | string,
  given: Record | readonly Record[],
  { as_set = false }: RunOptions,
): Promise<readonly Record[] | false | undefined> {
  const pressed = given instanceof Record ? [given] : given;
  const note_seen = see_at_press(pressed);
  screen.set_processing(true);
  try {
    const run = await run_on_records(screen, pressed, {
      type: 'workflow',
      path: `/workflow/${workflow_id}/run`,
      body: (records, parent) => ({ ...run_body(screen, workflow_id, records, as_set), ...parent }),
      save: (_screen, records) => save_unsaved(screen, records, as_set),
    });
    if (!run) return false;
    note_seen();
    const { records, result } = run;
    const next = asked_step(result);
    if (next) {
      screen.set_processing(false);
      await screen.open_human_input(next, run.records);
      return undefined;
    }
    const replaced = as_set ? records : replace_named(screen, records, result);
    if (!is_session_over(screen)) await screen.reload_after_workflow();
    return replaced;
  } finally {
    screen.set_processing(false);
  }
}

/** Saves embedded rows with their parent, and replaces the row of a group by the records in the group. */
async function save_around(screen: Screen, given: readonly Record[]): Promise<readonly Record[] | false> {
  const records = await save_with_parent(screen, given);
  return records && leaf_records(latest_records(records));
}

async function save_unsaved(
  screen: Screen,
  given: readonly Record[],
  only_new: boolean,
): Promise<readonly Record[] | false> {
  const records = await save_around(screen, given);
  if (!records) return false;
  // Embedded rows were saved with their parent just now.
  const is_unsaved = (record: Record) =>
    !saved_somewhere(record.id) || (!only_new && (!screen.field_instance || has_changes(record)));
  const unsaved = records.filter(is_unsaved);
  if (!unsaved.length) return records;
  return (await save_first(screen, unsaved)) && latest_records(records);
}

async function leaf_records(records: readonly Record[]): Promise<readonly Record[]> {
  if (!records.some(record => record.grouped_by)) return records;
  const leaves = new Map<RecordId, Record>();
  for (const record of records) {
    for (const leaf of await record.get_leaf_records()) if (!leaves.has(leaf.id)) leaves.set(leaf.id, leaf);
  }
  return [...leaves.values()];
}

function run_body(
  screen: Screen,
  workflow_id: number | string,
  records: readonly Record[],
  as_set: boolean,
): RequestArgs {
  const mixed = screen.data_origin === 'model_mixin';
  return {
    records: records.map(record =>
      mixed
        ? { id: record.get_value('real_id'), model: record.get_value('model'), union_id: record.id }
        : record.id,
    ),
    workflow_id,
    view_id: screen.id,
    trigger_type: 'trigger_button',
    run_as_set: as_set,
  };
}

/** Shows what a background step has changed. Unsaved edits stay, and so do the locks of other steps. */
export async function reload_workflow_result(screen: Screen): Promise<void> {
  await screen.reload_after_workflow();
  const record = screen.single_record && screen.active_record;
  if (record) screen._apply_workflow_lock(record.id);
  if (!screen.single_record) in_background(reload_form_in_sight(screen));
}

/** The user may have opened a record of the list just before the step ended, so the form has old values. */
async function reload_form_in_sight({ connection, model }: Screen) {
  const group = connection.main_screen_group;
  const form = group && group.active_screen;
  if (!form || !form.single_record || form.model !== model) return;
  await form.running_search;
  await form.reload_workflow_result();
}

export async function reload_after_agent(screen: Screen, record_id: RecordId): Promise<boolean> {
  const shown = screen.active_record;
  if (screen.single_record && (!shown || shown.id !== record_id)) return false;
  if (screen.is_dirty) {
    const text = 'The agent may have changed this record. Save or discard your changes to see them.';
    screen.notifications.addSnack({ message: translated(screen.locale, text), level: 'warning' });
    return false;
  }
  await (screen.single_record ? screen.reload_workflow_result() : screen.reload_after_workflow());
  return true;
}
