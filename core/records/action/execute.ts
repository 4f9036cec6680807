import { when } from 'mobx';
import { frozen } from '../../expr/common/data';
import { escape_text } from '../../expr/common/html-scanner';
import { called_by, is_awaited_by, type ScriptRun, script_run } from '../../expr/scripts/caller';
import type { Domain } from '../../expr/types';
import type { Screen } from '../../screens/screen/screen';
import type { ScreenCallback } from '../../screens/types';
import { ask_person } from '../../session/notices/questions';
import type { DialogNotification } from '../../session/notices/snacks';
import { succeeded, Unreachable } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { tell_failure } from '../../session/requests/failures';
import { is_session_over } from '../../session/session-owner';
import { own } from '../by-name';
import { in_steps, type Step } from '../in-steps';
import { before_save, from_press_on, is_given_up } from '../record/before-save';
import { next_moment } from '../record/edits';
import { take_filled_in } from '../record/filled-in';
import { before_work } from '../record/not-done';
import { type Busy, busy_by, not_shown, step_under_way } from '../record/outcomes';
import { Record } from '../record/record';
import { latest_records, record_in_form } from '../record/replacing';
import { one_run, type Pressed, type Saves, type Takes, under_way } from '../record/runs';
import { settle } from '../record/save';
import { find_rows, is_on_its_way, rows_in_doubt } from '../record/sent-lists';
import { saved_somewhere } from '../record-ids';
import { is_searched } from '../single-record';
import { asked_step } from '../workflow/asked-step';
import { see_at_press } from '../workflow/seen';
import type { Action } from './action';
import { subject_of } from './change-data';
import { watch_errors } from './errors-told';
import { export_range } from './files';
import * as steps from './steps';

/** Options of a report or of a server method. */
interface MethodOptions {
  return_data?: boolean;
  custom_path?: string;
  transition?: string | number;
}

/** Additional arguments: a search for a link, options for other types. */
export type ActionExtra = Domain | MethodOptions;

const search_in = (extra: ActionExtra): Domain => (Array.isArray(extra) ? extra : []);
const options_in = (extra: ActionExtra): MethodOptions => (Array.isArray(extra) ? {} : extra);

export interface ExecuteArguments {
  records?: readonly Record[];
  confirmed: boolean;
  bypass_override: boolean;
  initialize_callback: ScreenCallback;
  parent_ref: unknown;
  extra: ActionExtra;
  /** Whether a link opens in a dialog, whatever the action says. */
  modal?: boolean;
  /** The run of the script that has called this action. */
  caller?: ScriptRun;
  /** The screen over which a link opens its dialog. */
  owner?: Screen;
  /** The caller has more to do afterwards, so if the action asks for a confirmation, the run waits for it. */
  waits?: true;
  /** The caller tells the user itself when all is done. */
  is_quiet?: boolean;
  /** The button that the user has pressed, see `Pressed`. */
  button?: string;
}

/** Arguments for a run that needs only its records. */
export const plain_run: ExecuteArguments = frozen({
  confirmed: false,
  bypass_override: false,
  initialize_callback: false,
  parent_ref: false,
  extra: [],
});

/** Blocks the screen during the work if it shows a single record, or if the action has a loading message. */
async function blocked<T>(action: Action, work: () => Promise<T>): Promise<T> {
  action.toogleSingleRecordProcessing(true);
  try {
    return await work();
  } finally {
    action.toogleSingleRecordProcessing(false);
  }
}

/** What `execute` must know about a type of action. */
interface Kind {
  run: (action: Action, records: Record[], given: ExecuteArguments) => Promise<unknown>;
  /** Sends the record's values without saving the record first, so it must wait until they are complete. */
  sends_values?: true;
  /** The server may store these values. */
  may_store?: true;
  /** Opens another view. Every call runs by itself, because each may lead elsewhere. */
  leads_on?: true;
  /** Changes nothing, so the user may need the same selected rows for the next action. */
  only_reads?: true;
}

