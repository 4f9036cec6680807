import type {
  AgentSessionRecord,
  ChatController,
  ChatEntryClick,
  ConversationEntry,
  SessionEvent,
} from '../../core';
import type { Beside } from './entries/beside';
import type { CopyText } from './use-chat-copy';

/** How cards read what happens in the sessions of other agents. False, where that could not be read. */
export interface SessionReaders {
  fetchSession?: (
    uuid: string,
  ) => Promise<{ session?: AgentSessionRecord | null; conversation?: SessionEvent[] } | false>;
  fetchSessionEvents?: (uuid: string, since?: string | null) => Promise<{ events?: SessionEvent[] } | false>;
}

/** What a transcript hands to each of its entries. */
export interface EntryProps extends SessionReaders, Beside {
  copyToClipboard?: CopyText;
  planModeActive?: boolean;
  onEntryClick?: (click: ChatEntryClick) => unknown;
  /** Sends an own message once more. */
  onResend?: (entry: ConversationEntry) => unknown;
  /** Gives up one that can't be sent: the device would keep it for ever. */
  onDiscard?: (entry: ConversationEntry) => unknown;
  focusComposer?: () => void;
  currentViewId?: number | string | null;
}

/** What a conversation's pane uses of an agent session beyond the common members. */
export type SurfaceController = ChatController & {
  on_open_session?: ((uuid: string, path: string) => void) | null;
  /** The room that is open. */
  readonly active_session_uuid?: string | null;
  /** What has happened in an agent's session since can't be read. */
  readonly is_behind?: boolean;
  /** Whether the newest message is on the screen. */
  set_at_newest?(at_newest: boolean): void;
  readonly attachment_handler: { get_by_id(id: number, as_url?: boolean): Promise<string | undefined> };
  /** Reads a room again. */
  read_again?(): Promise<unknown>;
  _get_session_detail?: SessionReaders['fetchSession'];
  _get_session_events?: SessionReaders['fetchSessionEvents'];
};
