import { Answer, type Call, structured, type Values } from '../http.ts';
import { find_action, view_of } from '../views/index.ts';
import type { OtherWays } from './index.ts';

const worked_out = new Set(['formula', 'function_classmethod', 'lookup']);

/**
 * A record as some servers send it: null for empty lists and unset members, several choices as text, and no
 * "name." member for an empty link.
 */
function row(given: Values, fields: Values[]): Values {
  const without = { record_status: null, record_context: null, extended_attributes: null, _styles: null };
  const result: Values = { ...without, ...given, write_date: '2026-01-05 08:30:00', create_uid: 1 };
  for (const { name, type } of fields) {
    const value = given[name];
    const is_empty = value === null || (Array.isArray(value) && !value.length);
    if (is_empty) {
      if (name in given) result[name] = null;
      delete result[`${name}.`];
    } else if (type === 'multi_selection' && Array.isArray(value)) result[name] = JSON.stringify(value);
    // Some servers send a single reference without a list, and of a file only its size.
    else if (type === 'multi_reference' && Array.isArray(value) && value.length === 1)
      result[name] = value[0];
    else if (type === 'binary') result[name] = 2048;
    // Computed numbers may arrive as text.
    else if (worked_out.has(type) && typeof value === 'number') result[name] = value.toFixed(4);
    // Linked records may come in another order than their ids.
    else if (Array.isArray(given[`${name}.`])) result[`${name}.`] = given[`${name}.`].toReversed();
  }
  if (given.record_status && typeof given.record_status === 'object')
    result.record_status = JSON.stringify(given.record_status);
  return result;
}

const fields_of = (view: unknown) => view_of(view)?.fields ?? [];
const map_rows = (rows: Values, change: (values: Values) => Values): Values =>
  Object.fromEntries(Object.entries<Values>(rows).map(([id, values]) => [id, change(values)]));
const by_id = (rows: Values, fields: Values[]): Values => map_rows(rows, values => row(values, fields));

/** The stored child rows that the client sent with a record. Some servers return them beside the record. */
function rows_sent_along({ args }: Call): Values {
  const lists = Object.values(structured<Values>(args.values, {})).flatMap(sent =>
    Object.values<unknown>(sent).filter(Array.isArray),
  );
  const rows = lists.flat().filter((each): each is Values => each?.id > 0);
  return Object.fromEntries(rows.map(each => [each.id, each]));
}

const fields_of_action = ({ args }: Call) =>
  find_action(args.action_id)?.view.fields ?? fields_of(args.view_id);

const without_nulls = (values: Values): Values =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== null));

/** Some servers answer an action with `records` in another order than asked for, and a list `waiting`. */
const changed = (answer: unknown, call: Call) => {
  if (!Array.isArray(answer)) return answer;
  const fields = call.params.view ? fields_of(call.params.view) : fields_of_action(call);
  return {
    records: answer.map(entry => map_rows(by_id(entry, fields), without_nulls)).reverse(),
    waiting: [],
  };
};

export const records: OtherWays = {
  'GET /data/get': (answer, { args }) => {
    if (!Array.isArray(answer)) return answer;
    const rows = answer.map(each => row(each, fields_of(args.view_id)));
    // Some servers send groups without ids.
    if (structured<unknown[]>(args.group_by, []).length)
      for (const each of rows) if (each._childs_domain) delete each.id;
    // To a `partial` request some servers send only the members that have a value.
    return args.partial ? rows.map(without_nulls) : rows;
  },
  'POST /data/save': (answer, call) => ({
    ...rows_sent_along(call),
    ...by_id(answer, fields_of_action(call)),
  }),
  // Some servers leave out the linked records, so that the client has to ask for their names.
  'POST /data/on_change': answer => {
    const values = Object.entries(answer).filter(([name]) => !name.endsWith('.'));
    return values.length ? Object.fromEntries(values) : new Answer(204, undefined);
  },
  'POST /actions/classmethod': changed,
  'POST /workflow/:view/run_transition/:name': changed,
  'GET /field/field_options': options =>
    options.map((option: Values) => ({ color: null, style: null, record_style: null, ...option })),
  'GET /field/get_option_values': (values: Values[]) => values.toReversed(),
  'GET /view/default_values': ([values], { args }) => [
    { ...Object.fromEntries(fields_of(args.view_id).map(({ name }) => [name, null])), ...values },
  ],
};
