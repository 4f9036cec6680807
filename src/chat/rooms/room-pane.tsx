import { observer } from 'mobx-react-lite';
import { type ReactNode, useRef } from 'react';
import type { ChatRoomManager, ChatUser } from '../../../core';
import { PeopleContext } from '../entries/colleague';
import { ChatSurface } from '../surface';

const nobody: readonly ChatUser[] = [];

/**
 * Another room is another conversation, with a composer of its own. A room that is made for what is being written
 * takes over the composer.
 */
function useConversationKey(uuid: string | null): number {
  const last = useRef({ uuid, key: 0 });
  if (last.current.uuid !== uuid)
    last.current = { uuid, key: last.current.uuid ? last.current.key + 1 : last.current.key };
  return last.current.key;
}

/** The open room of a manager. */
export const RoomPane = observer(({ manager, header }: { manager: ChatRoomManager; header: ReactNode }) => (
  <PeopleContext value={manager.active_session?.participants ?? nobody}>
    <ChatSurface
      key={useConversationKey(manager.active_session_uuid)}
      controller={manager}
      placeholder="Message… use @ to mention"
      header={header}
    />
  </PeopleContext>
));
