import { computed, observable, observableRef, runInAction, when } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import type { Connection } from '../../session/connection/connection';
import { translated } from '../../session/language/translated';
import type { SnackNotification } from '../../session/notices/snacks';
import { add_screen } from '../../session/open-screens/add-screen';
import { embedded_in, is_within, screens_of, with_opened } from '../../session/open-screens/in-sight';
import { remove_screen } from '../../session/open-screens/screen-group';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost, may_succeed_later, tell_failure, Unsent } from '../../session/requests/failures';
import { ask, description, is_anything, is_text, object_with } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { session_services } from '../../session/services';
import {
  begin_in_session,
  company_in,
  is_session_over,
  one_for_each_person,
  person_in,
} from '../../session/session-owner';
import { discards_in, records_in } from '../../session/unsaved-work';
import { apply_refusal, save_first } from '../action/run';
import { read_apart } from '../group/apart';
import { before_save, from_press_on } from '../record/before-save';
import { is_record_dirty } from '../record/edits';
import { find_name, name_of } from '../record/name';
import { adopt_edits } from '../record/on-change';
import type { Record } from '../record/record';
import { reload_values } from '../record/reload';
import { as_loaded, latest_records } from '../record/replacing';
import { is_same_record } from '../same-record';
import type { HumanInputStep, RecordId, RecordValues, WorkflowDefinition, WorkflowWait } from '../types';
import { changes_since_seen, forget_seen, note_seen, see_at_press, was_seen } from './seen';
import {
  answered_by,
  handle_workflow_waiting,
  look_for_outcome,
  send_refused,
  unwrap_waiting,
} from './waits';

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

/*
 * A question belongs to its record and to the user who was asked, not to a screen.
 *
 * 1. Users who have started the step are asked wherever they are: over its record, or else over the next list or dashboard
 *    that they open. Others are asked only while they have the record open.
 * 2. The form moves with the user, with all that was typed into it. It never opens over another record, because users
 *    would take the question to be about that one. One form is open at a time.
 * 3. A closed form doesn't open again by itself. Only if the user has started the step, closing cancels it.
 * 4. An answer covers what the user has in sight. Their own corrections are saved first. The form lists what others have
 *    changed since the user's last press, and the record is read once more right before the answer is sent.
 * 5. A press counts, even if the user closes the form while it is on its way. If the answer can't be sent, the form opens
 *    again.
 */

/**
 * Asks the user to answer a workflow step in a form. False if the step has to wait, or if its view can't be loaded.
 * `interrupts` is true for steps that no press has led to, and `is_own` for steps that this user has started.
 */
export async function open_human_input_modal(
  screen: Screen,
  step: HumanInputStep,
  subject: StepSubject = [],
  interrupts = false,
  is_own = true,
): Promise<Screen | false> {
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
  const question = new Question(questions, screen, step, subject, interrupts);
  questions.all = [...questions.all, question];
  return question.ask(!was_closed);
}

/** The steps that a user has to answer. They outlive the screens that have asked first. */
class Questions {
  /** The first one is the oldest. */
  @observableRef accessor all: readonly Question[] = [];
  /** Steps whose forms were closed, by token. The promise ends when the server knows about it. */
  readonly closed = new Map<string, Promise<unknown> | undefined>();
  /** The tokens of steps that other users have started. */
  readonly of_others = new Set<string>();

  constructor(readonly connection: Connection) {
    begin_in_session(this);
  }
  find = (token: string) => this.all.find(({ step }) => step.pending_token === token);
  /** The question whose form can open now. */
  @computed get next(): Question | undefined {
    const { all } = this;
    if (all.some(({ state }) => state === 'opening')) return undefined;
    return all.find(({ state, room }) => state === 'waiting' && room);
  }
}
const questions_of = one_for_each_person(connection => new Questions(connection));

function dialogs_over(screen: Screen): Screen[] {
  const dialogs = screens_of(screen.modal_childs).filter(({ modal }) => modal === true);
  const others = [...embedded_in(screen), ...screens_of(screen.tiles)];
  return [...dialogs, ...[...dialogs, ...others].flatMap(dialogs_over)];
}

/** Questions wait while another user is signed in, or the same one works for another company. */
const who_works = ({ connection }: Screen) => `${person_in(connection)} ${company_in(connection)}`;

/** Milliseconds. If the record can't be read by then, the last look before an answer has failed. */
const longest_look = 15_000;
/** Stands for the whole record if the last look has failed. */
const unread = '';

