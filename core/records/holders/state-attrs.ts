/*
 * Evaluates the rules of a field against the current values of a record and keeps the outcome as
 * three flags. The rules are held as text, and the fields named in braces there become the
 * dependencies. `get_value` compares a JSON snapshot of their values with the stored one and calls
 * `reload` only if they differ. `reload` sets the flags and then stores the new snapshot.
 */
import { read_json } from '../../expr/common/json';
import { made_once } from '../../expr/common/made-once';
import { browseObject, evalCondition } from '../../expr/templates';
import type { Field } from '../../fields/field/field';
import { is_object } from '../../session/requests/answers';
import { list_of } from '../../session/requests/reading';
import { field_index } from '../record/field-index';
import type { Record } from '../record/record';
import { watched } from '../watched';
import { condition_value } from './binary-value';

/**
 * In `['{price}', '>', 100]`, the text in braces is a path to a field's value and 100 stands for
 * itself.
 */
type Condition = [left: unknown, operator: string, right: unknown];
type States = { [state: string]: Condition[] };
/**
 * Checks the shape only: an unknown operator passes here and is noticed during evaluation.
 */
const are_states = (read: unknown): read is States =>
  is_object(read) && Object.values(read).every(list_of(Array.isArray));

interface Rules {
  /** Undefined if the text can't be read. `reload` tells the user. */
  states?: States;
  operands: string[];
}

const operands_in = (text: string) => [...text.matchAll(/\{([^}]+)\}/g)].map(([, path]) => path);

function read_rules(text: string): Rules {
  const states = read_json(text);
  // The outer braces are cut off first. Otherwise, in `{"readonly":[["{price}",">",100]]}`, the
  // first match would run from the opening brace of the object to the end of `{price}` and give a
  // wrong path.
  return { states: are_states(states) ? states : undefined, operands: operands_in(text.slice(1, -1)) };
}
/** Every row of a list has the same rules, so each text is parsed only once. */
const known_rules = new Map<string, Rules>();
const rules_of = (text: string) => made_once(known_rules, text, read_rules);

const watched_members = watched({
  invisible: false,
  readonly: false,
  required: false,
  inputs: '',
  loading: false,
  initialized: false,
});

/** Whether a field is read-only, hidden or required on one record, by the rules that the server sent with the field. */
export class StateAttrs extends watched_members {
  readonly states: string | false;
  private known_dependencies?: string[];

  constructor(
    readonly field: Field,
    readonly record: Record,
  ) {
    super();
    const { states } = field;
    // Rules may arrive as an object or as text. Text is needed because it is the key of
    // `known_rules`.
    this.states = states && typeof states === 'object' ? JSON.stringify(states) : states || false;
    const { invisible, readonly, required } = field.default_state_attrs;
    this.invisible = invisible;
    this.readonly = record._readonly || readonly;
    this.required = required;
  }

  get definition() {
    const { required, invisible, readonly } = this;
    return { required, invisible, readonly };
  }
  toJSON() {
    return this.definition;
  }
  set_readonly(readonly: unknown) {
    this.readonly = Boolean(readonly);
  }
  set_invisible(invisible: unknown) {
    this.invisible = Boolean(invisible);
  }
  set_required(required: unknown) {
    this.required = Boolean(required);
  }

  field_by_name(name: string): Field | undefined {
    return field_index(this.record.screen).find(name);
  }
  /**
   * Looked up once per holder, which is enough for the rules because `states` never changes.
   */
  get dependencies(): string[] {
    this.known_dependencies ??= this.get_dependencies();
    return this.known_dependencies;
  }
  get_dependencies(): string[] {
    return this.states ? this.fields_of(rules_of(this.states).operands) : [];
  }
  /** The fields that decide whether this one is read-only. */
  get locked_by(): string[] {
    const rule = this.states && rules_of(this.states).states?.readonly;
    // The rule is a list, so its text has no outer braces to cut off.
    return rule ? this.fields_of(operands_in(JSON.stringify(rule))) : [];
  }
  private fields_of(operands: readonly string[]): string[] {
    // A path such as `party.name` depends on the field `party`. Names that the screen doesn't know
    // are dropped, and repeated ones are kept once.
    const fields = operands.map(path => this.field_by_name(path.split('.', 1)[0]));
    return [...new Set(fields.flatMap(field => (field ? [field.name] : [])))];
  }
  create_json_value(): string {
    const values: { [name: string]: unknown } = {};
    for (const name of this.dependencies) {
      const field = this.field_by_name(name);
      if (!field) throw new Error(`Check the state_attrs configuration of the field: ${this.field.name}`);
      // A file counts only by whether it is available; otherwise its whole content would be
      // written into the snapshot.
      values[name] = condition_value(field.get_value(this.record));
    }
    return JSON.stringify(values);
  }
  update_inputs() {
    this.inputs = this.create_json_value();
  }
  inputsChanged(): boolean {
    // `inputs` starts as an empty text, which no JSON object equals, so the first comparison
    // always finds a change.
    return this.create_json_value() !== this.inputs;
  }
  /** Rules that depend on no field are never evaluated, so the defaults stay. */
  get_value(): this {
    if (this.dependencies.length && this.inputsChanged()) this.reload();
    return this;
  }
  get_part_value(operand: unknown): unknown {
    // Anything that is not wholly enclosed in braces is a plain value, such as `x` or 100.
    if (typeof operand !== 'string' || !operand.startsWith('{') || !operand.endsWith('}')) return operand;
    const path = operand.slice(1, -1);
    const dot = path.indexOf('.');
    // For `{party.name}`, the field is `party` and the rest, `name`, is looked up within its
    // value.
    const field = this.field_by_name(dot < 0 ? path : path.slice(0, dot));
    if (!field) throw new Error(`No field ${path}`);
    if (dot < 0) return condition_value(field.get_value(this.record, true));
    return browseObject(field.get_value(this.record, false), path.slice(dot + 1));
  }
  reload(): this {
    try {
      const { states } = rules_of(this.states || '{}');
      if (!states) throw new Error('Unreadable rules');
      for (const [state, conditions] of Object.entries(states)) {
        // All conditions must hold, so an empty list holds too. With a price of 150, `[['{price}',
        // '>', 100]]` gives true.
        const holds = conditions.every(([left, operator, right]) =>
          evalCondition(this.get_part_value(left), operator, this.get_part_value(right)),
        );
        // A state that the rules don't mention keeps its flag, and unknown state names are
        // ignored.
        if (state === 'readonly') this.readonly = holds;
        else if (state === 'invisible') this.invisible = holds;
        else if (state === 'required') this.required = holds;
      }
      // Must follow the loop: a `readonly` rule that doesn't hold has just cleared the flag, and a
      // locked field has to stay read-only regardless.
      if (this.field.is_locked(this.record)) this.readonly = true;
      this.update_inputs();
    } catch {
      const message = `Bad states on field: ${this.field.name} Please, review yout configuration`;
      // A component may be drawing now. React forbids it to update others meanwhile, so show the message afterwards.
      queueMicrotask(() => {
        this.record.screen.notifications.addSnack({ message, level: 'error', timeout: 5000 });
      });
    }
    return this;
  }
}
