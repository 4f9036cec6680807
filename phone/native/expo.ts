// Stand-ins for Expo's native modules.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import path from 'node:path';
import type { Phone } from '../phone.ts';

type Listener = (...values: unknown[]) => void;

/**
 * Listeners sit in one Set per event name, so the same function added twice for an event is called
 * once, in the place where it was first added.
 */
class EventEmitter {
  private readonly listeners = new Map<string, Set<Listener>>();
  addListener(event: string, listener: Listener) {
    if (!this.listeners.has(event)) this.listeners.set(event, new Set());
    this.listeners.get(event)!.add(listener);
    return { remove: () => this.listeners.get(event)!.delete(listener) };
  }
  removeListener(event: string, listener: Listener) {
    this.listeners.get(event)?.delete(listener);
  }
  removeAllListeners(event: string) {
    this.listeners.delete(event);
  }
  /**
   * Runs the listeners at once, in the order they were added, before it returns. An event without
   * listeners does nothing. An error thrown by one listener reaches the caller and keeps the later
   * ones from running.
   */
  emit(event: string, ...values: unknown[]) {
    for (const listener of this.listeners.get(event) ?? []) listener(...values);
  }
}
class NativeModule extends EventEmitter {}
class SharedObject extends EventEmitter {
  release() {}
}
class SharedRef extends SharedObject {}

/**
 * One object answers both the asking and the checking of permissions, for media and camera alike,
 * so a change to it shows in four methods.
 */
const granted = { granted: true, status: 'granted', canAskAgain: true, expires: 'never' };
const folder = 'file:///data/';

/**
 * The classes are declared inside the function because their methods reach this phone's files and
 * system. Each call therefore makes new classes, and an object from one call is no `instanceof`
 * match for those of another.
 */
