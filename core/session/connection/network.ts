import type { Connection } from './connection';

export const browserIsOnline = async () => globalThis.navigator?.onLine ?? true;

/**
 * Offline is what the host's own getter says for certain. Nothing else ends it but the network's return, which that
 * getter tells as well, and an answer of the server.
 */
export async function check(connection: Connection): Promise<boolean> {
  const { status_getter } = connection;
  if (status_getter === browserIsOnline) return !connection.offline_mode;
  const connected = await status_getter().catch(() => undefined);
  if (typeof connected === 'boolean' && connected === connection.offline_mode)
    connection.setOfflineMode(!connected);
  return !connection.offline_mode;
}
