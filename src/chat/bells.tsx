/*
 * Builds header-style buttons from a permission, an icon, a label and a screen name; a press
 * navigates to that screen.
 */
import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { SessionContext } from '../../core';
import { useTranslate } from '../hooks/translate';
import { IconButton, type IconProps } from '../ui';

/** A button that opens a screen. Users without the permission for that screen don't see it. */
const bell = (
  permission: 'ai_enabled' | 'chat_enabled',
  icon: IconProps['name'],
  label: string,
  screen: string,
) =>
  observer(({ navigation }: { navigation: { navigate(name: string): void } }) => {
    const { token, user_context } = useContext(SessionContext);
    const translate = useTranslate();
    // `user_context` can be missing although there is a token; the button stays hidden then too.
    if (!token || !(user_context && user_context[permission])) return null;
    return (
      <IconButton
        name={icon}
        color="primary"
        label={translate(label)}
        onPress={() => navigation.navigate(screen)}
      />
    );
  });

/**
 * Shown if `ai_enabled` is set for the user. The last argument must match a route name of the
 * navigator.
 */
export const AgentSessionsBell = bell('ai_enabled', 'smart-toy', 'Agent sessions', 'AgentSessions');
export const ChatRoomsBell = bell('chat_enabled', 'forum', 'Chat', 'Rooms');
