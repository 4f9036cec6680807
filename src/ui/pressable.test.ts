import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';

const button = vi.hoisted(() => ({ press: (_event: object) => {} }));
vi.mock('react-native', () => ({
  Pressable({ onPress }: { onPress: typeof button.press }) {
    button.press = onPress;
    return null;
  },
}));

test('a press by Android’s screen reader, which sends no touch, finishes the typed number first', async () => {
  const { Pressable } = await import('./pressable');
  const { hold_typed_edit } = await import('./typed-edit');
  const done: string[] = [];
  hold_typed_edit(() => done.push('the number goes to the record'));
  renderToStaticMarkup(createElement(Pressable, { onPress: () => done.push('"Save" saves the record') }));
  button.press({ nativeEvent: {} });
  expect(done).toEqual(['the number goes to the record', '"Save" saves the record']);
});
