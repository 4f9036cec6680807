import { computed, observableRef } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import { ask, is_anything } from '../../session/requests/reading';
import { begin_in_session, one_for_each_person } from '../../session/session-owner';
import type { HumanInputStep } from '../types';
import { is_form_step, is_step, type StepSubject, step_path } from './asked-step';
import { Question } from './question';
import { QuestionPlace } from './question-place';
import { note_seen } from './seen';
import { answered_by } from './waits';

/*
 * After its work, the server can ask the user for something. A question belongs to its record and to the user who was asked,
 * not to a screen.
 *
 * 1. `question-place.ts` tells where the form may open. One form is open at a time.
 * 2. `question.ts` opens the form, which moves with the user, with all that was typed into it. A closed form doesn't open
 *    again by itself. Only if the user has started the step, closing cancels it.
 * 3. An answer covers what the user has in sight. Their own corrections are saved first, and `last-look.ts` tells what others
 *    have changed.
 * 4. A press counts, even if the user closes the form while it is on its way. If the answer can't be sent, the form opens
 *    again.
 */

interface Asked {
  screen: Screen;
  step: HumanInputStep;
  subject: StepSubject;
  interrupts: boolean;
  is_own: boolean;
}

/** How the user is asked, by the type of the step. */
const kinds: ReadonlyMap<string, (asked: Asked) => Promise<Screen | false>> = new Map([
  ['open_form_modal', ask_in_form],
]);

/**
 * Asks the user to do a workflow step. False if the step has to wait, or if it can't be shown. `interrupts` is true for steps
 * that no press has led to, and `is_own` for steps that this user has started.
 */
export async function open_human_input_modal(
  screen: Screen,
  step: HumanInputStep,
  subject: StepSubject = [],
  interrupts = false,
  is_own = true,
): Promise<Screen | false> {
  const ask_user = kinds.get(step.type) ?? tell_unknown;
  return ask_user({ screen, step, subject, interrupts, is_own });
}

/** The server's work is done, but only a newer version of the app can show what follows. */
async function tell_unknown({ screen, step }: Asked): Promise<false> {
  const text = 'This version of the app can\'t show the next step: "{type}".';
  const message = translated(screen.locale, text, { type: step.type });
  screen.notifications.addSnack({ message, level: 'warning' });
  await screen.reload_workflow_result();
  return false;
}

async function ask_in_form({ screen, step, subject, interrupts, is_own }: Asked): Promise<Screen | false> {
  const questions = questions_of(screen.connection);
  const { pending_token: token } = step;
  const known = questions.find(token);
  // The user may have asked for another user's question before their device knew whose it is.
  if (!is_own && (interrupts || !known)) questions.of_others.add(token);
  // Several screens may follow the same step.
  if (known) return known.state === 'unread' && known.ask();
  const was_closed = questions.closed.has(token);
  // A later step may have the token of an answered one.
  if (interrupts && was_closed && !answered_by(screen.connection).tokens.has(token)) return false;
  const place = new QuestionPlace(screen, subject, () => questions.is_own(token));
  const question = new Question(questions, step, place, interrupts);
  // What follows from a press comes before the steps of other records.
  questions.all = interrupts ? [...questions.all, question] : [question, ...questions.all];
  return question.ask(!was_closed);
}

/** The steps that a user has to answer. They outlive the screens that have asked first. */
export class Questions {
  /** In the order in which they are asked. */
  @observableRef accessor all: readonly Question[] = [];
  /** Steps whose forms were closed, by token. The promise ends when the server knows about it. */
  readonly closed = new Map<string, Promise<unknown> | undefined>();
  /** The tokens of steps that other users have started. */
  readonly of_others = new Set<string>();

  constructor(readonly connection: Connection) {
    begin_in_session(this);
  }
  find = (token: string) => this.all.find(({ step }) => step.pending_token === token);
  is_own = (token: string) => !this.of_others.has(token);
  /** The question whose form can open now. */
  @computed get next(): Question | undefined {
    const { all } = this;
    if (all.some(({ state }) => state === 'opening')) return undefined;
    return all.find(({ state, room }) => state === 'waiting' && room);
  }
}
const questions_of = one_for_each_person(connection => new Questions(connection));

/** Opens the pending step that a link names by its token. */
export async function open_human_input_deeplink(screen: Screen, token: string): Promise<void> {
  const record = screen.single_record && screen.active_record;
  const step = await ask(screen.connection, step_path(token), {}, is_anything);
  if (!is_step(step) || !is_form_step(step)) return;
  if (record) note_seen(record);
  await open_human_input_modal(screen, step, record ? [record] : [], false, false);
}
