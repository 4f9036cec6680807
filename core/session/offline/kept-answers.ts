import { environment } from '../../expr/environment';
import { is_object } from '../answers';
import type { Connection } from '../connection/connection';
import type { OfflineArgs } from '../services';
import { type Documents, read_document } from './documents';

/** What screens also ask for and the synchronised structure does not hold: the last good answer does. */
const kept =
  /^\/app\/v1\/(view\/definition|user\/context|user\/context_view|user\/menu|public\/lang\/.*|icon\/.*)$/;

const key_of = (path: string, args: OfflineArgs | null | undefined) =>
  `answers:${path}${args?.view_id ? `?${args.view_id}` : ''}`;

export class KeptAnswers {
  /** Written or read since the start, as text: most answers never change. */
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
      // The next one is stored, though it says the same.
      this.known.delete(_id);
      throw error;
    }
  }

  /** What a session asks before its store is open. The next one may begin without network. */
  async load_first_answers(connection: Connection): Promise<void> {
    const args = { environment: environment() };
    const terms = `/public/lang/${encodeURIComponent(connection.locale.lang)}/terms`;
    for (const path of ['/user/context_view', terms])
      await connection.dispatch('GET', path, { ...args }, false, true).catch(() => false);
  }

  /** A view that nobody opened yet must open offline all the same. */
  async load_definitions(connection: Connection): Promise<void> {
    for (const route of connection.offline_routes) {
      if (route.__manifest) await connection.ensureRouteDefinition(route.id).catch(() => false);
    }
  }
}
