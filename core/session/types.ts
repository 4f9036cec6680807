import type { Json } from '../expr/types';

export type Environment = 'native' | 'web' | 'node';

/** What the host hands to the connection. */
export interface ConnectionInfo {
  api_path: string;
  auth_proxy?: string;
}

/** What sign-in answers, and what is stored on the device. */
export interface SessionRecord {
  token: string;
  context?: Record<string, Json>;
  couch_db?: { enabled?: boolean; database_name?: string; token?: string };
  superset?: { enabled?: boolean; url?: string };
  url?: string;
  [key: string]: Json;
}
