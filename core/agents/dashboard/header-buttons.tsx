import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { HeaderButton } from '../../notifications/buttons';
import { ChatIcon, RoomsIcon } from '../../notifications/icons';
import { SessionContext, useNavigation } from '../../session/contexts';

/** Leads to the agents, for those who may use them. */
export const AgentSessionsCenter = observer(() => {
  const { token, user_context } = useContext(SessionContext);
  const navigation = useNavigation();
  if (!token || !user_context || !user_context.ai_enabled) return null;
  return (
    <HeaderButton label="Agent sessions" onClick={() => navigation.push('/agent-sessions')}>
      <ChatIcon />
    </HeaderButton>
  );
});

/** Leads to the rooms, for those who may use them. */
export const ChatRoomsCenter = observer(() => {
  const { token, user_context } = useContext(SessionContext);
  const navigation = useNavigation();
  if (!token || !user_context || !user_context.chat_enabled) return null;
  return (
    <HeaderButton label="Chat rooms" onClick={() => navigation.push('/rooms')}>
      <RoomsIcon />
    </HeaderButton>
  );
});
