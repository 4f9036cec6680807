import type { Connection } from '../connection/connection';
import { is_object } from '../requests/answers';
import { Cache } from '../requests/cache';
import { ask_or_reject } from '../requests/reading';

/** The picture as a text, or an object that contains it. */
export type Icon = string | { [name: string]: unknown };

interface IconName {
  id?: number | string;
  key?: string;
}

const is_icon = (answer: unknown): answer is Icon =>
  typeof answer === 'string'
    ? answer !== '' && !/^\s*<(!doctype html|html)/i.test(answer)
    : is_object(answer) && !answer.error && Object.keys(answer).length > 0;

const cache_key = ({ id, key }: IconName) => String(id || key);

/** The icons of the server. A view that draws one shows nothing until the icon arrives, and then redraws. */
export class IconManager {
  readonly cache = new Cache<Icon>();
  readonly pendingRequests = new Map<string, Promise<Icon | null>>();

  constructor(readonly connection: Connection) {}

  /** False when there is no such icon, or when the answer isn't an icon. */
  load_icon({ id, key }: IconName): Promise<Icon | false> {
    const path = id ? `/icon/${id}` : `/icon/by_key/${encodeURIComponent(key ?? '')}`;
    return ask_or_reject(this.connection, path, {}, is_icon);
  }

  async _get_icon(name: IconName): Promise<Icon | null> {
    const key = cache_key(name);
    if (this.connection.status !== true) return null;
    const held = this.cache.get(key);
    if (held) return held;
    const under_way = this.pendingRequests.get(key);
    if (under_way) return under_way;
    const request = this.fetch_icon(name, key);
    this.pendingRequests.set(key, request);
    return request;
  }

  /** Safe to call while drawing: the request starts afterwards. */
  get_icon(name: IconName): Icon | undefined {
    const held = this.cache.get(cache_key(name));
    if (!held) queueMicrotask(() => void this._get_icon(name).catch(() => undefined));
    return held;
  }

  async preload_icons(ids: (number | string)[]): Promise<void> {
    await Promise.all(
      ids.map(id => this._get_icon({ id }).catch(error => console.warn('Preload failed:', id, error))),
    );
  }

  reset_cache() {
    this.cache.clear();
    this.pendingRequests.clear();
  }

  private async fetch_icon(name: IconName, key: string): Promise<Icon | null> {
    try {
      const icon = await this.load_icon(name);
      // After a failure, the next view that draws the icon requests it again.
      return icon ? this.cache.set(key, icon) : null;
    } catch (error) {
      console.warn('Failed to load icon:', key, error);
      throw error;
    } finally {
      this.pendingRequests.delete(key);
    }
  }
}
