import { action, computed, observable, observableRef } from 'mobx';
import { script_run } from '../expr/scripts/caller';
import type { Action } from '../records/action/action';
import { execute, plain_run, runs_of } from '../records/action/execute';
import { from_press_on } from '../records/record/before-save';
import { type Busy, busy_by, not_shown } from '../records/record/outcomes';
import type { Record } from '../records/record/record';
import { one_run, type Pressed, under_way } from '../records/record/runs';
import type { Screen } from '../screens/screen/screen';
import { in_background } from '../session/requests/background';
import { Field } from './field/field';
import type { FieldDefinition, FieldId, FieldState } from './types';

const is_action = (action: Button['action']): action is Action => !!action && 'is_running' in action;

/** A button of a view. It has no value, and runs an action, a server method or a workflow. */
export class Button extends Field {
  action_type: string;
  action_id: FieldId | undefined;
  method: string | false;
  workflow: FieldId | false;
  /** Runs instead of the button's action. The form of a workflow step replaces the definition's callback by its own. */
  @observableRef accessor custom_action: { execute(records: Record[], _unused?: false): unknown } | false;
  button_type = 'transparent_border';
  @observable accessor button_variant = 'primary';

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.action_type = definition.action_type || 'action';
    this.action_id = definition.action;
    this.method = definition.method || false;
    this.workflow = definition.workflow || false;
    const callback = definition.custom_action;
    this.custom_action = callback ? { execute: records => callback(records, this) } : false;
    this.button_variant = definition.button_variant || 'primary';
    this.value_editor = false;
  }
  @computed get action(): Action | Exclude<Button['custom_action'], false> | undefined {
    return this.custom_action || this.screen?.actions.find(candidate => candidate.id === this.action_id);
  }
  @action set_button_variant(variant: string) {
    this.button_variant = variant;
  }

  /** Hides the button of a workflow step on records that don't allow the step. */
  override get_state_attrs(record: Record, depth = 0): FieldState {
    const state = super.get_state_attrs(record, depth);
    return state.invisible || this.is_allowed(record) ? state : { ...state, invisible: true };
  }
  /** The condition hides the step if it is true, and also if it can't be evaluated. */
  private is_allowed(record: Record): boolean {
    const condition = this.transition_condition;
    if (this.attributes.hide_button) return false;
    if (!condition) return true;
    try {
      // Written for loose comparison: 0, an empty text and an empty list count as false.
      // biome-ignore lint/suspicious/noDoubleEquals: see above
      return record.eval_pyson_expr(condition) == false;
    } catch (error) {
      console.warn(`The condition of step ${this.name} can't be read:`, (error as Error).message);
      return false;
    }
  }

  /** The function that a press runs. Throws if the definition lacks what this type of button needs. */
  private get work(): (records: Record[]) => unknown {
    const { action, method, screen, workflow } = this;
    if (this.action_type === 'action') {
      if (!action) throw new Error(`The button ${this.name} has no action`);
      return records =>
        is_action(action)
          ? execute(action, { ...plain_run, records, button: this.press })
          : action.execute(records, false);
    }
    if (this.action_type === 'method') {
      if (!method) throw new Error(`The button ${this.name} has no method`);
      return records => screen?.run_method(method, records);
    }
    if (this.action_type === 'workflow') {
      if (!workflow) throw new Error(`The button ${this.name} has no workflow`);
      return records =>
        screen && from_press_on(records, () => screen.run_actions_workflow(workflow, records));
    }
    return () => {};
  }
  private get press(): string {
    return `${this.screen?.model} button ${this.id || this.name}`;
  }
  is_running(record: Record): boolean {
    return this.runs_on(() => [record]).length > 0;
  }
  busy_on(record: Record): Busy | undefined {
    return busy_by(
      this.runs_on(() => [record]),
      this.press,
    );
  }
  private runs_on(records: () => readonly Record[]): Pressed[] {
    const { action, press, screen } = this;
    if (!screen) return [];
    return [
      // An action that asked the user a question goes on after the press itself has ended.
      ...(is_action(action) ? runs_of(action, records()) : []),
      ...under_way(screen, press, records),
      ...not_shown(screen, press, records),
    ];
  }

  /**
   * Runs the button. The press of a user does nothing while it is busy: they can't see yet what the former press has done.
   * Scripts don't go by what is on the screen.
   */
  async execute(given: Record | Record[]): Promise<void> {
    const records = Array.isArray(given) ? given : [given];
    const { press, screen, work } = this;
    if (!script_run() && this.runs_on(() => records).length) return;
    const run = async () => work(records);
    const running = screen ? one_run(screen, press, records, run, false, press) : run();
    // Don't wait for an action: its own screens and dialogs show its progress.
    if (this.action_type === 'action') in_background(running);
    else await running;
  }
}
