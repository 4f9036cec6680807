/*
 * Tests the encrypted storage with real AES-GCM from Node, while the keychain and the entry store
 * are maps in `device`. Those maps outlive `restarted()`, which loads the storage module anew,
 * just as a phone's data outlives the app's process. The tests write with one instance, change the
 * state of the keychain through `locked`, `lost` or `clear()`, and then check what the same or a
 * new instance can still read.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { beforeEach, expect, test, vi } from 'vitest';

const device = vi.hoisted(() => ({
  system: 'android',
  keychain: new Map<string, string>(),
  entries: new Map<string, string>(),
  locked: false,
  /** Android has lost its own key of the usual place in the keychain. */
  lost: false,
}));

vi.mock('@react-native-async-storage/async-storage', () => {
  const { entries } = device;
  return {
    default: {
      getItem: async (name: string) => entries.get(name) ?? null,
      setItem: async (name: string, value: string) => void entries.set(name, value),
      removeItem: async (name: string) => void entries.delete(name),
      getAllKeys: async () => [...entries.keys()],
      multiRemove: async (names: string[]) => {
        for (const name of names) entries.delete(name);
      },
    },
  };
});
interface Options {
  keychainService?: string;
}
/**
 * A service has its own place for the same name: the spare key lies at
 * "bworkspace.spare-bworkspace.storage-key", the usual one at "bworkspace.storage-key".
 */
const place_of = (name: string, { keychainService: service }: Options) =>
  service ? `${service}-${name}` : name;
vi.mock('expo-secure-store', () => ({
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 3,
  getItemAsync: async (name: string, options: Options) => {
    // A locked keychain fails for both places and without a code, so `device_key` can't mistake it
    // for a key that is lost.
    if (device.locked) throw new Error('User interaction is not allowed');
    const place = place_of(name, options);
    // Only the usual place is affected, and only if it holds something. An empty place still
    // answers null.
    if (device.lost && place === name && device.keychain.has(name))
      throw Object.assign(new Error('Could not decrypt the value'), { code: 'ERR_DECRYPT' });
    return device.keychain.get(place) ?? null;
  },
  setItemAsync: async (name: string, value: string, options: Options) => {
    const place = place_of(name, options);
    // Writes to the usual place fail as well, so a new key can be kept only in the spare one.
    if (device.lost && place === name) throw new Error('Could not encrypt the value');
    device.keychain.set(place, value);
  },
}));

/** Accepts only the argument types that the native code of each system accepts. */
vi.mock('expo-crypto', () => {
  const as_bytes = (value: unknown) => {
    if (typeof value === 'string') return Buffer.from(value, 'base64');
    if (value instanceof Uint8Array) return value;
    throw new TypeError('Neither bytes nor base64');
  };
  class Sealed {
    constructor(readonly content: Buffer) {}
    static fromCombined(content: unknown) {
      // Sealed data has to arrive as bytes on Android, while iOS also takes base64. That is why
      // `open` in the storage decodes it first.
      if (device.system === 'android' && !(content instanceof Uint8Array))
        throw new TypeError('Cannot convert a string to ByteArray');
      return new Sealed(Buffer.from(as_bytes(content)));
    }
    get combinedSize() {
      return this.content.length;
    }
    readonly ivSize = 12;
    readonly tagSize = 16;
    combined = async (format?: string) =>
      format === 'base64' ? this.content.toString('base64') : this.content;
  }
  class Key {
    constructor(readonly bytes: Uint8Array) {}
    static generate = async () => new Key(randomBytes(32));
    static import = async (text: string, encoding: 'base64') => new Key(Buffer.from(text, encoding));
    encoded = async (encoding: 'base64') => Buffer.from(this.bytes).toString(encoding);
  }
  return {
    AESSealedData: Sealed,
    AESEncryptionKey: Key,
    async aesEncryptAsync(text: unknown, key: Key, options: { additionalData: unknown }) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', key.bytes, nonce).setAAD(as_bytes(options.additionalData));
      // The layout is 12 bytes of nonce, the encrypted text, then 16 bytes of tag. GCM doesn't
      // pad, so the text "a" gives 12 + 1 + 16 = 29 bytes.
      return new Sealed(
        Buffer.concat([nonce, cipher.update(as_bytes(text)), cipher.final(), cipher.getAuthTag()]),
      );
    },
    async aesDecryptAsync({ content }: Sealed, key: Key, options: { additionalData: unknown }) {
      const open = createDecipheriv('aes-256-gcm', key.bytes, content.subarray(0, 12));
      // The additional data is the name of the entry. If it differs from the one used for sealing,
      // `final()` throws.
      open.setAAD(as_bytes(options.additionalData)).setAuthTag(content.subarray(-16));
      const text = Buffer.concat([open.update(content.subarray(12, -16)), open.final()]);
      // On Android `Cipher.getOutputSize` can be larger than the text, and the library returns the whole buffer.
      const room = device.system === 'android' ? 16 : 0;
      // Adds 16 zero bytes on Android. The storage must cut them off by the sealed size: 29 - 12 -
      // 16 leaves the one byte of "a".
      return new Uint8Array(Buffer.concat([text, Buffer.alloc(room)]));
    },
  };
});