export function expo(phone: Phone) {
  const { files, secrets } = phone;
  /** The app's engine knows only its own class of byte arrays. */
  const bytes = (content: Uint8Array) => phone.bytes(content);

  class EncryptionKey {
    constructor(readonly content: Buffer) {}
    /**
     * AES-256 takes a key of exactly 32 bytes. `import` doesn't check the length, so a key of
     * another size only fails once a cipher is created with it.
     */
    static generate = async () => new EncryptionKey(randomBytes(32));
    static import = async (text: string, encoding: 'hex' | 'base64') =>
      new EncryptionKey(Buffer.from(text, encoding));
    encoded = async (encoding: 'hex' | 'base64') => this.content.toString(encoding);
  }
  // Holds one buffer with the start value first, then the encrypted text, then the tag. A text of
  // 5 bytes gives 12 + 5 + 16 = 33 bytes. The methods below cut at these positions with their own
  // numbers, so the sizes here must change together with them.
  class SealedData {
    readonly ivSize = 12;
    readonly tagSize = 16;
    constructor(readonly content: Buffer) {}
    static fromCombined = (content: Uint8Array) => new SealedData(Buffer.from(content));
    get combinedSize() {
      return this.content.length;
    }
    combined = async () => this.content.toString('base64');
  }
  // Encryption and decryption share this default, so leaving the data out on both sides matches.
  // Data given on one side only makes decryption fail.
  const additional = (options?: { additionalData?: Uint8Array }) =>
    options?.additionalData ?? new Uint8Array();

  class FileSystemDirectory extends SharedObject {
    constructor(readonly uri: string) {
      super();
    }
    /**
     * Only Android refuses such characters: a path with a space throws there, while one with `%20`
     * passes. Files inherit the check.
     */
    validatePath() {
      if (phone.system === 'android' && /[\s"<>\\^`{|}[\]]/.test(this.uri))
        throw new Error(`Illegal character in ${this.uri}`);
    }
    listAsRecords() {
      const own = [...files.keys()].filter(uri => path.posix.dirname(uri) === this.uri.replace(/\/$/, ''));
      return own.map(uri => ({ uri, isDirectory: false }));
    }
  }
  class FileSystemFile extends FileSystemDirectory {
    get exists() {
      return files.has(this.uri);
    }
    /**
     * An empty file has size 0 and a missing one null; `??` keeps the two apart.
     */
    get size() {
      return files.get(this.uri)?.length ?? null;
    }
    get contentUri() {
      return this.uri.replace('file:', 'content:');
    }
    create() {
      files.set(this.uri, Buffer.alloc(0));
    }
    /**
     * Replaces the whole content. With `base64` as encoding, the decoded bytes are stored, not the
     * text.
     */
    write(content: string, { encoding = 'utf8' }: { encoding?: BufferEncoding } = {}) {
      files.set(this.uri, Buffer.from(content, encoding));
    }
    base64 = async () => phone.read_file(this.uri).toString('base64');
    delete() {
      files.delete(this.uri);
    }
  }

  const modules: { [name: string]: object } = {
    ExponentConstants: {},
    ExpoSecureStore: {
      AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 1,
      getValueWithKeyAsync: async (name: string, { keychainService = '' }) =>
        secrets.get(`${keychainService}-${name}`) ?? null,
      setValueWithKeyAsync: async (text: string, name: string, { keychainService = '' }) =>
        void secrets.set(`${keychainService}-${name}`, text),
    },
    ExpoCryptoAES: {
      EncryptionKey,
      SealedData,
      async encryptAsync(text: Uint8Array, key: EncryptionKey, options?: { additionalData?: Uint8Array }) {
        // GCM needs a new start value for each message under the same key. It is stored in front
        // of the result, since decryption can't do without it.
        const start = randomBytes(12);
        const cipher = createCipheriv('aes-256-gcm', key.content, start).setAAD(additional(options));
        // The order matters: the additional data must be set before `update`, and the tag exists
        // only after `final`.
        const sealed = [cipher.update(text), cipher.final()];
        return new SealedData(Buffer.concat([start, ...sealed, cipher.getAuthTag()]));
      },
      async decryptAsync(
        { content }: SealedData,
        key: EncryptionKey,
        options?: { additionalData?: Uint8Array },
      ) {
        // Of 33 bytes, the first 12 are the start value, bytes 12 to 16 the text and the last 16
        // the tag. `final` throws if the key, the additional data or any byte differs, so the
        // promise rejects and no text gets out.
        const cipher = createDecipheriv('aes-256-gcm', key.content, content.subarray(0, 12));
        cipher.setAAD(additional(options)).setAuthTag(content.subarray(-16));
        return bytes(Buffer.concat([cipher.update(content.subarray(12, -16)), cipher.final()]));
      },
    },
    ExpoCrypto: { getRandomValues: (array: Uint8Array) => void array.set(randomBytes(array.length)) },
    FileSystem: {
      FileSystemFile,
      FileSystemDirectory,
      FileSystemWatcher: SharedObject,
      FileSystemUploadTask: SharedObject,
      FileSystemDownloadTask: SharedObject,
      documentDirectory: `${folder}documents/`,
      cacheDirectory: `${folder}cache/`,
      bundleDirectory: `${folder}app/`,
    },
    ExpoFontLoader: { loadAsync: async () => {}, getLoadedFonts: () => [] },
    ExpoAsset: { downloadAsync: async (url: string) => url },
    ExpoSplashScreen: { preventAutoHideAsync: async () => true, hide: () => phone.remove_splash() },
    ExpoSystemUI: { setBackgroundColorAsync: async () => {} },
    ExpoClipboard: { setStringAsync: async () => true },
    ExpoIntentLauncher: {
      startActivity: async (_action: string, { data }: { data: string }) => void phone.opened.push(data),
    },
    ExpoSharing: {
      isAvailableAsync: async () => true,
      shareAsync: (uri: string) => phone.system_sheet('share', () => void phone.opened.push(uri)),
    },
    ExpoDocumentPicker: {
      getDocumentAsync: () =>
        phone.system_sheet('files', chosen => ({
          canceled: !chosen,
          assets: chosen ? [{ uri: chosen, name: chosen.split('/').at(-1), mimeType: 'image/png' }] : null,
        })),
    },
    ExpoMediaLibrary: {
      requestPermissionsAsync: async () => granted,
      getPermissionsAsync: async () => granted,
      // Any file with `/photos/` in its path counts as a photo. All come in one page, hence no
      // next one. The id is the path itself, which lets `getAssetInfoAsync` answer without a
      // lookup.
      getAssetsAsync: async () => ({
        assets: [...files.keys()]
          .filter(uri => uri.includes('/photos/'))
          .map(uri => ({ id: uri, uri, filename: uri.split('/').at(-1) })),
        hasNextPage: false,
      }),
      getAssetInfoAsync: async (uri: string) => ({ localUri: uri }),
    },
    ExpoCamera: {
      requestCameraPermissionsAsync: async () => granted,
      getCameraPermissionsAsync: async () => granted,
      Picture: SharedRef,
      ViewPrototypes: { ExpoCamera: {} },
    },
  };
  // Gives each module the emitter's methods, even an empty one. `Object.entries` has already made
  // its list, so replacing the values during the loop is fine.
  for (const [name, module] of Object.entries(modules))
    modules[name] = Object.assign(new NativeModule(), module);
  return {
    EventEmitter,
    NativeModule,
    SharedObject,
    SharedRef,
    modules,
    // Any property reaches these views.
    getViewConfig: () => ({ validAttributes: { source: true, facing: true }, directEventTypes: {} }),
  };
}
