import { useMemo, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { HitlOption, HitlStep } from '../../../core';
import {
  buildWizardPayloadList,
  resolveHitlQuestionSteps,
  type StepAnswer,
  type WizardAnswer,
} from '../../../core/agents/question-steps';
import { useTranslate } from '../../shell/translate';
import { Button, radii, spacing, typography, useTokens } from '../../ui';
import { was_refused } from '../delivery';
import { PlainText } from '../long-text';
import { AnswerInput } from './answer-input';
import { Card, card_styles } from './card';
import { is_pending } from './pending';

const none: never[] = [];

interface HITLQuestionChatEntryProps {
  question?: string | null;
  questions?: readonly HitlStep[];
  options?: readonly HitlOption[];
  allow_text?: boolean;
  status?: string | null;
  /** What the user has answered. */
  answer?: string | null;
  onOptionSelect?: (option: HitlOption) => void;
  onTextSubmit?: (text: string) => unknown;
  onWizardSubmit?: (answers: WizardAnswer[]) => unknown;
}

/** A question of an agent to the user; one with several parts is answered step by step. */
export function HITLQuestionChatEntry({
  question,
  questions = none,
  options = none,
  allow_text = true,
  status,
  answer: given,
  onOptionSelect,
  onTextSubmit,
  onWizardSubmit,
}: HITLQuestionChatEntryProps) {
  const translate = useTranslate();
  const { colors } = useTokens();
  const [text, set_text] = useState('');
  const [place, set_place] = useState(0);
  const [answers, set_answers] = useState<readonly (StepAnswer | undefined)[]>(none);
  const steps = useMemo(
    () => resolveHitlQuestionSteps(question, questions, options, allow_text),
    [question, questions, options, allow_text],
  );
  const step = steps[place] ?? steps[0]!;
  const is_wizard = steps.length > 1;
  const is_last = place === steps.length - 1;
  const editable = is_pending(status);
  const shown_options: readonly HitlOption[] = is_wizard ? step.options : options;

  function answer(given: StepAnswer) {
    const all = steps.map((_, at) => (at === place ? given : answers[at]));
    set_answers(all);
    if (!is_last) {
      set_place(place + 1);
      set_text('');
      return;
    }
    return onWizardSubmit?.(buildWizardPayloadList(steps, all));
  }

  function handleOptionClick(option: HitlOption) {
    if (!editable) return;
    if (!is_wizard) return onOptionSelect?.(option);
    const chosen = { id: String(option.id), label: option.label ?? '' };
    answer({ text: chosen.label || chosen.id, option: chosen });
  }

  async function handleTextSend() {
    const words = text.trim();
    if (!editable || !words) return;
    if (!is_wizard && !onTextSubmit) return;
    const sending = is_wizard ? answer({ text: words }) : onTextSubmit?.(words);
    set_text('');
    if (await was_refused(sending)) set_text(now => now || words);
  }

  function goBack() {
    set_place(place - 1);
    set_text(typed(answers[place - 1]));
  }

  return (
    <Card tone="info">
      {is_wizard && editable ? (
        <Text style={[typography.caption, { color: colors.state.info.fg }]}>
          {translate('Question {place} of {count}')
            .replace('{place}', String(place + 1))
            .replace('{count}', String(steps.length))}
        </Text>
      ) : null}
      <PlainText text={step.question} style={[styles.question, { color: colors.text.primary }]} />
      {shown_options.length ? (
        <View style={[card_styles.actions, styles.options]}>
          {shown_options.map((option, at) => (
            <Button
              key={at}
              size="sm"
              variant="transparent_border"
              title={option.label || String(option.id ?? '')}
              disabled={!editable}
              onPress={() => handleOptionClick(option)}
              style={{ backgroundColor: colors.surface.default }}
            />
          ))}
        </View>
      ) : null}
      {(is_wizard ? step.allow_text : allow_text) ? (
        <View style={card_styles.row}>
          <AnswerInput
            value={text}
            editable={editable}
            placeholder={translate('Or type your answer…')}
            submitBehavior={is_wizard && !is_last ? 'submit' : 'blurAndSubmit'}
            onChangeText={set_text}
            onSubmitEditing={handleTextSend}
          />
          <Button
            size="sm"
            title={translate(is_wizard && is_last ? 'Submit all' : 'Next')}
            disabled={!editable || !text.trim()}
            onPress={handleTextSend}
            style={styles.send}
          />
        </View>
      ) : null}
      {is_wizard && editable && place > 0 ? (
        <Button
          size="sm"
          variant="transparent"
          title={translate('Back')}
          onPress={goBack}
          style={styles.back}
        />
      ) : null}
      {editable ? null : (
        <View style={[styles.summary, { backgroundColor: colors.surface.default }]}>
          <Text style={[typography.label, { color: colors.state.success.fg }]}>
            {translate(is_wizard ? 'Your answers' : 'Answered')}
          </Text>
          {given ? (
            <PlainText
              text={is_wizard ? shown_answers(given) : given}
              style={[typography.bodySmall, { color: colors.text.secondary }]}
            />
          ) : null}
        </View>
      )}
    </Card>
  );
}

/** The answers to several questions went out as one text, each line with the place and the id of its question. */
const shown_answers = (text: string) =>
  text.replace(/^Q(\d+)(?: \([^)\n]*\))?: ?(.*)$/gm, (_, place, words) => `• Q${place}: ${words || '—'}`);

const typed = (answer?: StepAnswer) => (answer && !answer.option ? answer.text : '');

const styles = StyleSheet.create({
  question: { ...typography.body, fontWeight: '600' },
  options: { justifyContent: 'flex-start' },
  send: { minHeight: 40 },
  back: { alignSelf: 'flex-start' },
  summary: { borderRadius: radii.md, padding: spacing.md, gap: spacing.xs },
});
