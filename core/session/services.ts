import type { EditorConfig } from '../design/editor-config';
import type { Clause, Domain } from '../expr/types';
import type { Database } from '../offline/database';
import type { RecordId, StoredRow } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import type { FilterDomain, ScreenContext, ViewId } from '../screens/types';
import type { Connection } from './connection/connection';
import type { Doubt } from './connection/requests';
import type { RequestArgs } from './types';

/** The request arguments that the offline store reads. */
export interface OfflineArgs extends RequestArgs {
  id?: ViewId;
  view_id?: ViewId;
  view?: ViewId;
  model?: string;

  // For reads.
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

  // For writes.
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
  /** For a creation that may have been done already: see `DispatchOptions`. */
  doubt?: Doubt;
}

/**
 * Classes and functions that the session uses but can't import, because they belong to later folders or to the host.
 * `core/index.ts` fills in the classes. Without one of them, the session does without that service.
 */
export const session_services: {
  OfflineStore?: typeof Database;
  EditorConfig?: typeof EditorConfig;
  /** The current user's messages that have not reached the server. */
  unsent_of?(connection: Connection): UnsentMessages;
  /** The current user's photos and other files that have not reached the server. */
  unsent_files?(connection: Connection): UnsentFiles;
  /** Set by the host. Keeps the unsaved changes of forms on the device. */
  kept_forms?(connection: Connection): KeptForms;
  /** Set by the host. True while the user works in a window over the screen, such as a pick list. Observable. */
  is_window_open?(): boolean;
  /** Set by the host. True until the user has stopped typing. Observable. */
  is_typing?(): boolean;
  /** Set while notifications are polled. Called when the user has answered a workflow step. */
  step_answered?(token: string): void;
  /** Set by the host. Deletes the files that the user has opened in other apps. */
  delete_opened_files?(): void;
} = {};

interface KeptForms {
  go_on(): void;
  store(): void;
  forget_open(): void;
  forget_late_lists(screen: Screen): void;
  put_aside(screen: Screen, is_over?: boolean): void;
}

interface UnsentFiles {
  readonly files: readonly unknown[];
  /** False once the device had no room for a file. */
  readonly are_kept: boolean;
  /** Sends files that an earlier session, or an app that has ended, has left. */
  go_on(): void;
}

interface UnsentMessages {
  readonly is_empty: boolean;
  /** Sends messages that an earlier session, or an app that has ended, has left. */
  go_on(): void;
  /** Deletes the messages, because the user gives them up. */
  discard(): void;
}
