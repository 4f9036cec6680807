import { observer } from 'mobx-react-lite';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { useTranslate } from '../../hooks/translate';
import { IconButton, radii, spacing, useTokens } from '../../ui';
import { FieldResources } from './field-resources';
import { Tooltip } from './tooltip';

interface Props {
  field: Field;
  record: Record;
  /** Shows a button for the field's help. */
  show_tooltip?: boolean;
  /** Shows buttons for the field's files and comments, if it has any. */
  show_resources?: boolean;
}

interface MenuProps {
  source_object: Field;
  record: Record;
  style?: StyleProp<ViewStyle>;
}

/** The button that opens the context menu of a field. */
export const ContextMenuButton = observer(({ source_object: field, record, style }: MenuProps) => {
  const translate = useTranslate();
  return (
    <IconButton
      name="more-vert"
      size={20}
      color="muted"
      label={`${translate('More')}: ${field.description}`}
      containerStyle={style}
      onPress={() => field.open_context_menu(field, record)}
    />
  );
});

/** In points: height of a field's label, and of the buttons beside it. The value begins below them. */
export const label_height = 24;

/** In points: how far a long label may continue below the free part of the menu's button. */
export const below_menu = 14;

/** The buttons beside a field's label, for its files, comments, help and menu. Only for views with field metadata. */
export const FieldMetadataIndicators = observer((props: Props) => {
  if (!is_enabled(props.field)) return null;
  return <Indicators {...props} />;
});

const is_enabled = (field: Field) => !!field.layout_screen?.metadata_enabled;

const Indicators = observer(({ field, record, show_resources, show_tooltip }: Props) => {
  const translate = useTranslate();
  const { tooltip } = field;
  const has_files = show_resources && field.get_attachments_count(record) > 0;
  const has_notes = show_resources && field.get_notes_count(record) > 0;
  const help = show_tooltip && tooltip && tooltip.content;
  const about = (text: string) => `${translate(text)}: ${field.description}`;
  return (
    <View style={styles.row}>
      {has_files ? (
        <IconButton
          name="attachment"
          size={20}
          color="primary"
          label={about('Attachments')}
          containerStyle={styles.mark}
          onPress={() => field.open_attachments(record)}
        />
      ) : null}
      {has_notes ? (
        <IconButton
          name="speaker-notes"
          size={20}
          color="primary"
          label={about('Comments')}
          containerStyle={styles.mark}
          onPress={() => field.open_notes(record)}
        />
      ) : null}
      {help ? <Tooltip content={help} style={styles.mark} /> : null}
      <ContextMenuButton
        source_object={field}
        record={record}
        style={[styles.menu, !has_files && !has_notes && !help && styles.over_label]}
      />
      <FieldResources field={field} record={record} />
    </View>
  );
});

/** Only the buttons for menu and help, with a background of their own. */
export const FieldMetadataWidgets = observer(({ field, record, show_tooltip }: Props) => {
  const { colors } = useTokens();
  if (!is_enabled(field)) return null;
  const { tooltip } = field;
  return (
    <View style={[styles.row, styles.own_ground, { backgroundColor: colors.surface.default }]}>
      <ContextMenuButton source_object={field} record={record} />
      {show_tooltip && tooltip && tooltip.content ? <Tooltip content={tooltip.content} /> : null}
    </View>
  );
});

const styles = StyleSheet.create({
  row: { flexDirection: 'row', flexShrink: 0, alignItems: 'center', marginRight: -spacing.md },
  // Lower than other buttons, or they would cover the arrow of the value below.
  menu: { minHeight: label_height },
  mark: { minHeight: label_height, minWidth: 28 },
  over_label: { marginLeft: -below_menu },
  own_ground: { borderRadius: radii.md },
});
