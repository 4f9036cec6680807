import { observer } from 'mobx-react-lite';
import { StyleSheet, View } from 'react-native';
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

/** The button that opens the context menu of a field. */
export const ContextMenuButton = observer(
  ({ source_object: field, record }: { source_object: Field; record: Record }) => {
    const translate = useTranslate();
    return (
      <IconButton
        name="more-vert"
        size={20}
        color="muted"
        label={`${translate('More')}: ${field.description}`}
        onPress={() => field.open_context_menu(field, record)}
      />
    );
  },
);

/** The buttons beside a field, for its files, comments, help and menu. Only for views with field metadata. */
export const FieldMetadataIndicators = observer((props: Props) => {
  if (!is_enabled(props.field)) return null;
  return <Indicators {...props} />;
});

const is_enabled = (field: Field) => !!field.layout_screen?.metadata_enabled;

const Indicators = observer(({ field, record, show_resources, show_tooltip }: Props) => {
  const translate = useTranslate();
  const { tooltip } = field;
  const about = (text: string) => `${translate(text)}: ${field.description}`;
  return (
    <View style={styles.row}>
      {show_resources && field.get_attachments_count(record) ? (
        <IconButton
          name="attachment"
          size={20}
          color="primary"
          label={about('Attachments')}
          containerStyle={styles.mark}
          onPress={() => field.open_attachments(record)}
        />
      ) : null}
      {show_resources && field.get_notes_count(record) ? (
        <IconButton
          name="speaker-notes"
          size={20}
          color="primary"
          label={about('Comments')}
          containerStyle={styles.mark}
          onPress={() => field.open_notes(record)}
        />
      ) : null}
      {show_tooltip && tooltip && tooltip.content ? <Tooltip content={tooltip.content} /> : null}
      <ContextMenuButton source_object={field} record={record} />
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
  // Narrower than other buttons, to leave room for the field's value.
  mark: { minWidth: 24 },
  own_ground: { borderRadius: radii.md },
});
