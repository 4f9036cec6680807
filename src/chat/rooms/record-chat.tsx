/*
 * Puts a chat button on a form and, once pressed, shows the record's rooms on a full screen. The
 * form's `screen` object holds the state: whether the chat is open, whether something is unread,
 * and the chat manager of the record. `RecordChat` is mounted only while the chat is open and the
 * screen has focus, so mounting and unmounting it starts and ends the polling.
 */
import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { known_to_server } from '../../../core/records/record-ids';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background, one_at_a_time } from '../../../core/session/requests/background';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { list_interval, poll_in_foreground } from '../../host/app-state';
import { IconButton, palette, useTokens } from '../../ui';
import { FullScreen } from '../full-screen';
import { ChatRoomHeader } from './header';
import { RoomSessionsRail } from './rail';
import { RoomPane } from './room-pane';

/** Opens the chat about a form's record. Links can open it, too, so the screen knows whether it is open. */
export const RecordChatButton = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const focused = useIsFocused();
  const { active_record } = screen;
  // On the way to another record, the user no longer means this one.
  const { step } = screen.data;
  // Becomes 0 when chat is disabled or no record is active, so the checks below need just this one
  // value.
  const record_id = screen.chat_enabled && active_record ? active_record.id : 0;
  const is_saved = known_to_server(record_id);
  // Asks for the unread mark again when the user moves to another record or when a new record is
  // saved.
  useEffect(() => {
    if (is_saved) in_background(screen.refresh_chat_unread());
  }, [screen, record_id, is_saved]);
  // A record that the server doesn't know yet can't have rooms, so there is no button. The return
  // stays below the effect to keep the order of hooks.
  if (!is_saved) return null;
  const unread = screen.chat_scope_unread;
  return (
    <>
      <View>
        <IconButton
          name="forum"
          color="primary"
          label={unread ? `${translate('Chat')}, ${translate('unread')}` : translate('Chat')}
          busy={step && { since: step.began, by_other: true }}
          onPress={() => !step && screen.toggle_chat()}
        />
        {unread ? <View style={[styles.dot, { backgroundColor: colors.state.error.border }]} /> : null}
      </View>
      {screen.chat_open && focused ? <RecordChat screen={screen} record_id={record_id} /> : null}
    </>
  );
});

/**
 * Expects the id of a saved record, which the button above has checked.
 */
function RecordChat({ screen, record_id }: { screen: Screen; record_id: number }) {
  const translate = useTranslate();
  const manager = screen.get_chat_manager(record_id);
  // Restarts if the manager changes, for example with another record. The poll is stopped before
  // the manager is disposed of, so no new load begins on a disposed one.
  useEffect(() => {
    const stop = poll_in_foreground(
      one_at_a_time(() => manager.load_sessions()),
      list_interval,
    );
    return () => {
      stop();
      manager.dispose();
    };
  }, [manager]);
  // Reloads after a reconnect only if the last load failed. Otherwise the next poll is soon
  // enough.
  useReconnect(() => manager.load_failed && manager.load_sessions());
  return (
    <FullScreen
      title={translate('Chat')}
      icon="arrow-back"
      tools={<RoomSessionsRail manager={manager} />}
      onClose={() => screen.toggle_chat()}
    >
      <RoomPane manager={manager} header={<ChatRoomHeader manager={manager} canInvite={false} />} />
    </FullScreen>
  );
}

/**
 * `pointerEvents` lets presses on the dot reach the button beneath it.
 */
const styles = StyleSheet.create({
  dot: {
    position: 'absolute',
    top: 8,
    right: 8,
    width: 10,
    height: 10,
    borderRadius: 5,
    borderWidth: 1,
    borderColor: palette.white,
    pointerEvents: 'none',
  },
});
