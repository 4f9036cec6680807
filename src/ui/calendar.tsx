import { memo, type Ref, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { on_keys } from '../host/keys';
import { Icon } from './icon';
import { IconButton } from './icon-button';
import {
  add_days,
  add_months,
  can_pick,
  day_of,
  month_weeks,
  opening_day,
  place_in_week,
  same_day,
  same_month,
} from './month';
import { Pressable } from './pressable';
import { radii, spacing, typography, useTokens } from './tokens';

interface CalendarProps {
  value?: Date;
  min?: Date;
  /** Language of month and weekday names, such as "en" or "es". */
  lang?: string;
  onPick(day: Date): void;
  /** Focuses the chosen day when the calendar opens, for users of a keyboard. */
  autoFocus?: boolean;
  /** Colours of the dots below a day. With this property the calendar is no picker but a page, and takes more width. */
  marks?: (day: Date) => readonly string[];
  /** Called when another month is shown. */
  onTurn?(month: Date): void;
  /** Labels of the buttons in the header. */
  texts: { previous: string; next: string; choose_year: string };
}

/** Monday, as in all calendars of the app. */
const week_start = 1;

/** Servers write languages as "pt_BR", which `Intl` refuses. */
const tag_of = (lang: string) => lang.replaceAll('_', '-');

const years_shown = 30;

/** How many months the arrows in the heading turn: while days are shown, while months are, and while years are. */
const steps = [1, 12, 12 * years_shown] as const;

/** Kept between redraws: creating these formats takes longer than drawing a month with them. */
export const formats_of = (lang: string) => ({
  month_format: new Intl.DateTimeFormat(tag_of(lang), { month: 'long', year: 'numeric' }),
  short_month: new Intl.DateTimeFormat(tag_of(lang), { month: 'short' }),
  weekday: new Intl.DateTimeFormat(tag_of(lang), { weekday: 'short' }),
  full_date: new Intl.DateTimeFormat(tag_of(lang), { dateStyle: 'full' }),
});

/**
 * Shows a month to pick a day from. Its heading leads to the months of the year, and from there to other years. Arrow
 * keys move by day and week, Page Up and Page Down by month.
 */
export function Calendar(props: CalendarProps) {
  const { value, min, lang = 'en', onPick, autoFocus, marks, onTurn, texts } = props;
  const { colors } = useTokens();
  const [cursor, set_cursor] = useState(() => day_of(value ?? opening_day(min)));
  /** What is shown to pick from: 0 for the days of a month, 1 for the months of a year, 2 for years. */
  const [level, set_level] = useState<0 | 1 | 2>(0);
  const cursor_view = useRef<View>(null);
  const follow = useRef(!!autoFocus);

  // Once the user moves the cursor by keyboard, the focus follows it.
  useEffect(() => {
    if (follow.current) (cursor_view.current as { focus?(): void } | null)?.focus?.();
  }, [cursor, level]);

  // The calendar's owner may set a day of another month, so show that month. A picker gets a new object of the same day
  // with each redraw, which must not undo a turn to another month.
  useEffect(() => {
    if (value) set_cursor(day_of(value));
  }, [marks ? value : value?.getTime()]);
  // Call `onTurn` together with the state change, so that the calendar and its owner are redrawn together.
  const go = (day: Date) => {
    set_cursor(day);
    if (!same_month(day, cursor)) onTurn?.(new Date(day.getFullYear(), day.getMonth()));
  };

  const turn = (months: number) => {
    follow.current = false;
    go(add_months(cursor, months));
  };
  const to = (day: Date) => () => {
    follow.current = true;
    go(day);
  };
  const weekday_place = place_in_week(cursor, week_start);
  const keys = on_keys({
    ArrowLeft: to(add_days(cursor, -1)),
    ArrowRight: to(add_days(cursor, 1)),
    ArrowUp: to(add_days(cursor, -7)),
    ArrowDown: to(add_days(cursor, 7)),
    PageUp: to(add_months(cursor, -1)),
    PageDown: to(add_months(cursor, 1)),
    Home: to(add_days(cursor, -weekday_place)),
    End: to(add_days(cursor, 6 - weekday_place)),
  });

  const { month_format, short_month, weekday, full_date } = useMemo(() => formats_of(lang), [lang]);
  const month = month_format.format(cursor);
  // Months start with a capital here, as in a heading, although many languages write them small: "Diciembre de 2026".
  const month_name = month.charAt(0).toLocaleUpperCase(tag_of(lang)) + month.slice(1);
  const year = cursor.getFullYear();
  const first_year = year - (year % years_shown);
  const heading = [month_name, year, `${first_year} – ${first_year + years_shown - 1}`][level];
  const step = steps[level];
  const weeks = month_weeks(cursor, week_start);
  const today = new Date();
  const latest_pick = useRef(onPick);
  latest_pick.current = onPick;
  const pick = useCallback((time: number) => latest_pick.current(new Date(time)), []);
  return (
    <View style={[styles.calendar, !!marks && styles.with_marks]}>
      <View style={styles.head}>
        <IconButton
          name="chevron-left"
          size={28}
          color="primary"
          label={texts.previous}
          repeats="step"
          onPress={() => turn(-step)}
        />
        <Pressable
          role="button"
          aria-label={`${texts.choose_year}: ${month_name}`}
          aria-expanded={level > 0}
          onPress={() => set_level(level === 0 ? 1 : level === 1 ? 2 : 0)}
          style={styles.month}
        >
          <Text aria-live="polite" style={[styles.month_name, { color: colors.text.primary }]}>
            {heading}
          </Text>
          <Icon name={level === 2 ? 'arrow-drop-up' : 'arrow-drop-down'} color={colors.text.muted} />
        </Pressable>
        <IconButton
          name="chevron-right"
          size={28}
          color="primary"
          label={texts.next}
          repeats="step"
          onPress={() => turn(step)}
        />
      </View>
      {level === 1 ? (
        <Choices
          names={Array.from({ length: 12 }, (_, place) => short_month.format(new Date(2000, place)))}
          chosen={value?.getFullYear() === year ? value.getMonth() : undefined}
          onPick={place => {
            go(add_months(cursor, place - cursor.getMonth()));
            set_level(0);
          }}
        />
      ) : level === 2 ? (
        <Choices
          names={Array.from({ length: years_shown }, (_, place) => String(first_year + place))}
          chosen={value && value.getFullYear() - first_year}
          onPick={place => {
            go(add_months(cursor, 12 * (first_year + place - year)));
            set_level(1);
          }}
        />
      ) : (
        <View role="grid" aria-label={month_name} {...keys}>
          <View style={styles.week} aria-hidden>
            {weeks[0].map(day => (
              <Text
                key={day.getDay()}
                style={[typography.labelSmall, styles.weekday, { color: colors.text.muted }]}
              >
                {weekday.format(day)}
              </Text>
            ))}
          </View>
          {weeks.map((week, place) => (
            <View key={place} role="row" style={styles.week}>
              {week.map(day => {
                const is_cursor = same_day(day, cursor);
                const outside = day.getMonth() !== cursor.getMonth();
                return (
                  <Day
                    // The key is the weekday, not the date, so that the next month reuses the cells.
                    key={day.getDay()}
                    ref={is_cursor ? cursor_view : undefined}
                    time={day.getTime()}
                    format={full_date}
                    chosen={same_day(day, value)}
                    is_cursor={is_cursor}
                    is_today={same_day(day, today)}
                    open={can_pick(day, min)}
                    outside={outside}
                    dots={marks?.(day).join('|')}
                    pick={pick}
                  />
                );
              })}
            </View>
          ))}
        </View>
      )}
    </View>
  );
}

interface DayProps {
  time: number;
  format: Intl.DateTimeFormat;
  chosen: boolean;
  is_cursor: boolean;
  is_today: boolean;
  /** The day can be picked. */
  open: boolean;
  /** The day belongs to another month. */
  outside: boolean;
  /** Colours of the dots, separated by "|". */
  dots?: string;
  pick(time: number): void;
  ref?: Ref<View>;
}

/** Memoised, so that only changed days are redrawn: a month has about forty. */
const Day = memo(
  ({ time, format, chosen, is_cursor, is_today, open, outside, dots, pick, ref }: DayProps) => {
    const { colors } = useTokens();
    const color = chosen
      ? colors.text.inverse
      : !open
        ? colors.text.placeholder
        : outside
          ? colors.text.muted
          : colors.text.primary;
    return (
      <Pressable
        ref={ref}
        role={'gridcell' as 'button'}
        aria-label={format.format(time)}
        aria-selected={chosen}
        disabled={!open}
        tabIndex={is_cursor ? 0 : -1}
        // No quick second press on days of other months: pressing one shows another month.
        repeats={dots === undefined || outside ? undefined : 'day'}
        onPress={() => pick(time)}
        style={({ pressed }) => [
          styles.day,
          is_today && { borderColor: colors.primary },
          pressed && { backgroundColor: colors.lightSelected },
          chosen && { backgroundColor: colors.primary },
        ]}
      >
        <Text style={[typography.body, { color }]}>{new Date(time).getDate()}</Text>
        {dots === undefined ? null : (
          <Dots colors={dots ? dots.split('|') : []} over={chosen ? color : undefined} />
        )}
      </Pressable>
    );
  },
);

/** `over` replaces all colours on the chosen day, where they might not be visible on its background. */
function Dots({ colors, over }: { colors: readonly string[]; over?: string }) {
  return (
    <View style={styles.dots}>
      {colors.map((color, place) => (
        <View key={place} style={[styles.dot, { backgroundColor: over ?? color }]} />
      ))}
    </View>
  );
}

interface ChoicesProps {
  names: readonly string[];
  /** The place of the chosen name, if it is among these. */
  chosen?: number;
  onPick(place: number): void;
}

/** The months of a year, or many years: a quick way to a distant day. */
function Choices({ names, chosen, onPick }: ChoicesProps) {
  const { colors } = useTokens();
  return (
    <View style={styles.choices}>
      {names.map((name, place) => (
        <Pressable
          key={name}
          role="button"
          aria-pressed={place === chosen}
          onPress={() => onPick(place)}
          style={[
            styles.choice,
            names.length > 12 && styles.small_choice,
            place === chosen && { backgroundColor: colors.primary },
          ]}
        >
          <Text
            style={[typography.body, { color: place === chosen ? colors.text.inverse : colors.text.primary }]}
          >
            {name}
          </Text>
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  calendar: { width: '100%', maxWidth: 360, alignSelf: 'center', padding: spacing.md },
  with_marks: { maxWidth: 480, paddingVertical: spacing.sm },
  dots: { height: 5, flexDirection: 'row', gap: 2 },
  dot: { width: 5, height: 5, borderRadius: radii.pill },
  head: { flexDirection: 'row', alignItems: 'center', marginBottom: spacing.sm },
  month: {
    flex: 1,
    minHeight: 40,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radii.md,
  },
  month_name: typography.title,
  week: { flexDirection: 'row' },
  weekday: { flex: 1, textAlign: 'center', textTransform: 'capitalize', paddingVertical: spacing.xs },
  day: {
    flex: 1,
    minHeight: 42,
    margin: 1,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radii.pill,
    borderWidth: 1,
    borderColor: 'transparent',
  },
  choices: { flexDirection: 'row', flexWrap: 'wrap' },
  choice: {
    width: '31.33%',
    minHeight: 44,
    marginVertical: spacing.sm,
    marginHorizontal: '1%',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radii.pill,
  },
  small_choice: { width: '18%', marginVertical: 1 },
});
