import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { SessionContext } from '../../core';
import { time_of } from '../../core/agents/clock';
import { poll_in_foreground } from '../host/app-state';
import { radii, spacing, typography, useTokens } from '../ui';
import { day_text, time_text } from './when';

const minute = 60_000;

/** The time at which a message was written, to stand beside its author's name. */
export const TimeOf = observer(({ timestamp }: { timestamp?: string }) => {
  const { locale } = useContext(SessionContext);
  const { colors } = useTokens();
  const time = time_of(timestamp);
  if (Number.isNaN(time)) return null;
  return <Text style={[styles.time, { color: colors.text.muted }]}>{time_text(locale, time)}</Text>;
});

/** The line above the first message of a day. */
export const DayLine = observer(({ time }: { time: number }) => {
  const { locale } = useContext(SessionContext);
  const { colors } = useTokens();
  const text = () => day_text(locale, time);
  // A conversation can stay open overnight, and its "Today" then becomes "Yesterday".
  const [, set_shown] = useState(text);
  useEffect(() => poll_in_foreground(() => set_shown(text()), minute), [time]);
  return (
    <View style={styles.line}>
      <Text style={[styles.day, { color: colors.text.secondary, backgroundColor: colors.surface.readonly }]}>
        {text()}
      </Text>
    </View>
  );
});

const styles = StyleSheet.create({
  time: { ...typography.caption, marginLeft: spacing.xs },
  line: { alignItems: 'center', paddingTop: spacing.sm, paddingBottom: spacing.md },
  day: {
    ...typography.labelSmall,
    overflow: 'hidden',
    borderRadius: radii.pill,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.xs,
  },
});
