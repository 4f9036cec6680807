/*
 * Switches between two views: the list of sessions with its tabs and agent picker, and a single
 * conversation. `detail` decides which one is drawn. The store holds the sessions and does the
 * requests, while `useAgents` supplies the agents. The list is polled only while it is visible,
 * and an open conversation takes over until it is closed, archived or deleted. A session can be
 * opened from a row, from the route or by picking an agent, which starts a draft.
 */
import { useIsFocused } from '@react-navigation/native';
import { runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import {
  type AgentDefinition,
  type AgentSessionRecord,
  AgentSessionsStore,
  SessionContext,
} from '../../../core';
import { ask_session } from '../../../core/agents/reading';
import { boundLabel, formatRelative } from '../../../core/agents/session-texts';
import { has_unsent_prompt } from '../../../core/agents/unsent/store';
import type { ShownSession } from '../../../core/agents/use-session-manager';
import { one_at_a_time } from '../../../core/session/requests/background';
import { Failure } from '../../../core/session/requests/failures';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { list_interval, poll_in_foreground } from '../../host/app-state';
import { on_back } from '../../host/back';
import {
  Button,
  chip_room,
  EmptyState,
  Icon,
  LoadingState,
  radii,
  spacing,
  typography,
  useTokens,
  VirtualList,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { NotUpToDate } from '../not-up-to-date';
import { useFirstLoad } from '../use-first-load';
import { AgentPicker } from './agent-picker';
import { useAgents } from './agents';
import { SessionColumn } from './column';
import { SessionStatusBadge } from './status';

/**
 * The first entry is the tab shown at the start. `status` goes into the store's filter, and
 * `label` is translated when drawn.
 */
export const SESSION_TABS = [
  { key: 'active', label: 'Active', status: 'active' },
  { key: 'archived', label: 'Archived', status: 'archived' },
] as const;

type Tab = (typeof SESSION_TABS)[number];

/** The conversation that is shown in place of the list. */
interface Detail {
  /** The React key. It stays the same when the first message turns a draft into a session. */
  key: string;
  /**
   * For a draft the uuid is null until the first message creates the session.
   */
  session: ShownSession;
  /**
   * May be undefined if the agent wasn't known on opening. It is then looked up again on each
   * render.
   */
  agent?: AgentDefinition;
}

interface AgentSessionsScreenProps {
  /**
   * The uuid of a session to open on arrival. It is cleared once used.
   */
  route: { params?: { open?: string } };
  navigation: { setParams?(params: { open?: string }): void };
}

/**
 * As an observer of its own, a row can redraw when observable values that it reads change, without
 * the whole screen. The "Not sent" mark needs the connection as well as the uuid, because unsent
 * prompts are looked up by both.
 */
const SessionRow = observer(({ session, onPress }: { session: AgentSessionRecord; onPress: () => void }) => {
  const { colors } = useTokens();
  const connection = useContext(SessionContext);
  const translate = useTranslate();
  const muted = { color: colors.text.muted };
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        { borderColor: colors.border.subtle, backgroundColor: pressed ? colors.surface.muted : undefined },
      ]}
    >
      <View style={styles.line}>
        <Text numberOfLines={1} style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}>
          {session.title || translate('Untitled')}
        </Text>
        <SessionStatusBadge session={session} showLabel={false} />
      </View>
      <Text numberOfLines={1} style={[typography.bodySmall, { color: colors.text.secondary }]}>
        {session.agent_name || 'Agent'} · {translate(boundLabel(session))}
      </Text>
      <View style={styles.line}>
        <Text style={[typography.labelSmall, muted]}>
          {formatRelative(session.last_activity_at, translate)}
        </Text>
        {has_unsent_prompt(connection, session.uuid) ? (
          <>
            <Icon name="error-outline" size={14} color={colors.state.error.fg} />
            <Text style={[typography.labelSmall, { color: colors.state.error.fg }]}>
              {translate('Not sent')}
            </Text>
          </>
        ) : null}
      </View>
    </Pressable>
  );
});

