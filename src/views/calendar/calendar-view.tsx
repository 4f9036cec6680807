import { useIsFocused } from '@react-navigation/native';
import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useEffect, useMemo, useRef, useState } from 'react';
import { ActivityIndicator, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { moment } from '../../../core/expr/temporal';
import type { Record } from '../../../core/records/record/record';
import type { RecordId } from '../../../core/records/types';
import { in_background } from '../../../core/session/requests/background';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import { useTranslate } from '../../hooks/translate';
import { DatePicker } from '../../host/date-picker';
import {
  Calendar,
  FloatingButton,
  ScrollView,
  spacing,
  typography,
  useNoToastsOver,
  useTokens,
  VirtualList,
} from '../../ui';
import { formats_of } from '../../ui/calendar';
import { day_of, same_day, same_month } from '../../ui/month';
import { Pressable } from '../../ui/pressable';
import { ListHeader } from '../list/list-header';
import { FailedState, SkeletonList, StaleNotice } from '../list/placeholders';
import { SelectionActionBar } from '../list/selection-action-bar';
import { AgendaItem } from './agenda-item';
import { day_key, dots_of, events_by_day, show_month } from './events';
import { TemplateChoice } from './template-choice';

/** In points: from this width on, the agenda is beside the month. */
const wide = 700;

/** Room at the lower edge for the button "New event", which would otherwise cover events. */
const add_height = 56 + spacing.sm;

const Gap = () => <View style={styles.gap} />;

/** Shown in the agenda when the day has no events, or while they load. */
const NoEvents = observer(({ screen }: { screen: CalendarScreen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { data } = screen;
  if (data.loading || screen._calendarRangeSearchTimeout !== null)
    return (
      <View style={styles.loading}>
        <SkeletonList count={4} />
      </View>
    );
  if (data.load_failure) return <FailedState screen={screen} />;
  return (
    <Text style={[typography.bodySmall, styles.empty, { color: colors.text.muted }]}>
      {translate('No records to show')}
    </Text>
  );
});

/** Shows a month with a dot for each event, and the agenda of the chosen day. */
export const CalendarView = observer(({ screen }: { screen: CalendarScreen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The width of this view, not of the window: it may be in a narrow tile.
  const window = useWindowDimensions();
  const [width, set_width] = useState(window.width);
  const side_by_side = width >= wide;
  const { currentDate } = screen;
  const day = useMemo(() => day_of(moment(currentDate).toDate()), [currentDate]);
  // Once another day is chosen, its month is shown.
  const [turned, set_turned] = useState({ from: day, to: day });
  const shown = turned.from === day ? turned.to : day;
  const [moving, set_moving] = useState<{ event: Record; reading: Promise<unknown> }>();
  const [pulled, set_pulled] = useState(false);

  useEffect(() => {
    screen.chosen_day = moment(day);
  }, [screen, day]);
  useEffect(() => show_month(screen, shown), [screen, shown]);
  const choose = (chosen: Date) => screen.setCurrentDate(moment(chosen));

  const { data, calendarEventsKey } = screen;
  const can_add = !!screen.default_action && screen.can_create_event;
  const by_day = useMemo(
    () => computed(() => events_by_day(screen, colors.primary)),
    [screen, colors.primary, calendarEventsKey],
  );
  const days = by_day.get();
  const agenda = days.get(day_key(day)) ?? [];
  const events = agenda.map(({ record }) => record);
  // Only events of the shown day can be selected. Deselect those that are no longer shown.
  useEffect(() => {
    const ticked = screen.selected_records;
    const left = ticked.filter(({ id }) => events.some(event => event.id === id));
    if (left.length < ticked.length) screen.set_selected_record(left);
  });
  // Colleagues may have moved the event or changed its length, so read it, and let the open picker follow.
  const begin_move = (event: Record) => set_moving({ event, reading: screen.refresh_event(event.id) });
  const moved = moving && (screen.get_record_by_id(moving.event.id) ?? moving.event);
  const start = moved && screen.get_start_date_value(moved);
  /** Where the user wants each event to be. A move waits for `reading`, and the user may choose again meanwhile. */
  const wanted = useRef(new Map<RecordId, Date>());

  const today = new Date();
  const lang = screen.locale?.lang || 'en';
  const { full_date } = useMemo(() => formats_of(lang), [lang]);
  const date = full_date.format(day);
  const clear = useNoToastsOver(useIsFocused() && !side_by_side && !screen.is_childed);
  const month = (
    <View {...clear}>
      <Calendar
        value={day}
        lang={lang}
        marks={marked => dots_of(days.get(day_key(marked)))}
        onPick={choose}
        onTurn={month => set_turned({ from: day, to: month })}
        texts={{
          previous: translate('Previous month'),
          next: translate('Next month'),
          choose_year: translate('Choose month and year'),
        }}
      />
    </View>
  );
  const heading = (
    <View style={styles.heading}>
      <Text role="heading" style={[typography.titleSmall, styles.date, { color: colors.text.primary }]}>
        {date.charAt(0).toUpperCase() + date.slice(1)}
      </Text>
      <ActivityIndicator size="small" color={colors.primary} animating={data.loading && !pulled} />
      {same_day(day, today) && same_month(shown, today) ? null : (
        <Pressable role="button" hitSlop={12} onPress={() => choose(day_of(today))}>
          <Text style={[typography.label, { color: colors.primary }]}>{translate('Hoy')}</Text>
        </Pressable>
      )}
    </View>
  );
  return (
    <View style={styles.fill} onLayout={event => set_width(event.nativeEvent.layout.width)}>
      <SelectionActionBar screen={screen} shown={events} />
      <ListHeader screen={screen} />
      <View style={[styles.fill, side_by_side && styles.sides]}>
        {side_by_side ? (
          // A month doesn't fit the height of a phone in landscape.
          <ScrollView style={[styles.month, { borderColor: colors.border.subtle }]}>{month}</ScrollView>
        ) : null}
        <View
          style={[
            styles.fill,
            can_add && {
              marginBottom: spacing.sm + add_height,
              borderBottomWidth: 1,
              borderColor: colors.border.subtle,
            },
          ]}
        >
          <VirtualList
            rows={agenda}
            row_key={({ record }) => record.id}
            render_row={({ record, color }) => (
              <AgendaItem screen={screen} record={record} day={day} color={color} onMove={begin_move} />
            )}
            moves
            extraData={calendarEventsKey}
            ListHeaderComponent={
              <>
                {side_by_side ? null : month}
                {heading}
                {/* Above the month, it would move the days while the user touches them. */}
                {data.load_failure && agenda.length ? (
                  <View style={styles.notice}>
                    <StaleNotice screen={screen} />
                  </View>
                ) : null}
              </>
            }
            ItemSeparatorComponent={Gap}
            empty={<NoEvents screen={screen} />}
            onRefresh={() => {
              set_pulled(true);
              in_background(screen.do_search().finally(() => set_pulled(false)));
            }}
            // On iPhones, this sign moves the month down, and the next touch would hit another day. So loads that the user
            // has not pulled for show theirs in the heading.
            refreshing={pulled}
            contentContainerStyle={styles.content}
          />
        </View>
      </View>
      {can_add ? (
        <FloatingButton
          icon="add"
          label={translate('New event')}
          style={styles.add}
          onPress={() => in_background(screen.new_event({ start: day, end: day }))}
        />
      ) : null}
      {moved && start ? (
        <DatePicker
          kind={screen.start_date_field?.type === 'date' ? 'date' : 'datetime'}
          value={start.toDate()}
          title={screen.get_title_value(moved)}
          lang={screen.locale?.lang}
          translate={translate}
          onClose={() => set_moving(undefined)}
          onPick={(picked, is_last) => {
            if (!is_last) return;
            set_moving(undefined);
            wanted.current.set(moved.id, picked);
            const is_wanted = () => wanted.current.get(moved.id) === picked;
            in_background(moving.reading.then(() => is_wanted() && screen.move_event(moved, picked)));
          }}
        />
      ) : null}
      <TemplateChoice screen={screen} />
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  sides: { flexDirection: 'row' },
  month: { flexGrow: 0, width: '50%', maxWidth: 480, borderRightWidth: 1 },
  heading: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 44,
    gap: spacing.md,
    paddingHorizontal: spacing.lg,
  },
  date: { flex: 1 },
  notice: { marginBottom: spacing.sm },
  gap: { height: spacing.sm },
  // The same margins as the events.
  loading: { marginHorizontal: spacing.sm },
  add: { bottom: spacing.sm },
  empty: { textAlign: 'center', padding: spacing.lg },
  content: { paddingTop: spacing.xs, paddingBottom: spacing.lg },
});
