import { environment } from '../expr/environment';
import type { ConnectionInfo } from './types';

export const SESSION_STORAGE_KEY = 'brimora_session';
export const LOGIN_INFO_STORAGE_KEY = 'brimora_login_info';
export const HOST_GLOBAL = '__BRIMORA_HOST_MODULES__';

/** The phone's persistent store. The host keeps its entries encrypted at rest. */
export interface NativeStore {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<unknown>;
  removeItem(key: string): Promise<unknown>;
}

let native_store: NativeStore | undefined;

/** The host calls this before it makes a connection. Tests pass a store in memory. */
export function register_native_store(store: NativeStore | undefined) {
  native_store = store;
}

export class WebStorage {
  readonly environment = 'web';

  getItem(key: string): string | null {
    return localStorage.getItem(key);
  }
  setItem(key: string, value: string): void {
    localStorage.setItem(key, value);
  }
  removeItem(key: string): void {
    localStorage.removeItem(key);
  }
}

/** Never rejects, because people can work on a device whose store fails. */
export class NativeStorage {
  readonly environment = 'native';

  async getItem(key: string): Promise<string> {
    return (await attempt(store => store.getItem(key), '')) || '';
  }
  setItem(key: string, value: string): Promise<boolean> {
    return attempt(store => store.setItem(key, value).then(() => true), false);
  }
  removeItem(key: string): Promise<boolean> {
    return attempt(store => store.removeItem(key).then(() => true), false);
  }
}

async function attempt<T>(run: (store: NativeStore) => Promise<T>, otherwise: T): Promise<T> {
  try {
    if (!native_store) throw new Error('No store is registered');
    return await run(native_store);
  } catch (error) {
    console.log('Error', error);
    return otherwise;
  }
}

export type Storage = WebStorage | NativeStorage;

export function createStorage(): Storage {
  const host = environment();
  if (host === 'web') return new WebStorage();
  if (host === 'native') return new NativeStorage();
  throw new Error(`Not implemented Environment:${host}`);
}

/** The browser's local storage, or null where there is none or it is switched off. */
export function browserStorage(): globalThis.Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}

export function currentOrigin(): string | null {
  const origin = globalThis.location?.origin;
  return origin && origin !== 'null' ? origin : null;
}

/** The part of an API address that names its server. Empty for a page that the server itself serves. */
export function serverScopeFromApiPath(api_path: string | false | null | undefined): string {
  const address = String(api_path || '').trim();
  if (!/^https?:\/\//i.test(address)) return '';
  return address.replace(/\/app\/v1\/?$/, '').replace(/\/$/, '');
}

/** Adds the server to a storage key, to keep the entries of several servers apart on one device. */
export function scopedStorageKey(key: string, scope: string): string {
  return scope ? `${key}::${scope}` : key;
}

const default_connections: { [host: string]: ConnectionInfo | undefined } = {
  native: { api_path: 'http://localhost:5001/app/v1' },
  web: { api_path: '/app/v1' },
};

export function Config(info?: ConnectionInfo | false): ConnectionInfo | undefined {
  return info || default_connections[environment()];
}

interface ConfiguredConnection {
  external_handler: ConnectionInfo | false;
  config: ConnectionInfo | undefined;
  api_path: string | false;
  auth_proxy: string | false;
}

export function applyConnectionConfig(connection: ConfiguredConnection, info?: ConnectionInfo | false) {
  connection.external_handler = info || false;
  connection.config = Config(info);
  connection.api_path = connection.config?.api_path || false;
  connection.auth_proxy = connection.config?.auth_proxy || false;
}

/** Libraries that only some hosts have, by name. */
interface HostModules {
  /** Draws a dashboard, which comes from a server of its own, into a part of the page. */
  embedDashboard?(options: {
    id: unknown;
    supersetDomain: string | undefined;
    mountPoint: unknown;
    fetchGuestToken(): Promise<unknown>;
    dashboardUiConfig: object;
  }): Promise<unknown>;
  [name: string]: unknown;
}
const host_global = globalThis as unknown as { [HOST_GLOBAL]?: HostModules };

export function registerHostModules(modules: HostModules): HostModules {
  host_global[HOST_GLOBAL] = { ...host_global[HOST_GLOBAL], ...modules };
  return host_global[HOST_GLOBAL];
}

export function getHostModules(): HostModules {
  return host_global[HOST_GLOBAL] ?? {};
}
