/*
 * Draws the two plain kinds of text in a transcript: an agent's narration, as Markdown under a
 * header, and a status line, as small muted text beside an icon. Both read their words from the
 * `thought` of the entry and keep no state.
 */
import { StyleSheet, View } from 'react-native';
import type { Narration, SystemLine as SystemLineItem } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, spacing, typography, useTokens } from '../../ui';
import { PlainText } from '../long-text';
import { MarkdownChatEntry } from '../markdown';
import { EntryHeader } from '../parts';
import type { CopyText } from '../use-chat-copy';

/** What an agent says about its work while it works. */
export function NarrationEntry({ entry, copyToClipboard }: { entry: Narration; copyToClipboard?: CopyText }) {
  const translate = useTranslate();
  const { thought } = entry;
  // Without a thought there is nothing to copy, so the header gets no copy handler at all.
  return (
    <View style={styles.narration}>
      <EntryHeader
        label={translate('Assistant')}
        onCopy={thought ? () => copyToClipboard?.(thought) : undefined}
      />
      <MarkdownChatEntry content={thought} />
    </View>
  );
}

/** A status note between the messages. */
export function SystemLine({ entry }: { entry: SystemLineItem }) {
  const { colors } = useTokens();
  return (
    <View style={styles.line}>
      <Icon name="info-outline" size={14} color={colors.text.placeholder} />
      <View style={styles.words}>
        <PlainText text={entry.thought} style={[typography.caption, { color: colors.text.muted }]} />
      </View>
    </View>
  );
}

/**
 * `words` takes the width left by the icon, so a long note wraps beside it.
 */
const styles = StyleSheet.create({
  narration: { gap: spacing.xs },
  line: { flexDirection: 'row', gap: spacing.xs },
  words: { flex: 1 },
});