/** A step that waits for the user's answer, and its form. */
class Question {
  /** It is unread if its form could not be loaded, and over once the user's answer has arrived or isn't needed. */
  @observable accessor state: 'waiting' | 'opening' | 'open' | 'unread' | 'over' = 'waiting';
  private has_failed = false;
  private modal?: Screen;
  /** The answer to a submit got lost, so the server may have done it. */
  private is_in_doubt = false;
  @observableRef private accessor submission: Promise<unknown> | undefined = undefined;
  /** The record of this form before it had to make way. The user goes on with what they had typed there. */
  private begun?: Record | false;
  private readonly asked: string;
  /** How many presses in a row have sent nothing, by the label of the field that had changed. */
  private held: ReadonlyMap<string, number> = new Map();
  /** Says that the last press has sent nothing. */
  private warning?: SnackNotification;
  /** The step's record, as `screen` shows it. */
  @observableRef private accessor record: Record | undefined = undefined;

  constructor(
    private readonly questions: Questions,
    /** Where the step was started, or has asked first. */
    private readonly screen: Screen,
    readonly step: HumanInputStep,
    private readonly subject: StepSubject,
    private interrupts: boolean,
  ) {
    this.asked = who_works(screen);
  }

  private get token(): string {
    return this.step.pending_token;
  }
  private get is_own(): boolean {
    return !this.questions.of_others.has(this.token);
  }
  private get model(): string {
    const { screen, subject } = this;
    return ('id' in subject ? subject.model : subject[0]?.screen.model) || screen.model;
  }
  private get ids(): RecordId[] {
    const { subject } = this;
    return 'id' in subject ? [subject.id] : latest_records(subject).map(({ id }) => id);
  }

  /** The screen over which the form belongs now. */
  private get place(): Screen | undefined {
    const { ids, is_own, model, screen } = this;
    const group = screen.connection.main_screen_group;
    const in_sight = (group && group.active_screen) || screen.root_screen;
    if (is_session_over(in_sight) || who_works(screen) !== this.asked) return undefined;
    const shown = with_opened(in_sight);
    const shows_record = (each: Screen) =>
      (is_own || each.single_record) &&
      each.model === model &&
      records_in(each).some(({ id }) => ids.includes(id));
    if (shown.includes(screen) && (!ids.length || shows_record(screen))) return screen;
    const form = shown.find(each => each.single_record && shows_record(each));
    return form ?? (is_own && !in_sight.single_record ? in_sight : undefined);
  }
  /** The same, unless another window is open there: a press that is meant for that window must not answer this step. */
  get room(): Screen | undefined {
    const { modal, place } = this;
    if (!place || session_services.is_window_open?.()) return undefined;
    const others = dialogs_over(place.root_screen).filter(dialog => dialog !== modal);
    return others.every(dialog => is_within(place, dialog)) ? place : undefined;
  }

  /** Opens the form as soon as there is room for it. */
  async ask(is_new = false): Promise<Screen | false> {
    const { questions } = this;
    this.state = 'waiting';
    if (questions.next === this) return this.open(is_new);
    when(
      () => questions.next === this,
      () => in_background(this.open()),
    );
    return false;
  }

  private async open(is_new = false): Promise<Screen | false> {
    this.state = 'opening';
    try {
      const { room, screen, step } = this;
      if (!is_new && (await this.is_over())) {
        if (this.is_in_doubt) in_background(look_for_outcome(screen));
        return this.end();
      }
      if (!room || this.room !== room) return this.ask();
      const tell = !this.has_failed;
      const reading = this.read_record();
      const [view, name, row] = await Promise.all([
        ask(screen.connection, '/view/definition', { view_id: step.view_id }, is_view, { tell }),
        this.find_name(),
        this.find_row(room, reading),
        reading,
      ]);
      // The form shows only after the user has stopped typing. Before that, they may open a window or go elsewhere.
      if (this.interrupts) await when(() => !session_services.is_typing?.());
      if (this.room !== room) return this.ask();
      if (!(view instanceof Failure)) return this.show(room, view, name, row) || this.end();
      if (may_succeed_later(view)) return this.ask_later();
      this.close();
      return false;
    } catch (error) {
      // The other questions must not wait for this one.
      this.end();
      throw error;
    }
  }
  /** Asks as soon as the server answers again. */
  private ask_later(): false {
    const { questions } = this;
    this.state = 'unread';
    this.has_failed = true;
    const wanted = () => questions.all.includes(this);
    questions.connection.recovery.read_later({ wanted, read: () => this.ask() });
    return false;
  }

