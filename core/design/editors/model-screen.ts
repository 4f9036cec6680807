/*
 * Turns the field descriptions of a model into field objects on a minimal screen object.
 * buildModelScreen makes the screen first, because each createField call takes it, then converts
 * every description with field_attributes and creates a field from the result. Types without a
 * counterpart and fields whose creation throws are left out, so one bad field doesn't cost the
 * others.
 */
import { field_types } from '../../expr/field-types';
import { createField } from '../../fields/create-field';
import type { Field } from '../../fields/field/field';
import type { FieldDefinition, SelectionOption } from '../../fields/types';
import type { Screen } from '../../screens/screen/screen';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import type { ModelField, ModelFields } from './model-browser';

/** The type of a view's field for one of a model. */
function view_type(model_type: string): string | undefined {
  // The first entry of field_types that lists the model type wins, so the table's order matters if
  // two entries list the same one.
  const [type] = [...field_types].find(([, { model_types }]) => model_types?.includes(model_type)) ?? [];
  return type;
}

/**
 * Empty entries are dropped and a missing label becomes the value's text: [['a'], []] gives one
 * option with value and label 'a'.
 */
const options_of = (selection: NonNullable<ModelField['selection']>): SelectionOption[] =>
  selection
    .filter(entry => Array.isArray(entry) && entry.length)
    .map(([value, label]) => ({ value, label: label ?? String(value) }));

/** Converts a model's field to a view's field definition; null for types that views don't support. */
export function field_attributes(name: string, field: ModelField, position: number): FieldDefinition | null {
  const type = view_type(field.type);
  if (!type) return null;
  const { relation, selection } = field;
  // Position 0 gives id -1 and position 4 gives -5, so the ids are negative and differ within one
  // model.
  return {
    id: -(position + 1),
    name,
    type,
    description: field.string || name,
    visible: true,
    readonly: false,
    required: !!field.required,
    states: '',
    target_model: relation || null,
    selection: selection || [],
    related_model_string: field.related_model_string || '',
    target_model_string: field.related_model_string || '',
    style: false,
    predefined_style: false,
    state_attrs: {},
    widget_context: relation ? { options_endpoint: `/data/${relation}/search_read` } : {},
    ...(relation && { rec_name_field: 'rec_name', read_fields: '' }),
    ...(/selection$/.test(type) && Array.isArray(selection) && { selection_options: options_of(selection) }),
  };
}

interface ModelScreen extends Screen {
  readonly sub_screen: false;
  readonly field_names: string[];
}

/** Imitates a screen for a model without a view. It has the model's fields and few other members of a screen. */
export function buildModelScreen(
  connection: Connection | null | undefined,
  model: string,
  fields: ModelFields,
): ModelScreen {
  // Reads screen only when called, so it may stand before that constant is set.
  const by_name = (name: string) => screen.fields.find(field => field.name === name);
  const screen = {
    model,
    connection,
    notifications: connection?.notifications,
    readonly: false,
    sub_screen: false,
    parent: false,
    fields: [] as readonly Field[],
    get field_names(): string[] {
      return this.fields.map(({ name }) => name);
    },
    get_field_by_name: by_name,
    get_field_by_any_name: by_name,
  } as ModelScreen;
  const entries = is_object(fields) ? Object.entries(fields) : [];
  // The position also counts fields that are skipped, so the ids can have gaps.
  const made = entries.flatMap(([name, field], position) => {
    const definition = field_attributes(name, field, position);
    try {
      return definition ? createField(definition, screen) : [];
    } catch (error) {
      console.warn(`The field ${name} of ${model} can't be shown:`, String(error));
      return [];
    }
  });
  // Until this assignment the list is empty, so a lookup by name during createField finds nothing.
  screen.fields = made.sort((a, b) => a.description.localeCompare(b.description));
  return screen;
}
