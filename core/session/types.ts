import type { ViewDefinition, ViewId } from '../screens/types';
import type { LocaleValues } from './language/locale';
import type { MenuTreeEntry } from './navigation/menu-entries';

export type Environment = 'native' | 'web' | 'node';

/** What the host hands to the connection. */
export interface ConnectionInfo {
  api_path: string;
  auth_proxy?: string;
}

/** What a request carries: the members of its body or, of a GET, of its query. */
export interface RequestArgs {
  [name: string]: unknown;
}

/** The server's answer to a sign-in, which is also stored on the device. */
export interface SessionRecord {
  token: string;
  context?: UserContextValues;
  couch_db?: OfflineAccess;
  superset?: { enabled?: boolean; url?: string };
  url?: string;
  [key: string]: unknown;
}

/** Where the server keeps the data that a user may take along offline. */
export interface OfflineAccess {
  enabled?: boolean;
  database_name?: string;
  token?: string;
}

/** A role, company, language and so on. Servers send it as an id or as an object. */
export type ContextValue = ViewId | { id?: unknown; [name: string]: unknown } | false | null;

/** The user, and the setting in which they work, as the server gives it. */
export interface UserContextValues {
  id?: number;
  lang?: ContextValue;
  role?: ContextValue;
  current_app?: ContextValue;
  portal_company?: ContextValue;
  active_workspace?: ContextValue;
  active_groups?: ContextValue[];
  available_workspaces?: ContextValue[];
  single_role?: boolean;
  name?: string;
  email?: string;
  locale?: LocaleValues;
  view_editor?: boolean;
  chat_enabled?: boolean;
  ai_enabled?: boolean;
  allowed_file_types?: string[] | false | null;
  /** Megabytes. */
  max_file_size?: number;
  [key: string]: unknown;
}

/** What "/user/menu" answers. */
export interface MenuAnswer {
  routes: ViewDefinition[];
  tree?: MenuTreeEntry[];
  tree_breaks?: unknown[];
  custom_home_view?: unknown;
}

/** The answer to a request for a file. A browser gets its name, the phone its type. */
export interface DownloadedFile {
  data: Blob;
  mimetype?: string | null;
  filename?: string | null;
}
