/*
 * Draws an agent's thoughts together with the tool calls they led to, either for a single entry or
 * for a group of calls. Both forms share the same header, whose copy button turns the data into
 * text at the press, and both leave each call to the tool row. A group also keeps a folded state,
 * which follows the status of its calls until the user presses the bar or the collapse button.
 * From then on the user's choice holds.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ConversationEntry, FeedbackGroup } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { PlainText } from '../long-text';
import { EntryHeader, mono } from '../parts';
import type { CopyText } from '../use-chat-copy';
import { group_copy_text, rawContentDiffersFromSummary, row_copy_text } from './call-text';
import { plural, tool_names } from './texts';
import { FeedbackToolRow } from './tool-row';

/** An agent's thought, in a style that differs from its messages to the user. */
export function Thought({ text }: { text?: string | null }) {
  const { colors } = useTokens();
  // This return has to stay below the hook, because React needs the same hooks in each render. It
  // lets callers pass an empty thought without a check of their own.
  if (!text) return null;
  return (
    <PlainText
      text={text}
      style={[styles.thought, { color: colors.text.muted, borderColor: colors.border.default }]}
    />
  );
}

interface FeedbackProps<Entry> {
  entry: Entry;
  copyToClipboard?: CopyText;
}

export function FeedbackChatEntry({ entry, copyToClipboard }: FeedbackProps<ConversationEntry>) {
  const { colors } = useTokens();
  const { thought, tool_calls_summary } = entry;
  // The line of tools is left out if the thought has the names already: with "Calling: a, b" and
  // the summary "a, b" it would say the same twice. The row below draws nothing for an entry
  // without a tool.
  return (
    <View style={[styles.entry, { opacity: 0.75 }]}>
      <EntryHeader icon="lightbulb-outline" onCopy={() => copyToClipboard?.(row_copy_text(entry))} />
      <Thought text={thought} />
      {rawContentDiffersFromSummary(thought, tool_calls_summary) ? (
        <Text style={[styles.tools, { color: colors.text.muted }]}>Tools: {tool_calls_summary}</Text>
      ) : null}
      <FeedbackToolRow entry={entry} />
    </View>
  );
}

/** The thought and the tool calls of one step. Several calls fold into one line once all have succeeded. */
export function FeedbackTurnGroup({ entry, copyToClipboard }: FeedbackProps<FeedbackGroup>) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const tools = entry.tools ?? [];
  const several = tools.length > 1;
  // The length is tested because `every` is true for an empty list. A call without a status counts
  // as unsettled, like an ongoing one.
  const settled = tools.length > 0 && tools.every(({ status }) => status && status !== 'ongoing');
  const failed = tools.some(({ status }) => status === 'error');
  const [toggled, set_toggled] = useState(false);
  // Two completed calls give false and fold into the bar. One completed and one failed call give
  // true, so the failure stays in view.
  const in_full = !several || !settled || failed;
  const [expanded, set_expanded] = useState(in_full);
  // `useState` takes its initial value only once, so this effect carries later changes of
  // `in_full` over. It stops after the first press; otherwise a status change would undo what the
  // user chose.
  useEffect(() => {
    if (!toggled) set_expanded(in_full);
  }, [toggled, in_full]);

  function toggle() {
    set_toggled(true);
    set_expanded(!expanded);
  }

  const { bg, border, fg } = colors.state[failed ? 'error' : 'success'];
  // The collapse button needs several calls that have all settled without an error. While one runs
  // or after one has failed, the rows can't be folded by hand.
  return (
    <View style={[styles.entry, { opacity: 0.8 }]}>
      <EntryHeader icon="lightbulb-outline" onCopy={() => copyToClipboard?.(group_copy_text(entry))} />
      <Thought text={entry.thought_entry?.thought} />
      {several && !expanded ? (
        <Pressable
          role="button"
          aria-expanded={false}
          onPress={toggle}
          style={[styles.bar, { backgroundColor: bg, borderColor: border }]}
        >
          <Icon name="check" size={16} color={fg} />
          <Text numberOfLines={1} style={[styles.bar_text, { color: fg }]}>
            {[plural(tools.length, 'step', translate), tool_names(tools, 4, ' more')]
              .filter(Boolean)
              .join(' · ')}
          </Text>
          <Icon name="expand-more" size={18} color={fg} />
        </Pressable>
      ) : (
        tools.map((tool, place) => (
          <FeedbackToolRow key={tool.id ?? tool.tool_usage_id ?? place} entry={tool} />
        ))
      )}
      {several && expanded && settled && !failed ? (
        <Pressable role="button" hitSlop={8} onPress={toggle} style={styles.fold}>
          <Icon name="expand-less" size={16} color={colors.text.muted} />
          <Text style={[typography.labelSmall, { color: colors.text.muted }]}>{translate('collapse')}</Text>
        </Pressable>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  entry: { gap: spacing.xs },
  thought: { fontFamily: mono, fontSize: 12, lineHeight: 17, borderLeftWidth: 2, paddingLeft: spacing.sm },
  tools: { ...typography.caption, fontFamily: mono },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 36,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.sm,
  },
  bar_text: { ...typography.labelSmall, flex: 1 },
  fold: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, alignSelf: 'flex-start' },
});
