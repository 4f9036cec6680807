import type { KeyValueStore } from './encrypted-store';

/** Browsers have no keychain, so entries are stored unencrypted in `localStorage`, as in any web app. */
export const storage: KeyValueStore = {
  getItem: async name => localStorage.getItem(name),
  setItem: async (name, value) => localStorage.setItem(name, value),
  removeItem: async name => localStorage.removeItem(name),
};
