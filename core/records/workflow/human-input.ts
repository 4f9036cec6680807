import { runInAction, when } from 'mobx';
import { made_once } from '../../expr/common/made-once';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import { add_screen } from '../../session/open-screens/add-screen';
import {
  embedded_in,
  is_in_sight,
  is_within,
  screens_of,
  with_opened,
} from '../../session/open-screens/in-sight';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, tell_failure, Unsent } from '../../session/requests/failures';
import { ask, description, is_anything, is_text, object_with } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { session_services } from '../../session/services';
import { is_session_over } from '../../session/session-owner';
import { discards_in, records_in } from '../../session/unsaved-work';
import { apply_refusal } from '../action/run';
import { read_apart } from '../group/apart';
import { before_save } from '../record/before-save';
import { find_name, name_of } from '../record/name';
import { adopt_edits } from '../record/on-change';
import type { Record } from '../record/record';
import { latest_records } from '../record/replacing';
import { is_same_record } from '../same-record';
import type { HumanInputStep, RecordValues, WorkflowDefinition, WorkflowWait } from '../types';
import { changes_between, type Seen, seen_of } from './seen';
import { handle_workflow_waiting, look_for_outcome, send_refused, unwrap_waiting } from './waits';

/** Describes the choices of a step as workflow transitions, so that the form draws them like any other. */
export function build_workflow_definition(step: HumanInputStep): WorkflowDefinition {
  const buttons = (step.transitions ?? []).map(transition => ({
    name: String(transition.transition_id),
    description: transition.label || `Transition ${transition.transition_id}`,
    transition_id: transition.transition_id,
    button_variant: transition.variant || 'primary',
    conditions: '',
    visible: true,
    hide_button: Boolean(transition.hide_button),
    transition_message: transition.transition_message || '',
  }));
  return { id: 0, name: '__human_input', buttons };
}

/** The form that an answer asks the user to fill in, if there is one. */
export function asked_step(answer: unknown): HumanInputStep | undefined {
  const next = is_object(answer) ? answer.next_action : undefined;
  return is_step(next) ? next : undefined;
}
const is_step = (step: unknown): step is HumanInputStep => is_object(step) && step.type === 'open_form_modal';

const is_view = description(object_with<ViewDefinition>({}));
const is_next_action = object_with<{ type: string }>({ type: is_text });
/** A valid reply to a submitted form. */
const is_reply = object_with<RecordValues>({});

const step_path = (token: string) => `/workflow/human_input/${encodeURIComponent(token)}`;

/** The name of a step's form. It is the same when the server asks again after a restart of the app. */
const name_of_form = (token: string) => `step_${token}`;
/** The token of the step that has a form of this name. */
export const step_of_form = (name: string): string | undefined => /^step_(.+)/.exec(name)?.[1];

/** True only if the server says so. If it can't be reached, what was typed for the step must stay. */
export async function is_step_answered(connection: Connection, token: string): Promise<boolean> {
  const step = await ask(connection, step_path(token), {}, is_next_action, { server_only: true });
  if (step instanceof Failure) return [400, 404, 410].includes(step.status ?? 0);
  return !is_step(step);
}

/** The records that a step runs on. For a background step, the server names one by model and id. */
export type StepSubject = readonly Record[] | NonNullable<WorkflowWait['record']>;

/**
 * Opens the form in which the user answers a workflow step. Only one form is open at a time, and further steps wait.
 * False if the step has to wait, or if its view can't be loaded. `interrupts` is true for steps that no press has led to.
 */
export async function open_human_input_modal(
  screen: Screen,
  step: HumanInputStep,
  subject: StepSubject = [],
  interrupts = false,
  seen?: Seen,
): Promise<Screen | false> {
  // A list and a form may follow the same step, so it may have a form already.
  const asked = find_form(screen, step);
  if (asked) return asked.makes_way_for(screen) && asked.move_to(screen);
  const form = new HumanInputForm(screen, step, subject, interrupts, seen);
  all_forms.set(form.place, [...forms_in(form.place), form]);
  return ask_next(form.place, closed_in(screen).has(step.pending_token) ? undefined : form);
}

