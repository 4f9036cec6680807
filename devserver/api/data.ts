/*
 * Serves the records behind views: lists, groups, deletion, changes in open forms, sorting by
 * hand, export and lookups by model. `read` and `exported` share `find`, which gathers the filters
 * and the order from the request and searches within the user's company. Its raw rows are then
 * turned into what clients expect by `present` and `wire`, or into plain text by `shown` for a
 * spreadsheet. Views with computed rows skip the search entirely. Errors that the user can mend
 * are thrown as `Refusal`.
 */
import { type Domain, read_domain } from '../db/domain.ts';
import type { Row } from '../db/model.ts';
import { groups, search, shown } from '../db/search.ts';
import { type Call, file, not_found, Refusal, structured, type Values } from '../http.ts';
import { computed_rows } from '../packages/made-views.ts';
import { xlsx, xlsx_type } from '../packages/xlsx.ts';
import { routes } from '../router.ts';
import { find_action, view_of, views } from '../views/index.ts';
import { group_rows } from './groups.ts';
import { present, wire } from './rows.ts';
import { save_record } from './saving.ts';

/** The domain of an action that opens a list: `target_view_domain`, filled in with the parameters. */
function action_domain(action_id: unknown, params: unknown): Domain {
  const clauses = structured<[string, string, unknown][]>(params, []);
  if (!Array.isArray(clauses) || !clauses.length) return [];
  const template: string | undefined = find_action(action_id)?.action.target_view_domain;
  // Without a template the parameters are themselves the domain.
  if (!template) return clauses;
  // Only name and value matter for the template; the operator of the clause is dropped.
  const values = Object.fromEntries(clauses.map(([name, , value]) => [name, value]));
  // Values go in as JSON, so text gets its quotes: with `party` set to 5, `["party", "=",
  // {party}]` becomes `["party", "=", 5]`. A name without a value becomes null. The replacement is
  // a function because a `$` in a plain replacement string would have a special meaning.
  return read_domain(template.replace(/\{(\w+)\}/g, (_, name) => JSON.stringify(values[name] ?? null)));
}

/**
 * Collects the filters from all the places where a request can carry them. `read` also hands them
 * to `groups`, so groups and rows follow the same filters.
 */
const all_domains = (args: Values): Domain[] => [
  read_domain(args.search),
  read_domain(args.custom_filter),
  read_domain(args.base_domain),
  read_domain(args.base_domain_search),
  read_domain(structured<Values>(args._view_context, {}).board_widget_domain),
  action_domain(args.action_id, args.action_params),
];

function find(call: Call, model: string): Row[] {
  const { world, session, args } = call;
  const asked = structured<[string, string][]>(args.order, []);
  // A list that users sort by hand shows their order unless the request asks for another.
  const view = view_of(args.view_id);
  // The order is chosen in steps: what the request asks for, the order by hand, the view's order,
  // the model's order, and else none.
  const by_hand = view?.definition.sequence_fname;
  // The domains are read inside the `try`, so one that can't be parsed ends up in the `catch` as
  // well.
  try {
    return search(world.db, {
      model,
      company: session.company,
      domains: all_domains(args),
      text: args.search_text,
      order: asked.length
        ? asked
        : by_hand
          ? [[by_hand, 'ASC']]
          : (view?.order ?? world.db.model(model)?.order ?? []),
    });
  } catch (error) {
    // Only unreadable input is the user's doing. Other errors go on unchanged.
    if (error instanceof SyntaxError) throw new Refusal(400, `The search can't be read: ${error.message}`);
    throw error;
  }
}

function paged<T>(rows: T[], { limit, offset }: Values): T[] {
  const from = Number(offset) || 0;
  // A limit of 0 gives no rows, which is why it is compared with undefined and null instead of
  // tested for truth. Limit 10 with offset 20 gives rows 20 to 29, counted from 0.
  return limit === undefined || limit === null ? rows.slice(from) : rows.slice(from, from + Number(limit));
}

