import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { SessionContext, useNavigation } from '../../session/contexts';
import { HeaderButton } from '../../web-kit/buttons';
import { ChatIcon, RoomsIcon } from '../../web-kit/icons';

/** Header button that opens the agent sessions. Hidden if the user may not use agents. */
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

/** Header button that opens the chat rooms. Hidden if the user may not use them. */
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
