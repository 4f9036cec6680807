/** Persistent storage: texts by name. Operations finish in the order in which they were called. */
export interface KeyValueStore {
  getItem(name: string): Promise<string | null>;
  setItem(name: string, value: string): Promise<void>;
  removeItem(name: string): Promise<void>;
}

interface Cipher {
  /** Binds the encrypted text to its name, so that entries can't be swapped on the device. */
  seal(text: string, name: string): Promise<string>;
  open(sealed: string, name: string): Promise<string>;
}

/** Wraps a store so that its values are encrypted. */
export function encrypted_store(store: KeyValueStore, cipher: Cipher): KeyValueStore {
  // Encrypting is asynchronous: without this queue, a removal could overtake the write before it.
  let last: Promise<unknown> = Promise.resolve();
  const in_turn = <T>(work: () => Promise<T>): Promise<T> => {
    const result = last.then(work, work);
    last = result;
    return result;
  };
  return {
    getItem: name =>
      in_turn(async () => {
        const sealed = await store.getItem(name);
        return sealed ? cipher.open(sealed, name) : null;
      }),
    setItem: (name, value) => in_turn(async () => store.setItem(name, await cipher.seal(value, name))),
    removeItem: name => in_turn(() => store.removeItem(name)),
  };
}
