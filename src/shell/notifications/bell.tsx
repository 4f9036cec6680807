/*
 * Draws a bell that opens the notifications, with a badge for the unread ones. The count comes
 * from the notification store and is read while rendering, so the observer redraws the bell when
 * it changes.
 */
import { observer } from 'mobx-react-lite';
import { useContext } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { NotificationStoreContext } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, palette, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';

/** The number of unread entries, at the corner of an icon. */
function Badge({ count }: { count: number }) {
  // Written as a negation so that a count that is not a number hides the badge too, as 0 does.
  if (!(count > 0)) return null;
  return (
    <View style={styles.badge}>
      <Text allowFontScaling={false} style={styles.count}>
        {count > 99 ? '99+' : count}
      </Text>
    </View>
  );
}

export const NotificationBell = observer(
  ({ navigation }: { navigation: { navigate(name: string): void } }) => {
    const store = useContext(NotificationStoreContext);
    const translate = useTranslate();
    const { colors } = useTokens();
    // Must stay below the hooks, which React needs to run in the same order in every render.
    if (!store) return null;
    // The spoken label gives the exact number while the badge stops at 99: for 120 they say
    // "(120)" and "99+".
    const { unread_count } = store;
    return (
      <Pressable
        role="button"
        aria-label={`${translate('Notifications')}${unread_count > 0 ? ` (${unread_count})` : ''}`}
        onPress={() => navigation.navigate('Notifications')}
        style={styles.bell}
      >
        <Icon name="notifications" size={26} color={colors.primary} />
        <Badge count={unread_count} />
      </Pressable>
    );
  },
);

/**
 * The badge is 18 high with a radius of 9, so it is a circle at its least width and a pill when
 * "99+" makes it wider.
 */
const styles = StyleSheet.create({
  bell: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  badge: {
    position: 'absolute',
    top: 4,
    right: 2,
    minWidth: 18,
    height: 18,
    paddingHorizontal: 4,
    borderRadius: 9,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: palette.red600,
  },
  count: { color: palette.white, fontSize: 11, lineHeight: 14, fontWeight: '700' },
});
