/*
 * Draws a message of another person as a bubble with the author's avatar beside it. The author is
 * looked up by name among the participants in `PeopleContext`. Copying passes the unformatted
 * `content` of the entry to the caller's function, if there is one.
 */
import { createContext, useContext } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ChatUser, ConversationEntry } from '../../../core';
import { radii, spacing, useTokens } from '../../ui';
import { Avatar } from '../rooms/avatar';
import type { CopyText } from '../use-chat-copy';
import { Said } from './said';

/** The participants of the conversation. Messages only name their authors, but avatars need the ids. */
export const PeopleContext = createContext<readonly ChatUser[]>([]);

/** A message by another person. */
export function ColleagueBubble({
  entry,
  continues,
  copyToClipboard,
}: {
  entry: ConversationEntry;
  /**
   * True if the message follows another one by the same author: the name is left out and an empty
   * space replaces the avatar.
   */
  continues?: boolean;
  copyToClipboard?: CopyText;
}) {
  const { colors } = useTokens();
  const people = useContext(PeopleContext);
  // If no participant has this name, the avatar gets the name alone, without an id. If several
  // share it, the first one is used.
  const name = entry.author_name ?? '';
  return (
    <View style={styles.row}>
      {continues ? (
        <View style={styles.below_face} />
      ) : (
        <Avatar user={people.find(user => user.name === name) ?? { name }} size={28} />
      )}
      <View style={[styles.bubble, { backgroundColor: colors.surface.readonly }]}>
        <Said
          name={continues ? undefined : name}
          ink={colors.text.secondary}
          text={entry.content}
          timestamp={entry.timestamp}
          onCopy={() => copyToClipboard?.(entry.content)}
        />
      </View>
    </View>
  );
}

/**
 * `below_face` has to be as wide as the avatar, 28, so that continued bubbles line up with the
 * first.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'flex-start', gap: spacing.sm, maxWidth: '92%' },
  bubble: {
    flexShrink: 1,
    minWidth: 120,
    borderRadius: radii.lg,
    borderTopLeftRadius: radii.sm,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.md,
    gap: 2,
  },
  below_face: { width: 28 },
});
