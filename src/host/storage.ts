import AsyncStorage from '@react-native-async-storage/async-storage';
import { AESEncryptionKey, AESSealedData, aesDecryptAsync, aesEncryptAsync } from 'expo-crypto';
import * as SecureStore from 'expo-secure-store';
import { encrypted_store } from './encrypted-store';

const key_name = 'bworkspace.storage-key';

/** The encryption key, kept in the device's keychain. The entries themselves are too long for the keychain. */
async function device_key() {
  const options = { keychainAccessible: SecureStore.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };
  const known = await SecureStore.getItemAsync(key_name, options);
  if (known) return AESEncryptionKey.import(known, 'base64');
  // Without their key, existing entries can never be decrypted. Remove them, or they would fail every read.
  const lost = await AsyncStorage.getAllKeys();
  if (lost.length) await AsyncStorage.multiRemove(lost);
  const key = await AESEncryptionKey.generate();
  await SecureStore.setItemAsync(key_name, await key.encoded('base64'), options);
  return key;
}

let key: ReturnType<typeof device_key> | undefined;

function the_key() {
  key ??= device_key().catch(error => {
    key = undefined; // The keychain may only be locked, so try again next time.
    throw error;
  });
  return key;
}

const bytes = (text: string) => new TextEncoder().encode(text);
const from_base64 = (text: string) => Uint8Array.from(atob(text), letter => letter.charCodeAt(0));

/** The app's persistent storage, encrypted on the device. */
export const storage = encrypted_store(AsyncStorage, {
  async seal(text, name) {
    const sealed = await aesEncryptAsync(bytes(text), await the_key(), { additionalData: bytes(name) });
    return sealed.combined('base64');
  },
  async open(sealed, name) {
    // On Android this takes only bytes, although the types also allow text.
    const data = AESSealedData.fromCombined(from_base64(sealed));
    const text = await aesDecryptAsync(data, await the_key(), {
      additionalData: bytes(name),
      output: 'bytes',
    });
    // Android may return the text with empty bytes after it.
    return new TextDecoder().decode(text.subarray(0, data.combinedSize - data.ivSize - data.tagSize));
  },
});
