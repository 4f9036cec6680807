import { Linking } from 'react-native';

/** Schemes that run code or show content with the app's own rights. */
const refused = /^(javascript|data|vbscript|blob|file):/i;

/** Browsers skip blanks and control characters when they read a scheme, so the check does too. */
export function may_open(url: unknown): url is string {
  if (typeof url !== 'string') return false;
  const plain = url.replace(/[\u0000-\u0020]/g, '');
  return /^[a-z][a-z0-9+.-]*:/i.test(plain) && !refused.test(plain);
}

/** The one way out of the app: opens a web address, a mail, a call. */
export async function openExternal(url: string): Promise<boolean> {
  if (!may_open(url)) return false;
  try {
    await Linking.openURL(url);
    return true;
  } catch {
    return false;
  }
}

/** The app's page in the system settings, where refused permissions are given back. */
export const open_settings = () => Linking.openSettings().catch(() => undefined);
