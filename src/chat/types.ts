import type {
  AgentSessionRecord,
  ChatController,
  ChatEntryClick,
  ConversationEntry,
  SessionEvent,
} from '../../core';
import type { Beside } from './entries/beside';
import type { CopyText } from './use-chat-copy';

/** Functions with which cards read the sessions of other agents. Their result is false after a failure. */
export interface SessionReaders {
  fetchSession?: (
    uuid: string,
  ) => Promise<{ session?: AgentSessionRecord | null; conversation?: SessionEvent[] } | false>;
  fetchSessionEvents?: (uuid: string, since?: string | null) => Promise<{ events?: SessionEvent[] } | false>;
}

/** Props that a transcript passes to each of its entries. */
export interface EntryProps extends SessionReaders, Beside {
  copyToClipboard?: CopyText;
  planModeActive?: boolean;
  onEntryClick?: (click: ChatEntryClick) => unknown;
  /** Sends a failed message of the user again. */
  onResend?: (entry: ConversationEntry) => unknown;
  /** Removes a message that can't be sent. Otherwise the device would keep it for ever. */
  onDiscard?: (entry: ConversationEntry) => unknown;
  focusComposer?: () => void;
  currentViewId?: number | string | null;
}

/** The controller of a conversation, with members that only agent sessions or only chat rooms have. */
export type SurfaceController = ChatController & {
  on_open_session?: ((uuid: string, path: string) => void) | null;
  /** Uuid of the open room. */
  readonly active_session_uuid?: string | null;
  /** True if the latest events of an agent's session failed to load. */
  readonly is_behind?: boolean;
  /** Whether the newest message is on the screen. */
  set_at_newest?(at_newest: boolean): void;
  readonly attachment_handler: { get_by_id(id: number, as_url?: boolean): Promise<string | undefined> };
  /** Loads a room again after a failure. */
  read_again?(): Promise<unknown>;
  _get_session_detail?: SessionReaders['fetchSession'];
  _get_session_events?: SessionReaders['fetchSessionEvents'];
};