  private is_answered(): Promise<boolean> {
    return is_step_answered(this.screen.connection, this.token);
  }
  /**
   * Whether the step no longer needs an answer. If the user has closed its form, the server must hear of that first,
   * or it would say that the step is still open.
   */
  private async is_over(): Promise<boolean> {
    await this.questions.closed.get(this.token);
    return this.is_answered();
  }

  /**
   * Reads the record again through the screen on which the user has seen it, which shows the same fields. False if the
   * server can't be reached.
   */
  private async read_record(): Promise<boolean> {
    const { screen } = this;
    const [id, second] = this.ids;
    if (id === undefined || second || screen.model !== this.model) return true;
    const record = await read_through(screen, id);
    const is_read = !(record instanceof Failure);
    this.record = is_read ? record : (this.record ?? screen.get_record_by_id(id));
    if (this.record && !was_seen(this.record)) note_seen(this.record);
    return is_read;
  }
  /** What others have changed since the user's last press, by the label of the field. */
  private get news(): ReadonlyMap<string, string> {
    return this.record ? changes_since_seen(as_loaded(this.record)) : new Map();
  }
  /** Says what others have changed, because the form covers the record. */
  private get notice(): string {
    const changes = [...this.news].map(([label, change]) => `${label}: ${change}`).join('\n');
    const message = 'This has changed since you saw it:\n{changes}';
    return changes && translated(this.screen.locale, message, { changes });
  }
  private async find_name(): Promise<string> {
    const { screen, subject } = this;
    if ('id' in subject) return find_name(screen, subject.model || screen.model, subject.id);
    const [record, second] = latest_records(subject);
    if (second) return translated(screen.locale, '{count} records', { count: subject.length });
    return record ? name_of(record) || `#${record.id}` : '';
  }
  /** The record as a list shows it. Over a list or dashboard, its name alone says too little. */
  private async find_row(place: Screen, reading?: Promise<unknown>): Promise<Record | undefined> {
    const { ids, model } = this;
    const [id, second] = ids;
    if (place.single_record || id === undefined || second) return undefined;
    const pages = [place, ...screens_of(place.connection.main_screen_group)];
    const lists = pages.flatMap(page => [page, ...screens_of(page.tiles)]);
    const list = lists.find(each => !each.single_record && each.model === model && each.initialized);
    if (list !== this.screen) {
      const row = list && (await read_through(list, id));
      return row instanceof Failure ? list?.get_record_by_id(id) : row;
    }
    await reading;
    return this.record;
  }

  /** Removes this question, so that the next form can open. */
  private end(): false {
    const { modal, questions } = this;
    const others = questions.all.filter(question => question !== this);
    const next = others.find(({ room }) => room);
    // The user has just answered or closed this form, and expects the next one.
    if (next && modal) next.interrupts = false;
    questions.all = others;
    return false;
  }
  /** A step that follows from this one is answered before the steps of other records. */
  private give_place_to(step: HumanInputStep): Question | undefined {
    const { questions, screen, subject } = this;
    const known = questions.find(step.pending_token);
    if (known && known !== this) return;
    const next = new Question(questions, screen, step, subject, false);
    questions.all = questions.all.map(question => (question === this ? next : question));
    return next;
  }

