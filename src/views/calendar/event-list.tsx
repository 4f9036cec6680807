/*
 * Puts a bar with the month's name and two arrows above a spreadsheet of the same screen. The
 * month isn't kept here: it is derived from the visible range of the screen, and the arrows change
 * that range, which brings the new month back through the observer.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import { known_language, moment } from '../../../core/expr/temporal';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import { useTranslate } from '../../hooks/translate';
import { IconButton, spacing, typography, useTokens } from '../../ui';
import { SpreadSheet } from '../list/spread-sheet';
import { show_month } from './events';

/** Shows a read-only calendar as a list of one month's events, with buttons to the months before and after. */
export const EventList = observer(
  ({ screen, ...list }: { screen: CalendarScreen; scrollEnabled?: boolean }) => {
    const { colors } = useTokens();
    const translate = useTranslate();
    // The range may not be set yet. `moment(undefined)` is the present time, so the bar then names
    // the current month.
    const { calendarVisibleRange: range, locale } = screen;
    const month = moment(range?.start).startOf('month');
    // `add` changes a moment in place, hence the clone. Counting from the first of the month
    // avoids short months: March and -1 give 1 February.
    const turn = (months: number) => show_month(screen, month.clone().add(months, 'months').toDate());
    // `locale` also changes its moment, so it works on a clone. Some languages write months in
    // lower case, so the first letter is raised below: "marzo 2024" becomes "Marzo 2024".
    const name = month
      .clone()
      .locale(known_language(locale?.lang ?? 'en'))
      .format('MMMM YYYY');
    // Without its own scrolling, the list must be as high as its content, so it doesn't fill the
    // parent.
    return (
      <View style={list.scrollEnabled === false ? undefined : styles.fill}>
        <View style={[styles.bar, { borderColor: colors.border.subtle }]}>
          <IconButton
            name="chevron-left"
            size={28}
            color="primary"
            label={translate('Previous month')}
            repeats="step"
            onPress={() => turn(-1)}
          />
          <Text role="heading" aria-live="polite" style={[styles.month, { color: colors.text.primary }]}>
            {name.charAt(0).toUpperCase() + name.slice(1)}
          </Text>
          <IconButton
            name="chevron-right"
            size={28}
            color="primary"
            label={translate('Next month')}
            repeats="step"
            onPress={() => turn(1)}
          />
        </View>
        <SpreadSheet screen={screen} {...list} />
      </View>
    );
  },
);

const styles = StyleSheet.create({
  fill: { flex: 1 },
  bar: { flexDirection: 'row', alignItems: 'center', minHeight: 48, borderBottomWidth: 1 },
  month: { ...typography.title, flex: 1, textAlign: 'center', paddingHorizontal: spacing.sm },
});
