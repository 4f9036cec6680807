import { action, observable, reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent } from 'react-native';
import { AppState, StyleSheet, View } from 'react-native';
import { useTranslate } from '../hooks/translate';
import { in_foreground } from '../host/app-state';
import { elevation, IconButton, useTokens } from '../ui';
import type { SurfaceController } from './types';

/** Up to this distance from the end, in points, the newest message counts as visible. */
export const near = 80;
/** If the user is more than so many points above the end, a button leads back. */
const far = 300;

interface Reading {
  /** The newest message at the moment when the user scrolled up. False while the user is at the end. */
  since: unknown;
  is_far: boolean;
}

/** Tracks whether the user reads older messages, without drawing the list at each scroll event. */
export function useReadingBack(newest: unknown) {
  const [reading] = useState(() => observable<Reading>({ since: false, is_far: false }, {}, { deep: false }));
  const onScroll = action(({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const { y } = nativeEvent.contentOffset;
    if (y <= near) reading.since = false;
    else if (reading.since === false) reading.since = newest ?? true;
    reading.is_far = y > far;
  });
  return { reading, onScroll };
}

/** Tells the controller whether the newest message is visible to the user, so that it counts as read. */
export function useSeen(controller: SurfaceController, reading: Reading) {
  useEffect(() => {
    const tell = () => controller.set_at_newest?.(reading.since === false && in_foreground());
    const stop = reaction(() => reading.since, tell, { fireImmediately: true });
    const subscription = AppState.addEventListener('change', tell);
    return () => {
      stop();
      subscription.remove();
    };
  }, [controller, reading]);
}

/** The button that scrolls to the newest message. A dot shows that new messages have arrived. */
export const ToNewest = observer(
  ({ reading, newest, onPress }: { reading: Reading; newest: unknown; onPress: () => void }) => {
    const { colors } = useTokens();
    const translate = useTranslate();
    const has_new = reading.since !== false && reading.since !== newest;
    if (!has_new && !reading.is_far) return null;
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
