import type { Navigation } from '../../../core/session/contexts';
import { open_external } from '../../host/links';

/** Opens addresses outside the app. Answers false for anything that isn't an absolute address. */
export function nativeLinkOpener(url?: string | null): boolean {
  if (!url || !/^[a-z]+:\/\//i.test(url)) return false;
  void open_external(url);
  return true;
}

/** Whether an address leads to a screen of the app. */
export const is_own_path = (url: string) => /^\/(?!\/)/.test(url);

/** Opens a link in the app or outside. The result is false when it leads nowhere. */
export const link_opener = (navigation: Navigation) => (url?: string | null) =>
  url && is_own_path(url) ? navigation.push(url) : nativeLinkOpener(url);
