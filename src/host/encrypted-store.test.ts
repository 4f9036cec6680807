/*
 * Checks the encrypting wrapper over a store in memory: its operations keep their order although
 * sealing takes time, and one failure neither blocks the queue nor gets lost. The tests look into
 * the raw entries to see what was really stored.
 */
import { expect, test } from 'vitest';
import { encrypted_store, type KeyValueStore } from './encrypted-store';

function memory_store(): KeyValueStore & { entries: Map<string, string> } {
  const entries = new Map<string, string>();
  return {
    entries,
    getItem: async name => entries.get(name) ?? null,
    setItem: async (name, value) => void entries.set(name, value),
    removeItem: async name => void entries.delete(name),
  };
}

/**
 * A reversible encoding, enough to see the order and the binding to a name. The delay gives an
 * unqueued removal time to overtake the write.
 */
const slow_cipher = {
  async seal(text: string, name: string) {
    await new Promise(done => setTimeout(done, 5));
    return btoa(`${name}:${text}`);
  },
  async open(sealed: string, name: string) {
    const text = atob(sealed);
    if (!text.startsWith(`${name}:`)) throw new Error('sealed for another entry');
    return text.slice(name.length + 1);
  },
};

test('a removal right after a write leaves no entry, and the store never holds plain text', async () => {
  const store = memory_store();
  const entries = encrypted_store(store, slow_cipher);
  // None of the three calls is awaited before the next, so only the queue can order them.
  const written = entries.setItem('session', 'token-1');
  const read = entries.getItem('session');
  const removed = entries.removeItem('session');
  await written;
  // Has to come before the read is awaited, since the removal may have deleted the entry by then.
  expect(store.entries.get('session')).not.toContain('token-1');
  expect(await read).toBe('token-1');
  await removed;
  expect(await entries.getItem('session')).toBeNull();
});

test('a failed operation reaches its caller and does not stop the next one', async () => {
  const store = memory_store();
  const entries = encrypted_store(store, slow_cipher);
  await entries.setItem('a', '1');
  // Copies the sealed text of "a" to "b". It opens as "a:1", which lacks the prefix "b:", so
  // reading "b" throws.
  store.entries.set('b', store.entries.get('a')!);
  await expect(entries.getItem('b')).rejects.toThrow('another entry');
  expect(await entries.getItem('a')).toBe('1');
});