const kinds = new Map<string, Kind>(
  Object.entries({
    custom_frontend_method: {
      run: (action, records, { button, caller }) =>
        called_by(button ? { button, caller } : caller, () =>
          action.executeCustomFrontendMethod(action, records),
        ),
    },
    create_update: { run: (action, records) => blocked(action, () => action.executeCreateUpdate(records)) },
    batch_update: {
      run: (action, records) => action.executeBatchUpdate(records),
      sends_values: true,
      may_store: true,
    },
    link: {
      run: (action, records, { initialize_callback, parent_ref, extra, owner, modal }) =>
        action.executeLinkAction(records, initialize_callback, parent_ref, search_in(extra), owner, modal),
      leads_on: true,
    },
    sao_link: {
      run: (action, records, { extra }) => action.executeSaoLink(records, search_in(extra)),
      leads_on: true,
    },
    // Without given records, it exports the selected ones or else the whole list.
    export_data: { run: (action, _, { records }) => action.executeExportData(records), only_reads: true },
    report: {
      run: (action, records, { extra }) => action.executeReportAction(records, options_in(extra)),
      only_reads: true,
    },
    classmethod: {
      run: (action, records, { extra }) =>
        blocked(action, () => action.executeClassMethod(records, options_in(extra))),
      sends_values: true,
    },
    custom_method: {
      run: async (action, records) => {
        action.toogleProcessing(action.loading_message || true);
        try {
          return await action.executeCustomMethod(records);
        } finally {
          action.toogleProcessing(false);
        }
      },
      sends_values: true,
      may_store: true,
    },
    delete_record: { run: (action, records) => action.executeDeleteRecord(records) },
    send_email: { run: (action, records) => action.executeSendMail(records), sends_values: true },
    workflow: { run: (action, records) => action.executeWorkflow(records) },
  } satisfies { [type: string]: Kind }),
);

function ask_first(action: Action, given: ExecuteArguments, run: () => void): DialogNotification {
  const question = action.confirmation_message || escape_text(action.rec_name);
  const { connection } = action.screen;
  return ask_person(connection, question, [['OK', 'transparent_border', run]], {
    html: true,
    back: true,
    once: true,
    about: subject_of(action, given.records ?? []),
  });
}

const is_confirmed = (action: Action, given: ExecuteArguments) =>
  new Promise<boolean>(answer => {
    const question = ask_first(action, given, () => answer(true));
    when(
      () => !question.is_open,
      () => answer(false),
    );
  });

function chosen_records({ screen }: Action, given?: readonly Record[]): Record[] {
  const records = given ?? screen.selected_records ?? (screen.active_record ? [screen.active_record] : []);
  return latest_records(records);
}

/** Calls the action's `execute`, with some of its many arguments by name. */
export function execute_with(
  action: Action,
  records: readonly Record[],
  extra: ActionExtra = [],
  {
    modal,
    initialize_callback = false,
  }: Partial<Pick<ExecuteArguments, 'modal' | 'initialize_callback'>> = {},
): Promise<unknown> {
  return action.execute(records, false, false, false, initialize_callback, false, extra, modal);
}

function what_is_done(
  { id, name, type, screen }: Action,
  bypass_override = false,
  extra: ActionExtra = [],
): string {
  // With another filter or order, it is another export.
  const range = type === 'export_data' && export_range(screen);
  return JSON.stringify([screen.model, type, id || name, bypass_override, options_in(extra), range]);
}

/** True for saves, and for all that changes no records: the user may need them at any time. */
function may_repeat({ default_save, screen, type }: Action): boolean {
  // The user no longer means the record that is still shown.
  if (step_under_way(screen)) return default_save;
  const kind = kinds.get(type);
  return default_save || type === 'create_update' || !!kind?.leads_on || !!kind?.only_reads;
}

/** The runs of the action on the records that it would take now, and those that they don't show yet. */
export function runs_of(action: Action, given?: readonly Record[]): Pressed[] {
  const what = what_is_done(action);
  const records = () => chosen_records(action, given);
  return [
    ...under_way(action.screen, what, records),
    ...(may_repeat(action) ? [] : not_shown(action.screen, what, records)),
  ];
}
export const is_running = (action: Action, given?: readonly Record[]): boolean =>
  runs_of(action, given).length > 0;

