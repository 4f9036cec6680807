import DateTimePicker, { DateTimePickerAndroid } from '@react-native-community/datetimepicker';
import { useEffect, useRef, useState } from 'react';
import { Platform, StyleSheet, Text, View } from 'react-native';
import { Button, Overlay, radii, spacing, typography, useTokens } from '../ui';
import type { DatePickerProps } from './date-picker-props';

/** The system's own pickers. Mounted while one is to be seen. */
export const DatePicker = Platform.OS === 'ios' ? Wheel : Dialogs;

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
        onValueChange: (_event, picked) => {
          const time = new Date(day);
          time.setHours(picked.getHours(), picked.getMinutes(), 0, 0);
          latest.current.onPick(time, true);
        },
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
  return (
    <Overlay open onClose={onClose} align="bottom" label={title}>
      <View style={[styles.sheet, { backgroundColor: colors.surface.raised }]}>
        <Text style={[typography.titleSmall, styles.title, { color: colors.text.secondary }]}>{title}</Text>
        <DateTimePicker
          mode={kind}
          display="inline"
          value={shown}
          minimumDate={min}
          // A locale with a 24-hour clock, whatever the phone is set to.
          locale={lang === 'en' || !lang ? 'en-GB' : lang}
          accentColor={colors.primary}
          themeVariant="light"
          // Turning to another year is told like a day that is picked, and the day that is marked can't be picked again.
          onValueChange={(_event, picked) => set_shown(picked)}
        />
        <Button title="OK" onPress={() => onPick(shown, true)} />
      </View>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    padding: spacing.lg,
    borderTopLeftRadius: radii.xl,
    borderTopRightRadius: radii.xl,
  },
  title: { textAlign: 'center', marginBottom: spacing.sm },
});
