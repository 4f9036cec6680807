/*
 * Keeps a user's saved servers on the device, as one JSON list with the latest change first. The
 * functions accept unknown input, clean it and return new lists without touching the old ones.
 * `ServerFavoritesStore` reads the list, applies one of these functions and writes the whole
 * result back. The normalized address identifies an entry throughout, so lookups and duplicates
 * depend on `normalizeUrl`.
 */
import { is_object } from '../requests/answers';
import type { NativeStore } from '../storage';

export const SERVER_FAVORITES_STORAGE_KEY = 'brimora_server_favorites';
export const MAX_SERVER_FAVORITES = 20;

export interface ServerFavorite {
  url: string;
  label: string;
  email: string;
  /** Milliseconds since the epoch; 0 when unknown. */
  last_used_at: number;
}
/**
 * Null and undefined differ for `label` and `email`; see `upsertFavorite`.
 */
type PartialFavorite = { [Key in keyof ServerFavorite]?: ServerFavorite[Key] | null };

export const normalizeText = (value: unknown) => String(value ?? '').trim();
export const normalizeUrl = (value: unknown) => normalizeText(value).replace(/\/$/, '');

/** Host and port of an address. */
export function defaultFavoriteLabel(address: unknown): string {
  const text = String(address ?? '');
  return text.replace(/^[a-z][a-z\d+.-]*:\/\//i, '').split(/[/?#]/)[0] || text;
}

/**
 * Null means that the value is no object or has no address. Other details get defaults: the host
 * as label, an empty e-mail, and 0 for a time that is no finite number.
 */
export function sanitizeFavorite(value: unknown): ServerFavorite | null {
  if (!is_object(value)) return null;
  const url = normalizeUrl(value.url);
  if (!url) return null;
  const last_used_at = Number(value.last_used_at);
  return {
    url,
    label: normalizeText(value.label) || defaultFavoriteLabel(url),
    email: normalizeText(value.email),
    last_used_at: Number.isFinite(last_used_at) ? last_used_at : 0,
  };
}

/** At most one entry for each address, and no more than `MAX_SERVER_FAVORITES`. */
export function sanitizeFavorites(value: unknown): ServerFavorite[] {
  if (!Array.isArray(value)) return [];
  const by_url = new Map<string, ServerFavorite>();
  for (const favorite of value.map(sanitizeFavorite)) {
    // The first entry for an address wins, which is the most recently changed one.
    if (favorite && !by_url.has(favorite.url)) by_url.set(favorite.url, favorite);
  }
  return [...by_url.values()].slice(0, MAX_SERVER_FAVORITES);
}

/**
 * Empty or null text gives an empty list, and so does text that isn't valid JSON.
 */
export function parseFavorites(text: string | null | undefined): ServerFavorite[] {
  try {
    return sanitizeFavorites(JSON.parse(text || '[]'));
  } catch {
    return [];
  }
}

export function findFavorite(list: unknown, address: unknown): ServerFavorite | undefined {
  const url = normalizeUrl(address);
  return url ? sanitizeFavorites(list).find(favorite => favorite.url === url) : undefined;
}

/**
 * A blank address removes nothing, because cleaned entries always have one.
 */
export function removeFavorite(list: unknown, address: unknown): ServerFavorite[] {
  const url = normalizeUrl(address);
  return sanitizeFavorites(list).filter(favorite => favorite.url !== url);
}

/** Puts a server first in the list. Details that aren't given keep their saved values. */
export function upsertFavorite(list: unknown, partial: PartialFavorite): ServerFavorite[] {
  const former = findFavorite(list, partial.url);
  // Undefined keeps the saved label or e-mail, while null or a blank clears it, and a cleared
  // label becomes the host. For the time, null also keeps the saved value.
  const merged = sanitizeFavorite({
    url: partial.url,
    label: partial.label === undefined ? former?.label : partial.label,
    email: partial.email === undefined ? former?.email : partial.email,
    last_used_at: partial.last_used_at ?? former?.last_used_at ?? 0,
  });
  // Without a usable address there is nothing to add, so the list is only cleaned.
  if (!merged) return sanitizeFavorites(list);
  // The old entry is taken out before the new one goes first. In a full list, a new server pushes
  // out the last.
  return [merged, ...removeFavorite(list, merged.url)].slice(0, MAX_SERVER_FAVORITES);
}

/**
 * Moves a known server to the top with a new time. An unknown address isn't added.
 */
export function touchFavorite(list: unknown, address: unknown, time = Date.now()): ServerFavorite[] {
  const favorite = findFavorite(list, address);
  return favorite ? upsertFavorite(list, { url: favorite.url, last_used_at: time }) : sanitizeFavorites(list);
}

/** The saved servers of this device. Wait for one change before you start the next. */
export class ServerFavoritesStore {
  constructor(
    readonly storage: NativeStore,
    readonly key = SERVER_FAVORITES_STORAGE_KEY,
  ) {}

  /**
   * A list that can't be read looks empty here; only `read` tells the two apart.
   */
  async list(): Promise<ServerFavorite[]> {
    return (await this.read()) ?? [];
  }

  /**
   * Undefined means that the store failed, an empty list that nothing usable is saved. `change`
   * depends on this difference.
   */
  private async read(): Promise<ServerFavorite[] | undefined> {
    try {
      return parseFavorites(await this.storage.getItem(this.key));
    } catch {
      return undefined;
    }
  }

  /** If the saved list can't be read now, the change isn't stored, because it would replace the whole list. */
  private async change(edit: (list: ServerFavorite[]) => ServerFavorite[]): Promise<ServerFavorite[]> {
    // A change that starts before this one has saved would read the old list, and its save would
    // undo this one.
    const list = await this.read();
    return list ? this.save(edit(list)) : edit([]);
  }

  /**
   * Returns the cleaned list even if storing fails, so the result doesn't prove that it was saved.
   */
  async save(list: unknown): Promise<ServerFavorite[]> {
    const clean = sanitizeFavorites(list);
    try {
      await this.storage.setItem(this.key, JSON.stringify(clean));
    } catch {
      // The caller can still use the list.
    }
    return clean;
  }

  async add(partial: PartialFavorite): Promise<ServerFavorite[]> {
    return this.change(list => upsertFavorite(list, partial));
  }
  async remove(address: string): Promise<ServerFavorite[]> {
    return this.change(list => removeFavorite(list, address));
  }
  /** Gives a saved server another address. */
  async move(from: string, to: string): Promise<ServerFavorite[]> {
    // `from` must match the normalized address exactly. The entry keeps its position; if `to` is
    // already in the list, `save` keeps whichever comes first.
    return this.change(list => list.map(server => (server.url === from ? { ...server, url: to } : server)));
  }
  async touch(address: string, time?: number): Promise<ServerFavorite[]> {
    return this.change(list => touchFavorite(list, address, time));
  }
  async setEmail(address: string, email: string): Promise<ServerFavorite[]> {
    const list = await this.list();
    const favorite = findFavorite(list, address);
    // The same e-mail causes no write and no move to the top. An unreadable list also ends here,
    // since it arrives empty, so nothing overwrites it.
    if (!favorite || favorite.email === normalizeText(email)) return list;
    return this.save(upsertFavorite(list, { url: address, email }));
  }
  async clear(): Promise<void> {
    try {
      await this.storage.removeItem(this.key);
    } catch {
      // This does no harm, because the next save replaces the list.
    }
  }
}
