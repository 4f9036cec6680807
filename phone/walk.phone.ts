import { expect, journey, sign_in } from './harness.ts';
import { is_scroll_view } from './native/layout.ts';
import { name_of, paths, text_of } from './native/screen.ts';
import type { NativeView } from './native/views.ts';
import type { Phone } from './phone.ts';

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

const is_expanded = ({ props }: NativeView) =>
  (props.accessibilityState as { expanded?: boolean } | undefined)?.expanded;

/** The entries of the open menu. */
const entries = (phone: Phone) =>
  [...paths(phone.screen)]
    .filter(path => path.some(({ props }) => props.accessibilityLabel === 'Menu'))
    .map(path => path.at(-1)!)
    .filter(({ props }) => props.role === 'button');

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
    const closed = () => entries(phone).find(each => is_expanded(each) === false);
    for (let category = closed(); category; category = closed()) await phone.press(name_of(category));
    const names = entries(phone).flatMap(each => (is_expanded(each) === undefined ? name_of(each) : []));
    const name = names.find(each => !seen.has(each));
    if (!name) break;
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
