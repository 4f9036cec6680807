import { Linking } from 'react-native';
import { may_open } from './safe-links';

/** The one way out of the app: opens a web address, a mail, a call. */
export async function open_external(url: string): Promise<boolean> {
  if (!may_open(url)) return false;
  try {
    await Linking.openURL(url);
    return true;
  } catch {
    return false;
  }
}

/** The app's page in the system settings, where refused permissions are given back. Browsers have none. */
export async function open_settings(): Promise<void> {
  await Linking.openSettings?.().catch(() => undefined);
}
