/*
 * Covers how a host is recognised, how storage keys are scoped to a server, how the phone's
 * storage behaves with and without a store, and which settings a connection takes from its host.
 * The declared host and the stubbed globals outlive a test, so the hook after each one withdraws
 * both. The registered store and the host modules are not reset.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { declare_environment, environment } from '../expr/environment';
import {
  applyConnectionConfig,
  createStorage,
  getHostModules,
  register_native_store,
  registerHostModules,
  scopedStorageKey,
  serverScopeFromApiPath,
} from './storage';
import { MemoryStore } from './testing';

afterEach(() => {
  vi.unstubAllGlobals();
  declare_environment(undefined);
});

test('recognises the three hosts, unless one has declared itself', () => {
  expect(environment()).toBe('node');
  expect(createStorage).toThrow('Not implemented Environment:node');
  vi.stubGlobal('navigator', { product: 'ReactNative' });
  expect(environment()).toBe('native');
  // The navigator stub is still in place, so this also shows that a document outweighs it.
  vi.stubGlobal('document', {});
  expect(environment()).toBe('web');
  declare_environment('native');
  expect(environment()).toBe('native');
});

test.each([
  ['/app/v1', ''],
  ['', ''],
  [undefined, ''],
  ['https://a.example/app/v1', 'https://a.example'],
  [' HTTPS://a.example/app/v1/ ', 'HTTPS://a.example'],
  ['https://a.example/', 'https://a.example'],
  ['https://a.example/app/v1/app/v1', 'https://a.example/app/v1'],
])('%s has the scope "%s"', (api_path, scope) => {
  // Only the last /app/v1 is cut off, so an address that ends in it twice keeps the first.
  // Capitals survive, because only the match ignores case.
  expect(serverScopeFromApiPath(api_path)).toBe(scope);
  expect(scopedStorageKey('key', scope)).toBe(scope ? `key::${scope}` : 'key');
});

test('the phone storage never rejects', async () => {
  declare_environment('native');
  const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
  register_native_store(undefined);
  const storage = createStorage();
  const use = async () => [
    await storage.setItem('a', '1'),
    await storage.getItem('a'),
    await storage.getItem('b'),
    await storage.removeItem('a'),
  ];
  expect(await use()).toEqual([false, '', '', false]);
  // Without a store, attempt throws inside its own try, so each of the four calls logs once and
  // gives its fallback.
  expect(log).toHaveBeenCalledTimes(4);
  register_native_store(new MemoryStore());
  expect(await use()).toEqual([true, '1', '', true]);
  log.mockRestore();
});

test('collects the modules of hosts, and takes the default settings of the host', () => {
  registerHostModules({ a: 1, b: 1 });
  expect(registerHostModules({ b: 2 })).toEqual({ a: 1, b: 2 });
  expect(getHostModules()).toEqual({ a: 1, b: 2 });

  const connection: any = {};
  declare_environment('web');
  applyConnectionConfig(connection);
  expect(connection).toMatchObject({ external_handler: false, api_path: '/app/v1', auth_proxy: false });
  declare_environment('node');
  // The same object is configured again. Node has no default connection, so false must replace the
  // web's path.
  applyConnectionConfig(connection);
  expect(connection.api_path).toBe(false);
});