/** What the action's button shows. "Save" isn't faded while another action saves first, because it can still be pressed. */
export function busy_of(action: Action, given?: readonly Record[]): Busy | undefined {
  const busy = busy_by(runs_of(action, given), what_is_done(action));
  return busy?.by_other && may_repeat(action) ? undefined : busy;
}

/** What the button of a menu shows: above all, that one of its actions was pressed. */
export function busy_of_menu(actions: readonly Action[], given?: readonly Record[]): Busy | undefined {
  const all = actions.flatMap(action => busy_of(action, given) ?? []);
  return all.find(({ by_other }) => !by_other) ?? all[0];
}

/** Whether a press on the action does nothing, because the user can't see yet what the former one has done. */
export const is_busy = (action: Action, given?: readonly Record[]): boolean =>
  !may_repeat(action) && is_running(action, given);

/**
 * Runs the action for a press of the user, unless it is busy. On the way to another record, "Save" is only for what was
 * typed since the press on the arrow.
 */
export function press(action: Action, given?: readonly Record[]): Promise<unknown> | undefined {
  const { screen } = action;
  if (is_busy(action, given) || (step_under_way(screen) && !screen.has_pending_changes())) return undefined;
  return execute(action, { ...plain_run, records: given, button: what_is_done(action) });
}

const override_of = ({ name, screen }: Action, { bypass_override }: ExecuteArguments) =>
  !bypass_override && own(screen.actions_map, name);

/** After this save, the form may begin a new record. A press during the save may be meant for that one. */
const may_begin_anew = ({ screen, post_action }: Action) =>
  !!screen.context.board_tile || post_action === 'clean_reload';

/**
 * After saving a new record, a form on a dashboard begins the next one, or further typing would overwrite the saved
 * one. If code saves given records for its own purpose, they stay in the form.
 */
function is_for_next(
  { screen, default_save, post_action }: Action,
  { records: named, confirmed }: ExecuteArguments,
  [record]: readonly Record[],
): boolean {
  const { context, single_record, singleton } = screen;
  // A new record may have an id by now, from an earlier save that lacked a correction.
  const was_new = !!record && (!saved_somewhere(record.id) || !is_searched(screen));
  const is_pressed = !named || confirmed;
  const takes_next = !!context.board_tile && single_record && !singleton;
  return default_save && takes_next && was_new && is_pressed && post_action !== 'clean_reload';
}

function how_it_saves(action: Action, given: ExecuteArguments): Saves {
  if (action.type === 'create_update' && !override_of(action, given) && !may_begin_anew(action))
    return 'at once';
  return (action.type === 'create_update' || action.default_save) && 'after the former';
}

export function execute(action: Action, asked: ExecuteArguments): Promise<unknown> {
  const caller = script_run();
  const given = { ...asked, caller, shown: action.screen.active_record };
  const records = chosen_records(action, given.records);
  // The action's own script may run it again. That run must not wait for the first, which waits for the script.
  if (kinds.get(action.type)?.leads_on || is_awaited_by(caller, action))
    return run_action(action, given, records, () => {});
  const what = what_is_done(action, given.bypass_override, given.extra);
  return from_press_on(records, () => {
    const note_end = watch_errors(action.screen.connection, records);
    const running = one_run(
      action.screen,
      what,
      records,
      async takes => {
        const latest = latest_records(records);
        if (given.records) return run_action(action, given, latest, takes);
        const shown = latest.map(record_in_form);
        // The run before this one has saved everything, and the form shows a blank record by now.
        if (shown[0] !== latest[0] && action.screen.shows_only_defaults) return latest;
        return run_action(action, given, shown, takes);
      },
      how_it_saves(action, given),
      given.button,
    );
    running.then(note_end, () => {});
    return running;
  });
}

interface ActionPress extends ExecuteArguments {
  /** The record that the screen showed when the user pressed. It may show another one when the work is done. */
  shown: Record | false;
}

