import { StyleSheet, Text } from 'react-native';
import type { AttachmentsHandler } from '../../../core/fields/attachments';
import type { StoredFile } from '../../../core/fields/attachments-field';
import { fills_row, Icon, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { Thumbnail } from './thumbnail';

/** A file of a record, with a small picture if it is a photo. A press opens or saves the file. */
export function FileRow({
  file,
  handler,
  last,
}: {
  file: StoredFile;
  handler: AttachmentsHandler;
  last?: boolean;
}) {
  const { colors } = useTokens();
  const name = file.filename || file.name || file.rec_name || '';
  return (
    <Pressable
      role="button"
      aria-label={name}
      onPress={() => void handler.download_attachment(file.id, name)}
      android_ripple={{ color: colors.lightSelected }}
      style={[styles.row, { borderColor: colors.border.subtle }, last && styles.last]}
    >
      <Thumbnail name={name} source={file.id} read={again => handler.get_by_id(file.id, true, false, again)}>
        <Icon name="insert-drive-file" size={22} color={colors.text.muted} style={styles.sign} />
      </Thumbnail>
      <Text numberOfLines={2} style={[typography.body, styles.name, { color: colors.text.primary }]}>
        {name}
      </Text>
      <Icon name="file-download" size={22} color={colors.primary} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    minHeight: 48,
    borderBottomWidth: 1,
  },
  last: { borderBottomWidth: 0 },
  // As wide as a photo, so that the names are aligned.
  sign: { width: 32, textAlign: 'center' },
  name: fills_row,
});