function read(call: Call) {
  const { world, args } = call;
  const view = world.designs.view(args.view_id);
  // Comes before the check of the model, since these rows come from code and not from a search.
  if (view?.definition.data_origin === 'computed') {
    const { rows, error } = computed_rows(world, view.id);
    if (error) throw new Refusal(400, error);
    return args.count ? rows.length : paged(rows, args);
  }
  const model = view?.model || String(args.model ?? '');
  if (!world.db.model(model)) throw not_found('No such view');
  const rows = find(call, model);
  // Counts rows and not groups, as it returns before any grouping.
  if (args.count) return rows.length;

  // Gets the first say. Only if it returns nothing does the grouping by field names below apply.
  const grouped = view && group_rows(world, view, rows, args);
  if (grouped) return grouped;
  const names = structured<string[]>(args.group_by, []);
  // Finds the level to send. With `group_by` of `a` and `b`, no opened group gives -1 and so
  // groups by `a`. Opening `a` gives 0 and groups by `b`. Opening `b` gives 1, where no name
  // follows, so the rows themselves are sent.
  const opened = args.current_grouping ? names.indexOf(args.current_grouping) : -1;
  const grouping = names[opened + 1];
  if (grouping) {
    if (!world.db.model(model)!.fields[grouping]) throw new Refusal(400, `Unknown field: ${grouping}`);
    return paged(groups(world.db, model, rows, grouping, all_domains(args)), opened < 0 ? args : {}).map(
      group => ({
        ...group,
        ...wire(world, model, { [grouping]: group[grouping] }, grouping),
      }),
    );
  }
  // `limit` and `offset` page the groups. The rows of an opened group are sent all at once.
  return paged(rows, opened < 0 ? args : {}).map(row => present(world, view, model, row));
}

function remove({ world, session, args }: Call) {
  const model = view_of(args.view)?.model ?? '';
  const ids: number[] = structured(args.ids, []);
  const rows = ids.map(id => world.db.get(model, id));
  // Checks all records before the loop below removes the first, so a refusal leaves all of them in
  // place. Records without a company pass for any company.
  for (const row of rows) {
    if (!row || (row.company && row.company !== session.company))
      throw new Refusal(400, 'This record is gone already');
    // The model may give a reason to keep a record, which becomes the message.
    const reason = world.db.model(model)?.keep?.(row, world.db);
    if (reason) throw new Refusal(400, reason);
  }
  for (const id of ids) world.db.remove(model, id);
  return { result: null };
}

function on_change({ world, args }: Call) {
  const view = world.designs.view(args.view_id);
  const model = world.db.model(view?.model);
  if (!view || !model) throw not_found('No such view');
  const values = structured<Values>(args.values, {});
  const changed = structured<string[]>(args.changed_fields, []);
  const result = model.on_change?.(values, changed, world.db) ?? {};
  // Computed fields have to see what the model has just changed, so they get the typed values with
  // the result on top.
  const after = { ...values, ...result };
  for (const [name, field] of Object.entries(model.fields)) {
    // Computes just the fields that the view shows; the others aren't sent.
    const shown = view.fields.some(each => each.name === name);
    if (field.compute && shown) result[name] = field.compute(after, world.db);
  }
  const answer: Values = {};
  // Answers with changed and computed fields only, not with all the values that came in.
  for (const name of Object.keys(result)) Object.assign(answer, wire(world, model.name, after, name));
  return answer;
}

/** Moves a record to another place in its list, and numbers all records anew. */
function reorder({ world, session, args }: Call) {
  const view = view_of(args.view_id);
  const field = view?.definition.sequence_fname;
  const row = view && world.db.get(view.model, args.id);
  if (!row || !field) throw new Refusal(400, 'These records have no order of their own');
  // `filter` makes a new array, so sorting and splicing leave the table's own order alone. Records
  // of other companies are left out and keep their numbers.
  const rest = world.db
    .all(view.model)
    .filter(each => each !== row && (!each.company || each.company === session.company))
    .sort((a, b) => a[field] - b[field]);
  // `after_id` names the record that will follow the moved one, `before_id` the one that will
  // precede it. With A, B and C, `after_id` of B gives place 1 and so A, row, B, C; `before_id` of
  // B gives 2 and so A, B, row, C.
  const place = args.to_end
    ? rest.length
    : args.after_id
      ? rest.findIndex(each => each.id === args.after_id)
      : rest.findIndex(each => each.id === args.before_id) + 1;
  // An `after_id` that isn't found gives -1, which is raised to 0 and puts the record first.
  // Unraised, `splice` would count from the end.
  rest.splice(Math.max(0, place), 0, row);
  for (const [index, each] of rest.entries()) each[field] = index + 1;
  return { done: true };
}

