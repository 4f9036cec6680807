import DateTimePicker, { DateTimePickerAndroid } from '@react-native-community/datetimepicker';
import { useEffect, useRef, useState } from 'react';
import { Platform, ScrollView, StyleSheet, Text, View } from 'react-native';
import { Button, EdgeSheet, Overlay, spacing, typography, useTokens } from '../ui';
import type { DatePickerProps } from './date-picker-props';

/** The system's own pickers. Mounted while one is to be seen. */
export const DatePicker = Platform.OS === 'ios' ? Wheel : Dialogs;

const at_time = (day: Date, clock: Date) => {
  const time = new Date(day);
  time.setHours(clock.getHours(), clock.getMinutes(), 0, 0);
  return time;
};

/** Android has a dialog for the day and another for the time. They are opened once, whatever is drawn meanwhile. */
function Dialogs(props: DatePickerProps) {
  const latest = useRef(props);
  latest.current = props;
  useEffect(() => {
    const { kind, value, min } = latest.current;
    let is_gone = false;
    // Taking a dialog away dismisses it too, when its field may have opened the next one.
    const onDismiss = () => is_gone || latest.current.onClose();
    const ask_time = (day: Date) =>
      DateTimePickerAndroid.open({
        mode: 'time',
        is24Hour: true,
        value: day,
        onDismiss,
        onValueChange: (_event, picked) => latest.current.onPick(at_time(day, picked), true),
      });
    DateTimePickerAndroid.open({
      mode: 'date',
      value: value ?? new Date(),
      minimumDate: min,
      onDismiss,
      onValueChange: (_event, day) => {
        latest.current.onPick(day, kind === 'date');
        if (kind === 'datetime') ask_time(day);
      },
    });
    return () => {
      is_gone = true;
      void DateTimePickerAndroid.dismiss('date');
      void DateTimePickerAndroid.dismiss('time');
    };
  }, []);
  return null;
}

function Wheel({ kind, value, min, title, lang, onPick, onClose }: DatePickerProps) {
  const { colors } = useTokens();
  const [shown, set_shown] = useState(() => value ?? new Date(Math.max(Date.now(), min?.getTime() ?? 0)));
  const look = {
    value: shown,
    // A locale with a 24-hour clock, whatever the phone is set to.
    locale: lang === 'en' || !lang ? 'en-GB' : lang,
    accentColor: colors.primary,
    themeVariant: 'light' as const,
  };
  return (
    <Overlay open onClose={onClose} align="bottom" label={title}>
      <EdgeSheet style={styles.sheet}>
        <Text style={[typography.titleSmall, styles.title, { color: colors.text.secondary }]}>{title}</Text>
        <ScrollView alwaysBounceVertical={false} style={styles.scroll} contentContainerStyle={styles.pickers}>
          <DateTimePicker
            {...look}
            mode="date"
            display="inline"
            minimumDate={min}
            // Turning to another year is told like a day that is picked, and the day that is marked can't be picked again.
            onValueChange={(_event, day) => set_shown(kind === 'date' ? day : at_time(day, shown))}
          />
          {/* A calendar with a time in it opens that in a sheet of the system's, below this window. */}
          {kind === 'datetime' ? (
            <View style={styles.clock}>
              <DateTimePicker
                {...look}
                mode="time"
                display="spinner"
                onValueChange={(_event, clock) => set_shown(at_time(shown, clock))}
              />
            </View>
          ) : null}
        </ScrollView>
        <Button title="OK" onPress={() => onPick(shown, true)} />
      </EdgeSheet>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  sheet: { padding: spacing.lg },
  title: { textAlign: 'center', marginBottom: spacing.sm },
  // A phone on its side is lower than a month.
  scroll: { flexGrow: 0, flexShrink: 1 },
  pickers: { alignItems: 'center' },
  // The wheel's ends say nothing, and small phones need the room.
  clock: { height: 130, justifyContent: 'center', overflow: 'hidden' },
});
