import { observer } from 'mobx-react-lite';
import { createContext, useContext, useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { SessionContext } from '../../core';
import { time_of } from '../../core/agents/clock';
import { day_text, start_of_day, time_text } from '../../core/agents/when';
import { poll_in_foreground } from '../host/app-state';
import { radii, spacing, typography, useTokens } from '../ui';

const minute = 60_000;

/** The day on which the conversation is read. */
export const TodayContext = createContext(0);

/** The start of the current day. A conversation can stay open overnight, and its "Today" then becomes "Yesterday". */
export function useToday(): number {
  const [today, set_today] = useState(start_of_day);
  useEffect(() => poll_in_foreground(() => set_today(start_of_day()), minute), []);
  return today;
}

/** The time at which a message was written, to stand beside its author's name. */
export const TimeOf = observer(({ timestamp }: { timestamp?: string }) => {
  const { locale } = useContext(SessionContext);
  const { colors } = useTokens();
  const today = useContext(TodayContext) || start_of_day();
  const time = time_of(timestamp);
  if (Number.isNaN(time)) return null;
  return <Text style={[styles.time, { color: colors.text.muted }]}>{time_text(locale, time, today)}</Text>;
});

/** The line above the first message of a day. */
export const DayLine = observer(({ time }: { time: number }) => {
  const { locale } = useContext(SessionContext);
  const { colors } = useTokens();
  const today = useContext(TodayContext);
  return (
    <View style={styles.line}>
      <Text style={[styles.day, { color: colors.text.secondary, backgroundColor: colors.surface.readonly }]}>
        {day_text(locale, time, today)}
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
