/*
 * Checks the small pure helpers behind the chat rooms: colours and initials for people, the
 * address of a record, and the merging of participants. The expected colours are fixed values, so
 * a change to the hash or the palette fails here.
 */
import { expect, test } from 'vitest';
import { avatar_colour, initials } from './initials';
import { chosen_again } from './members';
import { recordHref } from './record-href';

test.each([
  [{ id: 1, name: 'Ana' }, '#10b981'],
  [{ id: 42 }, '#6366f1'],
  [{ name: 'abc' }, '#8b5cf6'],
  [{ id: 0 }, '#3b82f6'],
  // A name so long that its hash overflows 32 bits.
  [{ name: 'Maximiliana Fernández' }, '#14b8a6'],
])('gives a person always the same colour: %j', (user, colour) => {
  expect(avatar_colour(user)).toBe(colour);
});

test.each([
  ['first last', 'FL'],
  ['solo', 'SO'],
  [' a  b c ', 'AC'],
  ['  ', '?'],
  [undefined, '?'],
])('initials of %j', (name, letters) => {
  expect(initials(name)).toBe(letters);
});

test.each([
  [{ route: 'Sale', record_id: 3, record_name: 'S-3' }, '/Sale?id==;3&_chat=a%20b%26'],
  [{ route: 'Sale' }, '/Sale'],
  [{ record_id: 3 }, undefined],
  [null, undefined],
])('finds the address of a room’s record: %j', (record_link, path) => {
  expect(recordHref({ uuid: 'a b&', record_link: record_link as never })).toBe(path);
});

// The user started from "abc", removed b and added d. Meanwhile the room became "abde", without c.
// Both changes survive: a, d and e.
test('keeps unsaved changes of participants when another user changes the room', () => {
  const people = (ids: string) => [...ids].map(name => ({ id: name.charCodeAt(0), name }));
  const chosen = chosen_again(people('acd'), people('abc'), people('abde'));
  expect(chosen.map(({ name }) => name).join('')).toBe('ade');
});
