import { action, observable } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent } from 'react-native';
import { StyleSheet, View } from 'react-native';
import { useTranslate } from '../shell/translate';
import { elevation, IconButton, useTokens } from '../ui';

/** So far up that the newest message is out of sight. */
const far = 300;

interface Reading {
  /** The newest message when the reader went back to older ones; false while they are at the foot. */
  since: unknown;
}

/** Tells whether somebody reads older messages, without drawing the list again. */
export function useReadingBack(newest: unknown) {
  const [reading] = useState(() => observable<Reading>({ since: false }, {}, { deep: false }));
  const onScroll = action(({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const is_far = nativeEvent.contentOffset.y > far;
    if (is_far !== (reading.since !== false)) reading.since = is_far ? (newest ?? true) : false;
  });
  return { reading, onScroll };
}

/** The way back to the foot of a conversation. A dot says that something new stands there. */
export const ToNewest = observer(
  ({ reading, newest, onPress }: { reading: Reading; newest: unknown; onPress: () => void }) => {
    const { colors } = useTokens();
    const translate = useTranslate();
    if (reading.since === false) return null;
    const has_new = reading.since !== newest;
    const label = translate('Newest messages');
    return (
      <View style={[styles.place, { backgroundColor: colors.surface.raised }]}>
        <IconButton
          name="keyboard-arrow-down"
          color="primary"
          label={has_new ? `${label}, ${translate('unread')}` : label}
          onPress={onPress}
        />
        {has_new ? <View style={[styles.dot, { backgroundColor: colors.primary }]} /> : null}
      </View>
    );
  },
);

const styles = StyleSheet.create({
  place: { position: 'absolute', right: 12, bottom: 12, borderRadius: 999, ...elevation.high },
  dot: { position: 'absolute', top: 2, right: 2, width: 10, height: 10, borderRadius: 5 },
});
