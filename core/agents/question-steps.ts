import type { ChatEntryClick, HitlOption, HitlStep } from './types';

export interface QuestionStep {
  id: string;
  question: string;
  options: { id: string; label: string }[];
  allow_text: boolean;
}

export interface WizardAnswer {
  id: string;
  text: string;
  option?: QuestionStep['options'][number];
}

/** The answer to one step: a choice or a typed text. */
export type StepAnswer = Pick<WizardAnswer, 'text' | 'option'>;

const text_of = (value: unknown) => (value == null ? '' : String(value));

function normalizeQuestionStep(step: HitlStep, position: number): QuestionStep {
  const options = (Array.isArray(step?.options) ? step.options : []).map(option => ({
    id: text_of(option?.id),
    label: text_of(option?.label ?? option?.id),
  }));
  return {
    id: text_of(step?.id) || text_of(step?.key) || `q${position + 1}`,
    question: text_of(step?.question),
    options,
    // Without options, only a text can answer.
    allow_text: step?.allow_text !== false || !options.length,
  };
}

/** Agents may also ask several questions in one text, as numbered lines. */
export function parseNumberedQuestionsFromContent(text: unknown): QuestionStep[] {
  if (typeof text !== 'string') return [];
  const steps: QuestionStep[] = [];
  for (const line of text.trim().split(/\r?\n/)) {
    const [, number, rest = ''] = /^\s*(\d+)[.)]\s*(.*)$/.exec(line) ?? [];
    const step = steps.at(-1);
    if (number) steps.push({ id: `q${number}`, question: rest.trim(), options: [], allow_text: true });
    else if (step && line.trim()) step.question += `${step.question && '\n'}${line.trim()}`;
  }
  return steps.filter(({ question }) => question);
}

/**
 * The steps of a question. A question with options is a single step: numbered lines in its text only explain the
 * options.
 */
export function resolveHitlQuestionSteps(
  question: string | null | undefined,
  questions?: readonly HitlStep[] | null,
  options?: readonly HitlOption[] | null,
  allow_text?: boolean | null,
): QuestionStep[] {
  const [first, ...others] = questions ?? [];
  if (first && others.length) return [first, ...others].map(normalizeQuestionStep);
  const numbered = first || options?.length ? [] : parseNumberedQuestionsFromContent(question);
  if (numbered.length) return numbered;
  // A single step may leave out members that the question itself has.
  const single = {
    ...first,
    question: first?.question || (question ?? ''),
    options: first?.options?.length ? first.options : [...(options ?? [])],
    allow_text: first?.allow_text ?? allow_text ?? true,
  };
  return [normalizeQuestionStep(single, 0)];
}

/** Matches answers to steps by position. Ids don't serve, as two numbered lines can have the same number. */
export function buildWizardPayloadList(
  steps: readonly QuestionStep[],
  answers: readonly (StepAnswer | undefined)[],
): WizardAnswer[] {
  return steps.map(({ id }, position) => ({ id, ...(answers[position] ?? { text: '' }) }));
}

/** The user's answer as the agent reads it. */
export function answer_text({ hitl_wizard_answers, selected_option, text_response }: ChatEntryClick): string {
  if (Array.isArray(hitl_wizard_answers) && hitl_wizard_answers.length)
    return hitl_wizard_answers
      .map(({ id, text }, index) => `Q${index + 1}${id ? ` (${id})` : ''}: ${String(text ?? '').trim()}`)
      .join('\n')
      .trim();
  const text = selected_option ? selected_option.label || selected_option.id : text_response;
  return String(text ?? '').trim();
}
