/*
 * Draws a question of an agent and collects the answer. The input is first resolved into a list of
 * steps, and more than one step makes the card a wizard. Its draft holds the current text, the
 * place in the list and the answers so far, so every move between steps is a change of the draft.
 * A single question is sent at once as an option or a text, while a wizard sends all answers
 * together after its last step. Once the status is no longer pending, the controls are disabled
 * and the sent answer appears.
 */
import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { HitlOption, HitlStep } from '../../../core';
import { is_pending } from '../../../core/agents/entries';
import {
  buildWizardPayloadList,
  resolveHitlQuestionSteps,
  type StepAnswer,
  type WizardAnswer,
} from '../../../core/agents/question-steps';
import { useTranslate } from '../../hooks/translate';
import { Button, radii, spacing, typography, useTokens } from '../../ui';
import { PlainText } from '../long-text';
import { AnswerInput } from './answer-input';
import { Card, card_styles } from './card';
import { useCardDraft } from './card-draft';

/**
 * One shared array for the default values. A new [] in each render would count as a changed
 * dependency and resolve the steps again every time.
 */
const none: never[] = [];

interface HITLQuestionChatEntryProps {
  /** Id of the entry. The typed answers are stored under it. */
  id?: string;
  question?: string | null;
  questions?: readonly HitlStep[];
  /**
   * Options of the entry as a whole. A single listed question that has its own options takes
   * precedence over them.
   */
  options?: readonly HitlOption[];
  allow_text?: boolean;
  status?: string | null;
  /** The answer that the user has sent. */
  answer?: string | null;
  onOptionSelect?: (option: HitlOption) => unknown;
  onTextSubmit?: (text: string) => unknown;
  /**
   * Used only if there are several steps. It receives one item for each step, including those
   * without an answer.
   */
  onWizardSubmit?: (answers: WizardAnswer[]) => unknown;
}

/** A question of an agent to the user. If it has several parts, the user answers them step by step. */
export const HITLQuestionChatEntry = observer(
  ({
    id,
    question,
    questions = none,
    options = none,
    allow_text = true,
    status,
    answer: given,
    onOptionSelect,
    onTextSubmit,
    onWizardSubmit,
  }: HITLQuestionChatEntryProps) => {
    const translate = useTranslate();
    const { colors } = useTokens();
    const { draft, set_draft, send } = useCardDraft(id);
    // A new draft has no place or answers yet, so the card starts at the first step with nothing
    // answered.
    const { text, place = 0, answers = none } = draft;
    const steps = useMemo(
      () => resolveHitlQuestionSteps(question, questions, options, allow_text),
      [question, questions, options, allow_text],
    );
    // Shows the first step if the stored place lies outside the list, instead of reading from
    // undefined.
    const step = steps[place] ?? steps[0];
    const is_wizard = steps.length > 1;
    const is_last = place === steps.length - 1;
    const editable = is_pending(status);
    // A single question offers its options as they arrived, so the handler gets back the original
    // object. Those of a resolved step are converted, for example id 3 to "3".
    const own_options = questions[0]?.options;
    const shown_options: readonly HitlOption[] = is_wizard
      ? step.options
      : own_options?.length
        ? own_options
        : options;

    // Stores the answer of the current step and moves on, or sends everything from the last one.
    // With three steps and place 1 the new list is the old first answer, the given one and the old
    // third, so answers to later steps survive going back.
    function answer(given: StepAnswer) {
      const all = steps.map((_, at) => (at === place ? given : answers[at]));
      if (!is_last) return set_draft({ text: '', place: place + 1, answers: all });
      // The draft is completed before sending, so it holds the last answer as well while the
      // request runs.
      set_draft({ text: typed(given), place, answers: all });
      void send(onWizardSubmit?.(buildWizardPayloadList(steps, all)));
    }

    function handleOptionClick(option: HitlOption) {
      if (!editable) return;
      if (!is_wizard) return void send(onOptionSelect?.(option));
      // The answer needs a readable text as well as the option. An option with id 3 and no label
      // gives the text "3".
      const chosen = { id: String(option.id), label: option.label ?? '' };
      answer({ text: chosen.label || chosen.id, option: chosen });
    }

    function handleTextSend() {
      const words = text.trim();
      // The button is disabled for empty text, but the keyboard's submit key calls this function
      // directly, so the check is needed here too.
      if (!editable || !words) return;
      if (is_wizard) answer({ text: words });
      else if (onTextSubmit) void send(onTextSubmit(words));
    }

    // Puts the earlier typed answer back into the field for editing. The Back button appears only
    // after the first step, so the place can't fall below 0.
    function goBack() {
      set_draft({ text: typed(answers[place - 1]), place: place - 1, answers });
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
        {step.allow_text ? (
          <View style={card_styles.row}>
            <AnswerInput
              value={editable ? text : ''}
              editable={editable}
              placeholder={translate('Or type your answer…')}
              submitBehavior={is_wizard && !is_last ? 'submit' : 'blurAndSubmit'}
              onChangeText={now => set_draft({ ...draft, text: now })}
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
  },
);

/** Formats the sent answers to several questions, each a line such as "Q1 (period): This year". */
const shown_answers = (text: string) =>
  text.replace(/^Q(\d+)(?: \([^)\n]*\))?: ?(.*)$/gm, (_, place, words) => `• Q${place}: ${words || '—'}`);

/**
 * The part of an answer that belongs in the text field. {text: "4"} gives "4", but a chosen option
 * gives an empty string, so that its label doesn't look like typed words.
 */
const typed = (answer?: StepAnswer) => (answer && !answer.option ? answer.text : '');

/**
 * The options style comes after the shared actions style in its list, so its alignment to the
 * start wins.
 */
const styles = StyleSheet.create({
  question: { ...typography.body, fontWeight: '600' },
  options: { justifyContent: 'flex-start' },
  send: { minHeight: 40 },
  back: { alignSelf: 'flex-start' },
  summary: { borderRadius: radii.md, padding: spacing.md, gap: spacing.xs },
});
