/*
 * Draws one chat room as a pressable row, with separate buttons beside it for the room's actions.
 * It keeps no state of its own: what it shows comes from the props, and each press goes back to
 * the caller through a callback. The translated title is worked out first, because the labels for
 * screen readers are built from it too.
 */
import { StyleSheet, Text, View } from 'react-native';
import type { ChatRoomSession, ChatUser } from '../../../core';
import { is_own_room, title_of } from '../../../core/agents/rooms/names';
import { useTranslate } from '../../hooks/translate';
import { Icon, IconButton, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/**
 * This is the untranslated text. It has to go through `translate` before it is shown, as the row
 * does.
 */
export const nobody_else = 'Nobody else is here yet';

interface RoomRowProps {
  room: ChatRoomSession;
  /**
   * Switches the button between "Archive" and "Restore". Both call `onArchive`, so the caller must
   * know which way to move the room.
   */
  archived: boolean;
  /** The participants besides the signed-in user. Undefined if they are unknown. */
  others?: readonly ChatUser[];
  onPress: () => void;
  /**
   * Without this callback the row has no button for the record. `onDelete` works the same way.
   */
  onOpenRecord?: () => void;
  onArchive: () => void;
  onDelete?: () => void;
}

export function RoomRow({
  room,
  archived,
  others,
  onPress,
  onOpenRecord,
  onArchive,
  onDelete,
}: RoomRowProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const title = translate(title_of(room));
  // Unknown participants must not be reported as nobody: if `others` is undefined, the comparison
  // is false and the line about people is left out.
  const is_alone = is_own_room(room) && others?.length === 0;
  // Ana and Ben become "Ana, Ben". An empty list in a room that fails `is_own_room` gives an empty
  // string, which hides the line just as undefined does.
  const people = is_alone ? translate(nobody_else) : others?.map(({ name }) => name).join(', ');
  // The title is part of the label, as in "Archive: Budget", so that a screen reader can tell the
  // same button in two rows apart.
  const action = (name: 'open-in-new' | 'archive' | 'unarchive' | 'delete-outline', label: string) => ({
    name,
    size: 20,
    color: 'muted',
    label: `${translate(label)}: ${title}`,
    containerStyle: styles.action,
  });
  return (
    <View style={[styles.row, { borderColor: colors.border.subtle }]}>
      <Pressable
        role="button"
        aria-label={room.unread ? `${title}, ${translate('unread')}` : title}
        onPress={onPress}
        style={({ pressed }) => [styles.main, pressed && { backgroundColor: colors.surface.muted }]}
      >
        <View style={[styles.disc, { backgroundColor: colors.state.info.bg }]}>
          <Icon name={is_own_room(room) ? 'forum' : 'description'} size={20} color={colors.primary} />
        </View>
        <View style={styles.text}>
          <View style={styles.line}>
            {room.unread ? <View style={[styles.dot, { backgroundColor: colors.primary }]} /> : null}
            <Text
              numberOfLines={1}
              style={[styles.title, room.unread && styles.unread, { color: colors.text.primary }]}
            >
              {title}
            </Text>
          </View>
          {people ? (
            <Text numberOfLines={1} style={[typography.labelSmall, { color: colors.text.muted }]}>
              {people}
            </Text>
          ) : null}
        </View>
      </Pressable>
      {onOpenRecord ? <IconButton {...action('open-in-new', 'Open record')} onPress={onOpenRecord} /> : null}
      <IconButton
        {...(archived ? action('unarchive', 'Restore') : action('archive', 'Archive'))}
        onPress={onArchive}
      />
      {onDelete ? <IconButton {...action('delete-outline', 'Delete')} onPress={onDelete} /> : null}
    </View>
  );
}

/**
 * The title may shrink, so a long one is cut off and leaves room for the dot.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', minHeight: 64, borderBottomWidth: 1, paddingRight: 4 },
  main: {
    flex: 1,
    alignSelf: 'stretch',
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingLeft: spacing.lg,
    paddingVertical: spacing.sm,
  },
  disc: { width: 40, height: 40, borderRadius: radii.pill, alignItems: 'center', justifyContent: 'center' },
  text: { flex: 1, gap: 2 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  title: { ...typography.body, fontWeight: '500', flexShrink: 1 },
  unread: { fontWeight: '700' },
  dot: { width: 8, height: 8, borderRadius: 4 },
  action: { minWidth: 40 },
});