  private show(place: Screen, view: ViewDefinition, name: string, row?: Record): Screen | false {
    const definition: ViewDefinition = {
      ...view,
      workflow: build_workflow_definition(this.step),
      // Another step may use the same view, so each form has its own id.
      custom_id: name_of_form(this.token),
    };
    const modal = add_screen(place.modal_childs, definition, {
      search: {},
      modal: true,
      parent: place,
      initialize_callback: loaded => this.fill(loaded),
    });
    if (!modal) return false;
    const { record, subject } = this;
    const found = row ?? record;
    modal.opened_for = 'id' in subject ? (found ? [found] : []) : latest_records(subject);
    modal.fullscreen_context = { rec_name: name };
    this.modal = modal;
    this.tell(modal, this.interrupts, row);
    this.state = 'open';
    this.follow(modal);
    return modal;
  }
  private tell(modal: Screen, interrupts: boolean, row?: Record) {
    const question = this;
    const modal_attrs = {
      interrupts,
      row,
      get notice() {
        return question.notice;
      },
    };
    modal.set_modal_attrs({ modal_target: 'modal', modal_attrs });
  }
  /** Waits until the user closes the form, or goes where it belongs or doesn't belong. */
  private follow(modal: Screen) {
    const { root_screen: behind } = modal;
    const { active_record: record } = behind;
    const is_left = () =>
      behind.single_record && !!behind.active_record && !is_same_record(behind.active_record, record);
    const next_place = () => (this.room === modal.parent ? undefined : this.room);
    when(
      () => this.state === 'over' || (!this.submission && (!modal.is_open || !!next_place() || is_left())),
      () => {
        if (this.modal !== modal) return;
        const place = next_place();
        const is_usable = !is_session_over(modal) && !modal.load_failed;
        if (!modal.is_open) this.close();
        else if (place && is_usable) in_background(this.move(modal, place));
        else this.put_aside(modal);
      },
    );
  }
  /** Moves the form to another screen, with all that was typed into it. */
  private async move(modal: Screen, place: Screen) {
    const [row, is_answered] = await Promise.all([this.find_row(place), this.is_answered()]);
    // While the form was out of sight, a colleague may have answered the step.
    if (is_answered && modal.is_open) in_background(this.close_answered(modal));
    else if (modal.is_open && this.room === place)
      runInAction(() => {
        const key = name_of_form(this.token);
        modal.group.removeScreen(key);
        modal.group = place.modal_childs;
        modal.parent = place;
        modal.group.screens.set(key, modal);
        this.tell(modal, true, row);
      });
    this.follow(modal);
  }
  /** Closes the form, which opens again as soon as there is room for it beside its own record. */
  private put_aside(modal: Screen) {
    // The question before another record opens offers to discard what was typed here.
    if (!discards_in(modal)) {
      this.begun = modal.active_record || this.begun;
      // The app may end before the user returns to the step's record.
      if (!is_session_over(modal)) session_services.kept_forms?.(modal.connection).put_aside(modal);
    }
    remove_screen(modal);
    this.interrupts = true;
    this.modal = undefined;
    in_background(this.ask());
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
        if (transition_id) button.custom_action = { execute: () => this.submit(modal, transition_id) };
      }
      const drawn_apart = new Set<unknown>(buttons);
      modal.fields = modal.fields.filter(field => !drawn_apart.has(field));
    });
  }

  /** Called when the form was closed, by the user or after an answer. */
  private close() {
    this.end();
    // The next step may have the same token.
    if (this.questions.find(this.token)) return;
    this.questions.closed.set(this.token, this.state === 'over' ? undefined : this.give_up());
  }
  private async give_up(): Promise<void> {
    const screen = this.modal?.parent || this.screen;
    if (this.is_own) await write(screen, 'POST', this.path('cancel'), {}, is_anything, { silent: true });
    // A former submit whose answer got lost may have been done.
    if (this.is_in_doubt) in_background(look_for_outcome(screen));
  }

  /** A second press joins the first one. */
  private submit(modal: Screen, transition_id: number): Promise<unknown> {
    const send = () => {
      this.submission = this.send(modal, transition_id).finally(() => {
        // The user has closed the form after the press, and takes the answer for sent.
        if (!modal.is_open && this.state !== 'over') this.put_aside(modal);
        this.submission = undefined;
      });
      return this.submission;
    };
    return this.submission ?? from_press_on(this.records_in_sight(modal), send);
  }
  /** The step's records, as the screen behind the form shows them. */
  private records_in_sight({ parent }: Screen): Record[] {
    const { ids, model } = this;
    return parent && parent.model === model ? records_in(parent).filter(({ id }) => ids.includes(id)) : [];
  }

  /**
   * Whether the user must look again before the answer is sent. Nothing holds up more than two presses in a row: a clock
   * changes with each look, and some records can't be read.
   */
  private holds_up(reasons: readonly string[]): boolean {
    this.held = new Map(reasons.map(reason => [reason, (this.held.get(reason) ?? 0) + 1]));
    return [...this.held.values()].some(presses => presses <= 2);
  }

  private async send(modal: Screen, transition_id: number): Promise<unknown> {
    const screen = modal.parent as Screen;
    const record = modal.active_record;
    const in_sight = this.records_in_sight(modal);
    // With this press, the user has read what the form says about changes.
    const note_seen = see_at_press([...(this.record ? [as_loaded(this.record)] : []), ...in_sight]);
    this.warning?.remove();
    modal.set_processing(true);
    screen.set_processing(true);
    try {
      if (record && ((await before_save(record)) === false || !record.validate())) return false;
      const corrected = in_sight.filter(is_record_dirty);
      if (corrected.length && !(await save_first(screen, corrected))) return false;
      note_seen();
      const is_read = await at_most(longest_look, this.read_record());
      if (this.holds_up(is_read ? [...this.news.keys()] : [unread])) {
        // A colleague's answer has changed the record, too.
        if (is_read && (await this.is_answered())) return await this.close_answered(modal);
        const message = translated(screen.locale, 'Not sent yet. First look at what has changed.');
        if (is_read) this.warning = screen.notifications.addSnack({ message, level: 'warning' });
        else tell_failure(screen, 'repeat');
        // The line above the form must not contradict what has changed.
        if (is_read) this.tell(modal, !!modal.modal_attrs.interrupts, await this.find_row(screen));
        return false;
      }
      if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered(modal);
      const body = { transition_id, values: record ? record.get_all_values() : {} };
      const answer = await write(screen, 'POST', this.path('submit'), body, is_reply, {
        if_lost: 'caller',
        silent: true,
        about: { model: this.model, ids: [] },
      });
      if (is_lost(answer)) {
        this.is_in_doubt ||= !(answer instanceof Unsent);
        if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered(modal);
        tell_failure(screen, 'repeat');
      }
      if (answer instanceof Failure) {
        // The form stays open, so that the user can send it again or close it.
        if (record) apply_refusal([record], answer);
        if (answer.kind !== 'refused') return false;
        // A colleague may have answered the step. Then nothing can be done in this form any more.
        if (await this.is_answered()) return await this.close_answered(modal);
        screen.notifications.addSnack({ message: answer.error, about: name_in(modal), level: 'error' });
        in_background(screen.reload_workflow_result());
        return false;
      }
      const step = asked_step(answer);
      const next = step && this.give_place_to(step);
      const { waiting } = unwrap_waiting(answer);
      modal.set_processing(false);
      modal.note_work([]);
      modal.deselect_done([]);
      send_refused(screen, 'id' in this.subject ? [this.subject] : this.subject, answer);
      this.finish(modal);
      handle_workflow_waiting(screen, waiting);
      // What follows from this answer is no news to the user.
      if (this.record) forget_seen(this.record);
      if (next) await next.ask(true);
      else {
        screen.set_processing(false);
        await screen.reload_workflow_result();
        if (waiting.length) in_background(this.read_record());
      }
      return answer;
    } finally {
      modal.set_processing(false);
      screen.set_processing(false);
    }
  }

  /** Closes the form, because the step needs no answer any more. */
  private finish(modal: Screen) {
    session_services.step_answered?.(this.token);
    answered_by(this.questions.connection).tokens.add(this.token);
    runInAction(() => {
      remove_screen(modal);
      this.state = 'over';
    });
  }
  private async close_answered(modal: Screen): Promise<true> {
    const screen = modal.parent as Screen;
    // If a colleague has only closed the step, it can be asked again. Then the form gets back what was typed here.
    if (!this.is_in_doubt) session_services.kept_forms?.(modal.connection).put_aside(modal);
    this.finish(modal);
    // The server reports both alike.
    const message = translated(screen.locale, 'This step has been answered or closed.');
    screen.notifications.addSnack({ message, about: name_in(modal), level: 'info' });
    await look_for_outcome(screen);
    return true;
  }

  private path(operation: 'submit' | 'cancel'): string {
    return `${step_path(this.token)}/${operation}`;
  }
}

/**
 * Reads a record through a screen, so that it has the fields of that screen. Undefined if the user can't see it any more.
 */
async function read_through(screen: Screen, id: RecordId): Promise<Record | undefined | Failure> {
  const shown = screen.get_record_by_id(id);
  if (shown) return reload_values(shown, true, true).catch(() => new Failure('unreachable'));
  const row = await read_apart(screen.data, [['id', '=', id]]);
  if (row instanceof Failure) return row.kind === 'ended' ? undefined : row;
  return row && screen.data.records_of([row])[0];
}

/** Messages about a form name its record, because the form of another one may open right below them. */
const name_in = ({ fullscreen_context }: Screen) => (fullscreen_context && fullscreen_context.rec_name) || '';

/** Opens the pending step that a link names by its token. */
export async function open_human_input_deeplink(screen: Screen, token: string): Promise<void> {
  const record = screen.single_record && screen.active_record;
  const step = await ask(screen.connection, step_path(token), {}, is_anything);
  if (!is_step(step)) return;
  if (record) note_seen(record);
  await open_human_input_modal(screen, step, record ? [record] : [], false, false);
}
