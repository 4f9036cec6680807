/*
 * Finds out how a linked record can be opened, then opens it by that route or warns the user. The
 * model name leads through a cache of promises on the screen to the server's answer, whose mode
 * picks the route. A refusal counts as a lasting answer, while a lost request is an error that
 * must not stay in the cache.
 */
import { frozen } from '../../expr/common/data';
import type { Domain } from '../../expr/types';
import type { ReferenceTarget } from '../../fields/services';
import { execute_with } from '../../records/action/execute';
import { open_server_link } from '../../records/action/external-link';
import type { Record } from '../../records/record/record';
import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import { Failure } from '../../session/requests/failures';
import { object_with, or_null } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { this_session } from '../../session/session-owner';
import type { ViewId } from '../types';
import type { Screen } from './screen';

/**
 * Several callers receive this same object, so it is frozen.
 */
const nowhere: ReferenceTarget = frozen({ mode: 'none', view_id: null });
const is_target = or_null(object_with<ReferenceTarget>({}));

/** Asks the server how records of a model are opened. Rejects if the response is lost. */
export async function fetchReferenceTarget(
  connection: Connection,
  model: string | null | undefined,
  open_in_lims: unknown = false,
): Promise<ReferenceTarget> {
  if (!model) return nowhere;
  const path = '/data/reference_go_resolve';
  const body = { model, open_in_lims };
  const answer = await write(this_session(connection), 'POST', path, body, is_target, { if_lost: 'caller' });
  // If the server names no mode, the records can't be opened.
  if (!(answer instanceof Failure)) return answer?.mode ? answer : nowhere;
  // Throwing makes the cache drop its entry, so a later call asks again. A refusal falls through
  // to `nowhere` and stays cached.
  if (answer.kind !== 'refused') throw new Error('The server could not be asked');
  return nowhere;
}

/** Opens a record in a dialog. */
export function openReferenceModal(
  screen: Screen,
  records: readonly Record[] | null | undefined,
  view_id: ViewId,
  id: unknown,
): Promise<unknown> {
  // Text ids work too: '42' gives the condition id = 42. An id that doesn't start with a number
  // gives an empty domain instead of a comparison with NaN.
  const wanted = Number.parseInt(String(id), 10);
  const extra: Domain = Number.isNaN(wanted) ? [] : [['id', '=', wanted]];
  return execute_with(screen._modal_action(view_id), records ?? [], extra);
}

/** Opens a record in the server's own web client. */
export const openSaoReference = (
  screen: Screen,
  model: string | null,
  id: unknown,
): Promise<string | false> => open_server_link(screen, '/data/reference_go_sao', { model, id });

/** How records of a model are opened. The answer is cached, failures are not. */
export function resolve_reference_target(screen: Screen, model?: string | null): Promise<ReferenceTarget> {
  if (!model) return Promise.resolve(nowhere);
  const { reference_targets: known } = screen;
  let target = known.get(model);
  if (!target) {
    target = fetchReferenceTarget(screen.connection, model);
    // Stored before it settles, so that calls made meanwhile share one request.
    known.set(model, target);
    target.catch(() => known.delete(model));
  }
  // The cached promise itself may reject, but callers get `nowhere` instead.
  return target.catch(() => nowhere);
}

export async function open_record_reference(screen: Screen, model: string, id: unknown): Promise<unknown> {
  const wanted = Number.parseInt(String(id), 10);
  // NaN, 0 and negative ids all fail the comparison and return false without a message.
  if (!model || !(wanted > 0)) return false;
  const { mode, view_id } = await resolve_reference_target(screen, model);
  if (mode === 'sao') return openSaoReference(screen, model, wanted);
  // A modal answer without a view_id ends in the warning below, like an unknown mode.
  if (mode === 'modal' && view_id) return openReferenceModal(screen, [], view_id, wanted);
  const message = translated(screen.connection.locale, 'This record cannot be opened from here.');
  screen.notifications.addSnack({ message, level: 'warning' });
  return false;
}
