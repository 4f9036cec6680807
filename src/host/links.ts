import { Linking } from 'react-native';
import { may_open } from './safe-links';

/** Opens a web address, an e-mail or a phone call outside the app. Always use this, as it refuses unsafe links. */
export async function open_external(url: string): Promise<boolean> {
  if (!may_open(url)) return false;
  try {
    await Linking.openURL(url);
    return true;
  } catch {
    return false;
  }
}

/** Opens the app's page in the system settings, where the user can grant refused permissions. Browsers have none. */
export async function open_settings(): Promise<void> {
  await Linking.openSettings?.().catch(() => undefined);
}
