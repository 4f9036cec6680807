import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { starts_day, type Temporal } from '../../../core/expr/temporal';
import type { Record } from '../../../core/records/record/record';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import { useTranslate } from '../../hooks/translate';
import { usePressedRow } from '../../host/press-timing';
import { IconButton, radii, spacing, typography, useLines, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { SelectBox } from '../list/select-box';

interface AgendaItemProps {
  screen: CalendarScreen;
  record: Record;
  /** The day whose agenda this is. */
  day: Date;
  color: string;
  onMove(record: Record): void;
}

/** The end of an event: its time, and its day when that isn't the day of the start. */
function end_text(screen: CalendarScreen, start: Temporal, end: Temporal): string {
  // An event that ends at midnight ends on the day before.
  const last = end.clone().subtract(1, 'ms');
  const day = last.isSame(start, 'day') ? '' : screen.locale?.format_date(last.toDate());
  const time = !starts_day(end) ? end.format('HH:mm') : starts_day(start) ? '' : '24:00';
  return day || time ? `→ ${[day, time].filter(Boolean).join(' ')}` : '';
}

/**
 * The title of an event, and the line below it. If the event began on an earlier day, they name that day. It stands before
 * the time of the start, which would otherwise seem to be a time of the chosen day.
 */
function texts_of({ screen, record, day }: Pick<AgendaItemProps, 'screen' | 'record' | 'day'>) {
  const title = screen.get_title_value(record);
  const start = screen.get_start_date_value(record);
  const end = screen.get_end_date_value(record, start);
  if (!start || !screen.locale) return { title, span: '' };
  const from = start.toDate() < day ? screen.locale.format_date(start.toDate()) : '';
  const to = end ? end_text(screen, start, end) : '';
  const has_time = !!title && screen.start_date_field?.type !== 'date';
  const joined = (...texts: string[]) => texts.filter(Boolean).join(' ');
  return has_time ? { title: joined(from, title), span: to } : { title, span: joined(from, to) };
}

/** An event of the chosen day. */
export const AgendaItem = observer(({ screen, record, day, color, onMove }: AgendaItemProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  // Computed for this row alone, so that selecting one event doesn't redraw the others.
  const selection = useMemo(() => computed(() => screen.is_selected(record.id)), [screen, record]);
  const selected = selection.get();
  const { id } = record;
  const { title: own_title, span } = texts_of({ screen, record, day });
  const title = own_title || translate('Untitled');
  const select = () => screen.changeSelection({ id });
  const selecting = () => screen.selected_records.length > 0;
  const lines = useLines(2);
  const { row, is_pressed, presses } = usePressedRow();
  return (
    <View
      ref={row}
      style={[
        styles.row,
        { backgroundColor: colors.surface.default, borderColor: colors.border.subtle },
        selected && { backgroundColor: colors.lightSelected, borderColor: colors.primary },
      ]}
    >
      {/* A button can't contain other buttons, so the one that opens the event lies behind them. */}
      <Pressable
        {...presses}
        role="button"
        aria-label={title}
        delayLongPress={300}
        repeats={() => (selecting() ? 'checkbox' : undefined)}
        onPress={() => (selecting() ? select() : screen.view_event_detail([record]))}
        onLongPress={() => (selecting() ? select() : screen.changeSelection({ id, toogle: true }))}
        style={() => [StyleSheet.absoluteFill, is_pressed && { backgroundColor: colors.lightSelected }]}
      />
      <View style={[styles.stripe, { backgroundColor: color }]} />
      <SelectBox name={title} selected={selected} onPress={select} style={styles.box} />
      <View aria-hidden pointerEvents="none" style={styles.words}>
        <Text numberOfLines={lines} style={[typography.titleSmall, { color: colors.text.primary }]}>
          {title}
        </Text>
        {span ? <Text style={[typography.bodySmall, { color: colors.text.muted }]}>{span}</Text> : null}
      </View>
      {screen.can_move_event(record) ? (
        <IconButton
          name="edit-calendar"
          size={22}
          color="muted"
          label={`${translate('Move')} ${title}`}
          onPress={() => onMove(record)}
        />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 56,
    paddingRight: spacing.lg,
    marginHorizontal: spacing.sm,
    borderWidth: 1,
    borderRadius: radii.md,
    overflow: 'hidden',
  },
  stripe: { width: 4, alignSelf: 'stretch' },
  box: { alignSelf: 'stretch' },
  words: { flex: 1, marginRight: spacing.md, paddingVertical: spacing.sm },
});
