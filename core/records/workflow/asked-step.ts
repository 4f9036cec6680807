import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { ask, is_text, object_with } from '../../session/requests/reading';
import type { Record } from '../record/record';
import type { HumanInputStep, WorkflowWait } from '../types';

/** The records that a step runs on. For a background step, the server names one by model and id. */
export type StepSubject = readonly Record[] | NonNullable<WorkflowWait['record']>;

export const is_step = object_with<HumanInputStep>({ type: is_text });

/** What the server asks for after its work, if anything. `human-input.ts` knows the kinds of steps. */
export function asked_step(answer: unknown): HumanInputStep | undefined {
  const next = is_object(answer) ? answer.next_action : undefined;
  return is_step(next) ? next : undefined;
}

/** A step that the user answers in a form. */
export const is_form_step = (step: HumanInputStep | undefined): boolean => step?.type === 'open_form_modal';

export const step_path = (token: string) => `/workflow/human_input/${encodeURIComponent(token)}`;

/** The name of a step's form. It is the same when the server asks again after a restart of the app. */
export const name_of_form = (token: string) => `step_${token}`;
/** The token of the step that has a form of this name. */
export const step_of_form = (name: string): string | undefined => /^step_(.+)/.exec(name)?.[1];

/** True only if the server says so. If it can't be reached, what was typed for the step must stay. */
export async function is_step_answered(connection: Connection, token: string): Promise<boolean> {
  const step = await ask(connection, step_path(token), {}, is_step, { server_only: true });
  if (step instanceof Failure) return [400, 404, 410].includes(step.status ?? 0);
  return !is_form_step(step);
}
