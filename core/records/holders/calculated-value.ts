import { _isComputingDerivation, runInAction } from 'mobx';
import { validateDate } from '../../expr/common/dates';
import { is_temporal } from '../../expr/temporal';
import type { Field } from '../../fields/field/field';
import { field_index } from '../record/field-index';
import type { Record } from '../record/record';
import { watched } from '../watched';

type ValueGetter = (holder: NewCalculatedValue) => unknown;

interface ComputedField extends Field {
  formula_dependencies: string[];
  get_calculated_value?(holder: NewCalculatedValue): unknown;
  is_loading?(record: Record): boolean | undefined;
}
const is_computed = (field: Field): field is ComputedField => 'formula_dependencies' in field;

const watched_members = watched({
  value: '' as unknown,
  /** The values of the dependencies when `value` was computed, as text. */
  inputs: '' as string | false,
  loading: false,
});

/** A value that is computed from other fields, and again whenever one of them has changed. */
export class NewCalculatedValue extends watched_members {
  readonly dependencies: string[];
  private running = false;

  constructor(
    readonly field: Field,
    readonly record: Record,
    dependencies?: string[] | false,
    readonly value_getter: ValueGetter | false = false,
  ) {
    super();
    this.dependencies = dependencies || (is_computed(field) ? field.formula_dependencies : []);
  }

  toJSON(): unknown {
    return this.value;
  }
  field_by_name(name: string): Field | undefined {
    return field_index(this.record.screen).find(name);
  }
  get_dependencies_values(): { [name: string]: unknown } {
    const values: { [name: string]: unknown } = {};
    for (const name of this.dependencies) {
      const field = this.field_by_name(name);
      if (!field) continue;
      if (field.type === 'formula' && is_computed(field) && field.is_loading?.(this.record)) continue;
      const value = field.get_value(this.record, true);
      // JSON would write the time in UTC, which may be the day before.
      values[name] = is_temporal(value) ? validateDate(value, field.filter_type) : value;
    }
    return values;
  }
  create_json_value(): string | false {
    const values = this.get_dependencies_values();
    return Object.keys(values).length > 0 && JSON.stringify(values);
  }
  update_inputs() {
    this.inputs = this.create_json_value();
  }
  /** Whether the value must be computed again. Not while the user is typing into one of the dependencies. */
  inputsChanged(): boolean {
    const { field_in_edition } = this.record;
    if (field_in_edition && this.dependencies.includes(field_in_edition)) return false;
    const inputs = this.create_json_value();
    return inputs !== false && inputs !== this.inputs;
  }
  /** The value, or a promise of the new one if it must be computed again. */
  get_value(): unknown {
    return this.inputsChanged() ? this.reload() : this.value;
  }
  setLoading(loading: boolean) {
    this.loading = loading;
  }
  async calc_value(): Promise<unknown> {
    const { field, value_getter } = this;
    return value_getter ? value_getter(this) : is_computed(field) && field.get_calculated_value?.(this);
  }

  async reload(): Promise<unknown> {
    if (this.running) return undefined;
    this.running = true;
    // No request may be sent while a component draws.
    if (_isComputingDerivation()) await Promise.resolve();
    this.setLoading(true);
    // Taken before the request, so that a change during the request is noticed.
    const inputs = this.create_json_value();
    let value = this.value;
    try {
      value = await this.calc_value();
    } catch {
      // Keep the former value until the inputs change again.
    }
    this.running = false;
    runInAction(() => {
      this.value = value;
      this.inputs = inputs;
      this.loading = false;
    });
    return value;
  }
}
