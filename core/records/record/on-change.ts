import { Failure, is_lost, tell_failure } from '../../session/failures';
import { object_with } from '../../session/reading';
import { write } from '../../session/writing';
import type { RecordValues } from '../types';
import type { Record } from './record';

const is_row = object_with<RecordValues>({});

/** How long a save may take, and what it waits for, in milliseconds: as long as gateways wait as well. */
export const save_patience = 60_000;

export interface PendingRequest {
  names: string[];
  silent: boolean;
  /** What the user edits after this point is newer than the answer. */
  edits_at: number;
  /** A save waits for it: what the user sees is what must be stored. */
  done: Promise<void>;
}

/** A newer request takes over the names of the open one, whose answer is then ignored. */
export async function server_on_change(record: Record, names: string[], silent: boolean): Promise<void> {
  const { work } = record;
  const open = work.on_change;
  const request: PendingRequest = {
    names: open ? [...new Set([...open.names, ...names])] : names,
    silent: silent && (open?.silent ?? true),
    edits_at: work.edits.position,
    done: Promise.resolve(),
  };
  work.on_change = request;
  request.done = ask(record, request);
  await request.done;
}

async function ask(record: Record, request: PendingRequest): Promise<void> {
  const { screen, work } = record;
  const values = record.get_all_values();
  const body = { view_id: screen.id, values, changed_fields: request.names };
  const { silent } = request;
  const options = { silent, if_lost: 'caller', patience: save_patience } as const;
  const answer = await write(screen, 'POST', '/data/on_change', body, is_row, options);
  if (work.on_change !== request) return;
  work.on_change = undefined;
  if (!(answer instanceof Failure))
    record.apply_server_on_change(work.edits.without_later(answer, request.edits_at), values);
  // Offline nobody expects it, and saving works on the device.
  else if (is_lost(answer) && !silent && !screen.connection.offline_mode) tell_failure(screen, 'repeat');
}

/** Until no script runs and no request is open: a newer one may have taken over. */
export async function answered(record: Record): Promise<void> {
  const { work } = record;
  while (work.scripts || work.on_change) await (work.scripts ?? work.on_change?.done);
}

/** A script that saves the record itself would wait for its own end. */
const longest_wait = 3000;

export function note_script({ work }: Record, running: Promise<unknown>) {
  let timer: ReturnType<typeof setTimeout>;
  const too_long = new Promise(resolve => {
    timer = setTimeout(resolve, longest_wait);
  });
  const scripts = Promise.race([Promise.all([work.scripts, running]), too_long]).finally(() => {
    clearTimeout(timer);
    if (work.scripts === scripts) work.scripts = undefined;
  });
  work.scripts = scripts;
}

/**
 * Another record takes this one's place, and its values: the answer is for that one too. A save of this one may
 * be waiting for its own.
 */
export function hand_over(record: Record, heir: Record) {
  const open = record.work.on_change;
  if (open) void server_on_change(heir, open.names, open.silent);
}

export function apply_answer(record: Record, answer: RecordValues) {
  record.store(answer);
  const writable = Object.keys(answer).filter(name => {
    const field = record.get_field(name);
    return field && !field.readonly;
  });
  record.mark_changed(writable);
  record.work.edits.note_answer(Object.keys(answer));
}
