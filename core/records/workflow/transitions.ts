/*
 * Turns the transitions of a workflow definition into button fields and runs the one that is
 * pressed. The buttons are built once in the constructor, while their visibility is judged on each
 * read against a record. A press goes through `run_transition` to the one shared
 * `transition_action`, with the button's name selecting the transition. Afterwards the user gets a
 * message page, or the screen's own handler is called, unless the step asks for a form.
 */
import type { Button } from '../../fields/button';
import type { Field } from '../../fields/field/field';
import type { FieldDefinition } from '../../fields/types';
import type { Screen } from '../../screens/screen/screen';
import { Action } from '../action/action';
import { execute_with } from '../action/execute';
import { from_press_on } from '../record/before-save';
import { names_in_dialog } from '../record/name';
import type { Record } from '../record/record';
import type { WorkflowDefinition } from '../types';
import { asked_step, is_form_step } from './asked-step';

const is_button = (field: Field): field is Button => field.type === 'button';

type CreateField = (definition: FieldDefinition, screen: Screen) => Field;

/** The workflow transitions that the user can run on the shown record, each as a button. */
export class Workflow {
  static readonly script_members = 'all';

  buttons: Button[] = [];
  /** Runs every transition, so that it saves, confirms and reloads like any other action. */
  readonly transition_action: Action;

  /** Records can't import the field classes, so `make_field` is passed in. */
  constructor(
    readonly definition: WorkflowDefinition,
    readonly screen: Screen,
    private readonly make_field: CreateField,
  ) {
    this.transition_action = new Action(
      {
        type: 'classmethod',
        name: 'run_transition',
        description: 'Transition',
        invisible: true,
        key_fields: 'records',
        post_action: 'self_reload',
      },
      screen,
    );
    this.set_buttons();
  }

  create_field(definition: FieldDefinition): Field {
    return this.make_field(definition, this.screen);
  }
  set_buttons() {
    // The order around the spread matters: a definition may bring its own `id`, but can't change
    // the `type`, the condition or the action set after it.
    const fields = this.definition.buttons.map(definition =>
      this.create_field({
        id: `transition_${definition.name}`,
        ...definition,
        type: 'button',
        transition_condition: definition.conditions,
        // An arrow function, so that `this` is still the workflow when the button calls it.
        custom_action: (records: Record[], pressed: Button) => this.run_transition(records, pressed),
      }),
    );
    // `make_field` promises only a `Field`, so the filter narrows the type and drops anything that
    // isn't a button.
    this.buttons = fields.filter(is_button);
  }

  get state_field(): Field | undefined {
    return this.screen.get_field_by_name('state_');
  }
  get visible_buttons(): Button[] {
    const record = this.screen.active_record;
    if (!record) return [];
    // Judges the shown record only. A list has to call `is_visible` with each row's record
    // instead.
    return this.buttons.filter(button => button.is_visible(record));
  }

  run_transition(records: Record[], button: Button): Promise<void> {
    return from_press_on(records, () => this.run_and_tell(records, button));
  }
  private async run_and_tell(records: Record[], button: Button): Promise<void> {
    const { screen } = this;
    // The path names both the screen and the transition, such as
    // `/workflow/12/run_transition/approve` for screen 12.
    const custom_path = `/workflow/${screen.id}/run_transition/${button.name}`;
    const options = { transition: button.name, custom_path };
    const result = await execute_with(this.transition_action, records, options);
    // Without a result nothing is announced, and a form step still needs the user's input, so a
    // message would come too early.
    if (!result || is_form_step(asked_step(result))) return;
    const message = button.attributes.transition_message;
    // A message is shown only where the screen can navigate. Otherwise the optional handler runs,
    // and gets an empty list if the result isn't an array.
    if (message && screen.navigate) {
      const named = names_in_dialog(screen, records) + message;
      screen.navigate('/checkout', { title: '', message: named, is_html: true });
    } else screen.actions_map.on_workflow_transition?.(Array.isArray(result) ? result : [], screen);
  }
}
