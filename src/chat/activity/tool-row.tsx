/*
 * Draws one tool call as a coloured row with its name, a state icon and up to two chips that
 * unfold the arguments and the result. The status picks the colours and the icon through a lookup
 * table, and the texts come from the same helpers that build the clipboard copy. Each chip has its
 * own open state, so both panels can be open together.
 */
import { memo, type ReactNode, useMemo, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ConversationEntry } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, ScrollView, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { PlainText } from '../long-text';
import { mono, Spinner } from '../parts';
import { args_text, result_text } from './call-text';

/**
 * An empty icon makes the row draw a spinner, so an ongoing call needs no case of its own.
 */
const looks = new Map([
  ['ongoing', { tone: 'warning', icon: '' }],
  ['completed', { tone: 'success', icon: 'check' }],
  ['error', { tone: 'error', icon: 'error-outline' }],
] as const);
/**
 * Used for a missing status and for one that the table doesn't list.
 */
const other_look = { tone: 'info', icon: 'settings' } as const;

function Chip({
  label,
  open,
  onPress,
  children,
}: {
  label: string;
  open: boolean;
  onPress: () => void;
  children: ReactNode;
}) {
  // The border is transparent while closed rather than absent, so opening a chip doesn't shift the
  // layout.
  const { colors } = useTokens();
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-expanded={open}
      hitSlop={8}
      onPress={onPress}
      style={[
        styles.chip,
        { backgroundColor: colors.surface.default, borderColor: open ? colors.border.strong : 'transparent' },
      ]}
    >
      {children}
    </Pressable>
  );
}

/**
 * The outer view scrolls down within a limited height, the inner one sideways, so long lines of
 * JSON keep their indentation instead of wrapping. Android needs `nestedScrollEnabled` to scroll
 * inside another vertical list.
 */
const Panel = ({ text, color }: { text: string; color: string }) => (
  <ScrollView nestedScrollEnabled style={styles.panel}>
    <ScrollView horizontal>
      <View>
        <PlainText text={text} style={[styles.code, { color }]} />
      </View>
    </ScrollView>
  </ScrollView>
);

/** One tool call. Its arguments and its result unfold at a press. */
export const FeedbackToolRow = memo(({ entry }: { entry: ConversationEntry }) => {
  // `memo` compares `entry` by reference, so a changed call must arrive as a new object to be
  // drawn again.
  const { colors } = useTokens();
  const translate = useTranslate();
  const [args_open, set_args_open] = useState(false);
  const [result_open, set_result_open] = useState(false);
  const { tool, status } = entry;
  // Kept between renders, because opening a chip would otherwise turn the whole value into JSON
  // again.
  const args = useMemo(() => args_text(entry.args), [entry.args]);
  const result = useMemo(() => result_text(entry.result), [entry.result]);
  // This comes after all the hooks, whose number may not change between renders if a tool name
  // arrives later.
  if (!tool) return null;
  // The cast only satisfies the type of the map's keys. At run time, another status finds nothing
  // and gets the fallback.
  const { tone, icon } = looks.get(status as 'error') ?? other_look;
  const { bg, border, fg } = colors.state[tone];
  // `result` is text by now, so a result of 0 is "0" and counts as present. While a call is
  // ongoing, a result is held back even if there is one.
  const has_result = !!result && (status === 'completed' || status === 'error');
  return (
    <View style={[styles.row, { backgroundColor: bg, borderColor: border }]}>
      <View style={styles.head}>
        {icon ? <Icon name={icon} size={16} color={fg} /> : <Spinner color={fg} />}
        <Text
          numberOfLines={1}
          style={[styles.tool, { backgroundColor: colors.surface.default, color: colors.text.secondary }]}
        >
          {tool}
        </Text>
        <View style={styles.space} />
        {args ? (
          <Chip label={translate('Arguments')} open={args_open} onPress={() => set_args_open(!args_open)}>
            <Text style={[styles.braces, { color: colors.text.secondary }]}>{'{ }'}</Text>
          </Chip>
        ) : null}
        {has_result ? (
          <Chip label={translate('Result')} open={result_open} onPress={() => set_result_open(!result_open)}>
            <Icon name="notes" size={14} color={colors.text.secondary} />
          </Chip>
        ) : null}
      </View>
      {args && args_open ? <Panel text={args} color={colors.text.secondary} /> : null}
      {has_result && result_open ? (
        <Panel text={result} color={status === 'error' ? fg : colors.text.secondary} />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  row: {
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: radii.md,
    padding: spacing.sm,
    gap: spacing.sm,
  },
  head: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  tool: {
    ...typography.labelSmall,
    fontFamily: mono,
    borderRadius: radii.pill,
    overflow: 'hidden',
    paddingHorizontal: spacing.sm,
    paddingVertical: 2,
    flexShrink: 1,
  },
  space: { flex: 1 },
  chip: {
    minWidth: 30,
    height: 24,
    borderWidth: 1,
    borderRadius: radii.sm,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: spacing.xs,
  },
  braces: { ...typography.caption, fontFamily: mono },
  panel: { maxHeight: 180 },
  code: { fontFamily: mono, fontSize: 10, lineHeight: 14 },
});
