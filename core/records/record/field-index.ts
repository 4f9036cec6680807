import { frozen } from '../../expr/common/data';
import { shows_value } from '../../expr/field-types';
import type { Field } from '../../fields/field/field';
import type { One2ManyField } from '../../fields/one2many/one2many';

/** Field classes import records, so they can't be imported here. The type tells the class. */
export const is_one2many = (field: Field): field is One2ManyField => field.type === 'one2many';

/** Names in a row that are no fields. */
export const remarks = new Set([
  'record_status',
  'record_context',
  'extended_attributes',
  '_styles',
  'state_.',
]);
/** False for names in a row of the server that can't be saved. */
export const is_value = (name: string) =>
  !remarks.has(name) && !name.endsWith('.') && name !== 'id' && name !== 'rec_name';

const nothing: readonly Field[] = frozen([]);

/** Finds a screen's fields by name or type. All its records share one index. */
class FieldIndex {
  readonly by_name = new Map<string, Field>();
  readonly by_original_name = new Map<string, Field>();
  private readonly by_type = new Map<string, Field[]>();

  constructor(
    fields: readonly Field[],
    readonly row_fields: readonly Field[],
  ) {
    for (const field of [...fields, ...row_fields]) {
      // A button or a section may have the same name as a field, such as the step "finish" beside the time "finish".
      const former = this.by_name.get(field.name);
      if (!former || (!shows_value(former.type) && shows_value(field.type)))
        this.by_name.set(field.name, field);
      if (!this.by_original_name.has(field.original_name))
        this.by_original_name.set(field.original_name, field);
      const alike = this.by_type.get(field.type);
      if (alike) alike.push(field);
      else this.by_type.set(field.type, [field]);
    }
  }

  of_type(type: string): readonly Field[] {
    return this.by_type.get(type) ?? nothing;
  }
  /** By the field's name, or by the name that the server uses. */
  find(name: string): Field | undefined {
    return this.by_name.get(name) ?? this.by_original_name.get(name);
  }
}

const indexes = new WeakMap<readonly Field[], FieldIndex>();

interface Fields {
  fields?: readonly Field[];
  row_fields?: readonly Field[];
}

/** A screen replaces its list of fields as a whole, so each list needs only one index. */
export function field_index({ fields = nothing, row_fields = nothing }: Fields): FieldIndex {
  let index = indexes.get(fields);
  if (index?.row_fields !== row_fields) {
    index = new FieldIndex(fields, row_fields);
    indexes.set(fields, index);
  }
  return index;
}
