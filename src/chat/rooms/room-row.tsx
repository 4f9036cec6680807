import { StyleSheet, Text, View } from 'react-native';
import type { ChatRoomSession } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, IconButton, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

export const is_own_room = ({ kind }: ChatRoomSession) => kind === 'standalone';

export function title_of(room: ChatRoomSession): string {
  if (room.name) return room.name;
  return is_own_room(room) ? 'Untitled room' : room.record_link?.record_name || 'Conversation';
}

interface RoomRowProps {
  room: ChatRoomSession;
  archived: boolean;
  /** Id of the signed-in user, whose name is left out of the participants. */
  user_id?: number | string;
  onPress: () => void;
  onOpenRecord?: () => void;
  onArchive: () => void;
  onDelete?: () => void;
}

export function RoomRow({
  room,
  archived,
  user_id,
  onPress,
  onOpenRecord,
  onArchive,
  onDelete,
}: RoomRowProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const title = translate(title_of(room));
  const others = (room.participants ?? []).filter(({ id }) => String(id) !== String(user_id));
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
          {others.length ? (
            <Text numberOfLines={1} style={[typography.labelSmall, { color: colors.text.muted }]}>
              {others.map(({ name }) => name).join(', ')}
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
