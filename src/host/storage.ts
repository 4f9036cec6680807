import AsyncStorage from '@react-native-async-storage/async-storage';
import { AESEncryptionKey, AESSealedData, aesDecryptAsync, aesEncryptAsync } from 'expo-crypto';
import * as SecureStore from 'expo-secure-store';
import { encrypted_store } from './encrypted-store';

const key_name = 'bworkspace.storage-key';

/** The device's keychain holds one key; the entries themselves are too long for it. */
async function device_key() {
  const options = { keychainAccessible: SecureStore.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };
  const known = await SecureStore.getItemAsync(key_name, options);
  if (known) return AESEncryptionKey.import(known, 'base64');
  // What a lost key has sealed opens never again, and would stand in the way of what is stored from now on.
  const lost = await AsyncStorage.getAllKeys();
  if (lost.length) await AsyncStorage.multiRemove(lost);
  const key = await AESEncryptionKey.generate();
  await SecureStore.setItemAsync(key_name, await key.encoded('base64'), options);
  return key;
}

let key: ReturnType<typeof device_key> | undefined;

function the_key() {
  key ??= device_key().catch(error => {
    key = undefined; // A locked keychain opens later.
    throw error;
  });
  return key;
}

const bytes = (text: string) => new TextEncoder().encode(text);
const from_base64 = (text: string) => Uint8Array.from(atob(text), letter => letter.charCodeAt(0));

/** The app's persistent entries, encrypted at rest. */
export const storage = encrypted_store(AsyncStorage, {
  async seal(text, name) {
    const sealed = await aesEncryptAsync(bytes(text), await the_key(), { additionalData: bytes(name) });
    return sealed.combined('base64');
  },
  async open(sealed, name) {
    // Android takes bytes alone here, whatever the types say.
    const data = AESSealedData.fromCombined(from_base64(sealed));
    const text = await aesDecryptAsync(data, await the_key(), {
      additionalData: bytes(name),
      output: 'bytes',
    });
    // Android may add empty bytes up to the length of what was sealed.
    return new TextDecoder().decode(text.subarray(0, data.combinedSize - data.ivSize - data.tagSize));
  },
});
