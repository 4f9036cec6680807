import { expect, journey, sign_in } from './harness.ts';
import { is_scroll_view } from './native/layout.ts';
import { name_of, paths, text_of } from './native/screen.ts';
import type { NativeView } from './native/views.ts';

/**
 * Scroll views with buttons that don't hear the first press while the keyboard is open: it only closes the keyboard.
 * React Native keeps the property to itself, so it is read from the component.
 */
function deaf_scroll_views(views: NativeView[]): string[] {
  return [...paths(views)]
    .map(path => path.at(-1)!)

    .filter(view => {
      const { memoizedProps } = view.handle as { memoizedProps?: { keyboardShouldPersistTaps?: string } };
      return is_scroll_view(view) && !memoizedProps?.keyboardShouldPersistTaps;
    })
    .map(view => name_of(view) || text_of(view));
}

journey('every view of the menu opens, and a record in each', async given => {
  const { phone } = given;
  await sign_in(given);
  const seen = new Set<string>();
  const deaf = new Set<string>();
  const look = async () => {
    await phone.settle();
    for (const each of deaf_scroll_views(phone.screen)) deaf.add(each.slice(0, 60));
  };
  for (;;) {
    // Some lists begin with their search.
    if (!phone.sees('Open menu')) await phone.press('Close');
    await phone.press('Open menu');
    await phone.see('Menu');
    const entries = () =>
      phone.screen.length
        ? [...paths(phone.screen)]
            .filter(path => path.some(({ props }) => props.accessibilityLabel === 'Menu'))
            .map(path => path.at(-1)!)
            .filter(({ props }) => props.role === 'button')
        : [];
    const state = ({ props }: NativeView) =>
      (props.accessibilityState as { expanded?: boolean } | undefined)?.expanded;
    for (let next = entries().find(each => state(each) === false); next; ) {
      await phone.press(name_of(next));
      next = entries().find(each => state(each) === false);
    }
    const entry = entries().find(each => state(each) === undefined && !seen.has(name_of(each)));
    if (!entry) break;
    const name = name_of(entry);
    seen.add(name);
    await phone.press(name);
    await look();
    const card = phone.all(/^Open (?!menu|here)/).at(-1);
    if (card) {
      await phone.press(name_of(card.at(-1)!));
      await look();
    }
    expect(phone.errors, name).toEqual([]);
  }
  expect(seen.size).toBeGreaterThan(20);
  expect([...deaf]).toEqual([]);
});