/** The forms of all unanswered steps, by the main screen that they cover. Only the first one is open. */
const all_forms = new WeakMap<Screen, HumanInputForm[]>();

/** Leaves out forms whose screen was closed. When the user returns to the record, the step asks again. */
const forms_in = (place: Screen): HumanInputForm[] =>
  (all_forms.get(place) ?? []).filter(form => is_within(form.screen, place));

function dialogs_over(screen: Screen): Screen[] {
  const dialogs = screens_of(screen.modal_childs).filter(({ modal }) => modal === true);
  const others = [...embedded_in(screen), ...screens_of(screen.tiles)];
  return [...dialogs, ...[...dialogs, ...others].flatMap(dialogs_over)];
}

/** Steps whose forms the user has closed, by token. The promise ends when the server knows about it. */
const all_closed = new WeakMap<Connection, Map<string, Promise<unknown> | undefined>>();

const closed_in = ({ connection }: Screen) => made_once(all_closed, connection, () => new Map());

/** The form of this step, whether it is open or waiting. */
function find_form(
  { connection, root_screen }: Screen,
  { pending_token }: HumanInputStep,
  except?: HumanInputForm,
): HumanInputForm | undefined {
  const group = connection.main_screen_group;
  const places = new Set([root_screen, ...(group ? group.screens.values() : [])]);
  return [...places]
    .flatMap(forms_in)
    .find(form => form !== except && form.step.pending_token === pending_token);
}

/** True if this step has a form already, which doesn't have to move to this screen. */
export function is_asked(screen: Screen, step: HumanInputStep): boolean {
  const form = find_form(screen, step);
  return !!form && !form.makes_way_for(screen);
}

async function ask_next(place: Screen, latest?: HumanInputForm): Promise<Screen | false> {
  const forms = forms_in(place);
  // The next form may wait until its record is in sight. Meanwhile, others can open.
  const next = forms.find(form => form.may_open) ?? forms[0];
  return !!next && !forms.some(form => form.is_begun) && next.ask(next !== latest);
}

/** The form of one step. It is submitted once, or cancelled if the user closes it without a choice. */
class HumanInputForm {
  /** The main screen, which the user sees together with all dialogs over it. */
  place: Screen;
  is_begun = false;
  modal!: Screen;
  private submitted = false;
  /** The answer to a submit got lost, so the server may have done it. */
  private is_in_doubt = false;
  private submission?: Promise<unknown>;
  /** The record of this form before it had to make way. The user goes on with what they had typed there. */
  private begun?: Record | false;

  constructor(
    public screen: Screen,
    readonly step: HumanInputStep,
    private readonly subject: StepSubject,
    private interrupts = false,
    /** The step's record as the user saw it before the step. */
    private seen?: Seen,
  ) {
    this.place = screen.root_screen;
  }

  async ask(may_be_over = false): Promise<Screen | false> {
    const { connection } = this.screen;
    const { room = this.screen } = this;
    if (room !== this.screen) return this.move_to(room);
    this.is_begun = true;
    if (this.is_covered) return this.wait_for_room();
    if (may_be_over && (await this.is_over())) return this.end();
    if (this.is_covered) return this.wait_for_room();
    const args = { view_id: this.step.view_id };
    const [view, name, records] = await Promise.all([
      ask(connection, '/view/definition', args, is_view, { tell: true }),
      this.find_subject(),
      this.find_records(),
    ]);
    // The form shows only after the user has stopped typing. Before that, they may open a window or close the screen.
    if (this.interrupts) await when(() => !session_services.is_typing?.());
    const has_room = this.may_open && this.room === this.screen;
    if (!has_room || !forms_in(this.place).includes(this)) return this.wait_for_room();
    if (!(view instanceof Failure) && this.open(view, name, records)) return this.modal;
    // Cancel the step only if the server refuses its view. After other failures the step waits, and asks again when
    // the user returns to the record.
    if (view instanceof Failure && view.kind === 'refused' && (view.status ?? 0) < 500) this.cancel();
    return this.end();
  }

