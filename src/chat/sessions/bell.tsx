/*
 * Draws a button that navigates to the agent sessions, or nothing at all.
 */
import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { SessionContext } from '../../../core';
import { useTranslate } from '../../shell/translate';
import { IconButton } from '../../ui';

/** The button that opens the agent sessions. Users without access to agents don't see it. */
export const AgentSessionsBell = observer(
  ({ navigation }: { navigation: { navigate(name: string): void } }) => {
    const connection = useContext(SessionContext);
    const translate = useTranslate();
    // The user context may still be missing, which counts as no access. The hooks stand above this
    // return because React needs them to run in the same order on each render.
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