/** The list of the user's agent sessions, or the session that the user has opened. */
export const AgentSessionsScreen = observer(({ route, navigation }: AgentSessionsScreenProps) => {
  const connection = useContext(SessionContext);
  const translate = useTranslate();
  const { colors } = useTokens();
  const focused = useIsFocused();
  // The function form creates the store once. A later change of connection reaches it through
  // `attachConnection` below, not through a new store.
  const [store] = useState(() => new AgentSessionsStore(connection, { chat_only: true }));
  const { agents, loaded, failed, load, agent_of, remember } = useAgents(connection);
  const [tab, set_tab] = useState<Tab>(SESSION_TABS[0]);
  const [picking, set_picking] = useState(false);
  const [detail, set_detail] = useState<Detail>();
  // True only during `refresh`, so that the regular polling doesn't show the pull indicator.
  const [pulled, set_pulled] = useState(false);
  // The effects depend on this boolean instead of `detail`. Otherwise they would start again when
  // a draft becomes a session, although a conversation stays open throughout.
  const has_detail = !!detail;
  const is_first_load = useFirstLoad(store.loading, tab);
  const { token } = connection;

  // Must stay above the effect that loads. React runs effects in the order they are written, so
  // after a change of tab the filter is set before the next load.
  useEffect(() => {
    store.attachConnection(connection);
    store.set_filter({ status: tab.status, scope: 'all' });
  }, [store, connection, tab]);
  // Load the list each time the user comes back to it, because agents go on working meanwhile.
  useEffect(() => {
    // While a conversation is open, the list isn't visible and needs no polling. Closing it
    // changes `has_detail` and starts the polling again.
    if (!token || !focused || has_detail) return;
    return poll_in_foreground(
      one_at_a_time(() => store.load_sessions()),
      list_interval,
    );
  }, [store, connection, tab, token, focused, has_detail]);

  async function refresh() {
    // Agents are loaded again only if there are none or the last attempt failed. Nothing waits for
    // them, so the pull indicator follows the sessions alone.
    if (!agents.length || failed) void load();
    set_pulled(true);
    await store.load_sessions();
    set_pulled(false);
  }
  // Out of focus, the sessions can wait, because polling starts again on return. Only a failed
  // load of the agents is repeated.
  useReconnect(() => (focused ? refresh() : failed && load()));

  const show = (session: AgentSessionRecord) =>
    set_detail({ key: session.uuid, session, agent: agent_of(session.agent_id) });

  // Looks in the loaded list first and asks the server only for a session that isn't there, such
  // as one from the other tab. If that request fails, the current view stays as it is.
  async function openSession(uuid?: string) {
    if (!uuid) return;
    let session = store.sessions.find(each => each.uuid === uuid);
    if (!session && token) {
      const answer = await ask_session(connection, uuid, { tell: true });
      // Turns a failure or an empty answer into undefined, so that the check below covers both.
      session = (!(answer instanceof Failure) && answer.session) || undefined;
    }
    if (session) show(session);
  }

  const { open } = route.params ?? {};
  useEffect(() => {
    // Waits for the first load of the agents, so that `show` can find the agent. `loaded` also
    // becomes true after a failure, so a failed load doesn't block the opening.
    if (!open || !loaded || !token) return;
    void openSession(open);
    // Clearing the parameter lets the same uuid be opened again later. Otherwise `open` wouldn't
    // change and the effect wouldn't run.
    navigation.setParams?.({ open: undefined });
  }, [open, loaded, token]);

  function choose(chosen: Tab) {
    // Without this check, pressing the current tab would empty the list, and no effect would run
    // to fill it, as `tab` stays the same.
    if (chosen === tab) return;
    // Remove the sessions of the other tab at once. Otherwise they would stay if the new ones fail to load.
    runInAction(() => (store.sessions = []));
    set_tab(chosen);
  }
  const close = () => set_detail(undefined);

  useEffect(() => {
    // The back handler exists only while a conversation is open on the focused screen. Elsewhere,
    // going back isn't intercepted.
    if (!has_detail || !focused) return;
    return on_back(() => {
      close();
      return true;
    });
  }, [has_detail, focused]);

  function onPickAgent(agent: AgentDefinition) {
    // Makes `agent_of` find this agent even if a later list no longer contains it.
    remember(agent);
    set_picking(false);
    // A draft exists only on this screen. The time in its key gives each pick a fresh
    // conversation, even when the same agent is picked twice in a row.
    set_detail({
      key: `draft:${agent.id}:${Date.now()}`,
      agent,
      session: {
        uuid: null,
        agent_id: agent.id,
        agent_name: agent.name,
        title: translate('New conversation'),
        bound_model: null,
        bound_record_id: null,
        runtime_status: 'idle',
        status: 'active',
      },
    });
  }

  /** Archives or deletes the open session, and goes back to the list, which the store updates. */
  const leave = (work: (uuid: string) => Promise<unknown>) => async (uuid: string | null) => {
    // A draft has no uuid, so there is nothing to archive or delete and it is simply closed. For a
    // session, the list appears only after the work has ended.
    if (uuid) await work(uuid);
    set_detail(undefined);
  };

  // This return and the next one have to stay below all hooks, since React needs the same hooks on
  // each render.
  if (!(connection.user_context && connection.user_context.ai_enabled))
    return (
      <View style={styles.centred}>
        <Text style={[typography.body, { color: colors.text.muted }]}>
          {translate('AI is not enabled for your account.')}
        </Text>
      </View>
    );

  // A different key mounts a new column, so no state carries over from one session to the next.
  if (detail)
    return (
      <SessionColumn
        key={detail.key}
        session={detail.session}
        agent={detail.agent ?? agent_of(detail.session.agent_id)}
        onBack={close}
        onArchive={leave(uuid => store.archive_session(uuid))}
        onDelete={leave(uuid => store.delete_session(uuid))}
        onSessionCreated={(uuid, metadata) => {
          if (metadata) store.add_session(metadata);
          // The spread keeps the draft's key, so the column isn't mounted again during the first
          // message. `uuid` comes last and wins over the metadata, which may be null and then adds
          // nothing. If the user has already closed the draft, it stays closed.
          set_detail(before => before && { ...before, session: { ...before.session, ...metadata, uuid } });
        }}
        onOpenSession={uuid => void openSession(uuid)}
      />
    );

  // An error has two forms: with sessions in the list, a notice appears above them and they remain
  // usable; with none, the empty state offers to try again. The first load takes precedence over
  // both empty states.
  const { sessions, error } = store;
  return (
    <View style={styles.screen}>
      <View style={[styles.bar, { borderColor: colors.border.subtle }]}>
        {SESSION_TABS.map(each => {
          // Comparing the objects is enough, because `tab` holds an entry of `SESSION_TABS`
          // itself.
          const chosen = each === tab;
          return (
            <Pressable
              key={each.key}
              role="tab"
              aria-selected={chosen}
              onPress={() => choose(each)}
              style={chip_room}
            >
              <View
                style={[
                  styles.tab,
                  { borderColor: chosen ? colors.primary : colors.border.default },
                  chosen && { backgroundColor: colors.primary },
                ]}
              >
                <Text
                  style={[typography.label, { color: chosen ? colors.text.inverse : colors.text.secondary }]}
                >
                  {translate(each.label)}
                </Text>
              </View>
            </Pressable>
          );
        })}
        <Button
          size="sm"
          variant="transparent"
          title={translate('New session')}
          icon={<Icon name="add" size={20} color={colors.primary} />}
          style={styles.new}
          onPress={() => {
            // The sheet opens at once and fills when the agents arrive. Agents that loaded without
            // failure are shown again without a new request.
            set_picking(true);
            if (!agents.length || failed) void load();
          }}
        />
      </View>
      {error && sessions.length ? <NotUpToDate onPress={() => void refresh()} /> : null}
      <VirtualList
        rows={sessions}
        row_key={({ uuid }) => uuid}
        render_row={session => <SessionRow session={session} onPress={() => show(session)} />}
        empty={
          is_first_load ? (
            <LoadingState label={translate('Loading…')} />
          ) : error ? (
            <EmptyState
              icon="cloud-off"
              title={translate("The server can't be reached")}
              action={{ title: translate('Try again'), onPress: () => void refresh() }}
            />
          ) : (
            <EmptyState icon="smart-toy" title={translate('No sessions.')} />
          )
        }
        refreshing={pulled}
        onRefresh={() => void refresh()}
        label={translate('Agent sessions')}
      />
      <AgentPicker
        open={picking}
        {...{ agents, failed }}
        onRetry={() => void refresh()}
        onPick={onPickAgent}
        onClose={() => set_picking(false)}
      />
    </View>
  );
});

/**
 * The automatic left margin of `new` pushes that button to the far end of the bar, away from the
 * tabs.
 */
const styles = StyleSheet.create({
  centred: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.xl },
  screen: { flex: 1, width: '100%', maxWidth: 760, alignSelf: 'center' },
  bar: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.sm,
    borderBottomWidth: 1,
  },
  tab: {
    borderWidth: 1,
    borderRadius: radii.pill,
    minHeight: 32,
    justifyContent: 'center',
    paddingHorizontal: spacing.md,
  },
  new: { marginLeft: 'auto', paddingHorizontal: spacing.xs },
  row: { paddingHorizontal: spacing.lg, paddingVertical: spacing.md, gap: 2, borderBottomWidth: 1 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  title: { flexShrink: 1 },
});
