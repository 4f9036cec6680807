import { observable, observableRef, runInAction, when } from 'mobx';
import { uptime } from '../../expr/clock';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import { translated } from '../../session/language/translated';
import type { SnackNotification } from '../../session/notices/snacks';
import { add_screen } from '../../session/open-screens/add-screen';
import { remove_screen } from '../../session/open-screens/screen-group';
import { in_background } from '../../session/requests/background';
import {
  Failure,
  may_succeed_later,
  tell_failure,
  tell_refusal,
  Unsent,
} from '../../session/requests/failures';
import { ask, description, is_anything, object_with } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { session_services } from '../../session/services';
import { is_session_over } from '../../session/session-owner';
import { discards_in } from '../../session/unsaved-work';
import { apply_refusal, save_first } from '../action/run';
import { before_save, from_press_on } from '../record/before-save';
import { is_record_dirty } from '../record/edits';
import { adopt_edits } from '../record/on-change';
import type { Record } from '../record/record';
import { latest_records } from '../record/replacing';
import { is_same_record } from '../same-record';
import type { HumanInputStep, RecordValues, WorkflowDefinition } from '../types';
import { asked_step, is_step_answered, name_of_form, step_path } from './asked-step';
import type { Questions } from './human-input';
import { LastLook } from './last-look';
import type { QuestionPlace } from './question-place';
import {
  answered_by,
  handle_workflow_waiting,
  look_for_outcome,
  send_refused,
  unwrap_waiting,
} from './waits';

const is_view = description(object_with<ViewDefinition>({}));
/** A valid reply to a submitted form. */
const is_reply = object_with<RecordValues>({});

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

/** Messages about a form name its record, because the form of another one may open right below them. */
const name_in = ({ fullscreen_context }: Screen) => (fullscreen_context && fullscreen_context.rec_name) || '';

/** A step that waits for the user's answer, and its form. */
export class Question {
  /** It is unread if its form could not be loaded, and over once the user's answer has arrived or isn't needed. */
  @observable accessor state: 'waiting' | 'opening' | 'open' | 'unread' | 'over' = 'waiting';
  private has_failed = false;
  private modal?: Screen;
  /** The answer to a submit got lost, so the server may have done it. */
  private is_in_doubt = false;
  @observableRef private accessor submission: Promise<unknown> | undefined = undefined;
  /** The record of this form before it had to make way. The user goes on with what they had typed there. */
  private begun?: Record | false;
  /** Says that the last press has sent nothing. */
  private warning?: SnackNotification;
  private readonly look: LastLook;

  constructor(
    private readonly questions: Questions,
    readonly step: HumanInputStep,
    private readonly place: QuestionPlace,
    private interrupts: boolean,
  ) {
    this.look = new LastLook(place);
  }

  private get token(): string {
    return this.step.pending_token;
  }
  /** The screen over which the form can be open now. */
  get room(): Screen | undefined {
    return this.place.room_for(this.modal);
  }

