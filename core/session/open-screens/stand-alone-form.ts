import type { FieldDefinition } from '../../fields/types';
import type { Record } from '../../records/record/record';
import type { ActionDefinition, RecordValues } from '../../records/types';
import type { Screen } from '../../screens/screen/screen';
import type { DataCallback, Navigate, ViewDefinition } from '../../screens/types';
import type { Connection } from '../connection/connection';
import { is_html, is_object, refusal_of } from '../requests/answers';
import { description } from '../requests/reading';
import { add_screen } from './add-screen';
import { ScreenGroup } from './screen-group';

/** A form with all its parts. Nothing more is requested from the server. */
export interface FormDefinition {
  view: ViewDefinition;
  fields: FieldDefinition[];
  actions: ActionDefinition[];
}

interface FormOptions {
  navigate?: Navigate;
  /** Called with the form's record whenever its values change. */
  data_callback?: DataCallback;
}

export function is_form_definition(answer: unknown): answer is FormDefinition {
  return is_object(answer) && !!answer.view;
}

/** A server that has no such form may answer anything else, but the sign-in page of a network doesn't count. */
export const is_form_or_none = description(
  (value): value is unknown => value !== undefined && !refusal_of(value) && !is_html(value),
);

/** Adds the form to a group, without a record. The group's factory picks the screen class. */
export function add_form(
  group: ScreenGroup,
  definition: FormDefinition,
  options: FormOptions & { modal?: boolean; parent?: Screen } = {},
): Screen {
  const screen = add_screen(group, definition.view, {
    ...options,
    search: [],
    initialize_fields: false,
    initialize_actions: false,
    initialize_data: false,
  });
  if (!screen) throw new Error('This form is not available offline');
  screen.createFields(definition.fields ?? []);
  screen.createActions(definition.actions ?? []);
  screen.loadingFields = false;
  return screen;
}

/** A form with a group of its own, which never becomes the session's main group. */
export function create_form(connection: Connection, definition: FormDefinition, options?: FormOptions) {
  return add_form(new ScreenGroup(connection, true), definition, options);
}

/** Gives the form its only record; none are loaded from the server. */
export function set_form_record(screen: Screen, values: RecordValues | false = false): Record {
  const record = screen.data.addRecord({ values: { id: -1, ...values } });
  screen.set_active_record(record);
  screen.data.loadingInitialData = false;
  screen.data.loading = false;
  return record;
}

/** The typed values as a new object, because sending may write into it. Hidden values, such as passwords, stay exact. */
export function form_values([record]: readonly Record[]): RecordValues {
  if (!record) return {};
  const exact = new Set([
    'password',
    ...record.screen.fields.filter(field => field.hide_value).map(({ name }) => name),
  ]);
  // Phone keyboards add a blank after a suggested word, and the server would not know such an e-mail address.
  const sent = ([name, value]: [string, unknown]) => [
    name,
    typeof value === 'string' && !exact.has(name) ? value.trim() : value,
  ];
  return Object.fromEntries(Object.entries(record._values).map(sent));
}
