/*
 * Runs the path from the permission request to the bytes of a photo against a simulated Android
 * device. The tests set the version and the grants in `device`, and the mocked media library
 * decides from them whether photos may be listed. The mocked file returns its own path as content,
 * so a test can see which file was really read.
 */
import { expect, test, vi } from 'vitest';
import { read_file } from './files';
import { requestReadWritePermission } from './permissions';
import { latest_photos } from './photo-library';

/** The Android version, the permissions that the user grants when asked, and those that were asked for. */
const device = vi.hoisted(() => ({ version: 0, gives: [] as string[], asked: [] as string[] }));

// These modules are replaced by empty ones, because the native code behind them doesn't exist in
// the test run.
vi.mock('expo-camera', () => ({ Camera: {} }));
vi.mock('expo-intent-launcher', () => ({}));
vi.mock('expo-sharing', () => ({}));
vi.mock('react-native', () => ({
  Platform: { OS: 'android' },
  PermissionsAndroid: {
    PERMISSIONS: new Proxy({}, { get: (_target, name) => name }),
    RESULTS: { GRANTED: 'granted' },
    async requestMultiple(names: string[]) {
      device.asked.push(...names);
      return Object.fromEntries(
        names.map(name => [name, device.gives.includes(name) ? 'granted' : 'denied']),
      );
    },
  },
}));
/** Follows the permission rules of the library's native Android code. */
vi.mock('expo-media-library/legacy', () => {
  // A grant counts only after some request was made, so code that lists photos without asking
  // first fails here.
  const has = (name: string) => device.asked.length > 0 && device.gives.includes(name);
  // Up to version 32 both storage permissions must be granted, and more than one must have been
  // asked for. On version 34, the choice of some photos is enough: a request for READ_MEDIA_IMAGES
  // with only READ_MEDIA_VISUAL_USER_SELECTED granted still gives true.
  const may_read = () =>
    device.version >= 33
      ? has('READ_MEDIA_IMAGES') || (device.version >= 34 && has('READ_MEDIA_VISUAL_USER_SELECTED'))
      : has('READ_EXTERNAL_STORAGE') && has('WRITE_EXTERNAL_STORAGE') && device.asked.length > 1;
  return {
    async requestPermissionsAsync(write_only: boolean, kinds: string[]) {
      // Asking for write access only, or for other kinds such as video, must fail the test,
      // because the real request would fail too.
      if (write_only || kinds.some(kind => kind !== 'photo'))
        throw new Error('Not declared in AndroidManifest');
      device.asked.push(
        ...(device.version >= 33
          ? ['READ_MEDIA_IMAGES']
          : ['WRITE_EXTERNAL_STORAGE', 'READ_EXTERNAL_STORAGE']),
      );
      return { granted: may_read() };
    },
    async getAssetsAsync() {
      if (!may_read()) throw new Error('Missing MEDIA_LIBRARY permissions');
      return { assets: [{ uri: 'file:///DCIM/My photos/50% [1].jpg', filename: '50% [1].jpg' }] };
    },
    getAssetInfoAsync: async (id: string) => ({
      localUri: `file:///var/${id.replaceAll('/', '-')}.heic#edit`,
    }),
  };
});
vi.mock('expo-file-system', () => ({
  File: class {
    size = 3;
    constructor(readonly uri: string) {
      // Android refuses brackets in addresses.
      if (!/^file:[^[\]]+$/.test(uri)) throw new Error('Not the address of a file');
    }
    base64 = async () => Buffer.from(decodeURIComponent(new URL(this.uri).pathname)).toString('base64');
  },
}));

test.each([
  ['Android 10', 29, ['READ_EXTERNAL_STORAGE', 'WRITE_EXTERNAL_STORAGE'], true],
  ['Android 13', 33, ['READ_MEDIA_IMAGES'], true],
  ['Android 14, some photos only', 34, ['READ_MEDIA_VISUAL_USER_SELECTED'], true],
  ['a refusal', 34, [], false],
])('%s: photos can be read if access was granted', async (_case, version, gives, granted) => {
  // Empties `asked` as well, or the requests of an earlier case would count for this one.
  Object.assign(device, { version, gives, asked: [] });
  expect(await requestReadWritePermission()).toBe(granted);
  if (!granted) return;
  const [photo] = await latest_photos(50);
  const { data } = await read_file(photo!.node.image.uri);
  // The listed address is encoded to "50%25%20%5B1%5D.jpg", which the mocked file accepts.
  // Decoding it once must give the original name, so a missing or a double encoding shows up here.
  expect(Buffer.from(data, 'base64').toString()).toBe('/DCIM/My photos/50% [1].jpg');
});

test('reads the file of an iOS photo that is given by its library id', async () => {
  const { data } = await read_file('ph://ED7/L0/001');
  expect(Buffer.from(data, 'base64').toString()).toBe('/var/ED7-L0-001.heic');
});
