import { observer } from 'mobx-react-lite';
import { StyleSheet, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { useTranslate } from '../../shell/translate';
import { IconButton, radii, spacing, useTokens } from '../../ui';
import { FieldResources } from './field-resources';
import { Tooltip } from './tooltip';

interface Props {
  field: Field;
  record: Record;
  /** Shows the field's help. */
  show_tooltip?: boolean;
  /** Shows whether files and comments are filed against the field. */
  show_resources?: boolean;
}

/** Opens the menu of a field. */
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

/** Beside a field: its files, its comments, its help and its menu. Only where the view keeps them. */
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

/** The menu and the help alone, on a ground of their own. */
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
  // Beside both, and the menu, there is to be room for a value.
  mark: { minWidth: 24 },
  own_ground: { borderRadius: radii.md },
});
