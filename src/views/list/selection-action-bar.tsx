import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import type { Action } from '../../../core/records/action/action';
import { press } from '../../../core/records/action/execute';
import type { Record } from '../../../core/records/record/record';
import { may_delete } from '../../../core/screens/may-change';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { IconButton, Sideways, spacing, typography, useTokens } from '../../ui';
import { FilterScreen } from '../filter-modal/filter-screen';
import { ActionButton, is_action_visible } from './action-button';

interface Props {
  screen: SpreadsheetScreen;
  /** The visible records, if the list holds more. "Select all" selects only these. */
  shown?: readonly Record[];
  /** The title of a tile, which shares the bar. It is hidden while records are selected. */
  title?: string;
}

/**
 * After printing, the rows stay selected, so somebody who prints one after the other would print both the next time. The
 * name of an export has their number already.
 */
const shows_count = ({ type }: Action) => type === 'report';

/** In points: a narrower bar, such as in a tile of half a phone's width, has no room for buttons beside the number. */
const narrow = 280;
/** In points, on average. */
const letter_width = 7;

/** The bar above a list. It shows the number of records, or of selected ones, and the actions for them. */
export const SelectionActionBar = observer(({ screen, shown = screen.data.records, title }: Props) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [filters_open, set_filters_open] = useState(!!screen.default_filters_open);
  const [width, set_width] = useState(narrow);
  const in_two_lines = width < narrow && screen.button_actions.length > 0;
  const { fontScale } = useWindowDimensions();
  const toggle_filters = () => set_filters_open(open => !open);

  const { data, filterable, filters, delete_action } = screen;
  const selected = screen.selected_records.length;
  const selecting = selected > 0;
  // Actions for selected records come first, because a phone has room for little more than one button.
  const buttons = screen.button_actions
    .filter(action => action !== delete_action && is_action_visible(action, screen))
    .sort((one, other) => Number(other.visible_on_select) - Number(one.visible_on_select));
  // For the rows of a form, `O2MField` shows the number, including unsaved ones.
  const counted = !selecting && data.show_records_count && !screen.field_instance;
  if (!selecting && !buttons.length && !filterable && !counted && !title) return null;

  const number = selecting ? selected : data.count;
  const words = `${number} ${translate(selecting ? 'selected' : 'Results')}`;
  // On small phones or with large text, the words would leave no room for the title and the actions, so only the number
  // is shown.
  const beside_title = buttons.length ? 4 : 3;
  const room = width / (selecting ? 5 : title ? beside_title : 2);
  const shown_number = words.length * letter_width * fontScale < room ? words : number;

  const color = selecting ? colors.text.inverse : colors.primary;
  const run = (action: Action) => in_background(press(action));
  const filtered = !!filters && filters.sent.length > 0;
  // Group headers are among the records, but aren't records: "Select all" must not select them.
  const cards = selecting ? shown.filter(record => !record.groupby_childs_domain) : [];
  // Selected records of other pages stay selected.
  const in_sight = new Set(cards.map(({ id }) => id));
  const others = screen.selected_records.filter(({ id }) => !in_sight.has(id));
  const all = cards.every(({ id }) => screen.is_selected(id));
  const deletes =
    delete_action && may_delete(screen, screen.selected_records) && is_action_visible(delete_action, screen);
  const actions = (
    <Sideways
      color={color}
      ground={selecting ? colors.primary : colors.surface.default}
      contentContainerStyle={styles.actions}
    >
      {buttons.map(action => (
        <ActionButton
          key={action.id}
          action={action}
          color={color}
          onPress={() => run(action)}
          count={shows_count(action) ? selected : 0}
        />
      ))}
      {deletes ? (
        <ActionButton
          action={delete_action}
          color={selecting ? colors.state.error.bg : colors.state.error.border}
          onPress={() => run(delete_action)}
        />
      ) : null}
    </Sideways>
  );
  return (
    <View
      onLayout={event => set_width(event.nativeEvent.layout.width)}
      style={[
        styles.bar,
        in_two_lines && styles.two_lines,
        selecting
          ? { backgroundColor: colors.primary, borderColor: colors.primary }
          : { backgroundColor: colors.surface.default, borderColor: colors.border.subtle },
      ]}
    >
      <View style={styles.line}>
        {selecting ? (
          <>
            <IconButton
              name="close"
              size={22}
              color={color}
              label={translate('Clear selection')}
              onPress={() => screen.set_selected_record([])}
            />
            <Text numberOfLines={1} style={[typography.label, styles.whole, { color }]}>
              {shown_number}
            </Text>
          </>
        ) : (
          <>
            {title ? (
              <Text
                role="heading"
                numberOfLines={2}
                // Two lines of larger text would be higher than the bar, and the first tick would move the rows.
                maxFontSizeMultiplier={1.2}
                style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
              >
                {title}
              </Text>
            ) : null}
            {counted ? (
              <Text numberOfLines={1} style={[typography.label, styles.count, { color }]}>
                {data.is_counted ? shown_number : ''}
              </Text>
            ) : null}
          </>
        )}
        {in_two_lines ? <View style={styles.fill} /> : actions}
        {cards.length ? (
          <IconButton
            name={all ? 'deselect' : 'select-all'}
            size={22}
            color={color}
            label={translate(all ? 'Deselect all' : 'Select all')}
            onPress={() => screen.set_selected_record(all ? others : [...others, ...cards])}
          />
        ) : null}
        {filterable ? (
          <>
            <IconButton
              name="filter-list"
              size={24}
              color={selecting ? color : filtered ? 'warning' : 'primary'}
              label={translate('Filters')}
              onPress={toggle_filters}
            />
            <FilterScreen open={filters_open} toogleFilters={toggle_filters} screen={screen} />
          </>
        ) : null}
      </View>
      {in_two_lines ? <View style={styles.line}>{actions}</View> : null}
    </View>
  );
});

const styles = StyleSheet.create({
  bar: {
    justifyContent: 'center',
    minHeight: 48,
    paddingHorizontal: spacing.xs,
    borderBottomWidth: 1,
  },
  // As high as with ticked rows, so that the first tick moves no row.
  two_lines: { minHeight: 90 },
  line: { flexDirection: 'row', alignItems: 'center' },
  fill: { flex: 1 },
  // Takes the room that the count and the buttons leave.
  title: { flexGrow: 1000, flexShrink: 1, flexBasis: 0, minWidth: '35%', marginLeft: spacing.sm },
  count: { flexShrink: 0, marginHorizontal: spacing.sm },
  whole: { flexShrink: 0 },
  actions: { flexGrow: 1, justifyContent: 'flex-end', alignItems: 'center' },
});
