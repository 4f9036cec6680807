import { runInAction } from 'mobx';
import type { Clause } from '../../expr/types';
import { Unreachable } from '../../session/answers';
import { Failure } from '../../session/failures';
import { read_apart } from '../group/apart';
import type { LoadOptions, RecordValues } from '../types';
import { next_moment } from './edits';
import { drop_requests } from './on-change';
import type { Record } from './record';
import { names_to_save } from './values';

/** The record as the server holds it: nothing when it is gone. */
export async function read_row(
  record: Record,
  options?: LoadOptions,
): Promise<RecordValues | undefined | Failure> {
  const { group, screen } = record;
  if (!group) return undefined;
  const mixed = screen.data_origin === 'model_mixin';
  const search: Clause[] = mixed
    ? [
        ['real_id', '=', record.get_value('real_id')],
        ['model', '=', record.get_value('model')],
      ]
    : [['id', '=', record.id]];
  return read_apart(group, search, options);
}

/** Rejects when the server can't be reached. */
export async function reload_values(record: Record, keep_changes: boolean): Promise<Record> {
  const { edits } = record.work;
  const asked_at = next_moment();
  const row = await read_row(record);
  if (row instanceof Failure && row.kind === 'unreachable') throw new Unreachable('The record was not read');
  if (!row || row instanceof Failure) return record;
  runInAction(() => {
    record.note_source(row);
    if (!keep_changes) {
      const newer = Object.keys(record._changed).filter(name => edits.edit_of(name) > asked_at);
      record._changed = Object.fromEntries(newer.map(name => [name, true as const]));
    }
    const kept = names_to_save(record);
    const wanted = Object.entries(row).filter(([name]) => !kept.includes(name.replace(/\.$/, '')));
    record.store(Object.fromEntries(wanted));
    if (!keep_changes) {
      const names = wanted.map(([name]) => name);
      edits.note_answer(names, asked_at);
      drop_requests(record, asked_at);
    }
    if ('record_status' in row || 'record_context' in row) record.set_record_status();
    record.run_on_change_callbacks(Object.keys(row));
  });
  return record;
}