  /**
   * Whether the form should move to `screen`, because the user has opened the step's record there. The screen that
   * has the form may be out of sight for the rest of the day.
   */
  makes_way_for({ active_record, connection, root_screen, single_record }: Screen): boolean {
    const group = connection.main_screen_group;
    const is_in_sight = !!group && group.active_screen === root_screen;
    if (this.submission || root_screen === this.place || !is_in_sight) return false;
    if (!single_record || !active_record) return false;
    return !session_services.is_window_open?.() && !dialogs_over(root_screen).length;
  }
  /** Moves the form to another screen, with all that was typed into it. */
  async move_to(screen: Screen): Promise<Screen | false> {
    const { place: former, key } = this;
    const modal: Screen | undefined = this.modal;
    all_forms.set(
      former,
      forms_in(former).filter(form => form !== this),
    );
    const group = screen.modal_childs;
    runInAction(() => {
      this.screen = screen;
      this.place = screen.root_screen;
      if (!modal || Array.isArray(group)) return;
      modal.group.removeScreen(key);
      modal.group = group;
      modal.parent = screen;
      group.screens.set(key, modal);
    });
    all_forms.set(this.place, [...forms_in(this.place), this]);
    in_background(ask_next(former));
    return modal ?? ask_next(this.place);
  }

  /**
   * True while another window is open over this screen, because a press that is meant for that window must not answer
   * this step. Also true while the user is signed out.
   */
  private get is_covered(): boolean {
    const { place, screen } = this;
    return (
      is_session_over(screen) ||
      !!session_services.is_window_open?.() ||
      dialogs_over(place).some(dialog => !is_within(screen, dialog))
    );
  }
  /**
   * The screen over which the form belongs: one that shows its record, or a list. Over another record, users would
   * take the question to be about that one.
   */
  private get room(): Screen | undefined {
    const { place, screen, subject } = this;
    const ids = 'id' in subject ? [subject.id] : latest_records(subject).map(({ id }) => id);
    const model = ('id' in subject ? subject.model : subject[0]?.screen.model) || screen.model;
    const is_shown = (shown: Screen) =>
      shown.model === model && records_in(shown).some(({ id }) => ids.includes(id));
    const suits = is_in_sight(place) && (!ids.length || with_opened(place).some(is_shown));
    if (!place.single_record || suits) return screen;
    const group = screen.connection.main_screen_group;
    const in_sight = group && group.active_screen;
    return in_sight && !in_sight.single_record ? in_sight : undefined;
  }
  get may_open(): boolean {
    return !this.is_covered && !!this.room;
  }
  private wait_for_room(): false {
    this.is_begun = false;
    when(
      () => this.may_open,
      () => in_background(ask_next(this.place)),
    );
    // Forms that arrived meanwhile have waited for this one.
    if (forms_in(this.place).some(form => form.may_open)) in_background(ask_next(this.place));
    return false;
  }

  /**
   * Whether the step no longer needs an answer. If the user has closed its form, the server must hear of that first,
   * or it would say that the step is still open.
   */
  private async is_over(): Promise<boolean> {
    await closed_in(this.screen).get(this.step.pending_token);
    return this.is_answered();
  }

