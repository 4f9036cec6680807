import DateTimePicker, { DateTimePickerAndroid } from '@react-native-community/datetimepicker';
import { useEffect, useRef, useState } from 'react';
import { Platform, StyleSheet, Text, View } from 'react-native';
import { Button, EdgeSheet, Overlay, ScrollView, spacing, typography, useOpenWindow, useTokens } from '../ui';
import { opening_time } from '../ui/month';
import type { DatePickerProps } from './date-picker-props';

/** The system's own date and time pickers. They open when this component is mounted. */
export const DatePicker = Platform.OS === 'ios' ? IosPicker : AndroidDialogs;

const at_time = (day: Date, clock: Date) => {
  const time = new Date(day);
  time.setHours(clock.getHours(), clock.getMinutes(), 0, 0);
  return time;
};

/** In ms: users need longer to read a dialog that has opened by itself. */
const quick = 700;

/** When the user last pressed "OK" in the last dialog of a date. */
let finished_at = Number.NEGATIVE_INFINITY;

/** Android has one dialog for the day and another for the time. The effect opens them once, on mount. */
function AndroidDialogs(props: DatePickerProps) {
  useOpenWindow(true);
  const latest = useRef(props);
  latest.current = props;
  useEffect(() => {
    const { kind, value, min, whole_days } = latest.current;
    const start = value ?? opening_time(min, whole_days);
    let is_gone = false;
    // `dismiss` below also fires `onDismiss`. By then the field may have opened its next picker, which must stay open.
    const onDismiss = () => is_gone || latest.current.onClose();
    const finish = (picked: Date) => {
      finished_at = performance.now();
      latest.current.onPick(picked, true);
    };
    const ask_time = (day: Date) =>
      DateTimePickerAndroid.open({
        mode: 'time',
        is24Hour: true,
        value: day,
        onDismiss: () => {
          if (!is_gone) latest.current.onPick(day, false);
          onDismiss();
        },
        onValueChange: (_event, picked) => finish(at_time(day, picked)),
      });
    const ask_day = () =>
      DateTimePickerAndroid.open({
        mode: 'date',
        value: start,
        minimumDate: min,
        neutralButton: latest.current.onEmpty && { label: latest.current.translate('None') },
        onNeutralButtonPress: () => latest.current.onEmpty?.(),
        onDismiss,
        onValueChange: (_event, picked) => {
          // This dialog has opened by itself, under the second of two quick touches on the "OK" of the former one.
          if (performance.now() - finished_at < quick) return ask_day();
          // The server's answer to the previous field can change the time while the dialog of the day is open.
          // Not picked before its time is: the end of an appointment would follow a start that the user didn't choose.
          if (kind === 'date') finish(picked);
          else ask_time(at_time(picked, latest.current.value ?? start));
        },
      });
    ask_day();
    return () => {
      is_gone = true;
      void DateTimePickerAndroid.dismiss('date');
      void DateTimePickerAndroid.dismiss('time');
    };
  }, []);
  return null;
}

function IosPicker(props: DatePickerProps) {
  const { kind, value, min, whole_days, title, lang, translate, onPick, onClose, onEmpty } = props;
  const { colors } = useTokens();
  const [start] = useState(() => opening_time(min, whole_days));
  // The server's answer to the previous field can change the value while the picker is open, so show the new value
  // until the user picks another.
  const [picked, set_shown] = useState<Date>();
  const shown = picked ?? value ?? start;
  const look = {
    value: shown,
    // British English has a 24-hour clock, whatever the phone is set to.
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
            // The calendar reports a turn to another year as if a day was picked, and doesn't let the user pick the
            // marked day again. So no pick closes the picker: only "OK" does.
            onValueChange={(_event, day) => set_shown(kind === 'date' ? day : at_time(day, shown))}
          />
          {/* A combined picker (mode "datetime") would open its time in a system sheet, below this window. */}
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
        <View style={styles.buttons}>
          <View style={styles.half}>
            {onEmpty ? <Button title={translate('None')} variant="transparent" onPress={onEmpty} /> : null}
          </View>
          <View style={styles.half}>
            <Button title="OK" onPress={() => onPick(shown, true)} />
          </View>
        </View>
      </EdgeSheet>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  sheet: { padding: spacing.lg },
  title: { textAlign: 'center', marginBottom: spacing.sm },
  // A month doesn't fit the height of a phone in landscape.
  scroll: { flexGrow: 0, flexShrink: 1 },
  pickers: { alignItems: 'center' },
  // Cuts off the faded ends of the wheel, to save room on small phones.
  clock: { height: 130, justifyContent: 'center', overflow: 'hidden' },
  // The picker of the next date opens by itself, and the user may press "OK" once more. So "OK" has the same place in all
  // pickers, and "None" another one.
  buttons: { flexDirection: 'row', gap: spacing.md },
  half: { flex: 1 },
});
