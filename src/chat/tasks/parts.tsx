/*
 * Draws the small pieces that show the state of tasks and plans in a chat: a pill, an outlined
 * button, and a bar that may unfold. None keeps state of its own: the parent passes in the texts,
 * the tone and whether the bar is expanded, and learns of a press through `onPress`. Only the pill
 * translates its label, so the texts of the button and the bar must arrive translated.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { Icon, type IconProps, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { Pill } from '../parts';
import { type StatusMeta, toneColors } from './status';

export function TaskStatusPill({ meta }: { meta?: StatusMeta | null }) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // An empty label counts like a missing `meta`, so no blank pill appears. The check comes after
  // the hooks, because React needs the same hooks to run at each render.
  if (!meta?.label) return null;
  return <Pill {...toneColors(colors, meta.tone)}>{translate(meta.label)}</Pill>;
}

interface SmallButtonProps {
  label: string;
  onPress?: () => void;
  disabled?: boolean;
  danger?: boolean;
}

export function SmallButton({ label, onPress, disabled, danger }: SmallButtonProps) {
  // Only the border and the text take the color. The button has no fill in either case.
  const { border, fg } = useTokens().colors.state[danger ? 'error' : 'info'];
  return (
    <Pressable
      role="button"
      aria-disabled={!!disabled}
      disabled={disabled}
      hitSlop={8}
      onPress={onPress}
      style={[styles.button, { borderColor: border, opacity: disabled ? 0.5 : 1 }]}
    >
      <Text style={[styles.button_text, { color: fg }]}>{label}</Text>
    </Pressable>
  );
}

interface BarProps {
  icon: IconProps['name'];
  text: string;
  /**
   * Leaves out a neutral tone, so that the bar can look up `colors.state` directly instead of
   * going through `toneColors`.
   */
  tone?: 'info' | 'warning';
  /** Undefined if there is nothing to unfold. */
  expanded?: boolean;
  /**
   * Without it, the head of the bar is disabled and has no button role, even if `expanded` is set.
   */
  onPress?: () => void;
  /** Shown at the right end of the bar. */
  action?: ReactNode;
  /** Shown below while expanded. */
  children?: ReactNode;
}

/** A line above the messages about something in the conversation, such as its plans. It may unfold. */
export function Bar({ icon, text, tone = 'info', expanded, onPress, action, children }: BarProps) {
  const { bg, fg, border } = useTokens().colors.state[tone];
  return (
    <View style={[styles.bar, { backgroundColor: bg, borderColor: border }]}>
      <View style={styles.head}>
        <Pressable
          role={onPress ? 'button' : undefined}
          aria-expanded={expanded}
          disabled={!onPress}
          onPress={onPress}
          style={styles.title}
        >
          <Icon name={icon} size={16} color={fg} />
          <Text numberOfLines={1} style={[styles.text, { color: fg }]}>
            {text}
          </Text>
          {expanded === undefined ? null : (
            <Icon name={expanded ? 'expand-less' : 'expand-more'} size={18} color={fg} />
          )}
        </Pressable>
        {action}
      </View>
      {expanded ? children : null}
    </View>
  );
}

const styles = StyleSheet.create({
  button: {
    borderWidth: 1,
    borderRadius: radii.sm,
    minHeight: 28,
    justifyContent: 'center',
    paddingHorizontal: spacing.sm,
  },
  button_text: { ...typography.caption, fontWeight: '700' },
  bar: { borderBottomWidth: StyleSheet.hairlineWidth },
  head: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, paddingHorizontal: spacing.lg },
  title: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 36 },
  text: { ...typography.label, flexShrink: 1 },
});
