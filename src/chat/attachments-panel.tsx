/*
 * Shows the files of a conversation in a bottom sheet, one row per file. The panel keeps no state:
 * the caller decides whether it is visible and handles opening, downloading and closing. A row has
 * two separate targets, the tile with the name to open the file and the icon to download it.
 */
import { StyleSheet, Text, View } from 'react-native';
import type { ChatAttachment } from '../../core';
import { useTranslate } from '../hooks/translate';
import { IconButton, ScrollView, spacing, typography, useTokens } from '../ui';
import { Pressable } from '../ui/pressable';
import { BottomSheet } from './bottom-sheet';
import { FileTile } from './entries/attachment';

interface AttachmentsListPanelProps {
  visible?: boolean;
  /**
   * If left out, it counts as an empty list: the heading shows (0) and a note replaces the rows.
   */
  attachments?: readonly ChatAttachment[];
  /**
   * The callbacks are optional. Without one, its button is still drawn, but a press does nothing.
   */
  onOpen?: (attachment: ChatAttachment) => void;
  onDownload?: (attachment: ChatAttachment) => void;
  onClose?: () => void;
}

/** All files of a conversation. */
export function AttachmentsListPanel({
  visible = true,
  attachments = [],
  onOpen,
  onDownload,
  onClose,
}: AttachmentsListPanelProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // Used twice: the sheet takes it as its label for screen readers, while the visible heading adds
  // the number of files, as in "Attachments (3)".
  const title = translate('Attachments');
  return (
    <BottomSheet
      open={visible}
      title={title}
      header={
        <Text role="heading" style={[styles.title, { color: colors.text.primary }]}>
          {title} <Text style={{ color: colors.text.muted }}>({attachments.length})</Text>
        </Text>
      }
      onClose={() => onClose?.()}
    >
      <ScrollView style={styles.list}>
        {attachments.length ? null : (
          <Text style={[styles.none, { color: colors.text.muted }]}>
            {translate('No attachments in this session.')}
          </Text>
        )}
        {attachments.map(attachment => (
          <View key={attachment.id} style={[styles.row, { borderColor: colors.border.subtle }]}>
            <Pressable role="button" onPress={() => onOpen?.(attachment)} style={styles.open}>
              <FileTile name={attachment.name} type={attachment.type} />
              <Text
                numberOfLines={1}
                ellipsizeMode="middle"
                style={[styles.name, { color: colors.text.primary }]}
              >
                {attachment.name}
              </Text>
            </Pressable>
            <IconButton
              name="file-download"
              color="muted"
              label={`${translate('Download')} ${attachment.name}`}
              onPress={() => onDownload?.(attachment)}
            />
          </View>
        ))}
      </ScrollView>
    </BottomSheet>
  );
}

/**
 * `maxHeight` makes a long list scroll inside the sheet. `flex: 1` on `open` and `name` gives the
 * name the width that the download button leaves, so a long name is shortened in the middle
 * instead of pushing the button out.
 */
const styles = StyleSheet.create({
  title: { ...typography.title, flex: 1 },
  list: { maxHeight: 360 },
  none: { ...typography.body, textAlign: 'center', padding: spacing.xl },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingLeft: spacing.lg,
    paddingRight: spacing.sm,
    borderBottomWidth: 1,
  },
  open: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 56 },
  name: { ...typography.body, flex: 1 },
});
