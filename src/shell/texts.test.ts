/*
 * Gathers the source texts of five Spanish catalogues and fails when one of them occurs twice.
 */
import { expect, test } from 'vitest';
import { spanish as core_texts } from '../../core/session/language/catalogue.es';
import { rooms_spanish } from '../chat/rooms/texts.es';
import { chat_spanish } from '../chat/texts.es';
import { offline_spanish } from './sync/texts.es';
import { spanish } from './texts.es';

test('no text has two Spanish translations: the second would never show', () => {
  const all = [core_texts, spanish, chat_spanish, rooms_spanish, offline_spanish].flatMap(Object.keys);
  // `indexOf` finds the first place, so a, b, a leaves [a].
  expect(all.filter((text, place) => all.indexOf(text) < place)).toEqual([]);
});
