import { expect, test, vi } from 'vitest';
import { ContextMenuHandler } from './ui-handlers';

test('an option runs its action and closes the menu, also in sub-menus', () => {
  const menu = new ContextMenuHandler();
  const copy = vi.fn();
  const source = {
    get_context_menu_options: vi.fn(() => [
      { label: 'Copy', action: copy },
      { label: 'More', children: [{ label: 'Again', action: copy }] },
    ]),
  };
  menu.open(source, true, { id: 1 }, 'Name');
  menu.open(source, true);
  expect(menu.active_record).toEqual({ id: 1 });
  expect(source.get_context_menu_options).toHaveBeenLastCalledWith(false);

  const [first, more] = menu.options;
  expect(more!.onClick).toBeUndefined();
  first!.onClick!();
  expect([menu.target_element, menu.active_record]).toEqual([false, false]);
  menu.open(source, true);
  more!.children![0]!.onClick!();
  expect(menu.target_element).toBe(false);
  expect(copy).toHaveBeenCalledTimes(2);
});
