/*
 * Shows the unread notifications and, below a row that unfolds, the read ones. The store does the
 * loading and holds both lists; this screen only asks for them and redraws as the store changes.
 * Unread ones are fetched when the screen appears, on a pull and after a reconnect, read ones only
 * once the user has unfolded them. An empty list says either that there is nothing or that loading
 * failed, depending on what the store knows.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { NotificationStoreContext, type ServerNotification } from '../../../core';
import { useReconnect } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { Button, Icon, palette, RefreshControl, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { NotificationRow } from './row';

/** The user's notifications: the unread ones, and the read ones on demand. The store holds at most 20 of each. */
export const NotificationsScreen = observer(() => {
  const store = useContext(NotificationStoreContext);
  const translate = useTranslate();
  const { colors } = useTokens();
  const [expanded, set_expanded] = useState(false);

  useEffect(() => {
    if (!store) return;
    // The store is told that the panel is open before the refresh starts, and the cleanup takes
    // that back when the screen goes away or the store changes.
    store.setPanelOpen(true);
    void store.refreshUnread();
    return () => store.setPanelOpen(false);
  }, [store]);

  useReconnect(async () => {
    // The two requests run one after the other. The read list is left alone while it is folded,
    // since unfolding it asks for it anyway.
    await store?.refreshUnread();
    if (expanded) await store?.loadReadNotificationsIfNeeded();
  });

  // Stays below the hooks, so that their order is the same with and without a store.
  if (!store) return null;
  const { unread_notifications, unread_refreshing, read_notifications, read_refreshing } = store;
  // Shown when a list is empty because it could not be loaded.
  const not_read = 'Check your connection and try again.';

  // Shows a single line of text while loading or when there is nothing, and otherwise one row for
  // each notification. The unread list passes `loading` only while it is empty, so a refresh
  // leaves its rows in place. The read list gives way to "Loading…" during each of its refreshes.
  const list = (notifications: readonly ServerNotification[], loading: boolean, none: string) =>
    loading || !notifications.length ? (
      <Text style={[styles.note, { color: colors.text.muted }]}>
        {translate(loading ? 'Loading…' : none)}
      </Text>
    ) : (
      notifications.map(n => <NotificationRow key={n.id} n={n} store={store} />)
    );

  function toggle() {
    set_expanded(!expanded);
    // `expanded` still has its value from before the press here, since the new one arrives with
    // the next render. So this loads when the list unfolds, and not when it folds.
    if (!expanded) void store?.loadReadNotificationsIfNeeded();
  }

  return (
    <View style={styles.fill}>
      <View style={[styles.bar, { borderColor: colors.border.subtle }]}>
        <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
          {translate('Notifications')}
        </Text>
        <Button
          title={translate('Mark all read')}
          variant="transparent"
          onPress={() => void store.markAllAsRead()}
        />
      </View>
      <ScrollView
        refreshControl={
          <RefreshControl
            refreshing={unread_refreshing}
            onRefresh={() => void store.refreshUnread()}
            colors={[colors.primary]}
            tintColor={colors.primary}
          />
        }
      >
        {list(
          unread_notifications,
          unread_refreshing && !unread_notifications.length,
          store.unread_known && !store.unread_count ? 'No unread notifications' : not_read,
        )}
        <Pressable role="button" aria-expanded={expanded} onPress={toggle} style={styles.toggle}>
          <Icon name={expanded ? 'expand-more' : 'chevron-right'} size={20} color={colors.text.muted} />
          <Text style={[typography.titleSmall, { color: colors.text.secondary }]}>{translate('Read')}</Text>
        </Pressable>
        {expanded
          ? list(
              read_notifications,
              read_refreshing,
              store.read_notifications_loaded ? 'No read notifications' : not_read,
            )
          : null}
      </ScrollView>
    </View>
  );
});

/**
 * On a wide window the page stops at 760 and is centred, so that the lines stay short enough to
 * read.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, width: '100%', maxWidth: 760, alignSelf: 'center', backgroundColor: palette.white },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    paddingLeft: spacing.lg,
    paddingVertical: spacing.sm,
    borderBottomWidth: 1,
  },
  note: { ...typography.body, textAlign: 'center', padding: spacing.xl },
  toggle: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 48,
    paddingHorizontal: spacing.lg,
  },
});