/** An action on its way through `steps_of_action`. */
interface ActionRun {
  readonly action: Action;
  readonly kind: Kind | undefined;
  readonly given: ActionPress;
  /** The screen's function that replaces the action. */
  readonly override: ReturnType<typeof override_of>;
  /** The records as they were at the press. */
  readonly chosen: readonly Record[];
  readonly takes: Takes;
  /** The `Record` objects that the next step works on. A save replaces them. */
  records: Record[];
  /** What the user saw before the work. */
  note_seen?: ReturnType<typeof see_at_press>;
  /** When the work began. */
  sent_at: number;
  /** What `execute` gives. False until the work is done. */
  result: unknown;
}

type ActionStep = Step<ActionRun>;

/** Runs what must succeed before the work. A save has no other work: if it gets no answer, its edits are kept. */
const first = <T>({ action, given, records }: ActionRun, step: () => Promise<T>): Promise<T> =>
  how_it_saves(action, given) ? step() : before_work(action.screen, records, step);

/**
 * Every action waits for the server's answers to the latest edits. An action that sends values waits for all that a
 * save waits for. So does a function that replaces the action, because it may put a row into its list.
 */
const wait_for_answers: ActionStep = run => {
  const { action, kind, override, records } = run;
  const waits_for_all = override || kind?.sends_values;
  const waiting = records.flatMap(
    record => (waits_for_all ? before_save(record) : record.is_answer_due && record.answered()) || [],
  );
  if (!waiting.length) return true;
  return first(run, () => blocked(action, () => Promise.all(waiting))).then(answers => {
    run.records = latest_records(records);
    return !answers.includes(false) && !is_session_over(action.screen);
  });
};

const refuse_several: ActionStep = ({ action, records }) => {
  if (action.multiple_records || records.length < 2) return true;
  const message = 'Seleccione sólo un registro para ejecutar esta acción';
  action.screen.notifications.addSnack({ message, level: 'error' });
  return false;
};

const note_what_is_sent: ActionStep = run => {
  run.takes(run.records);
  if (!run.kind?.leads_on) run.note_seen = see_at_press(run.records);
  return true;
};

const run_override: ActionStep = run => {
  const { action, kind, override, records } = run;
  if (!override) return true;
  // For a link, the records need no check: missing values may be filled in where it leads.
  if (kind?.leads_on || action.validate_records(records)) run.result = override(records, action.screen);
  return false;
};

const run_validation_script: ActionStep = ({ action, given, records }) => {
  if (!action.scripts.validation) return true;
  if (!action.validate_records(records)) return false;
  return called_by(given.caller, () => action.execute_custom_validation(records)).then(Boolean);
};

const ask_for_confirmation: ActionStep = ({ action, given, records }) => {
  if (!action.requires_confirmation || given.confirmed) return true;
  if (records.some(is_given_up)) return false;
  const asked = { ...given, records };
  if (given.waits)
    return is_confirmed(action, asked).then(is_sure => is_sure && !is_session_over(action.screen));
  ask_first(action, asked, () => in_background(execute(action, { ...asked, confirmed: true })));
  return false;
};

const run_pre_action: ActionStep = run =>
  !run.action.pre_action || first(run, () => run.action.executePreAction(run.records)).then(succeeded);

/** The new rows of which the server may have some already, because the answer to their save got lost. */
const in_doubt = ({ records }: ActionRun) => latest_records(records).flatMap(record => rows_in_doubt(record));

/** The server may store the values that it gets, so it must not get a new row twice. */
const settle_lost_saves: ActionStep = run => {
  // A save before the work may have replaced the records.
  run.records = latest_records(run.records);
  return !run.kind?.may_store || first(run, () => settle_all(run));
};

async function settle_all(run: ActionRun): Promise<boolean> {
  do {
    const settled = await settle(run.records, run.action);
    if (!settled) return false;
    run.records = settled;
  } while (in_doubt(run).some(is_on_its_way));
  return true;
}

