import type { KeyValueStore } from './encrypted-store';

/** A browser has no keychain: the entries lie in the page's own storage, as those of any web app. */
export const storage: KeyValueStore = {
  getItem: async name => localStorage.getItem(name),
  setItem: async (name, value) => localStorage.setItem(name, value),
  removeItem: async name => localStorage.removeItem(name),
};
