import { observer } from 'mobx-react-lite';
import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import type { StoredFile } from '../../../core/fields/attachments-field';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { same_id } from '../../../core/session/requests/answers';
import { useRead } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { spacing, typography, useTokens } from '../../ui';
import { BottomCard } from './bottom-card';
import { FileRow } from './file-row';

interface Props {
  field: Field;
  record: Record;
}

/** A file or a comment, as the server sends it. */
interface Resource extends StoredFile {
  description?: string;
  [member: string]: unknown;
}

type Kind = 'attachments' | 'comments';

/** The files or comments of a field, shown while the screen's record panel is open for this field. */
export const FieldResources = observer(({ field, record }: Props) => {
  const screen = field.layout_screen;
  const kind = screen?.record_tab;
  const is_open =
    !!screen?.knowledge_open &&
    (kind === 'attachments' || kind === 'comments') &&
    !!screen.metadata_field_filter &&
    same_id(screen.metadata_field_filter.id, field.metadata_scope.id) &&
    screen.metadata_record_ids.includes(record.id);
  return is_open ? <ResourceCard field={field} record={record} kind={kind} /> : null;
});

const ResourceCard = observer(({ field, kind }: Props & { kind: Kind }) => {
  const screen = field.layout_screen!;
  const { colors } = useTokens();
  const translate = useTranslate();
  const read = async () => {
    const rows: readonly Resource[] = await (kind === 'attachments'
      ? screen.load_record_attachments()
      : screen.load_record_notes());
    return rows.filter(row => is_of_field(row, field));
  };
  const { value: rows, error } = useRead(read, [screen, field, kind]);

  const title = translate(kind === 'attachments' ? 'Attachments' : 'Comments');
  const nothing = error
    ? kind === 'attachments'
      ? 'Could not load the attachments.'
      : 'Could not load the comments.'
    : kind === 'attachments'
      ? 'No attachments on this field yet.'
      : 'No comments on this field yet.';
  return (
    <BottomCard open title={`${title}: ${field.description}`} onClose={() => screen.close_knowledge()}>
      {rows?.map(row =>
        kind === 'attachments' ? (
          <FileRow key={row.id} file={row} handler={screen.attachment_handler} />
        ) : (
          <View key={row.id} style={[styles.note, { borderColor: colors.border.subtle }]}>
            <Text style={[typography.label, { color: colors.text.secondary }]}>{row.name}</Text>
            <Text selectable style={[typography.body, { color: colors.text.primary }]}>
              {row.description}
            </Text>
          </View>
        ),
      )}
      {rows?.length ? null : rows || error ? (
        <Text style={[typography.body, styles.nothing, { color: colors.text.muted }]}>
          {translate(nothing)}
        </Text>
      ) : (
        <ActivityIndicator color={colors.primary} style={styles.nothing} />
      )}
    </BottomCard>
  );
});

/** Files and comments without a field belong to the whole record, so they are shown for each field. */
function is_of_field(row: Resource, field: Field): boolean {
  const owner = row.related_field ?? row.field;
  return owner === undefined || same_id(owner, field.metadata_scope.id);
}

const styles = StyleSheet.create({
  note: { paddingVertical: spacing.md, gap: spacing.xs, borderBottomWidth: 1 },
  nothing: { textAlign: 'center', paddingVertical: spacing.xl },
});
