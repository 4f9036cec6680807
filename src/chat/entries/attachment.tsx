/*
 * Shows an attached file in a conversation as a pressable row with its icon, name and kind. Images
 * that have an id are handed to `Picture`, which gets the same row as its children. A press on
 * either one reports the attachment through `onClick`; nothing is opened or downloaded here.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatEntryClick } from '../../../core';
import { Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { resolveCategory, resolveFileType } from './file-types';
import { Picture } from './picture';

/** The icon of a file, by its type. */
export function FileTile({ name, type }: { name?: string | null; type?: string | null }) {
  const { colors } = useTokens();
  // Name and type may both be missing; `resolveFileType` takes them as they come and gives the
  // icon with colours from the current palette.
  const { icon, tile, fg } = resolveFileType(name, type, colors.palette);
  return (
    <View style={[styles.tile, { backgroundColor: tile }]}>
      <Icon name={icon} size={22} color={fg} />
    </View>
  );
}

interface AttachmentChatEntryProps {
  attachment_id?: number | null;
  attachment_name?: string | null;
  mime_type?: string;
  onClick?: (payload: ChatEntryClick) => void;
}

/**
 * `memo` compares the props one by one, so an `onClick` that is created anew on each render of the
 * parent makes the row render again.
 */
export const AttachmentChatEntry = memo(
  ({ attachment_id, attachment_name, mime_type, onClick }: AttachmentChatEntryProps) => {
    const { colors } = useTokens();
    const name = attachment_name ?? '';
    // Shared by the row and the picture, so both report the same payload. A missing name is sent
    // as an empty string.
    const press = () => onClick?.({ attachment_id, attachment_name: name, content_type: 'attachment' });
    const row = (
      <Pressable
        role="button"
        aria-label={name}
        onPress={press}
        style={({ pressed }) => [
          styles.row,
          {
            borderColor: colors.border.subtle,
            backgroundColor: pressed ? colors.surface.muted : colors.surface.default,
          },
        ]}
      >
        <FileTile name={name} type={mime_type} />
        <View style={styles.text}>
          <Text
            numberOfLines={1}
            ellipsizeMode="middle"
            style={[styles.name, { color: colors.text.primary }]}
          >
            {name}
          </Text>
          <Text style={[styles.kind, { color: colors.text.muted }]}>
            {resolveFileType(name, mime_type, colors.palette).subLabel}
          </Text>
        </View>
        <Icon name="file-download" size={20} color={colors.text.muted} />
      </Pressable>
    );
    // A picture needs an id, so an image without one stays a plain row, as does any other kind of
    // file.
    if (!attachment_id || resolveCategory(name, mime_type) !== 'image') return row;
    return (
      <Picture id={attachment_id} name={name} onPress={press}>
        {row}
      </Picture>
    );
  },
);

/**
 * `text` takes the width left between the tile and the download icon. A name too long for it is
 * cut in the middle, which keeps its ending visible.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    borderWidth: 1,
    borderRadius: radii.lg,
    padding: spacing.sm,
    paddingRight: spacing.md,
    width: '100%',
    maxWidth: 420,
  },
  tile: { width: 40, height: 40, borderRadius: radii.md, alignItems: 'center', justifyContent: 'center' },
  text: { flex: 1 },
  name: { ...typography.body, fontWeight: '500' },
  kind: { ...typography.caption, textTransform: 'uppercase' },
});