  /** The step's records. If a background step is about one that the screen doesn't show, it is read. */
  private async find_records(): Promise<readonly Record[]> {
    const { screen, subject } = this;
    if (!('id' in subject)) return latest_records(subject);
    const { model = screen.model, id } = subject;
    if (model !== screen.model) return [];
    const shown = screen.get_record_by_id(id);
    if (shown) return [shown];
    const row = await read_apart(screen.data, [['id', '=', id]]);
    return row && !(row instanceof Failure) ? screen.data.records_of([row]) : [];
  }
  /** The record that the answer is about, if the user sees it. */
  private get record_in_sight(): Record | undefined {
    const { screen, subject } = this;
    if ('id' in subject)
      return subject.model === screen.model ? screen.get_record_by_id(subject.id) : undefined;
    const [record, second] = latest_records(subject);
    return record && !second ? screen.get_record_by_id(record.id) : undefined;
  }
  /** Says what a colleague has changed since the user saw the record, because the form covers it. */
  private get notice(): string {
    const { record_in_sight: record, screen, seen } = this;
    const changes = record && seen ? changes_between(seen, seen_of(record)).join('\n') : '';
    return changes && translated(screen.locale, 'This has changed since you saw it:\n{changes}', { changes });
  }
  private async find_subject(): Promise<string> {
    const { screen, subject } = this;
    if ('id' in subject) return find_name(screen, subject.model || screen.model, subject.id);
    const [record, second] = latest_records(subject);
    if (second) return translated(screen.locale, '{count} records', { count: subject.length });
    return record ? name_of(record) || `#${record.id}` : '';
  }

  /** Removes this form, so that the next one can open. */
  private end(): false {
    const forms = forms_in(this.place);
    if (forms.includes(this)) {
      const others = forms.filter(form => form !== this);
      all_forms.set(this.place, others);
      const [next] = others;
      // The user has just answered or closed this form, and expects the next one.
      if (next && (this.modal as Screen | undefined)) next.interrupts = false;
      in_background(ask_next(this.place));
    }
    return false;
  }
  /** A step that follows from this one is answered before the steps of other records. */
  private give_place_to(step: HumanInputStep): HumanInputForm | undefined {
    if (find_form(this.screen, step, this)) return;
    const next = new HumanInputForm(this.screen, step, this.subject);
    next.is_begun = true;
    all_forms.set(
      this.place,
      forms_in(this.place).map(form => (form === this ? next : form)),
    );
    return next;
  }

  private open(view: ViewDefinition, name: string, records: readonly Record[]): boolean {
    const group = this.screen.modal_childs;
    if (Array.isArray(group)) return false;
    const definition: ViewDefinition = {
      ...view,
      workflow: build_workflow_definition(this.step),
      // Another step may use the same view, so each form has its own id.
      custom_id: this.key,
    };
    const modal = add_screen(group, definition, {
      search: {},
      modal: true,
      parent: this.screen,
      initialize_callback: loaded => this.fill(loaded),
    });
    if (!modal) return false;
    this.modal = modal;
    modal.opened_for = records;
    const { interrupts, notice } = this;
    modal.set_modal_attrs({ modal_target: 'modal', modal_attrs: { interrupts, notice } });
    modal.fullscreen_context = { rec_name: name };
    const { place } = this;
    const { active_record: behind } = place;
    const is_left = () =>
      place.single_record && !!place.active_record && !is_same_record(place.active_record, behind);
    when(
      () => !modal.is_open || is_left(),
      () => (modal.is_open ? this.ask_again() : this.cancel()),
    );
    return true;
  }
  /** Closes the form because a link has led to another record behind it. The step asks again beside its own. */
  private ask_again() {
    const { modal, place, screen, step, subject } = this;
    const next = new HumanInputForm(screen, step, subject, true, this.seen);
    // The question before another record opens offers to discard what was typed here.
    if (!discards_in(modal)) {
      next.begun = modal.active_record || this.begun;
      // The app may end before the user returns to the step's record.
      session_services.kept_forms?.(screen.connection).put_aside(modal);
    }
    all_forms.set(
      place,
      forms_in(place).map(form => (form === this ? next : form)),
    );
    remove_screen(modal);
    in_background(ask_next(place));
  }

