import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { SessionContext } from '../../../core';
import { useTranslate } from '../../shell/translate';
import { IconButton } from '../../ui';

/** Leads to the agents, for those who may use them. */
export const AgentSessionsBell = observer(
  ({ navigation }: { navigation: { navigate(name: string): void } }) => {
    const connection = useContext(SessionContext);
    const translate = useTranslate();
    if (!connection.token || !(connection.user_context && connection.user_context.ai_enabled)) return null;
    return (
      <IconButton
        name="smart-toy"
        color="primary"
        label={translate('Agent sessions')}
        onPress={() => navigation.navigate('AgentSessions')}
      />
    );
  },
);
