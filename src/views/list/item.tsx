import { compareStructural, computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useMemo, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Action } from '../../../core/records/action/action';
import { busy_of_menu, is_busy } from '../../../core/records/action/execute';
import type { Record } from '../../../core/records/record/record';
import { may_delete } from '../../../core/screens/may-change';
import { run_record_action } from '../../../core/screens/screen/view-group';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { usePressedRow } from '../../host/press-timing';
import { Icon, IconButton, Paper, spacing, to_edge, typography, useLines, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { transformToNativeStyle } from '../form/native-style';
import { SelectionList } from '../widgets/selection-list';
import { has_errors } from '../widgets/types';
import { CardFields } from './card-fields';
import { title_of } from './field-value';
import { SelectBox } from './select-box';
import { useCardLayout } from './use-card-layout';

export interface ItemProps {
  record: Record;
  visible_fields: readonly Field[];
  menu_actions: readonly Action[];
  screen: SpreadsheetScreen;
}

/** Marks a record with changes that the server doesn't have yet, or has refused. */
const WaitingMark = observer(({ record, screen }: Pick<ItemProps, 'record' | 'screen'>) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const state = screen.connection.db_handler?.waiting_state(screen.model, record.id);
  if (!state) return null;
  const is_refused = state === 'refused';
  return (
    <View role="img" aria-label={translate(is_refused ? 'Refused by the server' : 'Waits to be sent')}>
      <Icon
        name={is_refused ? 'error-outline' : 'cloud-upload'}
        size={20}
        color={is_refused ? colors.state.error.fg : colors.text.muted}
      />
    </View>
  );
});

/** A record of a list, as a card. */
export const Item = observer(({ record, visible_fields, menu_actions, screen }: ItemProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [menu_open, set_menu_open] = useState(false);
  const { row, is_pressed, presses } = usePressedRow();
  const lines = useLines(2);
  // Computed for this card alone, so that selecting one record doesn't redraw the others.
  const selection = useMemo(() => computed(() => screen.is_selected(record.id)), [screen, record]);
  const selected = selection.get();
  const busy = useMemo(
    () =>
      computed(
        () => {
          const busy_actions = menu_actions.filter(action => is_busy(action, [record]));
          return busy_of_menu(busy_actions, [record]);
        },
        { equals: compareStructural },
      ),
    [menu_actions, record],
  );
  const { lead } = useCardLayout(screen, visible_fields);
  const title = title_of(record, lead);
  const { id } = record;
  // A name for screen readers, also where the view defines no title.
  const name = String(title || record.get_value('rec_name') || `#${id}`);

  const actions = menu_actions.filter(({ type }) => type !== 'delete_record' || may_delete(screen, [record]));

  const select = () => screen.changeSelection({ id });
  const open = () => {
    if (screen.can_open_record) in_background(screen.open_record(record));
  };
  const selecting = () => screen.selected_records.length > 0;
  const gestures = {
    delayLongPress: 300,
    ...presses,
    repeats: () => (selecting() ? 'checkbox' : undefined),
    onPress: () => (selecting() ? select() : open()),
    onLongPress: () => screen.changeSelection({ id, toogle: true }),
  };
  return (
    <Paper
      ref={row}
      bordered
      elevation="low"
      style={[
        styles.card,
        record.groupby_parent ? styles.child : undefined,
        {
          backgroundColor:
            transformToNativeStyle(record.base_style).backgroundColor ?? colors.surface.default,
        },
        is_pressed && { backgroundColor: colors.lightSelected },
        selected && { backgroundColor: colors.lightSelected, borderColor: colors.primary },
        has_errors(record) && { borderColor: colors.state.error.border },
      ]}
    >
      <View style={styles.top}>
        <SelectBox name={name} selected={selected} onPress={select} />
        {/* The whole card shows a press, so these two parts of it have no pressed look of their own. */}
        <Pressable role="button" aria-label={name} style={() => styles.title} {...gestures}>
          <Text numberOfLines={lines} style={[typography.titleSmall, { color: colors.text.primary }]}>
            {title}
          </Text>
        </Pressable>
        <WaitingMark record={record} screen={screen} />
        {screen.can_open_record ? (
          <IconButton
            name="open-in-full"
            size={20}
            color="primary"
            label={`${translate('Open')} ${name}`}
            onPress={open}
          />
        ) : null}
        {actions.length ? (
          <IconButton
            name="more-vert"
            size={22}
            color="muted"
            label={`${translate('Actions')} ${name}`}
            busy={busy.get()}
            // The menu would still offer what has just been done.
            onPress={() => set_menu_open(!busy.get())}
          />
        ) : null}
      </View>
      {/* A tap anywhere on the card works like one on its title. Screen readers and keyboards use only the title. */}
      <Pressable accessible={false} tabIndex={-1} style={() => undefined} {...gestures}>
        <CardFields screen={screen} record={record} visible_fields={visible_fields} />
      </Pressable>
      {menu_open ? (
        <SelectionList
          open
          title={translate('Actions')}
          notice={
            <Text numberOfLines={2} style={[typography.titleSmall, styles.of, { color: colors.text.muted }]}>
              {name}
            </Text>
          }
          options={actions}
          rec_name="description"
          onClose={() => set_menu_open(false)}
          itemCallback={action => {
            set_menu_open(false);
            in_background(run_record_action(action, [record]));
          }}
        />
      ) : null}
    </Paper>
  );
});

/** Estimated height of a card with so many lines of text, including the gap below. */
export const card_height = (lines: number) => 70 + lines * typography.body.lineHeight;

const styles = StyleSheet.create({
  card: { padding: spacing.md, paddingTop: spacing.xs, gap: 2 },
  child: { marginLeft: spacing.md, width: 'auto' },
  // Aligns the icons with the edges of the fields below. Their touch targets extend to the edges of the card.
  top: {
    flexDirection: 'row',
    alignItems: 'center',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    marginHorizontal: to_edge(22),
    minHeight: 44,
  },
  of: { paddingHorizontal: spacing.lg, paddingVertical: spacing.sm },
  // In a zoomed browser, the buttons beside a name of less than this width move below it.
  title: { flexGrow: 1, flexShrink: 1, flexBasis: 100, minHeight: 44, justifyContent: 'center' },
});
