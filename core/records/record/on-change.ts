import type { Json } from '../../expr/types';
import { failedAtNetwork } from '../../session/answers';
import { tellNetworkFailure } from '../../session/network-failure';
import type { RecordValues } from '../types';
import type { Record } from './record';

export interface PendingRequest {
  abort: AbortController;
  names: string[];
  silent: boolean;
  /** What the user edits after this point is newer than the answer. */
  edits_at: number;
}

/** A newer request takes over the names of the open one, whose answer is then ignored. */
export async function server_on_change(record: Record, names: string[], silent: boolean): Promise<void> {
  const { screen, work } = record;
  if (!screen?.connection) return;
  const open = work.on_change;
  open?.abort.abort();
  const request: PendingRequest = {
    abort: new AbortController(),
    names: open ? [...new Set([...open.names, ...names])] : names,
    silent: silent && (open?.silent ?? true),
    edits_at: work.edits.position,
  };
  work.on_change = request;

  const body = { view_id: screen.id, values: record.get_all_values(), changed_fields: request.names };
  const answer: Json = await screen.connection
    .dispatch('POST', '/data/on_change', body, false, false, false, request.abort, { silent: request.silent })
    .catch(() => undefined);
  if (work.on_change !== request) return;
  work.on_change = undefined;
  if (!answer) return;
  if (!answer.error) {
    record.apply_server_on_change(work.edits.without_later(answer, request.edits_at));
  } else if (request.silent) {
    return;
  } else if (failedAtNetwork(answer)) {
    tellNetworkFailure(screen.connection, answer);
  } else {
    screen.notifications.addSnack({ message: answer.error, level: 'error', timeout: 5000 });
  }
}

export function apply_answer(record: Record, answer: RecordValues) {
  record.store(answer);
  const writable = Object.keys(answer).filter(name => {
    const field = record.get_field(name);
    return field && !field.readonly;
  });
  record.mark_changed(writable);
}
