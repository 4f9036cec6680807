/*
 * Checks the list of saved servers, from its pure helpers up to the store that persists it. The
 * helpers get broken and untidy input, and the store runs against a `MemoryStore`. The second half
 * of the file follows one list through a sequence of changes, so each expectation there depends on
 * the calls before it.
 */
import { expect, test } from 'vitest';
import { MemoryStore } from '../testing';
import {
  defaultFavoriteLabel,
  MAX_SERVER_FAVORITES,
  parseFavorites,
  SERVER_FAVORITES_STORAGE_KEY,
  ServerFavoritesStore,
} from './saved-servers';

test.each([
  ['https://erp.example:8443/app?x', 'erp.example:8443'],
  ['erp.example', 'erp.example'],
  ['https://', 'https://'],
  [null, ''],
])('labels the address %s', (address, label) => expect(defaultFavoriteLabel(address)).toBe(label));

test('reads the saved servers, even from a broken entry', () => {
  expect(['', '{', '{}', null].map(parseFavorites)).toEqual([[], [], [], []]);
  // The first entry is tidied: blanks and slash go, and `'5'` becomes 5. The next two have no
  // address, and the last repeats the first one's address.
  const stored = [{ url: ' https://a/ ', last_used_at: '5' }, null, { label: 'x' }, { url: 'https://a' }];
  expect(parseFavorites(JSON.stringify(stored))).toEqual([
    { url: 'https://a', label: 'a', email: '', last_used_at: 5 },
  ]);
});

test('a saved server moves to the top, and keeps what is not given', async () => {
  const store = new MemoryStore();
  const servers = new ServerFavoritesStore(store);
  // Adds 21 servers, `s0` to `s20`. Each goes to the top, so `s0` falls off the end.
  for (let i = 0; i <= MAX_SERVER_FAVORITES; i++) await servers.add({ url: `https://s${i}` });
  let list = await servers.list();
  expect([list.length, list[0]!.url, list.at(-1)!.url]).toEqual([20, 'https://s20', 'https://s1']);

  await servers.add({ url: 'https://s5/', label: 'Five', email: ' a@b.c ', last_used_at: 7 });
  // Matches the entry above despite the blank and the slash. Only the e-mail is given, so label
  // and time stay.
  list = await servers.add({ url: ' https://s5', email: 'd@e.f' });
  expect(list[0]).toEqual({ url: 'https://s5', label: 'Five', email: 'd@e.f', last_used_at: 7 });
  // A blank label counts as given, so it replaces `Five` and then falls back to the host.
  list = await servers.add({ url: 'https://s5', label: '  ' });
  expect(list[0]!.label).toBe('s5');
  expect(list).toHaveLength(20);
  expect(JSON.parse(store.entries.get(SERVER_FAVORITES_STORAGE_KEY)!)).toEqual(list);

  expect((await servers.setEmail('https://s9', 'x'))[0]!.url).toBe('https://s9');
  // An unknown address is not added, so `s9` remains first.
  expect((await servers.setEmail('https://none', 'x'))[0]!.url).toBe('https://s9');
  expect((await servers.touch('https://s1', 9))[0]).toMatchObject({ url: 'https://s1', last_used_at: 9 });
  expect((await servers.remove('https://s1/'))[0]!.url).toBe('https://s9');
  await servers.clear();
  expect(await servers.list()).toEqual([]);
});

test('a list that can not be read at the moment is not replaced by a shorter one', async () => {
  const store = new MemoryStore();
  const servers = new ServerFavoritesStore(store);
  await servers.add({ url: 'https://first' });
  // From here the store fails, until the gate is replaced below.
  store.gate = Promise.reject(new Error('The keychain is locked'));
  // The caller sees just the new server, because the edit ran on an empty list that is not saved.
  expect(await servers.add({ url: 'https://second' })).toHaveLength(1);
  await servers.remove('https://first');
  store.gate = Promise.resolve();
  expect((await servers.list()).map(({ url }) => url)).toEqual(['https://first']);
});
