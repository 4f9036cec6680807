import { action, computed, observable } from 'mobx';
import type { Action } from '../records/action/action';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { in_background } from '../session/background';
import { Field } from './field/field';
import type { FieldDefinition, FieldId } from './types';

/** Holds no value: it runs an action of the screen, a server method or a workflow. */
export class Button extends Field {
  action_type: string;
  action_id: FieldId | undefined;
  method: string | false;
  workflow: FieldId | false;
  custom_action: { execute(records: DataRecord[], _unused?: false): unknown } | false;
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

  async execute(given: DataRecord | DataRecord[]): Promise<void> {
    const records = Array.isArray(given) ? given : [given];
    if (this.action_type === 'action') {
      const { action } = this;
      if (!action) throw new Error(`The button ${this.name} has no action`);
      // Its own screens and dialogs show how far it is.
      in_background(Promise.resolve(action.execute(records, false)));
    } else if (this.action_type === 'method') {
      if (!this.method) throw new Error(`The button ${this.name} has no method`);
      await this.screen?.run_method(this.method, records);
    } else if (this.action_type === 'workflow') {
      if (!this.workflow) throw new Error(`The button ${this.name} has no workflow`);
      await this.screen?.run_actions_workflow(this.workflow, records);
    }
  }
}