const do_work: ActionStep = async run => {
  const { action, kind, given, records } = run;
  run.sent_at = next_moment();
  try {
    const result = kind ? await kind.run(action, records, given) : '';
    if (is_session_over(action.screen)) return false;
    run.note_seen?.();
    // A failure counts as false, whatever it says.
    run.result = succeeded(result) || !result ? result : false;
    return succeeded(result);
  } catch (error) {
    // Something could not be read, such as the view that a link leads to.
    if (!(error instanceof Unreachable)) throw error;
    tell_failure(action.screen, 'unreachable');
    return false;
  }
};

/** If the server asks the user for something, the work goes on with their answer. */
const open_asked_step: ActionStep = ({ action, records, result }) => {
  const step = asked_step(result);
  return !step || action.screen.open_human_input(step, records).then(() => false);
};

const deselect_done: ActionStep = ({ action, kind, given, records }) => {
  // A link only shows other records. Its rows are still selected when the user returns.
  if (!given.waits && !kind?.leads_on && !kind?.only_reads) action.screen.deselect_done(records);
  return true;
};

const offer_next: ActionStep = ({ action, given, chosen, sent_at }) => {
  if (is_for_next(action, given, chosen)) steps.offer_next(action, given.shown, sent_at);
  return true;
};

const run_post_action: ActionStep = run => {
  const { action, given, records, sent_at, result } = run;
  // Code that opens a view by a link sets the view's callbacks right afterwards. If the link ended later than it must, the
  // view could load before that.
  if (!action.post_action) return true;
  const replace = (values: unknown) =>
    take_filled_in(action.screen, records, values, sent_at, action.custom_method_args);
  return steps.run_post_action(action, given.shown, result, sent_at, replace).then(answer => {
    run.result = answer;
    return true;
  });
};

/** Looks for stored rows now. Later, colleagues may have changed them. */
const find_stored_rows: ActionStep = run => {
  if (run.kind?.may_store) in_background(find_rows(in_doubt(run)));
  return true;
};

/** The records that the work has changed. It leaves out those that a colleague has deleted meanwhile. */
const worked_on = (result: unknown, records: readonly Record[]) =>
  latest_records(Array.isArray(result) && result[0] instanceof Record ? result : records);

const tell_success: ActionStep = ({ action, given, result, records }) => {
  // The user goes on to another record only when a save is done, so "Saved" needs no name.
  const named = action.type === 'create_update' ? [] : worked_on(result, records);
  if (action.show_success_message && !given.is_quiet) action.showSuccessMessage(named);
  return true;
};

const begin_return_action: ActionStep = ({ action, result, records }) => {
  if (!action.is_async && action.return_action) void follow_up(action, result, records);
  return true;
};

/** The way of an action, from the press to the next action. */
const steps_of_action: readonly ActionStep[] = [
  wait_for_answers,
  refuse_several,
  note_what_is_sent,
  run_override,
  run_validation_script,
  ask_for_confirmation,
  run_pre_action,
  settle_lost_saves,
  do_work,
  open_asked_step,
  deselect_done,
  offer_next,
  run_post_action,
  find_stored_rows,
  tell_success,
  begin_return_action,
];

function run_action(action: Action, given: ActionPress, chosen: Record[], takes: Takes): Promise<unknown> {
  const kind = kinds.get(action.type);
  const override = override_of(action, given);
  const run: ActionRun = {
    action,
    kind,
    given,
    override,
    chosen,
    takes,
    records: chosen,
    sent_at: 0,
    result: false,
  };
  return in_steps(steps_of_action, run);
}

/** The screen, or the one behind it if the action has closed it. A dialog over a closed screen would never be drawn. */
const screen_in_sight = (screen: Screen): Screen =>
  screen.is_open === false && screen.parent ? screen_in_sight(screen.parent) : screen;

async function follow_up(action: Action, result: unknown, of: readonly Record[]) {
  const { screen, return_action, type } = action;
  const Next = action.constructor as typeof Action;
  // Go on with the records of this run, whatever is selected by now.
  const records = type === 'delete_record' ? undefined : worked_on(result, of);
  await execute(new Next(return_action!, screen), { ...plain_run, records, owner: screen_in_sight(screen) });
}
