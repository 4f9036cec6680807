import type { Navigation } from '../../../core/session/contexts';
import { open_external } from '../../host/links';

/** Opens web addresses and those of other apps. Everything that could run as code is ignored. */
export function nativeLinkOpener(url?: string | null): boolean {
  if (!url || !/^[a-z]+:\/\//i.test(url)) return false;
  void open_external(url);
  return true;
}

/** The app's own addresses lead to its screens. */
export const is_own_path = (url: string) => /^\/(?!\/)/.test(url);

/** It answers false to an address that leads nowhere. */
export const link_opener = (navigation: Navigation) => (url?: string | null) =>
  url && is_own_path(url) ? navigation.push(url) : nativeLinkOpener(url);
