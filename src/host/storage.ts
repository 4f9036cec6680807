import AsyncStorage from '@react-native-async-storage/async-storage';
import { AESEncryptionKey, AESSealedData, aesDecryptAsync, aesEncryptAsync } from 'expo-crypto';
import * as SecureStore from 'expo-secure-store';
import { encrypted_store } from './encrypted-store';

const key_name = 'bworkspace.storage-key';

const usual = { keychainAccessible: SecureStore.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };
/** A second place in the keychain. Android can lose one for good: every read and write there fails from then on. */
const spare = { ...usual, keychainService: 'bworkspace.spare' };

/**
 * The encryption key, kept in the device's keychain. The entries themselves are too long for the keychain. Only a write
 * gives up a key that can't be decrypted, because Android may be able to read it again later.
 */
async function device_key(is_write: boolean) {
  let place = usual;
  const known =
    (await SecureStore.getItemAsync(key_name, spare)) ??
    (await SecureStore.getItemAsync(key_name, usual).catch(error => {
      if (!is_write || error?.code !== 'ERR_DECRYPT') throw error;
      place = spare;
    }));
  if (known) return AESEncryptionKey.import(known, 'base64');
  // Without their key, existing entries can never be decrypted. Remove them, or they would fail every read.
  const lost = await AsyncStorage.getAllKeys();
  if (lost.length) await AsyncStorage.multiRemove(lost);
  const key = await AESEncryptionKey.generate();
  await SecureStore.setItemAsync(key_name, await key.encoded('base64'), place);
  return key;
}

let key: ReturnType<typeof device_key> | undefined;

function the_key(is_write = false) {
  key ??= device_key(is_write).catch(error => {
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
    const sealed = await aesEncryptAsync(bytes(text), await the_key(true), { additionalData: bytes(name) });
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