  // Opening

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
      const { look, place, room, step } = this;
      const { screen } = place;
      if (!is_new && (await this.is_over())) {
        if (this.is_in_doubt) in_background(look_for_outcome(screen));
        return this.end();
      }
      if (!room || this.room !== room) return this.ask();
      const tell = !this.has_failed;
      const reading = look.read();
      const [view, name, row] = await Promise.all([
        ask(screen.connection, '/view/definition', { view_id: step.view_id }, is_view, { tell }),
        place.find_name(),
        look.find_row(room, reading),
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
    const wanted = () => this.state === 'unread';
    // After several failures, several of these reads can be due at once. Only the first one may ask.
    questions.connection.recovery.read_later({ wanted, read: () => wanted() && this.ask() });
    return false;
  }

  private is_answered(): Promise<boolean> {
    return is_step_answered(this.questions.connection, this.token);
  }
  /**
   * Whether the step no longer needs an answer. If the user has closed its form, the server must hear of that first,
   * or it would say that the step is still open.
   */
  private async is_over(): Promise<boolean> {
    await this.questions.closed.get(this.token);
    return this.is_answered();
  }

  private show(over: Screen, view: ViewDefinition, name: string, row?: Record): Screen | false {
    const definition: ViewDefinition = {
      ...view,
      workflow: build_workflow_definition(this.step),
      // Another step may use the same view, so each form has its own id.
      custom_id: name_of_form(this.token),
    };
    const modal = add_screen(over.modal_childs, definition, {
      search: {},
      modal: true,
      parent: over,
      initialize_callback: loaded => this.fill(loaded),
    });
    if (!modal) return false;
    const { subject } = this.place;
    modal.opened_for = 'id' in subject ? (row ? [row] : this.look.found) : latest_records(subject);
    modal.fullscreen_context = { rec_name: name };
    this.modal = modal;
    this.tell(modal, this.interrupts, row);
    this.state = 'open';
    this.follow(modal);
    return modal;
  }
  private tell(modal: Screen, interrupts: boolean, row?: Record) {
    const { look } = this;
    const modal_attrs = {
      interrupts,
      row,
      get notice() {
        return look.notice;
      },
    };
    modal.set_modal_attrs({ modal_target: 'modal', modal_attrs });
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

  // Moving and closing

  /** Waits until the user closes the form, or goes where it belongs or doesn't belong. */
  private follow(modal: Screen) {
    const { root_screen: behind } = modal;
    const { active_record: record } = behind;
    const is_left = () =>
      behind.single_record && !!behind.active_record && !is_same_record(behind.active_record, record);
    const next_room = () => (this.room === modal.parent ? undefined : this.room);
    when(
      () => this.state === 'over' || (!this.submission && (!modal.is_open || !!next_room() || is_left())),
      () => {
        if (this.modal !== modal) return;
        const room = next_room();
        const is_usable = !is_session_over(modal) && !modal.load_failed;
        if (!modal.is_open) this.close();
        else if (room && is_usable) in_background(this.move(modal, room));
        else this.put_aside(modal);
      },
    );
  }
  /** Moves the form to another screen, with all that was typed into it. */
  private async move(modal: Screen, over: Screen) {
    const [row, is_answered] = await Promise.all([this.look.find_row(over), this.is_answered()]);
    // While the form was out of sight, a colleague may have answered the step.
    if (is_answered && modal.is_open) in_background(this.close_answered(modal));
    else if (modal.is_open && this.room === over)
      runInAction(() => {
        const key = name_of_form(this.token);
        modal.group.removeScreen(key);
        modal.group = over.modal_childs;
        modal.parent = over;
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
  /** Called when the form was closed, by the user or after an answer. */
  private close() {
    this.end();
    // The next step may have the same token.
    if (this.questions.find(this.token)) return;
    this.questions.closed.set(this.token, this.state === 'over' ? undefined : this.give_up());
  }
  private async give_up(): Promise<void> {
    const screen = this.modal?.parent || this.place.screen;
    const path = `${step_path(this.token)}/cancel`;
    if (this.questions.is_own(this.token))
      await write(screen, 'POST', path, {}, is_anything, { silent: true });
    // A former submit whose answer got lost may have been done.
    if (this.is_in_doubt) in_background(look_for_outcome(screen));
  }

  // Answering

  /** A second press joins the first one. */
  private submit(modal: Screen, transition_id: number): Promise<unknown> {
    const in_sight = modal.parent ? this.place.records_in(modal.parent) : [];
    const send = () => {
      this.submission = this.send(modal, transition_id, latest_records(in_sight)).finally(() => {
        // The user has closed the form after the press, and takes the answer for sent.
        if (!modal.is_open && this.state !== 'over') this.put_aside(modal);
        this.submission = undefined;
      });
      return this.submission;
    };
    return this.submission ?? from_press_on(in_sight, send);
  }

  private async send(modal: Screen, transition_id: number, in_sight: readonly Record[]): Promise<unknown> {
    const { look, place } = this;
    const screen = modal.parent as Screen;
    const record = modal.active_record;
    const pressed = { what: 'answer', began: uptime() };
    const note_seen = look.at_press(in_sight.filter(is_record_dirty));
    this.warning?.remove();
    modal.set_processing(true);
    screen.set_processing(true);
    try {
      if (record && ((await before_save(record)) === false || !record.validate())) return false;
      const corrected = in_sight.filter(is_record_dirty);
      if (corrected.length && !(await save_first(screen, corrected))) return false;
      note_seen();
      const reason = await look.holds_up();
      if (reason === 'unread') {
        tell_failure(screen, 'repeat');
        return false;
      }
      // A colleague's answer may have changed the record, or a former submit may have arrived.
      if ((reason || this.is_in_doubt) && (await this.is_answered())) return await this.close_answered(modal);
      if (reason) {
        const message = translated(screen.locale, 'Not sent yet. First look at what has changed.');
        this.warning = screen.notifications.addSnack({ message, level: 'warning' });
        // The line above the form must not contradict what has changed.
        this.tell(modal, !!modal.modal_attrs.interrupts, await look.find_row(screen));
        return false;
      }
      const body = { transition_id, values: record ? record.get_all_values() : {} };
      const answer = await write(screen, 'POST', `${step_path(this.token)}/submit`, body, is_reply, {
        if_lost: 'caller',
        silent: true,
        // A press that has led to this step has asked about refused changes already.
        about: { model: place.model, ids: place.ids, is_whole: this.interrupts },
      });
      if (answer instanceof Failure) return await this.take_failure(modal, answer);
      const { waiting } = unwrap_waiting(answer);
      modal.set_processing(false);
      modal.show_work([]);
      modal.deselect_done([]);
      send_refused(screen, 'id' in place.subject ? [place.subject] : place.subject, answer);
      const step = asked_step(answer);
      // The next step is asked before those of other records, which could open as soon as this form is closed.
      const next = runInAction(() => {
        this.finish(modal);
        return step && place.screen.open_human_input(step, place.subject);
      });
      handle_workflow_waiting(screen, waiting);
      look.forget();
      if (next) await next;
      else {
        screen.show_work(in_sight, { by: [pressed] });
        screen.set_processing(false);
        await screen.reload_workflow_result();
        if (waiting.length) in_background(look.read());
      }
      return answer;
    } finally {
      modal.set_processing(false);
      screen.set_processing(false);
    }
  }
  /** The form stays open, so that the user can send it again or close it, unless the step is answered. */
  private async take_failure(modal: Screen, answer: Failure): Promise<boolean> {
    const screen = modal.parent as Screen;
    const { active_record: record } = modal;
    if (answer.kind === 'ended') return false;
    const is_refused = answer.kind === 'refused';
    if (!is_refused) this.is_in_doubt ||= !(answer instanceof Unsent);
    else if (record) apply_refusal([record], answer);
    if ((is_refused || this.is_in_doubt) && (await this.is_answered())) return this.close_answered(modal);
    if (is_refused) {
      tell_refusal(screen.connection, answer, name_in(modal));
      in_background(screen.reload_workflow_result());
    } else tell_failure(screen, 'repeat');
    return false;
  }

  /** Closes the form, because the step needs no answer any more. */
  private finish(modal: Screen) {
    session_services.step_answered?.(this.token);
    answered_by(this.questions.connection).tokens.add(this.token);
    runInAction(() => {
      remove_screen(modal);
      this.end();
      this.state = 'over';
    });
  }
  private async close_answered(modal: Screen): Promise<true> {
    const screen = modal.parent as Screen;
    // If a colleague has only closed the step, it can be asked again. Then the form gets back what was typed here.
    if (!this.is_in_doubt) session_services.kept_forms?.(modal.connection).put_aside(modal, true);
    this.finish(modal);
    // The server reports both alike.
    const message = translated(screen.locale, 'This step has been answered or closed.');
    screen.notifications.addSnack({ message, about: name_in(modal), level: 'info' });
    await look_for_outcome(screen);
    return true;
  }
}
