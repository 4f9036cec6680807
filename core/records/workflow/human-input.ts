import { runInAction, when } from 'mobx';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import { add_screen } from '../../session/add-screen';
import { isRecord } from '../../session/answers';
import { in_background } from '../../session/background';
import { Failure, is_lost, tell_failure, Unsent } from '../../session/failures';
import { ask, is_anything, is_text, object_with } from '../../session/reading';
import { translated } from '../../session/translated';
import { write } from '../../session/writing';
import { apply_refusal } from '../action/run';
import type { HumanInputStep, RecordValues, WorkflowDefinition } from '../types';
import { handle_workflow_waiting, unwrap_waiting } from './waits';

/** The step's choices as the transitions of a workflow, so that the form draws them like any other. */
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

/** The question to a person that an answer carries. */
export function asked_step(answer: unknown): HumanInputStep | undefined {
  const next = isRecord(answer) ? answer.next_action : undefined;
  return is_step(next) ? next : undefined;
}
const is_step = (step: unknown): step is HumanInputStep => isRecord(step) && step.type === 'open_form_modal';

const is_view = object_with<ViewDefinition>({});
const is_next_action = object_with<{ type: string }>({ type: is_text });
/** Anything but an object is no answer to what was typed. */
const is_reply = object_with<RecordValues>({});

const step_path = (token: string) => `/workflow/human_input/${encodeURIComponent(token)}`;

/** The tokens of the steps whose forms are open now. They end with the screens of their session. */
const all_open_steps = new WeakMap<object, Set<string>>();

function open_steps({ connection }: Screen): Set<string> {
  const session = connection.main_screen_group || connection;
  const steps = all_open_steps.get(session) ?? new Set();
  all_open_steps.set(session, steps);
  return steps;
}

/** Opens the form in which a person answers a step of a workflow. False when its view can't be loaded. */
export async function open_human_input_modal(screen: Screen, step: HumanInputStep): Promise<Screen | false> {
  // A list and a form that follow the same step learn of it both.
  if (open_steps(screen).has(step.pending_token)) return false;
  open_steps(screen).add(step.pending_token);
  const { connection } = screen;
  const view = await ask(connection, '/view/definition', { view_id: step.view_id }, is_view, { tell: true });
  if (is_lost(view)) {
    // The step goes on waiting: whoever looks at the record again is asked again.
    open_steps(screen).delete(step.pending_token);
    return false;
  }
  const form = new HumanInputForm(screen, step);
  if (view instanceof Failure || !form.open(view)) {
    form.cancel();
    return false;
  }
  return form.modal;
}

/** One opened step: submitted once, or cancelled when its form is closed without a choice. */
class HumanInputForm {
  modal!: Screen;
  private submitted = false;
  /** An answer got lost on its way: the server may have it. */
  private is_in_doubt = false;
  private submission?: Promise<unknown>;

  constructor(
    private readonly screen: Screen,
    private readonly step: HumanInputStep,
  ) {}

  open(view: ViewDefinition): boolean {
    const group = this.screen.modal_childs;
    if (Array.isArray(group)) return false;
    const definition: ViewDefinition = {
      ...view,
      workflow: build_workflow_definition(this.step),
      // The next step may use the same view: it needs a form of its own.
      multi_model_view: true,
    };
    const modal = add_screen(group, definition, {
      search: {},
      modal: true,
      parent: this.screen,
      initialize_callback: loaded => this.fill(loaded),
    });
    if (!modal) return false;
    this.modal = modal;
    modal.set_modal_attrs({ modal_target: 'modal', modal_attrs: {} });
    when(
      () => group.screens.get(modal.id) !== modal,
      () => this.cancel(),
    );
    return true;
  }

  /** Runs once the form has its fields and its record. */
  private fill(modal: Screen) {
    runInAction(() => {
      const record = modal.active_record || modal.new_record({});
      const given = Object.entries(this.step.defaults ?? {}).filter(([, value]) => value !== null);
      const defaults: RecordValues = record.work.edits.without_later(Object.fromEntries(given), 0);
      if (Object.keys(defaults).length) record.take_values(defaults);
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
    open_steps(this.screen).delete(this.step.pending_token);
    if (this.submitted) return;
    this.submitted = true;
    void write(this.screen, 'POST', this.path('cancel'), {}, is_anything, { silent: true });
  }

  /** A second press takes part in the first. */
  submit(transition_id: number): Promise<unknown> {
    this.submission ??= this.send(transition_id).finally(() => {
      this.submission = undefined;
    });
    return this.submission;
  }

  private async send(transition_id: number): Promise<unknown> {
    const { modal, screen } = this;
    const record = modal.active_record;
    if (record && !record.validate()) return false;
    const values = record ? record.get_all_values() : {};
    this.submitted = true;
    modal.set_processing(true);
    screen.set_processing(true);
    let next: HumanInputStep | undefined;
    try {
      if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered();
      const body = { transition_id, values };
      const answer = await write(screen, 'POST', this.path('submit'), body, is_reply, { if_lost: 'caller' });
      if (is_lost(answer)) {
        this.is_in_doubt ||= !(answer instanceof Unsent);
        if (this.is_in_doubt && (await this.is_answered())) return await this.close_answered();
        tell_failure(screen, 'repeat');
      }
      if (answer instanceof Failure) {
        // The form stays as it was, to be sent again or to be given up.
        this.submitted = false;
        if (record) apply_refusal([record], answer);
        if (!this.is_open) this.cancel();
        // Somebody else may have answered the step.
        if (answer.kind === 'refused') in_background(screen.reload_workflow_result());
        return false;
      }
      next = asked_step(answer);
      modal.set_processing(false);
      modal.group.removeScreen(modal.id);
      handle_workflow_waiting(screen, unwrap_waiting(answer).waiting);
      if (next) await open_human_input_modal(screen, next);
      else {
        screen.set_processing(false);
        await screen.reload_workflow_result().catch(() => {});
      }
      return answer;
    } finally {
      modal.set_processing(false);
      screen.set_processing(false);
    }
  }

  /** Only where the server says so: while it can't be asked, what was typed is still needed. */
  private async is_answered(): Promise<boolean> {
    const path = step_path(this.step.pending_token);
    const step = await ask(this.screen.connection, path, {}, is_next_action, { server_only: true });
    if (step instanceof Failure) return [400, 404, 410].includes(step.status ?? 0);
    return !is_step(step);
  }
  private async close_answered(): Promise<true> {
    const { modal, screen } = this;
    modal.group.removeScreen(modal.id);
    const message = translated(screen.locale, 'This step has been answered.');
    screen.notifications.addSnack({ message, level: 'info' });
    await screen.reload_workflow_result().catch(() => {});
    return true;
  }

  private get is_open(): boolean {
    return this.modal.group.screens.get(this.modal.id) === this.modal;
  }
  private path(operation: 'submit' | 'cancel'): string {
    return `${step_path(this.step.pending_token)}/${operation}`;
  }
}

/** Opens the pending step that a link names by its token. */
export async function open_human_input_deeplink(screen: Screen, token: string): Promise<void> {
  const step = await ask(screen.connection, step_path(token), {}, is_anything);
  if (is_step(step)) await open_human_input_modal(screen, step);
}
