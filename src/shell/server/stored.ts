/** What the device stores about servers. */
import {
  LOGIN_INFO_STORAGE_KEY,
  SESSION_STORAGE_KEY,
  ServerFavoritesStore,
  scopedStorageKey,
  serverScopeFromApiPath,
} from '../../../core';
import { storage } from '../../host/storage';
import { normalizeMobileApiBase, validateMobileApiBase } from './address';

export const MOBILE_API_BASE_STORAGE_KEY = 'brimora_mobile_api_base';

export const mobileServerFavorites = new ServerFavoritesStore(storage);

/** The origin of the chosen server. An invalid stored address is removed. */
export async function getStoredMobileApiBase(): Promise<string | undefined> {
  try {
    const stored = await storage.getItem(MOBILE_API_BASE_STORAGE_KEY);
    if (!stored) return;
    const checked = validateMobileApiBase(normalizeMobileApiBase(stored));
    if (checked.ok) return checked.origin;
    await storage.removeItem(MOBILE_API_BASE_STORAGE_KEY);
  } catch {
    // The storage can't be read, so the user chooses a server again.
  }
}

export async function setStoredMobileApiBase(origin: string): Promise<void> {
  await storage.setItem(MOBILE_API_BASE_STORAGE_KEY, origin);
}

export async function clearStoredMobileApiBase(): Promise<void> {
  await storage.removeItem(MOBILE_API_BASE_STORAGE_KEY);
}

/**
 * The address to use for a server after its probe: the HTTPS address, if the given one redirects to it. A user's drafts
 * and unsent files are stored under the address of their sign-in. After a sign-in, the given address therefore stays,
 * and only the requests go over HTTPS.
 */
export async function settled_origin(
  given: string,
  { origin }: { ok: boolean; origin?: string },
): Promise<string> {
  try {
    if (!origin || (await storage.getItem(loginInfoKey(given)))) return given;
  } catch {
    return given; // The device may hold drafts that it can't read now.
  }
  await mobileServerFavorites.move(given, origin);
  return origin;
}

/** Whether the app can start without this server: the last session there has an offline database on the device. */
export async function works_offline(origin: string): Promise<boolean> {
  try {
    const text = await storage.getItem(scopedStorageKey(SESSION_STORAGE_KEY, serverScopeFromApiPath(origin)));
    const session = JSON.parse(text || '{}');
    return Boolean(session?.token && session.couch_db?.enabled);
  } catch {
    return false;
  }
}

export const loginInfoKey = (origin: string) =>
  scopedStorageKey(LOGIN_INFO_STORAGE_KEY, serverScopeFromApiPath(origin));

export async function getStoredLoginEmail(origin: string): Promise<string> {
  if (!origin) return '';
  try {
    const info = JSON.parse((await storage.getItem(loginInfoKey(origin))) || '{}');
    return String(info?.email || '');
  } catch {
    return '';
  }
}

/** Stores the e-mail for the sign-in form, unless an earlier sign-in has stored one. */
export async function seedStoredLoginEmail(origin: string, email?: string): Promise<void> {
  const text = String(email ?? '').trim();
  if (!origin || !text) return;
  try {
    const key = loginInfoKey(origin);
    if (!(await storage.getItem(key))) await storage.setItem(key, JSON.stringify({ email: text }));
  } catch {
    // Not stored: the sign-in form starts empty.
  }
}