function exported(call: Call) {
  const view = find_action(call.args.action_id)?.view;
  if (!view) throw not_found('No such action');
  const ids = structured<number[]>(call.args.active_ids, []);
  // Exports the rows that the list shows. If an action opened the list, the domain of that action applies.
  const of_list = { ...call, args: { ...call.args, action_id: call.args.origin_action_id } };
  // Selected ids narrow the result of the search, so a record that the list's filters exclude is
  // not exported even if its id is sent. No ids means all rows.
  const rows = find(of_list, view.model).filter(row => !ids.length || ids.includes(row.id));
  const columns = view.fields.filter(field => field.visible);
  // The first row holds the labels of the columns. Paging applies after the selection.
  const table = [
    columns.map(column => column.description),
    ...paged(rows, call.args).map(row =>
      columns.map(column => shown(call.world.db, view.model, row, column.name)),
    ),
  ];
  return file(`${view.key}.xlsx`, xlsx_type, xlsx(table));
}

function search_read(call: Call) {
  const { world, params, args, session } = call;
  const model = params.model ?? '';
  if (!world.db.model(model)) throw not_found('No such model');
  // Accepts both separators: `name;code,date` gives three names. Without any, rows have just `id`
  // and `rec_name`.
  const names = String(args.fields ?? '')
    .split(/[;,]/)
    .filter(Boolean);
  const rows = search(world.db, {
    model,
    company: session.company,
    domains: [read_domain(args.domain)],
    order: structured(args.order, []),
  });
  return paged(rows, args).map(row => {
    const result: Values = { id: row.id, rec_name: world.db.rec_name(model, row) };
    for (const name of names) Object.assign(result, wire(world, model, row, name));
    return result;
  });
}

/**
 * Types that go by another name in the reply of `model_fields`. The rest keep theirs.
 */
const model_types = new Map([
  ['multi_link', 'many2many'],
  ['multi_selection', 'multiselection'],
]);

/**
 * Describes the fields of a model by name. Keys for a link's target or a selection's options
 * appear only on fields that have them, and options turn into pairs of value and label.
 */
function model_fields({ world, params }: Call) {
  const model = world.db.model(params.model);
  if (!model) throw not_found('No such model');
  return Object.fromEntries(
    Object.entries(model.fields).map(([name, { type, description, required, target, selection_options }]) => [
      name,
      {
        type: model_types.get(type) ?? type,
        string: description,
        required: !!required,
        ...(target && { relation: target, related_model_string: world.db.model(target)?.label }),
        ...(selection_options && {
          selection: selection_options.map(({ value, label }: Values) => [value, label]),
        }),
      },
    ]),
  );
}

export const data_routes = routes({
  'GET /data/get': read,
  'POST /data/save': save_record,
  'POST /data/delete': remove,
  'POST /data/on_change': on_change,
  'POST /data/reorder': reorder,
  'GET /data/export': exported,
  'GET /data/available_models': ({ world }) =>
    [...world.db.models.values()].map(model => ({ id: model.name, rec_name: model.label })),
  'POST /data/reference_go_resolve': ({ world, args }) => {
    // Takes the first form of this model, in the order in which `views` holds them.
    const form = [...views.values()].find(
      view => view.model === args.model && view.definition.type === 'form',
    );
    if (form) return { mode: 'modal', view_id: form.id };
    // Without a form the client is sent elsewhere if the model exists, and nowhere if it doesn't.
    return { mode: world.db.model(args.model) ? 'sao' : 'none', view_id: null };
  },
  'POST /data/reference_go_sao': ({ world, args, origin }) => {
    const row = world.db.get(String(args.model), Number(args.id));
    if (!row) return { error: 'This record is gone already' };
    // The model's name is encoded because it comes from the request and may hold characters such
    // as `/`, which separates it from the id here.
    return { url: `${origin}/client/#${encodeURIComponent(String(args.model))}/${row.id}` };
  },
  'GET /data/:model/search_read': search_read,
  'GET /data/:model/fields': model_fields,
});
