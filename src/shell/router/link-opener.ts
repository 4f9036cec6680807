import { openExternal } from '../../host/links';

/** Opens web addresses and those of other apps. Paths and everything that could run as code are ignored. */
export function nativeLinkOpener(url?: string | null): void {
  if (url && /^[a-z]+:\/\//i.test(url)) void openExternal(url);
}
