import { createContext, useContext } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatUser, ConversationEntry } from '../../../core';
import { radii, spacing, typography, useTokens } from '../../ui';
import { CopyButton } from '../parts';
import { Avatar } from '../rooms/avatar';
import type { CopyText } from '../use-chat-copy';

/** Who takes part in the conversation: messages only name their authors. */
export const PeopleContext = createContext<readonly ChatUser[]>([]);

/** What another person wrote. */
export function ColleagueBubble({
  entry,
  copyToClipboard,
}: {
  entry: ConversationEntry;
  copyToClipboard?: CopyText;
}) {
  const { colors } = useTokens();
  const people = useContext(PeopleContext);
  const name = entry.author_name ?? '';
  return (
    <View style={styles.row}>
      <Avatar user={people.find(user => user.name === name) ?? { name }} size={28} />
      <View style={[styles.bubble, { backgroundColor: colors.surface.readonly }]}>
        <View style={styles.head}>
          <Text numberOfLines={1} style={[styles.author, { color: colors.text.secondary }]}>
            {name}
          </Text>
          <CopyButton onPress={() => copyToClipboard?.(entry.content)} />
        </View>
        <Text selectable style={[typography.body, { color: colors.text.primary }]}>
          {entry.content}
        </Text>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm, maxWidth: '92%' },
  bubble: {
    flexShrink: 1,
    minWidth: 120,
    borderRadius: radii.lg,
    borderBottomLeftRadius: radii.sm,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.md,
    gap: 2,
  },
  head: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
  author: { ...typography.labelSmall, fontWeight: '600', flex: 1 },
});
