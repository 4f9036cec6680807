/*
 * Draws the card on which the user approves or declines what an agent proposes. One component
 * serves two cases: with a plan the user can open it and request changes, and without one can
 * reject with a reason. While the status is pending it shows buttons and perhaps a text field,
 * later only the outcome. Typed words live in the card's draft, and answers go through the send
 * function that comes with it.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { is_pending } from '../../../core/agents/entries';
import { useTranslate } from '../../hooks/translate';
import { Button, spacing, typography, useTokens } from '../../ui';
import { Markdown } from '../markdown';
import { AnswerInput } from './answer-input';
import { Card, type CardTone, card_styles } from './card';
import { useCardDraft } from './card-draft';

/**
 * The colour of the whole card. Other statuses, including an open one, are missing here and get
 * the warning tone where the card is drawn.
 */
const tones = new Map<unknown, CardTone>([
  ['done', 'success'],
  ['rejected', 'error'],
  ['revised', 'info'],
]);

/**
 * A rejection has no row because the fallback of the lookup already supplies its text and tone.
 */
const outcomes = new Map<unknown, [text: string, tone: CardTone]>([
  ['done', ['Approved', 'success']],
  ['revised', ['Changes requested', 'info']],
]);

interface PlanApprovalChatEntryProps {
  /** Id of the entry. The typed text is stored under it. */
  id?: string;
  content?: string | null;
  tool_name?: string;
  status?: string | null;
  /**
   * Decides between the two forms of the card. Null, an empty string and 0 all count as no plan.
   */
  plan_id?: number | string | null;
  plan_mode_active?: boolean;
  onApprove?: () => unknown;
  onReject?: (reason: string) => unknown;
  onRequestChanges?: (feedback: string) => unknown;
  /** Moves the focus to the composer, where the user can describe changes. Else the card has a field. */
  onFocusComposer?: () => void;
  onOpenPlan?: () => void;
  onBuild?: () => void;
}

/** Asks the user to approve a tool call or a plan of an agent. */
export const PlanApprovalChatEntry = observer(
  ({
    id,
    content,
    tool_name,
    status,
    plan_id,
    plan_mode_active,
    onApprove,
    onReject,
    onRequestChanges,
    onFocusComposer,
    onOpenPlan,
    onBuild,
  }: PlanApprovalChatEntryProps) => {
    const translate = useTranslate();
    const { colors } = useTokens();
    const { draft, set_draft, send } = useCardDraft(id);
    const { text } = draft;
    // Starts open if the draft already holds words, so that a card that is mounted again doesn't
    // hide them.
    const [open, set_open] = useState(!!text);
    const has_plan = !!plan_id;
    const can_open = has_plan && !!onOpenPlan;
    // Building needs the active plan mode, a plan and a handler. After the decision the button
    // stays only if the status is "done".
    const can_build = !!plan_mode_active && has_plan && !!onBuild;
    const pending = is_pending(status);

    // For a plan the composer takes the words, if it can be focused. In the other cases the button
    // opens the card's own field, and a second press closes it.
    function ask() {
      if (has_plan && onFocusComposer) onFocusComposer();
      else set_open(!open);
    }

    // The field closes before the answer is sent. A truthy result of send opens it again, but only
    // if there were words to show. The words are trimmed and may be empty, since both placeholders
    // call them optional.
    async function secondaryConfirm() {
      const words = text.trim();
      set_open(false);
      if (await send(has_plan ? onRequestChanges?.(words) : onReject?.(words))) set_open(!!words);
    }

    // Translates the title itself, so callers pass the English text.
    const button = (title: string, variant: string, onPress?: () => void) => (
      <Button size="sm" title={translate(title)} variant={variant} onPress={onPress} />
    );
    // Prepared once because both the open and the decided card place it. Null draws nothing.
    const open_plan = can_open ? button('Open plan', 'transparent_border', onOpenPlan) : null;
    const build = can_build ? button('Exit Plan Mode & Build', 'primary', onBuild) : null;
    const [outcome, outcome_tone] = outcomes.get(status) ?? ['Rejected', 'error'];
    const muted = { color: colors.text.muted };

    return (
      <Card tone={tones.get(status) ?? 'warning'}>
        {tool_name ? (
          <Text style={[typography.caption, muted]}>
            {translate('Tool')}: {tool_name}
          </Text>
        ) : null}
        <Markdown content={content} />
        {pending ? (
          <View style={card_styles.actions}>
            {open_plan}
            {button('Approve', 'transparent_border', () => void send(onApprove?.()))}
            {build}
            {has_plan
              ? button('Request changes', 'transparent_border', ask)
              : button('Reject', 'warning_border', ask)}
          </View>
        ) : (
          <View style={styles.outcome}>
            <Text style={[typography.label, styles.wide, { color: colors.state[outcome_tone].fg }]}>
              {translate(outcome)}
            </Text>
            {open_plan}
            {status === 'done' ? build : null}
          </View>
        )}
        {pending && has_plan && !open && onFocusComposer ? (
          <Text style={[styles.hint, muted]}>
            {translate('Or just type in the chat below to ask a question or request changes.')}
          </Text>
        ) : null}
        {pending && open ? (
          <View style={card_styles.row}>
            <AnswerInput
              autoFocus
              value={text}
              placeholder={translate(has_plan ? 'What should change? (optional)' : 'Optional reason…')}
              onChangeText={now => set_draft({ text: now })}
              onSubmitEditing={secondaryConfirm}
            />
            {has_plan
              ? button('Send', 'primary', secondaryConfirm)
              : button('Confirm reject', 'danger', secondaryConfirm)}
          </View>
        ) : null}
      </Card>
    );
  },
);

/**
 * The outcome grows to fill its row, which pushes the remaining buttons to the far end.
 */
const styles = StyleSheet.create({
  outcome: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm },
  wide: { flexGrow: 1 },
  hint: { ...typography.labelSmall, fontStyle: 'italic', textAlign: 'right' },
});
