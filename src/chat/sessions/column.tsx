import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useMemo, useRef } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import {
  type AgentDefinition,
  type AgentSessionRecord,
  SessionContext,
  StandaloneAgentManager,
} from '../../../core';
import { alert } from '../../host/alerts';
import { useReconnect } from '../../shell/reconnect';
import { useTranslate } from '../../shell/translate';
import { IconButton, spacing, typography, useTokens } from '../../ui';
import { PlanPanelView } from '../plan-panel';
import { ChatSurface } from '../surface';
import { deleteConfirmMessage } from '../tasks/status';
import { useMobileSessionHeartbeat } from './heartbeat';
import { boundLabel, SessionStatusBadge } from './status';
import { TouchedRecordsList } from './touched-records';

/** A session, or one that begins with its first message. */
export type ShownSession = Omit<AgentSessionRecord, 'uuid'> & { uuid: string | null };

export interface SessionColumnProps {
  session: ShownSession;
  agent?: AgentDefinition;
  onBack: () => void;
  onArchive: (uuid: string | null) => void;
  onDelete: (uuid: string | null) => void;
  onSessionCreated: (uuid: string, metadata?: AgentSessionRecord | null) => void;
  onOpenSession: (uuid: string) => void;
}

/** Lives as long as the column, also when a draft becomes a session. */
function useManager({ session, agent, onOpenSession }: SessionColumnProps) {
  const connection = useContext(SessionContext);
  const open_session = useRef(onOpenSession);
  open_session.current = onOpenSession;
  const first = useRef({ session, agent });
  const manager = useMemo(() => {
    const { session, agent } = first.current;
    const plain_agent = { id: session.agent_id!, name: session.agent_name ?? '', presentation_message: '' };
    const made = new StandaloneAgentManager(agent ?? plain_agent, connection, { session_uuid: session.uuid });
    made.on_open_session = uuid => open_session.current(uuid);
    return made;
  }, [connection]);
  return { manager, connection };
}

/** One conversation with an agent, and what the agent changed in it. */
export const SessionColumn = observer((props: SessionColumnProps) => {
  const { session, agent, onBack, onArchive, onDelete, onSessionCreated } = props;
  const translate = useTranslate();
  const { colors } = useTokens();
  const { manager, connection } = useManager(props);
  const focused = useIsFocused();

  // The drawer keeps screens that were left: nothing is asked for those.
  useEffect(() => {
    if (!focused) return;
    void manager.start_session().catch(() => undefined);
    return () => manager.dispose();
  }, [manager, focused]);
  useReconnect(() => {
    if (focused && manager.load_failed) void manager.start_session().catch(() => undefined);
  });

  const { session_uuid, session_metadata } = manager;
  const created = useRef(onSessionCreated);
  created.current = onSessionCreated;
  useEffect(() => {
    if (!session.uuid && session_uuid) created.current(session_uuid, manager.session_metadata);
  }, [session.uuid, session_uuid, manager]);

  // The server names a session after its first prompt.
  const unnamed = !!session_uuid && !session_metadata?.title && !manager.generating;
  useEffect(() => {
    if (!unnamed || !focused) return;
    manager._get_session_detail(session_uuid).then(
      detail => {
        const named = detail ? detail.session : null;
        if (named?.title && named.uuid === manager.session_uuid) manager.set_session_metadata(named);
      },
      () => undefined,
    );
  }, [manager, unnamed, session_uuid, focused]);

  useMobileSessionHeartbeat(connection, focused ? session.uuid : null);

  const name = session_metadata?.agent_name || session.agent_name || agent?.name || 'Agent';
  const ask_to_delete = () =>
    alert(deleteConfirmMessage(manager.background_tasks, translate), '', [
      { text: translate('Cancel'), style: 'cancel' },
      { text: translate('Delete'), style: 'destructive', onPress: () => onDelete(session.uuid) },
    ]);

  const header = (
    <>
      <View style={[styles.header, { borderColor: colors.border.subtle }]}>
        <IconButton name="arrow-back" color="primary" label={translate('Back')} onPress={onBack} />
        <View style={styles.titles}>
          <View style={styles.line}>
            <Text
              role="heading"
              numberOfLines={1}
              style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
            >
              {session_metadata?.title || session.title || translate('New conversation')}
            </Text>
            <SessionStatusBadge
              session={session_metadata ?? (session as AgentSessionRecord)}
              showLabel={false}
            />
          </View>
          <Text numberOfLines={1} style={[typography.labelSmall, { color: colors.text.muted }]}>
            {name} · {translate(boundLabel(session as AgentSessionRecord))}
          </Text>
        </View>
        <IconButton
          name="archive"
          color="muted"
          label={translate('Archive')}
          onPress={() => onArchive(session.uuid)}
        />
        <IconButton name="delete-outline" color="muted" label={translate('Delete')} onPress={ask_to_delete} />
      </View>
      <TouchedRecordsList agent_manager={manager} />
    </>
  );
  return (
    <>
      <ChatSurface controller={manager} header={header} placeholder="Message the agent…" />
      <PlanPanelView controller={manager} />
    </>
  );
});

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 56,
    paddingHorizontal: spacing.sm,
    borderBottomWidth: 1,
  },
  titles: { flex: 1 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  title: { flexShrink: 1 },
});
