import { useContext } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { NavigationContext, type NotificationStore, type ServerNotification } from '../../../core';
import { resolveNotificationPath } from '../../../core/notifications/notification-target';
import { useKnownRoutes } from '../../chat/rooms/record-href';
import { fills_row, palette, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/** Formats a time in ms since 1970, given as a number or as digits. Empty for anything else. */
function notification_time(created_at: unknown): string {
  if (created_at == null || created_at === '') return '';
  const date = new Date(Number(created_at));
  return Number.isNaN(date.getTime())
    ? ''
    : date.toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}

/** The server sends line breaks as a backslash and an "n". */
const notification_body = (body: unknown) => (typeof body === 'string' ? body.replaceAll('\\n', '\n') : body);

/**
 * The address of the conversation that a notification is about. Other targets open only in the browser host. If the
 * user has no view for the conversation's record, it opens in the inbox.
 */
function conversation_of(n: ServerNotification, is_known: (route?: string) => boolean): string | undefined {
  const { reference, metadata } = n;
  if (!/^(agent_session|chat):/.test(reference ?? '')) return undefined;
  const route = is_known(metadata?.route) ? metadata!.route : undefined;
  const target = resolveNotificationPath({ reference, metadata: { ...metadata, route } });
  return target && 'path' in target ? target.path : undefined;
}

export function NotificationRow({ n, store }: { n: ServerNotification; store: NotificationStore }) {
  const { colors } = useTokens();
  const navigation = useContext(NavigationContext);
  const conversation = conversation_of(n, useKnownRoutes());
  const body = notification_body(n.body);
  // Read rows are half transparent, so their texts need darker colours to stay legible.
  const detail = n.is_read ? palette.gray800 : colors.text.secondary;
  const time = n.is_read ? palette.gray800 : colors.text.muted;
  return (
    <Pressable
      role="button"
      disabled={n.is_read && !conversation}
      onPress={() => {
        if (!n.is_read) void store.markAsRead(n.id);
        if (conversation) navigation.push(conversation);
      }}
      style={({ pressed }) => [
        styles.row,
        {
          borderColor: colors.border.subtle,
          backgroundColor: pressed ? palette.gray200 : n.is_read ? palette.white : palette.blue50,
          opacity: n.is_read ? 0.7 : 1,
        },
      ]}
    >
      <View style={styles.line}>
        <Text style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}>{n.title}</Text>
        <Text style={[typography.labelSmall, { color: time }]}>{notification_time(n.created_at)}</Text>
      </View>
      {body ? <Text style={[typography.bodySmall, { color: detail }]}>{String(body)}</Text> : null}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { paddingVertical: spacing.md, paddingHorizontal: spacing.lg, gap: spacing.xs, borderBottomWidth: 1 },
  line: { flexDirection: 'row', alignItems: 'baseline', gap: spacing.sm },
  title: fills_row,
});
