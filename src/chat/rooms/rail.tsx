/*
 * Draws the rooms that the manager holds for a record as a scrolling row of tabs, with the means
 * to start a new chat at the end. Pressing a tab switches the manager to that room, and holding it
 * asks whether to delete the room. The row keeps no state of its own: which tab is active and
 * whether a new chat has begun are read from the manager.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatRoomManager, ChatRoomSession } from '../../../core';
import { title_of } from '../../../core/agents/rooms/names';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { Button, chip_room, Icon, radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { ask_first } from '../ask-first';

/**
 * The handlers are optional because the tab of a chat that is only just beginning has nothing to
 * switch to and nothing to delete.
 */
interface PillProps {
  room: ChatRoomSession;
  active: boolean;
  onPress?: () => void;
  onLongPress?: () => void;
}

/**
 * Draws one tab. It has no observer of its own and gets `active` from the row, which compares the
 * uuids.
 */
function RoomPill({ room, active, onPress, onLongPress }: PillProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The open room gets no dot even if it is still marked as unread, because the user is looking at
  // it. The dot is purely visual, so the spoken label says "unread" as well.
  const unread = !!room.unread && !active;
  const label = translate(title_of(room));
  return (
    <Pressable
      role="tab"
      aria-selected={active}
      aria-label={unread ? `${label}, ${translate('unread')}` : label}
      onPress={onPress}
      onLongPress={onLongPress}
      style={chip_room}
    >
      <View style={[styles.pill, { backgroundColor: active ? colors.primary : colors.surface.readonly }]}>
        {unread ? <View style={[styles.dot, { backgroundColor: colors.primary }]} /> : null}
        <Text
          numberOfLines={1}
          style={[styles.label, { color: active ? colors.text.inverse : colors.text.secondary }]}
        >
          {label}
        </Text>
      </View>
    </Pressable>
  );
}

/** The chat rooms of one record as a row of tabs. */
export const RoomSessionsRail = observer(({ manager }: { manager: ChatRoomManager }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // While a new chat is beginning, an active tab without handlers takes the place of the "New
  // chat" button, so a second one can't be started from here. Deleting affects everybody in the
  // room, hence the question first, with the room's title to show which one is meant.
  return (
    <View style={styles.rail}>
      <ScrollView
        horizontal
        role="tablist"
        showsHorizontalScrollIndicator={false}
        contentContainerStyle={styles.pills}
      >
        {manager.sessions.map(room => (
          <RoomPill
            key={room.uuid}
            room={room}
            active={room.uuid === manager.active_session_uuid}
            onPress={() => manager.switch_session(room.uuid)}
            onLongPress={() =>
              ask_first(
                translate,
                translate('Delete this chat for everybody?'),
                translate(title_of(room)),
                () => in_background(manager.delete_session(room.uuid)),
              )
            }
          />
        ))}
        {manager.is_new_chat ? (
          <RoomPill room={{ uuid: '', name: translate('New chat') }} active />
        ) : (
          <Button
            size="sm"
            variant="transparent"
            icon={<Icon name="add" size={18} color={colors.primary} />}
            title={translate('New chat')}
            onPress={() => manager.begin_chat()}
          />
        )}
      </ScrollView>
    </View>
  );
});

/**
 * `maxWidth` together with `flexShrink` on the label cuts a long title to one line within the
 * pill, so that one room can't fill the whole row.
 */
const styles = StyleSheet.create({
  rail: { flex: 1 },
  pills: { alignItems: 'center', gap: spacing.sm, paddingLeft: spacing.sm },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 32,
    maxWidth: 200,
    paddingHorizontal: spacing.md,
    borderRadius: radii.pill,
  },
  dot: { width: 8, height: 8, borderRadius: 4 },
  label: { ...typography.label, flexShrink: 1 },
});
