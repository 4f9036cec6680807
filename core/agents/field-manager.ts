/*
 * Ties an agent to one field of one record. A prompt goes out with the field's value and the ids
 * of its surroundings, and the first proposal in the answer lands in a copy. Since that copy also
 * supplies the current value, a follow-up prompt builds on the last proposal.
 */
import type { Field } from '../fields/field/field';
import { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { is_object } from '../session/requests/answers';
import { AgentManager, type SessionQuery } from './manager/manager';
import { type RunPrompt, read_prompt } from './manager/prompts';

/**
 * An agent that proposes a value for a field. The proposal is set in a copy of the record until the user applies it.
 */
export class FieldAgentManager extends AgentManager {
  readonly editable_record: Record;
  private readonly host: Screen;

  constructor(
    readonly field: Field,
    readonly record: Record,
  ) {
    const host = field.screen as Screen;
    // `this` can't be used before this call, so the screen is held in a local constant first.
    super(field.operation_mode_agent || undefined, host.connection);
    this.host = host;
    this.editable_record = new Record({ ...record._values }, host);
  }

  override get_session_query(): SessionQuery {
    return { bound_model: this.host.model, bound_record_id: this.record.id };
  }

  override async get_agent_response(input?: RunPrompt | string | null): Promise<unknown> {
    const { field, host, record, editable_record } = this;
    const prompt = read_prompt(input);
    const answer = await super.get_agent_response({
      ...prompt,
      active_record: record.id,
      model: host.model,
      custom_inputs: {
        active_view: host.id,
        current_field_value: editable_record.get_value(field.name),
        active_field: field.id,
        ...prompt.custom_inputs,
      },
    });
    // Without a list of results there is no proposal, and the copy keeps its value.
    const [proposal] = is_object(answer) && Array.isArray(answer.result) ? answer.result : [];
    if (is_object(proposal)) {
      const { field_value } = proposal;
      // 0 and false count as given. With `field_value` '' and `result` 'Draft', the copy gets
      // 'Draft'.
      const is_given = field_value !== undefined && field_value !== null && field_value !== '';
      editable_record.set_value(field.name, is_given ? field_value : proposal.result);
    }
    return answer;
  }

  apply_changes() {
    const { field, record, editable_record } = this;
    record.set_value(field.name, editable_record.get_value(field.name));
    // Runs after the value is set, because it reads the value back from the record.
    field.custom_on_change({ value: field.get_value(record), record });
    this.host.remove_field_value_editor(field);
  }
}
