import type { Connection } from '../connection/connection';
import { begin_in_session, is_session_over } from '../session-owner';
import type { RequestArgs } from '../types';
import type { Shape } from './reading';

/** Set while `use` runs. */
let at_hand: Ahead | undefined;

/** What an answer depends on, as text. */
const key_of = (setting: string, path: string, args: RequestArgs) => JSON.stringify([setting, path, args]);

/**
 * Sends reads before the code that needs them can run. On a slow line, users would otherwise wait for one request after
 * the other.
 *
 *     const ahead = new Ahead(connection);
 *     ahead.read('/view/fields', args, are_fields, true);
 *     const view = await connection.ensureRouteDefinition(id);
 *     ahead.use(() => group.addScreen(view)); // asks for the same fields
 *
 * An equal `ask` that begins within `use` sends no request. It takes over the answer or the failure, and handles it like
 * its own. Answers that no `ask` has taken over by then are forgotten.
 */
export class Ahead {
  private readonly answers = new Map<string, Promise<unknown>>();
  private readonly abort = new AbortController();

  constructor(
    readonly connection: Connection,
    /** The values to send as the user context while that is still being loaded, as text. */
    private readonly context?: string,
  ) {
    begin_in_session(this);
  }

  read(path: string, args: RequestArgs, fits: Shape<unknown>, cached = false) {
    const { connection, context, abort } = this;
    if (connection.offline_mode) return;
    const setting = context ?? setting_now(connection);
    // A screen must not begin with an answer from before its opening, so this doesn't use a cached one.
    const options = { fits, context, silent: true, reset_cache: true };
    const answer = connection.dispatch('GET', path, { ...args }, false, cached, false, abort, options);
    // A failure only counts for the `ask` that takes it over.
    answer.catch(() => {});
    this.answers.set(key_of(setting, path, args), answer);
  }

  /** Runs something that asks for the answers. Works once, because later they would be outdated. */
  use<T>(run: () => T): T {
    at_hand = this;
    try {
      return run();
    } finally {
      at_hand = undefined;
      this.answers.clear();
    }
  }

  /** Cancels what is still on its way. */
  end() {
    this.abort.abort();
  }

  take(path: string, args: RequestArgs): Promise<unknown> | undefined {
    const { connection } = this;
    // Without a network, the device answers at once.
    if (!this.answers.size || connection.offline_mode || is_session_over(this)) return undefined;
    const key = key_of(setting_now(connection), path, args);
    const answer = this.answers.get(key);
    this.answers.delete(key);
    return answer;
  }
}

const setting_now = ({ user_context }: Connection) =>
  user_context ? JSON.stringify(user_context.sent_values) : '';

/** The answer to an equal request that was sent ahead, if there is one. */
export const sent_ahead = (path: string, args: RequestArgs) => at_hand?.take(path, args);
