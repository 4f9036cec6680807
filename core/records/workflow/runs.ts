import type { Screen } from '../../screens/screen/screen';
import { isRecord, succeeded } from '../../session/answers';
import { Failure } from '../../session/failures';
import { translated } from '../../session/translated';
import type { RequestArgs } from '../../session/types';
import { write } from '../../session/writing';
import { apply_refusal, current_records, map_new_records } from '../action/change-data';
import { save_with_parent } from '../action/embedded-rows';
import { is_outcome, look_for_outcome } from '../action/lost-run';
import { saved_parent } from '../parent';
import { has_changes } from '../record/edits';
import { Record } from '../record/record';
import type { RecordId } from '../types';
import { asked_step } from './human-input';
import { handle_workflow_waiting, unwrap_waiting } from './waits';

export interface RunOptions {
  /** One run over all records together. Nothing is saved first. */
  as_set?: boolean;
}

/** The records after the run; false when it failed; nothing when it asks a person for input. */
export async function run_workflow(
  screen: Screen,
  workflow_id: number | string,
  given: Record | readonly Record[],
  { as_set = false }: RunOptions,
): Promise<readonly Record[] | false | undefined> {
  screen.set_processing(true);
  try {
    const records = await prepare(screen, given instanceof Record ? [given] : given, as_set);
    if (!records) return false;
    const body = run_body(screen, workflow_id, records, as_set);
    for (const record of records) record.note_sent(true);
    const answer = await write(screen, 'POST', `/workflow/${workflow_id}/run`, body, is_outcome, {
      if_lost: 'caller',
    });
    if (!answer) return false;
    if (answer instanceof Failure) {
      look_for_outcome(screen, answer);
      apply_refusal(records, answer);
      return false;
    }

    const { body: result, waiting } = unwrap_waiting(answer);
    handle_workflow_waiting(screen, waiting);
    const next = asked_step(result);
    if (next) {
      screen.set_processing(false);
      await screen.open_human_input(next);
      return undefined;
    }
    const replaced = as_set ? records : replace_records(screen, records, result);
    await screen.reload_after_workflow();
    return replaced;
  } finally {
    screen.set_processing(false);
  }
}

function replace_records(screen: Screen, records: readonly Record[], result: unknown): Record[] {
  const answers = Object.entries(isRecord(result) ? result : {}).map(([id, values]) => ({ [id]: values }));
  return map_new_records(screen, records, answers);
}

/** Saves what the run works on. False when that was refused. */
async function prepare(
  screen: Screen,
  given: readonly Record[],
  as_set: boolean,
): Promise<readonly Record[] | false> {
  const embedded = await save_with_parent(screen, given);
  if (!embedded) return false;
  const records = await leaf_records(current_records(embedded));
  if (as_set) return records;
  // Rows that went with their parent are on the server already.
  const unsaved = screen.field_instance
    ? records.filter(record => record.id <= 0 || has_changes(record))
    : records;
  if (!unsaved.length) return records;
  const save = screen.default_save_action;
  if (!save) return unsaved.map(record => record.validate()).includes(false) ? false : records;
  const saved = await save.executeCreateUpdate(unsaved);
  return succeeded(saved) && current_records(records);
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
    ...saved_parent(screen),
  };
}

/** Shows what a background step has changed. Unsaved edits stay, and so do locks that still hold. */
export async function reload_result(screen: Screen): Promise<void> {
  await screen.reload_after_workflow();
  const record = screen.single_record && screen.active_record;
  if (record) screen._apply_workflow_lock(record.id);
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
