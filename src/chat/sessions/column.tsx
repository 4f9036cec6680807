/*
 * Shows one conversation with an agent: a header with its title and actions, the chat with the
 * changed records, and the plan panel. One session manager feeds all of them. Whether the screen
 * is focused controls the polling, the heartbeat and the retry after a reconnect. Archiving and
 * deleting are confirmed here but carried out by the caller.
 */
import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { type AgentDefinition, type AgentSessionRecord, SessionContext } from '../../../core';
import { archive_question, boundLabel, deleteConfirmMessage } from '../../../core/agents/session-texts';
import { type ShownSession, useSessionManager } from '../../../core/agents/use-session-manager';
import { in_background } from '../../../core/session/requests/background';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { poll_in_foreground } from '../../host/app-state';
import { IconButton, spacing, typography, useTokens } from '../../ui';
import { ask_first } from '../ask-first';
import { PlanPanelView } from '../plan-panel';
import { ChatSurface } from '../surface';
import { useMobileSessionHeartbeat } from './heartbeat';
import { SessionStatusBadge } from './status';
import { TouchedRecordsList } from './touched-records';

interface SessionColumnProps {
  session: ShownSession;
  agent?: AgentDefinition;
  onBack: () => void;
  /**
   * Receives null for a draft that has no session yet. The same holds for `onDelete`.
   */
  onArchive: (uuid: string | null) => void;
  onDelete: (uuid: string | null) => void;
  onSessionCreated: (uuid: string, metadata?: AgentSessionRecord | null) => void;
  onOpenSession: (uuid: string) => void;
}

/** A conversation with an agent, and the records that the agent has changed in it. */
export const SessionColumn = observer((props: SessionColumnProps) => {
  const { session, agent, onBack, onArchive, onDelete } = props;
  const translate = useTranslate();
  const { colors } = useTokens();
  const connection = useContext(SessionContext);
  // The drawer keeps screens that the user has left. They must send no requests.
  const focused = useIsFocused();
  // The manager gets the whole props, so it can also use the callbacks that this component doesn't
  // read itself.
  const manager = useSessionManager(props, focused);

  // After a reconnect, only a conversation that had failed to load is started again.
  useReconnect(() => focused && manager.load_failed && manager.start_session());

  // Another device may have continued the conversation, and the agent may have asked something there.
  useEffect(() => {
    // The returned function becomes the effect's cleanup, so polling ends when the screen loses
    // focus or the manager changes.
    if (focused) return poll_in_foreground(() => in_background(manager.event_bus?.flush()));
  }, [manager, focused]);

  const { session_metadata } = manager;
  // If the session was deleted meanwhile, the manager has another one or none.
  const { wanted_session: uuid } = manager;
  // Passing null ends the heartbeat, so a screen left in the drawer doesn't count as being looked
  // at.
  useMobileSessionHeartbeat(connection, focused ? uuid : null);

  // The loaded metadata comes first, as `session` is only what the caller knew on opening. Empty
  // names are skipped too.
  const name = session_metadata?.agent_name || session.agent_name || agent?.name || 'Agent';
  // `onDelete` runs only through the confirmation, with the uuid from this render.
  const remove = () =>
    ask_first(translate, deleteConfirmMessage(manager, translate), name, () => onDelete(uuid));
  const archive = () =>
    ask_first(translate, translate(archive_question), name, () => onArchive(uuid), 'Archive');

  // The old title is used only while there is a uuid. If the manager has lost its session, the
  // heading becomes "New conversation" rather than naming the lost one.
  const header = (
    <View style={[styles.header, { borderColor: colors.border.subtle }]}>
      <IconButton name="arrow-back" color="primary" label={translate('Back')} onPress={onBack} />
      <View style={styles.titles}>
        <View style={styles.line}>
          <Text
            role="heading"
            numberOfLines={1}
            style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
          >
            {session_metadata?.title || (uuid && session.title) || translate('New conversation')}
          </Text>
          <SessionStatusBadge
            session={session_metadata ?? (session as AgentSessionRecord)}
            showLabel={false}
          />
        </View>
        <Text numberOfLines={1} style={[typography.labelSmall, { color: colors.text.muted }]}>
          {name} · {translate(boundLabel(session))}
        </Text>
      </View>
      <IconButton name="archive" color="muted" label={translate('Archive')} onPress={archive} />
      <IconButton name="delete-outline" color="muted" label={translate('Delete')} onPress={remove} />
    </View>
  );
  return (
    <>
      <ChatSurface
        controller={manager}
        header={header}
        details={<TouchedRecordsList agent_manager={manager} />}
        placeholder="Message the agent…"
      />
      <PlanPanelView controller={manager} />
    </>
  );
});

/**
 * The title shrinks before the status badge does, so the badge stays visible beside a long title.
 */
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
