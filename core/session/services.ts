import type { EditorConfig } from '../design/editor-config';
import type { Clause, Domain } from '../expr/types';
import type { RecordId, StoredRow } from '../records/types';
import type { FilterDomain, ScreenContext, ViewId } from '../screens/types';
import type { Connection } from './connection/connection';
import type { CustomViewRegistry } from './custom-views';
import type { Database } from './offline/database';
import type { RequestArgs } from './types';

/** What the offline store reads of a request. */
export interface OfflineArgs extends RequestArgs {
  id?: ViewId;
  view_id?: ViewId;
  view?: ViewId;
  model?: string;

  // Which rows, and how.
  search?: Domain;
  action_id?: ViewId | false | null;
  action_params?: Clause[];
  base_domain?: FilterDomain;
  base_domain_search?: FilterDomain;
  custom_filter?: FilterDomain;
  search_text?: string;
  _view_context?: ScreenContext;
  count?: boolean;
  order?: [path: string, direction: string][];
  group_by?: string[];
  current_grouping?: string;
  limit?: number | null;
  offset?: number | null;
  pivot_values?: object;

  // Writes.
  values?: { [id: string]: StoredRow };
  ids?: RecordId[];
}

/** A request as the offline store sees it. */
export interface OfflineRequest {
  type: string;
  path: string;
  args?: OfflineArgs | null;
  raw_response?: boolean;
  cache_write?: boolean;
  blob?: boolean;
  headers?: { [name: string]: string };
  /** Finds what a creation whose answer got lost may have left on the server. */
  doubt?: Clause[];
}

/**
 * Classes of later folders that a session makes, and what the host tells. `core/index.ts` fills them in; without one,
 * the session does without that service.
 */
export const session_services: {
  OfflineStore?: typeof Database;
  EditorConfig?: typeof EditorConfig;
  /** Holds the bundles of custom views for a main screen group. */
  CustomViewRegistry?: typeof CustomViewRegistry;
  /** The messages of the person who is signed in that have not arrived. */
  unsent_of?(connection: Connection): UnsentMessages;
  /** The host's: somebody works in a window over the screen, such as a pick list. Observable. */
  is_window_open?(): boolean;
} = {};

interface UnsentMessages {
  readonly is_empty: boolean;
  /** Sends what an app that was ended, or an earlier session, has left. */
  go_on(): void;
  /** The person gives them up. */
  discard(): void;
}