/** The storage module as after a restart of the app. */
async function restarted() {
  // Without this reset, the import would return the loaded module with the key it has in memory,
  // and the keychain would not be read again.
  vi.resetModules();
  return (await import('./storage')).storage;
}

beforeEach(() => {
  device.keychain.clear();
  device.entries.clear();
  device.locked = false;
  device.lost = false;
});

test.each(['android', 'ios'])('%s can read stored entries after a restart', async system => {
  device.system = system;
  // The token mixes letters of two, three and four bytes in UTF-8, so a length counted in
  // characters would cut the text short.
  const text = JSON.stringify({ token: 'clave-ñ-€-😀', filler: 'x'.repeat(50_000) });
  await (await restarted()).setItem('session', text);
  expect(device.entries.get('session')).not.toContain('clave');
  expect(await (await restarted()).getItem('session')).toBe(text);
});

test('a read fails while the keychain is locked, and works once it is open', async () => {
  await (await restarted()).setItem('session', 'a');
  device.locked = true;
  const storage = await restarted();
  await expect(storage.getItem('session')).rejects.toThrow('not allowed');
  device.locked = false;
  // Works on the same instance, without a restart: `the_key` forgets a failed attempt and asks the
  // keychain again.
  expect(await storage.getItem('session')).toBe('a');
});

test('a phone that has lost its key drops the old entries and can store new ones', async () => {
  await (await restarted()).setItem('servers', 'a');
  device.keychain.clear();
  const storage = await restarted();
  // With both places empty, this write removes the old entries and makes a new key. That happens
  // before "b" is stored, so "b" survives the removal.
  await storage.setItem('session', 'b');
  expect(await storage.getItem('servers')).toBeNull();
  expect(await storage.getItem('session')).toBe('b');
});

test('Android can store new entries after it has lost its keychain for good', async () => {
  await (await restarted()).setItem('servers', 'a');
  device.lost = true;
  const storage = await restarted();
  // A read passes the error on and removes nothing. The write after it gives up the old key,
  // clears the entries and puts a new key in the spare place.
  await expect(storage.getItem('servers')).rejects.toThrow('decrypt');
  await storage.setItem('session', 'b');
  expect(await storage.getItem('servers')).toBeNull();
  // The new entry must stay readable even when the usual place works again and returns the old
  // key. This holds because `device_key` looks in the spare place first.
  for (const lost of [true, false]) {
    device.lost = lost;
    expect(await (await restarted()).getItem('session')).toBe('b');
  }
});

// The counterpart of the test above: without a write in between, the old key is still in use once
// Android can decrypt it again.
test('reading leaves the entries alone when Android can decrypt nothing for a while', async () => {
  await (await restarted()).setItem('servers', 'a');
  device.lost = true;
  const storage = await restarted();
  await expect(storage.getItem('servers')).rejects.toThrow('decrypt');
  device.lost = false;
  expect(await storage.getItem('servers')).toBe('a');
});
