import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { SessionContext } from '../../../core';
import { useTranslate } from '../../shell/translate';
import { IconButton } from '../../ui';

/** The button that opens the chat rooms. Users without access to the chat don't see it. */
export const ChatRoomsBell = observer(({ navigation }: { navigation: { navigate(name: string): void } }) => {
  const { token, user_context } = useContext(SessionContext);
  const translate = useTranslate();
  if (!token || !(user_context && user_context.chat_enabled)) return null;
  return (
    <IconButton
      name="forum"
      color="primary"
      label={translate('Chat')}
      onPress={() => navigation.navigate('Rooms')}
    />
  );
});
