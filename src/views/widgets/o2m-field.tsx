import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { One2ManyField } from '../../../core/fields/one2many/one2many';
import { saved_somewhere } from '../../../core/records/record-ids';
import { useTranslate } from '../../hooks/translate';
import { View_ } from '../../shell/view-host/view';
import { Button, Icon, IconButton, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { useCellHeight } from '../grid/grid-item';
import { error_of, has_errors, type WidgetProps } from './types';

/** Blanks as wide as the number. Without them, the number could push the button beside it into another row. */
const number_room = '\u00a0'.repeat(5);

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs'>;

/** A section of a form with the records of a one-to-many field, such as the lines of a sale. */
export const O2MField = observer(({ field: given, record, state_attrs }: Props) => {
  const field = given as One2ManyField;
  const { colors } = useTokens();
  const translate = useTranslate();
  // The list draws the form of a row. So if such a form was open when the last session ended, open the section again.
  const [expanded, set_expanded] = useState(() => !!field.screen?.current_modals.length);

  // `record.id` is a dependency because a first save gives the same object its id, and `named_view` because a new record
  // gets it with its defaults.
  const named_view = field.named_view(record);
  useEffect(() => void field.initialize(record), [field, record, record.id, named_view]);

  // The user can't correct an invalid row in a closed section, so open it.
  const is_refused = field.getRecords().some(has_errors);
  useEffect(() => {
    if (is_refused) set_expanded(true);
  }, [is_refused]);

  // "Delete" in the form's bar means the selected rows, so none may be out of sight. A folded group or another page hides
  // the whole section.
  useEffect(() => {
    if (expanded) return () => field.list_screen?.data.deselect(() => true);
  }, [field, expanded]);

  const { screen, new_record_button: own_button } = field;
  const editable = field.allows_new_rows && !state_attrs.readonly;
  // The server's count lacks unsaved rows, and some lists have none, so take at least the number of loaded rows.
  const count = Math.max(screen?.data.show_records_count ? screen.data.count : 0, field.getRecords().length);
  const is_unread = !!screen && (screen.load_failed || !!screen.data.load_failure);
  // Show the number only once it is known: a zero during the load would be wrong.
  const is_counted =
    !saved_somewhere(record.id) ||
    (count > 0 ? !screen?.data.lacks_rows : !is_unread && !!screen?.initialized && !screen.data.loading);
  const title = is_counted ? `${field.description} (${count})` : field.description;
  const has_hint = editable && is_counted && !count;
  // The hint may need two lines.
  useCellHeight(has_hint, expanded);
  const error = error_of(field, record);
  const add = () => {
    // The list draws the form of the new row, so open the section first.
    set_expanded(true);
    field.openFormView();
  };
  // The record names the view of some lists. Until that is read, there is nothing to add to. Without a network, a press
  // says so.
  const awaits_view = !!field.display_view_expr && !field.parent?.connection.offline_mode;
  const is_coming = !screen && (record.awaits_defaults || awaits_view);
  const add_label = `${translate('Add')}: ${field.description}`;
  return (
    <View
      style={[
        styles.frame,
        { backgroundColor: colors.surface.default, borderColor: colors.border.subtle },
        !!error && { borderColor: colors.state.error.border, borderWidth: 1.5 },
      ]}
    >
      <View style={[styles.header, !!own_button && styles.wraps]}>
        <Pressable
          role="button"
          aria-label={title}
          aria-expanded={expanded}
          onPress={() => set_expanded(!expanded)}
          android_ripple={{ color: colors.lightSelected }}
          style={styles.bar}
        >
          <Icon name={expanded ? 'expand-less' : 'expand-more'} size={24} color={colors.text.muted} />
          <Text
            numberOfLines={1}
            style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
          >
            {is_counted ? title : title + number_room}
          </Text>
        </Pressable>
        {!editable ? null : own_button ? (
          <Button
            is_known
            disabled={is_coming}
            size="sm"
            title={own_button.text || translate('Add')}
            label={own_button.text || add_label}
            variant={own_button.color || 'primary'}
            // The hint of an empty list speaks of it.
            icon={color => <Icon name="add" size={18} color={color} />}
            style={styles.add}
            onPress={add}
          />
        ) : (
          <IconButton
            is_known
            disabled={is_coming}
            name="add"
            size={28}
            color="primary"
            label={add_label}
            onPress={add}
          />
        )}
      </View>
      {is_unread && !is_counted ? (
        <Text role="alert" style={[typography.bodySmall, styles.words, { color: colors.state.error.fg }]}>
          {translate("The records couldn't be loaded")}
        </Text>
      ) : has_hint ? (
        <Text style={[typography.bodySmall, styles.words, { color: colors.text.muted }]}>
          {translate('No items — tap + to add')}
        </Text>
      ) : null}
      {expanded && screen ? (
        <View style={!has_hint && [styles.body, { borderColor: colors.border.subtle }]}>
          <View_
            screen={screen}
            view_props={{ scrollEnabled: false, show_header: false, says_empty: !has_hint }}
          />
        </View>
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  frame: { width: '100%', minHeight: 60, borderWidth: 1, borderRadius: radii.md, overflow: 'hidden' },
  header: { flexDirection: 'row', alignItems: 'center', paddingRight: spacing.md, paddingVertical: 7 },
  // On small phones, the button gets a row of its own, or it would leave no room for the title.
  wraps: { flexWrap: 'wrap' },
  bar: {
    flexGrow: 1,
    flexShrink: 1,
    minHeight: 44,
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.md,
  },
  title: { flexGrow: 1, flexShrink: 1 },
  add: { marginLeft: 'auto' },
  // Below the title, which begins after the arrow.
  words: { paddingLeft: spacing.md + 24 + spacing.sm, paddingRight: spacing.md, paddingBottom: spacing.sm },
  body: { borderTopWidth: 1 },
});
