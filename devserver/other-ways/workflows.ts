/*
 * Fills in null for members that workflow answers lack. `after` handles the answer of a run and
 * hands its parts to `step` and `wait`, and `wait` uses `step` again for the action that follows.
 */
import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

/**
 * The two defaults stand before the spread, so a transition's own values win. `variant` stands
 * after it and is null whatever the transition had.
 */
const step = (given: Values | null | undefined): Values | null =>
  given
    ? {
        ...given,
        transitions: given.transitions.map((each: Values) => ({
          hide_button: null,
          transition_message: null,
          ...each,
          variant: null,
        })),
      }
    : null;

const wait = (given: Values): Values => ({
  failed: null,
  message: null,
  session_uuid: null,
  lock: null,
  ...given,
  next_action: step(given.next_action),
});

/**
 * Members that the answer lacks are not added here, so the nulls that the submit route sets before
 * its spread survive.
 */
const after = (answer: Values): Values => ({
  ...answer,
  ...('next_action' in answer && { next_action: step(answer.next_action) }),
  ...(answer.waiting && { waiting: answer.waiting.map(wait) }),
});

/** Some servers send null for every member that a workflow step lacks. */
export const workflows: OtherWays = {
  'POST /workflow/:view/run_transition/:name': answer => (Array.isArray(answer) ? answer : after(answer)),
  'POST /workflow/:id/run': after,
  'POST /workflow/human_input/:token/submit': answer => ({
    next_action: null,
    waiting: null,
    ...after(answer),
  }),
  'GET /workflow/human_input/:token': step,
  'POST /workflow/waits/status': ({ waits, busy }) =>
    busy
      ? {
          busy: Object.fromEntries(
            Object.entries(busy).map(([id, list]) => [id, (list as Values[]).map(wait)]),
          ),
        }
      : { waits: waits.map(wait) },
};
