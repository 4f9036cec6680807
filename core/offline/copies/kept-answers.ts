import { environment } from '../../expr/environment';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import { ask } from '../../session/requests/reading';
import type { OfflineArgs } from '../../session/services';
import { type Documents, read_document } from '../documents';

/** Paths whose last good answer is stored, because screens need it offline. */
const kept =
  /^\/app\/v1\/(view\/definition|user\/context|user\/context_view|user\/menu|view\/default_values|public\/lang\/.*|icon\/.*)$/;

const key_of = (path: string, args: OfflineArgs | null | undefined) =>
  `answers:${path}${args?.view_id ? `?${args.view_id}` : ''}`;

export class KeptAnswers {
  /** What was written since the start, as text. Most answers never change, and need no second write. */
  private readonly known = new Map<string, string>();

  constructor(private readonly db: () => Documents) {}

  async get(path: string, args: OfflineArgs | null | undefined): Promise<unknown> {
    if (!kept.test(path)) return undefined;
    return (await read_document(this.db(), key_of(path, args))).answer;
  }

  async keep(path: string, args: OfflineArgs | null | undefined, answer: unknown): Promise<void> {
    if (!kept.test(path) || !answer || (is_object(answer) && answer.error)) return;
    const _id = key_of(path, args);
    const text = JSON.stringify(answer);
    if (this.known.get(_id) === text) return;
    this.known.set(_id, text);
    try {
      const former = await read_document(this.db(), _id);
      if (JSON.stringify(former.answer) !== text)
        await this.db().put({ ...former, _id, no_sync_: true, answer });
    } catch (error) {
      // The answer isn't stored, so the next one must be written even if it is the same.
      this.known.delete(_id);
      throw error;
    }
  }

  /** Repeats the requests that a session sends before its store is open. The next start may be without a network. */
  async load_first_answers(connection: Connection): Promise<void> {
    const args = { environment: environment() };
    const terms = `/public/lang/${encodeURIComponent(connection.locale.lang)}/terms`;
    for (const path of ['/user/context_view', terms])
      await connection.dispatch('GET', path, { ...args }, false, true).catch(() => false);
  }

  /** Loads the views that were not opened yet, and the defaults of their new records, so that they open offline too. */
  async load_definitions(connection: Connection): Promise<void> {
    for (const route of connection.offline_routes) {
      if (route.__manifest) await connection.ensureRouteDefinition(route.id).catch(() => false);
      const args = { view_id: route.id, search: {}, order: [], pivot_values: [] };
      // Once, because some servers use up a number for each new record that they are asked for.
      if (route.type === 'form' && !(await this.get('/app/v1/view/default_values', { view_id: route.id })))
        await ask(connection, '/view/default_values', args, Array.isArray);
    }
  }
}
