import DateTimePicker from '@react-native-community/datetimepicker';
import { useRef, useState } from 'react';
import { Platform, StyleSheet, Text, View } from 'react-native';
import { Overlay, radii, spacing, typography, useTokens } from '../ui';
import type { DatePickerProps } from './date-picker-props';

export type { DatePickerProps } from './date-picker-props';

/** The system's own pickers. Mounted while one is to be seen. */
export const DatePicker = Platform.OS === 'ios' ? Wheel : Dialogs;

/** Android has a dialog for the day and another for the time. */
function Dialogs({ kind, value, min, onPick, onClose }: DatePickerProps) {
  const [day, set_day] = useState<Date>();
  // The system reports through the events of the dialog that it opened.
  const start = useRef(value ?? new Date()).current;
  if (day)
    return (
      <DateTimePicker
        key="time"
        mode="time"
        is24Hour
        value={day}
        onDismiss={onClose}
        onValueChange={(_event, picked) => {
          const time = new Date(day);
          time.setHours(picked.getHours(), picked.getMinutes(), 0, 0);
          onPick(time, true);
        }}
      />
    );
  return (
    <DateTimePicker
      key="date"
      mode="date"
      value={start}
      minimumDate={min}
      onDismiss={onClose}
      onValueChange={(_event, picked) => {
        const is_last = kind === 'date';
        onPick(picked, is_last);
        if (!is_last) set_day(picked);
      }}
    />
  );
}

function Wheel({ kind, value, min, title, lang, onPick, onClose }: DatePickerProps) {
  const { colors } = useTokens();
  const start = useRef(value ?? new Date()).current;
  return (
    <Overlay open onClose={onClose} align="bottom" label={title}>
      <View style={[styles.sheet, { backgroundColor: colors.surface.raised }]}>
        <Text style={[typography.titleSmall, styles.title, { color: colors.text.secondary }]}>{title}</Text>
        <DateTimePicker
          mode={kind}
          display="inline"
          value={start}
          minimumDate={min}
          // A locale with a 24-hour clock, whatever the phone is set to.
          locale={lang === 'en' || !lang ? 'en-GB' : lang}
          accentColor={colors.primary}
          themeVariant="light"
          onValueChange={(_event, picked) => onPick(picked, true)}
        />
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
