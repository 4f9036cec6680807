import { useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';
import { Button, Calendar, no_outline, radii, Sheet, spacing, typography, useTokens } from '../ui';
import { can_pick, opening_time, read_clock, two_digits } from '../ui/month';
import type { DatePickerProps } from './date-picker-props';

/** A calendar of our own: each browser draws its date inputs in another way and language. */
export function DatePicker(props: DatePickerProps) {
  const { kind, value, min, whole_days, title, lang, translate, onPick, onClose, onEmpty } = props;
  const { colors } = useTokens();
  const [opening] = useState(() => opening_time(min, whole_days));
  const start = value ?? opening;
  // The server's answer to the previous field can change the value while the picker is open. Show the new value, except
  // for what the user has already picked here.
  const [picked_day, set_day] = useState<Date>();
  const [typed_clock, set_clock] = useState<string>();
  const day = picked_day ?? value;
  const clock = typed_clock ?? `${two_digits(start.getHours())}:${two_digits(start.getMinutes())}`;
  const time = read_clock(clock);
  const is_open = can_pick(day ?? start, min);

  const pick = (picked: Date) => {
    if (kind === 'date') onPick(picked, true);
    else set_day(picked);
  };
  const finish = () => {
    const picked = new Date(day ?? start);
    if (!time || !is_open) return;
    picked.setHours(time[0], time[1], 0, 0);
    onPick(picked, true);
  };
  return (
    <Sheet
      open
      title={title}
      onClose={onClose}
      close_label={translate('Close')}
      footer={
        <View style={styles.footer}>
          {kind === 'datetime' ? (
            <View style={styles.time}>
              <Text style={[typography.label, { color: colors.text.secondary }]}>{translate('Time')}</Text>
              <TextInput
                aria-label={translate('Time')}
                aria-invalid={!time}
                value={clock}
                onChangeText={set_clock}
                onSubmitEditing={finish}
                selectTextOnFocus
                inputMode="numeric"
                maxLength={5}
                style={[
                  styles.clock,
                  no_outline,
                  {
                    color: colors.text.primary,
                    borderColor: time ? colors.border.default : colors.state.error.border,
                  },
                ]}
              />
            </View>
          ) : null}
          <View style={styles.buttons}>
            {onEmpty ? <Button title={translate('None')} variant="transparent" onPress={onEmpty} /> : null}
            {kind === 'datetime' ? (
              <Button title="OK" disabled={!time || !is_open} onPress={finish} style={styles.ok} />
            ) : null}
          </View>
        </View>
      }
    >
      <Calendar
        autoFocus
        value={day}
        min={min}
        lang={lang}
        onPick={pick}
        texts={{
          previous: translate('Previous month'),
          next: translate('Next month'),
          choose_year: translate('Choose month and year'),
        }}
      />
    </Sheet>
  );
}

const styles = StyleSheet.create({
  // The picker of the next date opens by itself, and the user may press "OK" once more. So the buttons' row is always
  // there, and has nothing else where "OK" lies. On small phones, the time has a row of its own above the buttons.
  footer: { width: '100%', flexDirection: 'row', flexWrap: 'wrap', gap: spacing.md },
  time: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  buttons: { flexGrow: 1, minHeight: 44, flexDirection: 'row', justifyContent: 'space-between' },
  ok: { marginLeft: 'auto' },
  clock: {
    width: 88,
    minHeight: 44,
    borderWidth: 1,
    borderRadius: radii.md,
    fontSize: 18,
    textAlign: 'center',
  },
});
