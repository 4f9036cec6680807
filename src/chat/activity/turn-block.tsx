/*
 * Draws the tool calls of a turn as a card with three levels of detail: the header alone, a line
 * for each step, or a full row for each call. The level lives in the card's own state. Both the
 * header and the switch change it through one function, which also remembers the last open level
 * and tells the parent. The header shows progress while the turn is running and a summary with the
 * duration afterwards.
 */
import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { type ActivityStep, formatActivityDuration, type TurnActivity } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { mono, Spinner } from '../parts';
import { type ActivityLevel, activitySummaryText, as_level, plural, stepState, toolPreview } from './texts';
import { FeedbackToolRow } from './tool-row';

export function StepLine({ step }: { step: ActivityStep }) {
  const { colors } = useTokens();
  // One failed call marks the whole step as failed, but only after none of its calls is ongoing.
  const state = stepState(step);
  return (
    <View style={styles.step}>
      {state === 'running' ? (
        <Spinner size={14} />
      ) : state === 'error' ? (
        <Icon name="error-outline" size={14} color={colors.state.error.border} />
      ) : (
        <Icon name="check" size={14} color={colors.text.placeholder} />
      )}
      <Text style={[styles.step_text, { color: colors.text.muted }]}>{toolPreview(step.tools)}</Text>
    </View>
  );
}

function LevelSwitch({
  level,
  onChange,
}: {
  level: ActivityLevel;
  onChange: (level: ActivityLevel) => void;
}) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // 'summary' isn't offered here, because the switch is drawn only in an open card and a press on
  // the header folds it.
  const options = [
    ['steps', 'Steps'],
    ['full', 'Full'],
  ] as const;
  return (
    <View style={styles.switch}>
      {options.map(([value, text]) => {
        // Every option has a border, transparent unless chosen, so the choice can move without
        // shifting the texts.
        const chosen = value === level;
        return (
          <Pressable
            key={value}
            role="button"
            aria-selected={chosen}
            hitSlop={6}
            onPress={() => onChange(value)}
            style={[
              styles.option,
              chosen && { borderColor: colors.border.default, backgroundColor: colors.surface.readonly },
            ]}
          >
            <Text style={[typography.caption, { color: chosen ? colors.text.primary : colors.text.muted }]}>
              {translate(text)}
            </Text>
          </Pressable>
        );
      })}
    </View>
  );
}

interface TurnActivityBlockProps {
  entry: TurnActivity;
  defaultLevel?: ActivityLevel;
  /** True while the agent works on this turn, even if no tool call runs at this moment. */
  running?: boolean;
  onLevelChange?: (level: ActivityLevel) => void;
}

/** An agent's tool calls between two messages: in one line, a line for each step, or with all details. */
export function TurnActivityBlock({ entry, defaultLevel, running, onLevelChange }: TurnActivityBlockProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  // The default is read at the first render only. If the parent passes another one later, a
  // mounted card keeps its level; a new `key` would be needed to reset it.
  const [level, set_level] = useState(() => as_level(defaultLevel));
  // The level to which a folded card opens. A card that starts at 'summary' has no earlier choice,
  // so it opens to 'steps'.
  const [last_open, set_last_open] = useState<ActivityLevel>(level === 'full' ? 'full' : 'steps');
  const expanded = level !== 'summary';
  // The entry's own flag covers a running call, and the prop covers the pauses between calls.
  // Either one keeps the spinner.
  const working = entry.running || running;

  // 'summary' isn't remembered, or the next press on the header would lead back to the folded
  // state. For example, choosing 'full' and then folding leaves `last_open` at 'full', so the next
  // press shows all details again.
  function change(chosen: ActivityLevel) {
    set_level(chosen);
    if (chosen !== 'summary') set_last_open(chosen);
    // The parent hears of folding too, so a handler that stores the level also gets 'summary'.
    onLevelChange?.(chosen);
  }

  const text = [styles.head_text, { color: colors.text.secondary }];
  // The arrow is part of the finished header only, but the press works while the agent is running
  // too. In the body, 'steps' gives one line for each step; 'full' is the only other level that
  // gets there, and it lists each step's calls.
  return (
    <View style={[styles.card, { borderColor: colors.border.subtle, backgroundColor: colors.surface.muted }]}>
      <Pressable
        role="button"
        aria-expanded={expanded}
        onPress={() => change(expanded ? 'summary' : last_open)}
        style={styles.head}
      >
        {working ? (
          <>
            <Spinner />
            <Text style={text}>{translate('Working')}</Text>
            <Text numberOfLines={1} style={[styles.current, { color: colors.text.muted }]}>
              {entry.current_tool ? `· ${entry.current_tool}` : ''}
            </Text>
            <Text style={[typography.labelSmall, { color: colors.text.muted }]}>
              {plural(entry.tool_count ?? 0, 'step', translate)}
            </Text>
          </>
        ) : (
          <>
            <Icon name="assignment-turned-in" size={16} color={colors.text.muted} />
            <Text numberOfLines={1} style={[text, styles.wide]}>
              {activitySummaryText(
                entry,
                formatActivityDuration(entry.started_at, entry.ended_at),
                translate,
              )}
            </Text>
            <Icon name={expanded ? 'expand-more' : 'chevron-right'} size={18} color={colors.text.muted} />
          </>
        )}
      </Pressable>
      {expanded ? (
        <View style={[styles.body, { borderColor: colors.border.subtle }]}>
          <LevelSwitch level={level} onChange={change} />
          {entry.steps.map((step, place) =>
            level === 'steps' ? (
              <StepLine key={step.key ?? place} step={step} />
            ) : (
              <View key={step.key ?? place} style={styles.calls}>
                {step.tools.map((tool, at) => (
                  <FeedbackToolRow key={tool.id ?? tool.tool_usage_id ?? at} entry={tool} />
                ))}
              </View>
            ),
          )}
        </View>
      ) : null}
    </View>
  );
}

/**
 * `wide` and `current` take the free width of the header, which pushes the arrow or the step count
 * to the right edge. `current` is drawn even without a tool name, so the count stays in place
 * between calls.
 */
const styles = StyleSheet.create({
  card: { borderWidth: 1, borderRadius: radii.md },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 40,
    paddingHorizontal: spacing.md,
  },
  head_text: { ...typography.label },
  wide: { flex: 1 },
  current: { ...typography.labelSmall, fontFamily: mono, flex: 1 },
  body: { borderTopWidth: 1, padding: spacing.md, paddingTop: spacing.sm, gap: spacing.sm },
  calls: { gap: spacing.xs },
  step: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  step_text: { fontFamily: mono, fontSize: 12, lineHeight: 17, flex: 1 },
  switch: { flexDirection: 'row', justifyContent: 'flex-end', gap: spacing.xs },
  option: {
    borderWidth: 1,
    borderColor: 'transparent',
    borderRadius: radii.sm,
    paddingHorizontal: spacing.sm,
    paddingVertical: spacing.xs,
  },
});