  /** Called when the form has its fields and its record. */
  private fill(modal: Screen) {
    runInAction(() => {
      const record = modal.active_record || modal.new_record({});
      const given = Object.entries(this.step.defaults ?? {}).filter(([, value]) => value !== null);
      const defaults: RecordValues = record.work.edits.without_later(Object.fromEntries(given), 0);
      if (Object.keys(defaults).length) record.take_values(defaults);
      if (this.begun) adopt_edits(record, this.begun, Object.keys(this.begun._changed));
      const buttons = modal.workflow ? modal.workflow.buttons : [];
      for (const button of buttons) {
        const transition_id = Number.parseInt(button.name, 10);
        if (transition_id) button.custom_action = { execute: () => this.submit(transition_id) };
      }
      const drawn_apart = new Set<unknown>(buttons);
      modal.fields = modal.fields.filter(field => !drawn_apart.has(field));
    });
  }

  cancel() {
    this.end();
    const tells = this.submitted ? this.submission : this.tell_cancelled();
    closed_in(this.screen).set(this.step.pending_token, tells);
  }
  private async tell_cancelled(): Promise<void> {
    this.submitted = true;
    await write(this.screen, 'POST', this.path('cancel'), {}, is_anything, { silent: true });
    // A former submit whose answer got lost may have been done.
    if (this.is_in_doubt) in_background(look_for_outcome(this.screen));
  }

  /** A second press joins the first one. */
  submit(transition_id: number): Promise<unknown> {
    this.submission ??= this.send(transition_id).finally(() => {
      this.submission = undefined;
    });
    return this.submission;
  }

  private async send(transition_id: number): Promise<unknown> {
    const { modal, screen } = this;
    const record = modal.active_record;
    modal.set_processing(true);
    screen.set_processing(true);
    try {
      if (record && ((await before_save(record)) === false || !this.modal.is_open || !record.validate()))
        return false;
      const values = record ? record.get_all_values() : {};
      this.submitted = true;
      if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered();
      const body = { transition_id, values };
      const answer = await write(screen, 'POST', this.path('submit'), body, is_reply, {
        if_lost: 'caller',
      });
      if (is_lost(answer)) {
        this.is_in_doubt ||= !(answer instanceof Unsent);
        if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered();
        tell_failure(screen, 'repeat');
      }
      if (answer instanceof Failure) {
        // The form stays open, so that the user can send it again or close it.
        this.submitted = false;
        if (record) apply_refusal([record], answer);
        if (!this.modal.is_open) this.cancel();
        if (answer.kind !== 'refused') return false;
        // A colleague may have answered the step. Then nothing can be done in this form any more.
        if (await this.is_answered()) return await this.close_answered();
        in_background(screen.reload_workflow_result());
        return false;
      }
      session_services.step_answered?.(this.step.pending_token);
      const step = asked_step(answer);
      const next = step && this.give_place_to(step);
      modal.set_processing(false);
      modal.note_work([]);
      modal.deselect_done([]);
      send_refused(screen, 'id' in this.subject ? [this.subject] : this.subject, answer);
      remove_screen(modal);
      handle_workflow_waiting(screen, unwrap_waiting(answer).waiting);
      if (next) await next.ask();
      else {
        screen.set_processing(false);
        await screen.reload_workflow_result();
      }
      return answer;
    } finally {
      modal.set_processing(false);
      screen.set_processing(false);
    }
  }

  private is_answered(): Promise<boolean> {
    return is_step_answered(this.screen.connection, this.step.pending_token);
  }
  private async close_answered(): Promise<true> {
    const { modal, screen } = this;
    this.submitted = true;
    session_services.step_answered?.(this.step.pending_token);
    remove_screen(modal);
    const message = translated(screen.locale, 'This step has been answered.');
    screen.notifications.addSnack({ message, level: 'info' });
    await look_for_outcome(screen);
    return true;
  }

  private get key(): string {
    return name_of_form(this.step.pending_token);
  }
  private path(operation: 'submit' | 'cancel'): string {
    return `${step_path(this.step.pending_token)}/${operation}`;
  }
}

/** Opens the pending step that a link names by its token. */
export async function open_human_input_deeplink(screen: Screen, token: string): Promise<void> {
  const record = screen.single_record && screen.active_record;
  const step = await ask(screen.connection, step_path(token), {}, is_anything);
  if (!is_step(step)) return;
  await open_human_input_modal(screen, step, record ? [record] : []);
}
