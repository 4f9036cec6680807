/*
 * Checks the icon manager against a dispatch that returns the requested path as the picture, so a
 * result shows which request produced it. Each test gets a new manager with nothing held or
 * pending. The dispatch mock and the connection are shared, so calls and status are put back
 * first.
 */
import { autorun } from 'mobx';
import { beforeEach, expect, test, vi } from 'vitest';
import { IconManager } from './icons';

const dispatch = vi.fn(async (_get: string, path: string): Promise<any> => ({ svg: path }));
const connection: any = { status: true, dispatch };
let icons: IconManager;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  dispatch.mockClear();
  connection.status = true;
  icons = new IconManager(connection);
});

test('sends one request for all views that draw an icon, and redraws them when it arrives', async () => {
  const drawn: any[] = [];
  const stop = autorun(() => drawn.push(icons.get_icon({ id: 1, key: 'x' })));
  // Both views miss the cache, but the second finds the first one's pending request.
  icons.get_icon({ id: 1 });
  await vi.waitFor(() => expect(drawn).toEqual([undefined, { svg: '/icon/1' }]));
  stop();
  await icons._get_icon({ id: 0, key: 'sale' });
  expect(dispatch.mock.calls.map(call => call[1])).toEqual(['/icon/1', '/icon/by_key/sale']);
});

test('requests failed icons again, and still loads the others', async () => {
  dispatch.mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('offline'));
  await icons.preload_icons([1, 2, 3]);
  expect([1, 2, 3].map(id => Boolean(icons.cache.get(id)))).toEqual([false, false, true]);
  await icons.preload_icons([1, 2, 3]);
  // Three requests at first, then two, because icon 3 is already held.
  expect(dispatch).toHaveBeenCalledTimes(5);
  connection.status = false;
  icons.reset_cache();
  expect(await icons._get_icon({ id: 1 })).toBeNull();
});
