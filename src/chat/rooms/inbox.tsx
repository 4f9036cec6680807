/*
 * Shows the inbox of chat rooms, and switches between the list and one open room according to the
 * manager's `active_session_uuid`. One manager serves the list, the header, the pane and the plan
 * panel, so opening or closing a room is just a call of `switch_session`. Effects tie the manager
 * to the screen's focus: it is resumed and polled while the user may chat and looks at the screen,
 * and disposed of otherwise. A room named in the route's parameters is opened once, and the
 * parameter is then cleared.
 */
import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useMemo, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { ChatRoomManager, NavigationContext, SessionContext } from '../../../core';
import { is_own_room } from '../../../core/agents/rooms/names';
import { one_at_a_time } from '../../../core/session/requests/background';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { list_interval, poll_in_foreground } from '../../host/app-state';
import { on_back } from '../../host/back';
import { Icon, IconButton, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { PlanPanelView } from '../plan-panel';
import { useFirstLoad } from '../use-first-load';
import { ChatRoomHeader } from './header';
import { useRecordHref } from './record-href';
import { RoomList } from './room-list';
import { RoomPane } from './room-pane';

/**
 * `open` is the uuid of a room to open on arrival. `setParams` is optional, and without it the
 * parameter simply stays.
 */
interface RoomsInboxScreenProps {
  route: { params?: { open?: string } };
  navigation: { setParams?(params: { open?: string }): void };
}

/** The list of the user's rooms, or the room that the user has opened. */
export const RoomsInboxScreen = observer(({ route, navigation }: RoomsInboxScreenProps) => {
  const connection = useContext(SessionContext);
  const translate = useTranslate();
  const { colors } = useTokens();
  const focused = useIsFocused();
  const [archived, set_archived] = useState(false);
  const { token, user_context } = connection;
  // `token` is not used inside, but a new token must give a new manager. Otherwise the rooms and
  // the open room of the previous sign-in would remain.
  const manager = useMemo(
    () => new ChatRoomManager({ connection }, { anchor: { kind: 'standalone' } }),
    [connection, token],
  );
  const may_chat = !!token && !!user_context && !!user_context.chat_enabled;
  // Gates resuming, polling and reloading after a reconnect, so that all of them stop together
  // when the user leaves the screen or loses access.
  const in_use = may_chat && focused;
  // Tests the uuid, not the session object, which can still be missing while a room is being
  // opened. `OpenRoomHeader` covers that case.
  const is_open = !!manager.active_session_uuid;
  const is_first_load = useFirstLoad(manager.loading_sessions, archived);

  // The drawer keeps screens that the user has left. They must send no requests.
  useEffect(() => {
    // Runs before the effects below, as React runs effects in the order of their declaration. The
    // manager is therefore resumed before its first poll. The cleanup also runs when the manager
    // is replaced, and disposes of the old one.
    if (!in_use) return;
    manager.resume();
    return () => manager.dispose();
  }, [manager, in_use]);

  const { open } = route.params ?? {};
  // Waits until chat is allowed, so a link followed before the user's context has arrived still
  // works. Clearing the parameter makes a later link to the same room count as a change. Without
  // that, the value would stay equal and the effect would not run again.
  useEffect(() => {
    if (!open || !may_chat) return;
    manager.switch_session(open);
    navigation.setParams?.({ open: undefined });
  }, [open, may_chat, manager]);

  // Changing the tab stops the poll of the old tab and starts one for the new tab, because
  // `archived` is a dependency.
  useEffect(() => {
    if (!in_use) return;
    return poll_in_foreground(
      one_at_a_time(() => manager.load_inbox(archived)),
      list_interval,
    );
  }, [manager, archived, in_use]);
  useReconnect(() => in_use && manager.load_inbox(archived));

  useEffect(() => {
    // With a room open, "back" first returns to the list. The handler is removed as soon as the
    // room closes or the screen loses focus, so it can't catch "back" on other screens.
    if (!is_open || !focused) return;
    return on_back(() => {
      manager.switch_session(null);
      return true;
    });
  }, [manager, is_open, focused]);

  // Both early returns stay below the hooks. The message depends on the token: without one the
  // user is asked to sign in, otherwise chat is not enabled or the user's context is not there
  // yet.
  if (!may_chat)
    return (
      <View style={styles.centred}>
        <Text style={[typography.body, { color: colors.text.muted }]}>
          {translate(token ? 'Chat is not enabled for your account.' : 'Sign in to use chat.')}
        </Text>
      </View>
    );
  if (!is_open) return <RoomList {...{ manager, archived, is_first_load }} onArchivedChange={set_archived} />;
  return (
    <>
      <RoomPane
        manager={manager}
        header={<OpenRoomHeader manager={manager} />}
        details={<AboutRecord manager={manager} />}
      />
      <PlanPanelView controller={manager} />
    </>
  );
});

/** The header of the open room, with a button that leads back to the list. */
const OpenRoomHeader = observer(({ manager }: { manager: ChatRoomManager }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const room = manager.active_session;
  const back = (
    <IconButton
      name="arrow-back"
      color="primary"
      label={translate('Inbox')}
      onPress={() => manager.switch_session(null)}
    />
  );
  // The manager's anchor is `standalone` for the whole inbox, so the header's default would allow
  // invitations in every room. Passing `canInvite` limits them to rooms that `is_own_room`
  // accepts.
  if (room) return <ChatRoomHeader manager={manager} canInvite={is_own_room(room)} back={back} />;
  return (
    <View style={styles.strip}>
      {back}
      <Text style={[typography.label, { color: colors.text.secondary }]}>{translate('Inbox')}</Text>
    </View>
  );
});

/**
 * A strip above the messages for rooms that belong to a record. It shows the record's name only if
 * the room has a name too, and a general text otherwise.
 */
const AboutRecord = observer(({ manager }: { manager: ChatRoomManager }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const navigation = useContext(NavigationContext);
  const room = manager.active_session;
  // The hook must be called before the return below. The function that it gives accepts a missing
  // room, and a result of undefined leaves out the link but keeps the strip.
  const href = useRecordHref()(room);
  if (!room?.kind || is_own_room(room)) return null;
  const { bg, fg } = colors.state.info;
  return (
    <View style={[styles.banner, { backgroundColor: bg }]}>
      <Icon name="description" size={18} color={fg} />
      <Text numberOfLines={1} style={[typography.bodySmall, styles.fill, { color: fg }]}>
        {(room.name && room.record_link?.record_name) || translate('Record conversation')}
      </Text>
      {href ? (
        <Pressable role="link" onPress={() => navigation.push(href)} style={styles.link}>
          <Text style={[typography.label, { color: colors.primary }]}>{translate('Open record')}</Text>
          <Icon name="open-in-new" size={16} color={colors.primary} />
        </Pressable>
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  centred: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.xl },
  strip: { flexDirection: 'row', alignItems: 'center', paddingHorizontal: spacing.xs },
  banner: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 44,
    paddingHorizontal: spacing.lg,
  },
  link: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minHeight: 44 },
});
