/*
 * Builds real fields and a real record on a plain object that plays the screen, so that field
 * logic can be tested without a server or a view. Requests go to the answer function and are
 * logged, and messages to the user are collected. The given members replace or extend the screen's
 * defaults before the fields are created.
 */
import { Record } from '../records/record/record';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { Recovery } from '../session/connection/recovery';
import { Locale } from '../session/language/locale';
import { Reactions } from '../session/requests/reactions';
import { createField } from './create-field';
import type { Field } from './field/field';
import { register_field_types } from './field-types';

type Json = any;

// Runs on import, so the types are registered before sketch can call createField.
register_field_types();

interface Sketch {
  screen: Screen;
  record: Record;
  /** Messages shown to the user. */
  snacks: string[];
  /** For example "GET /path", with the arguments. */
  requests: [path: string, args: Json][];
  field<T = Field>(name: string): T;
}

/** Creates a screen with one record for tests, without a server. `answer` returns the responses. */
export function sketch(
  definitions: Json[],
  values: RecordValues = {},
  members: Json = {},
  answer: (path: string, args: Json) => Json = () => false,
): Sketch {
  const snacks: string[] = [];
  const requests: [string, Json][] = [];
  const notifications = {
    addSnack: ({ message }: Json) => {
      snacks.push(message);
      return { remove: () => snacks.splice(snacks.indexOf(message), 1) };
    },
  };
  const connection = {
    notifications,
    dispatch: async (method: string, path: string, args: Json) => {
      requests.push([`${method} ${path}`, args]);
      return answer(path, args);
    },
  } as Json;
  connection.recovery = new Recovery();
  connection.reactions = new Reactions();
  connection.locale = new Locale(connection, {
    lang: 'en',
    date_format: '%d/%m/%Y',
    time_format: '%H:%M',
  });
  // The screen is declared below, which works because this body runs only when called.
  const by_name = (name: string) => screen.fields.find((field: Field) => field.name === name);
  const screen: Json = {
    id: 1,
    view: { id: 1 },
    group: {},
    type: 'form',
    model: 'thing',
    connection,
    notifications,
    fields: [],
    actions: [],
    data: { records: [] },
    acted_on: new Set(),
    loaded_records: [],
    get_record_by_id: () => undefined,
    needs_server_on_change: () => false,
    get_widget: () => false,
    add_sub_screen: () => {},
    get_field_by_name: by_name,
    get_field_by_any_name: by_name,
    // Nothing is cached: each call asks again.
    get_from_cache: (_key: string, ask: () => Json) => ask(),
    ...members,
  };
  // Fields get the ids 1, 2, 3 by position and are visible, unless the definition says otherwise.
  screen.fields = definitions.map((definition, index) =>
    createField({ id: index + 1, visible: true, ...definition }, screen),
  );
  // The record has id 7 unless the values give another, such as -1 for a new record.
  const record = new Record({ id: 7, ...values }, screen);
  return { screen, record, snacks, requests, field: name => by_name(name) };
}
