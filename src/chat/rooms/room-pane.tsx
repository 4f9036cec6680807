import { observer } from 'mobx-react-lite';
import { type ReactNode, useContext, useEffect, useRef } from 'react';
import { type ChatRoomManager, type ChatUser, NotificationStoreContext } from '../../../core';
import { in_background } from '../../../core/session/requests/background';
import { PeopleContext } from '../entries/colleague';
import { ChatSurface } from '../surface';

const nobody: readonly ChatUser[] = [];

interface RoomPaneProps {
  manager: ChatRoomManager;
  header: ReactNode;
  details?: ReactNode;
}

/**
 * A React key that changes with the room, so that each room gets a composer of its own. It stays when the
 * first message creates the room, because that message is in the composer.
 */
function useConversationKey(uuid: string | null): number {
  const last = useRef({ uuid, key: 0 });
  if (last.current.uuid !== uuid)
    last.current = { uuid, key: last.current.uuid ? last.current.key + 1 : last.current.key };
  return last.current.key;
}

/** Marks the notifications of a room's mentions as read once the user has seen the messages. */
function useReadMentions(manager: ChatRoomManager) {
  const store = useContext(NotificationStoreContext);
  const { active_session_uuid: room, loading_session, has_unseen } = manager;
  const has_read = !!room && !loading_session && !has_unseen;
  const waiting = store?.unread_count;
  useEffect(() => {
    if (!has_read || !waiting) return;
    const is_read = () => manager.active_session_uuid === room && !manager.has_unseen;
    // The notification may arrive before its message, so load the latest messages first.
    const look = async () => {
      if (!manager.event_bus) return;
      await manager.event_bus.flush();
      if (is_read()) await store.markRoomAsRead(room);
    };
    in_background(look());
  }, [manager, store, room, has_read, waiting]);
}

/** The open room: its messages and the composer. */
export const RoomPane = observer(({ manager, ...around }: RoomPaneProps) => {
  useReadMentions(manager);
  return (
    <PeopleContext value={manager.active_session?.participants ?? nobody}>
      <ChatSurface
        key={useConversationKey(manager.active_session_uuid)}
        controller={manager}
        placeholder="Message… use @ to mention"
        {...around}
      />
    </PeopleContext>
  );
});
