import type { Database } from '../../offline/database';
import type { OfflineRequest } from '../services';
import type { RequestArgs } from '../types';

/** A request that the device can't carry out by itself. The user is told why. */
export class NotOffline extends Error {
  constructor(
    /** The message before translation. "{name}" stands for the detail. */
    readonly source: string,
    readonly detail = '',
  ) {
    super(source.replace('{name}', () => detail));
  }
}

/** The records of a model are on the server alone. */
export class NoModel extends Error {
  constructor(name: unknown) {
    super(`The Model ${name} is not defined or not available for offline use`);
  }
}

/**
 * Answers a request from the device's store. Undefined for a read that the device can't answer. A write that the
 * device can't take fails as it does without a network.
 */
export async function answer_offline(store: Database, request: OfflineRequest): Promise<unknown> {
  const reads = request.type === 'GET';
  try {
    const answer = await store.dispatch(request);
    return answer === undefined && !reads ? { error: 'retry' } : answer;
  } catch (error) {
    if (error instanceof NotOffline) {
      store.say(error.source, 'error', { name: error.detail });
      return false;
    }
    if (reads) throw error;
    if (error instanceof NoModel) return { error: 'retry' };
    console.error('A write could not be kept on the device', error);
    store.say('This could not be stored on the device. Your changes are still here.', 'error');
    return false;
  }
}

const descriptions = /\/app\/v1\/(user\/(context|menu)|view\/(definition|fields|actions)|theme\/host_theme)$/;

/**
 * Answers requests for views and menus from the device when the server can't be reached. Not for records: as long as
 * the app isn't offline, users would take old records for current ones.
 */
export async function described_offline(
  store: Database,
  request: OfflineRequest,
  error: unknown,
): Promise<unknown> {
  // The menu is only loaded again in case it has changed. The last one is shown already.
  const is_shown = request.path.endsWith('/user/menu') && store.connection.routes.length > 0;
  const answer =
    !is_shown && descriptions.test(request.path) && (await store.dispatch(request).catch(() => undefined));
  if (!answer || !Object.keys(answer).length) throw error;
  return answer;
}

/**
 * Updates the device's copies in the background with an answer of the server. They belong to the user who sent the
 * request, even if another one has signed in since.
 */
export function mirrored(
  store: Database | undefined,
  type: string,
  path: string,
  args: RequestArgs | null | undefined,
  res: unknown,
  asked_at?: number,
): unknown {
  store
    ?.mirrorAction({ type, path, original_args: args, res, asked_at })
    .catch(error => console.error('An answer could not be kept on the device', error));
  return res;
}
