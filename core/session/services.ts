import type { Json } from '../expr/types';
import type { Connection } from './connection/connection';
import type { SessionRecord } from './types';

/** A request as the offline store sees it. */
export interface OfflineRequest {
  type: string;
  path: string;
  args?: Json;
  raw_response?: boolean;
  cache_write?: boolean;
  blob?: boolean;
  headers?: Record<string, string>;
}

/** What the connection asks of the store that mirrors a session on the device. */
export interface OfflineStore {
  readonly is_sync_active: boolean;
  initialize(): Promise<unknown>;
  initialize_pool(): Promise<unknown>;
  resync(): Promise<unknown>;
  dispatch(request: OfflineRequest): Promise<Json>;
  /** A write that must not overtake others of its record, which the server has not seen yet. */
  must_wait(path: string, args: Json): boolean;
  /** Arguments in which records made offline go by the ids that the server has given them. */
  with_server_ids(args: Json): Json;
  /** Ends what it does and lets go of the device's files, which stay. */
  close(): Promise<void>;
  mirrorAction(request: { type: string; path: string; original_args: Json; res: Json }): Promise<unknown>;
}

/** What the connection asks of the design mode's configuration, in the browser host. */
export interface EditorConfiguration {
  prewarm_editor_definitions?(): Promise<unknown>;
  [key: string]: any;
}

/**
 * Classes of later folders that a session makes. `core/index.ts` fills them in; without one, the session
 * does without that service.
 */
export const session_services: {
  OfflineStore?: new (
    connection: Connection,
    couch_db: NonNullable<SessionRecord['couch_db']>,
    load_db_adapter: any,
    /** Whose work it keeps. */
    context?: Record<string, Json>,
  ) => OfflineStore;
  EditorConfig?: new (connection: Connection) => EditorConfiguration;
  /** Holds the bundles of custom views for a main screen group. */
  CustomViewRegistry?: new (
    connection: Connection,
  ) => CustomViews;
} = {};

export interface CustomViews {
  get(key: string, channel?: string): { hash?: string | null; ScreenClass?: any } | null;
  /** Loads the bundle of a package before its screen is made. */
  ensure?(
    custom_package: Json,
    channel: string,
    options: { view_id?: Json; force?: boolean },
  ): Promise<unknown>;
  /** Forgets the bundles of a package, by its key. */
  invalidate?(key: string): void;
}
