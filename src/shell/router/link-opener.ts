import type { Navigation } from '../../../core/session/contexts';
import { openExternal } from '../../host/links';

/** Opens web addresses and those of other apps. Everything that could run as code is ignored. */
export function nativeLinkOpener(url?: string | null): void {
  if (url && /^[a-z]+:\/\//i.test(url)) void openExternal(url);
}

/** The app's own addresses lead to its screens. */
export const is_own_path = (url: string) => /^\/(?!\/)/.test(url);

export const link_opener = (navigation: Navigation) => (url?: string | null) => {
  if (url && is_own_path(url)) navigation.push(url);
  else nativeLinkOpener(url);
};
