/*
 * Serves the workflow side of the API: moving sales from state to state, starting checks on chosen
 * records, and answering the steps that wait for a person. Handlers load rows with rows_of, hand
 * the longer processes to world.workflows and send changed rows back through answered. A step that
 * waits is addressed by its token, which the human_input routes use to read, submit or cancel it.
 * Text meant for the user passes through spoken.
 */
import type { Row } from '../db/model.ts';
import { type Call, not_found, Refusal, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { translated, view_of } from '../views/index.ts';
import { answered, rows_of } from './actions.ts';

/**
 * The states that each transition may start from. The keys double as the list of known
 * transitions: a name without an entry is answered with "not found". A new transition needs an
 * entry here as well as its branch in the loop of transition.
 */
const from: { [name: string]: string[] } = {
  confirm: ['draft'],
  answer: ['waiting'],
  deliver: ['confirmed'],
  cancel: ['draft', 'waiting', 'confirmed'],
};

/** Translates the names of steps and buttons into the user's language. */
const spoken = <T>({ session }: Call, value: T) => translated(value, session.lang);

/** Refuses a transition because another user has changed the sale's state meanwhile. */
function refuse(sale: Row): never {
  throw new Refusal(400, {
    error: `${sale.number} is "${sale.state}" by now. Reload it to go on.`,
    invalid_fields: { [sale.id]: { state_: 'changed by someone else' } },
  });
}

/**
 * Checks each sale's state before acting on it, because the client may have sent the request from
 * an outdated screen. What comes back depends on the transition: a next_action, the changed
 * records, or the records together with the checks that now wait.
 */
function transition(call: Call) {
  const { world, params, args } = call;
  const view = view_of(params.view);
  const name = params.name ?? '';
  if (!view || !from[name]) throw not_found('No such transition');
  const sales = rows_of(call, 'sale', structured<Values>(args.values, {}).records ?? []);
  const waiting: Values[] = [];
  for (const sale of sales) {
    if (!from[name].includes(sale.state)) refuse(sale);
    if (name === 'confirm') {
      if (!world.db.children('sale', sale, 'lines').length)
        throw new Refusal(400, {
          error: 'A sale needs a line before it is confirmed',
          invalid_fields: { [sale.id]: { lines: 'required' } },
        });
      // The check decides how the sale goes on, so this branch sets no state itself and only
      // collects what the check returns for the answer.
      waiting.push(world.workflows.check(sale));
    }
    // Answering and cancelling both need input from the user first. They leave the loop with the
    // next step to show, so they deal with the first sale of the request and return no records.
    if (name === 'answer') return { next_action: spoken(call, world.workflows.step_of(sale)) };
    if (name === 'deliver') sale.state = 'done';
    if (name === 'cancel') return { next_action: spoken(call, world.workflows.ask_why(sale)) };
  }
  const records = answered(world, view, sales);
  // Only confirm fills waiting. Deliver, or a request without sales, gets the bare records instead
  // of the wrapping object.
  return waiting.length ? { records, waiting: spoken(call, waiting) } : records;
}

/** Runs a workflow on the chosen records: the credit check of sales, or the service of machines. */
function run(call: Call) {
  const { world, args } = call;
  const view = view_of(args.view_id);
  if (view?.model === 'machine') {
    const machines = rows_of(call, 'machine', structured(args.records, []));
    // Servicing a machine sets its hour counter back to zero. The answers are then merged into one
    // object, where transition returns them as they come.
    for (const machine of machines) machine.hours = 0;
    return Object.assign({}, ...answered(world, view, machines));
  }
  // An unknown view ends here too, since its model is undefined.
  if (view?.model !== 'sale') throw new Refusal(400, 'This workflow is for sales');
  const sales = rows_of(call, 'sale', structured(args.records, []));
  // Sales in other states are skipped rather than refused, unlike in transition. If two of three
  // chosen sales are drafts, two checks start, yet the answer holds the records of all three.
  const drafts = sales.filter(sale => sale.state === 'draft');
  if (!drafts.length) throw new Refusal(400, 'None of them is a draft');
  const waiting = drafts.map(sale => world.workflows.check(sale));
  return { records: Object.assign({}, ...answered(world, view, sales)), waiting: spoken(call, waiting) };
}

function submit(call: Call) {
  const { world, params, args } = call;
  const values = structured<Values>(args.values, {});
  // A blank reason is refused before workflows.submit is called, so the step isn't answered by it
  // and the user can try again.
  if (!String(values.reason ?? '').trim()) throw new Refusal(400, 'Give a reason');
  const answer = world.workflows.submit(params.token ?? '', Number(args.transition_id), values);
  if (!answer) throw new Refusal(400, 'This has been answered already');
  return spoken(call, answer);
}

/** The kinds of actions that a node of a workflow can have. */
const kinds = ({ world, params }: Call) =>
  world.db
    .all('portal.workflow.action')
    .filter(({ category }) => !params.category || category === params.category)
    .map(({ edition_view, icon, ...kind }) => ({
      ...kind,
      edition_view: edition_view.id,
      icon: { id: icon },
    }));

/**
 * The two action_types routes share one handler: without a category in the path it lists every
 * kind. Categories pass through a Set, so a category with several actions appears once.
 */
export const workflow_routes = routes({
  'GET /workflow/action_categories': ({ world }) => [
    ...new Set(world.db.all('portal.workflow.action').map(({ category }) => category)),
  ],
  'GET /workflow/action_types': kinds,
  'GET /workflow/action_types/:category': kinds,
  'POST /workflow/waits/status': call => {
    const { workflows } = call.world;
    const { model, record_ids, ids } = call.args;
    // The presence of record_ids picks the question: which of these records are busy, or how the
    // waits with the given ids stand. The two answers use different keys.
    return record_ids
      ? { busy: spoken(call, workflows.busy(model, structured<unknown[]>(record_ids, []))) }
      : { waits: spoken(call, workflows.status(structured<unknown[]>(ids, []))) };
  },
  'GET /workflow/human_input/:token': call => {
    const step = call.world.workflows.step(call.params.token ?? '');
    if (!step) throw not_found('This has been answered already');
    return spoken(call, step);
  },
  'POST /workflow/human_input/:token/submit': submit,
  'POST /workflow/human_input/:token/cancel': ({ world, params }) => {
    // The answer is the same whatever cancel returns, so a client can't tell from it whether a
    // step was still waiting.
    world.workflows.cancel(params.token ?? '');
    return { done: true };
  },
  'POST /workflow/:id/run': run,
  'POST /workflow/:view/run_transition/:name': transition,
});
