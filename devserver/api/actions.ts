/*
 * Answers the requests that a client sends when a user triggers an action on records. The
 * request's action or view names the model, `rows_of` loads the rows and checks their company,
 * `run` calls the model's method on them, and `answered` gives the rows back as the view shows
 * them after the change. Mails and custom actions change no records: they end up in the outbox.
 * Reports print sales as a PDF.
 */
import type { Row } from '../db/model.ts';
import { type Call, file, not_found, Refusal, structured, type Values } from '../http.ts';
import { pdf } from '../pdf.ts';
import { routes } from '../router.ts';
import type { View } from '../views/build.ts';
import { view_of } from '../views/index.ts';
import type { World } from '../world.ts';
import { present } from './rows.ts';

function action_of({ world, args }: Call) {
  const found = world.designs.find('actions', args.action_id);
  if (!found) throw not_found('No such action');
  return { view: found.view, action: found.item };
}

/**
 * Takes a bare id or a record that holds one: 7, "7" and `{ id: 7 }` all give 7.
 */
const id_of = (value: unknown) => Number((value as Values)?.id ?? value);

/**
 * A single id counts as a list of one, and the order of the ids is kept. A row of another company
 * gets the same refusal as a missing one; a row without a company passes.
 */
export function rows_of({ world, session }: Call, model: string, ids: unknown): Row[] {
  return (Array.isArray(ids) ? ids : [ids]).map(id => {
    const row = world.db.get(model, id_of(id));
    if (!row || (row.company && row.company !== session.company))
      throw new Refusal(400, 'This record has been deleted');
    return row;
  });
}

export const answered = (world: World, view: View, rows: Row[]): Values[] =>
  rows.map(row => ({ [row.id]: present(world, view, view.model, row) }));

function run(call: Call, view: View, name: string, ids: unknown, values: Values): Row[] {
  const { world, session } = call;
  const method = world.db.model(view.model)?.methods?.[name];
  if (!method) throw new Refusal(400, `The server has no method "${name}"`);
  const rows = rows_of(call, view.model, ids);
  // Checked for all rows before the method runs, so one closed row stops the whole request. With
  // ids 4 and 5, where 5 is closed, neither changes.
  const closed = rows.find(row => world.db.model(view.model)?.status?.(row)?._readonly);
  if (closed)
    throw new Refusal(400, {
      error: `${world.db.rec_name(view.model, closed)} is closed and can't be changed`,
      invalid_fields: { [closed.id]: { state: 'closed' } },
    });
  method(rows, { db: world.db, session }, values);
  return rows;
}

/** Runs a method on rows of a list that joins several models. Each row names its own model and id. */
function run_on_united(call: Call, view: View, name: string, chosen: Values[]) {
  const { world, session } = call;
  const rows = chosen.flatMap(({ id, model }) => rows_of(call, String(model), id));
  world.db.model(view.model)!.methods![name]!(rows, { db: world.db, session }, {});
  // Read after the method has run, so that the joined rows show the new values.
  const after = world.db.all(view.model);
  // Rows from different models can have the same id, so the model must match, too.
  const is_named = (row: Row, { id, model }: Values) => row.real_id === id && row.model === model;
  // A row that has left the joined list through the method is missing from the answer.
  return chosen.flatMap(named => {
    const row = after.find(each => is_named(each, named));
    return row ? { [row.real_id]: present(world, view, view.model, row) } : [];
  });
}

function classmethod(call: Call) {
  const { view, action } = action_of(call);
  const values = structured<Values>(call.args.values, {});
  if (view.definition.data_origin === 'model_mixin')
    return run_on_united(call, view, action.name, values.records);
  // Without ids in any of these places the method runs on an empty list, and the answer is empty.
  const rows = run(call, view, action.name, values.ids ?? values.records ?? values.id ?? [], values);
  return answered(call.world, view, rows);
}

function method(call: Call) {
  const view = view_of(call.args.view_id);
  if (!view) throw not_found('No such view');
  const rows = run(call, view, call.params.name ?? '', call.args.ids, {});
  // Merges the rows into one object by id, where `classmethod` answers with a list of objects that
  // hold one row each.
  return Object.assign({}, ...answered(call.world, view, rows));
}

/** Keeps the data of mails and custom methods in the outbox for tests to read. Nothing is really sent. */
const noted = (call: Call) => {
  // An unknown action is refused here, before anything is noted.
  const { action } = action_of(call);
  call.world.outbox.push({ action: action.name, data: structured(call.args.data, []) });
  return { done: true };
};

function sales_report(call: Call, ids: unknown[]) {
  const { db } = call.world;
  // A sale with two lines prints as five: heading, two lines, total and a blank one.
  const lines = rows_of(call, 'sale', ids).flatMap(sale => [
    `${sale.number}   ${sale.date}   ${db.rec_name('party', db.get('party', sale.party))}`,
    ...db.children('sale', sale, 'lines').map(line => `      ${db.rec_name('sale.line', line)}`),
    `      Total ${db.value('sale', sale, 'total')}`,
    '',
  ]);
  return file('sales.pdf', 'application/pdf', pdf(lines));
}

export const action_routes = routes({
  'POST /actions/classmethod': classmethod,
  'POST /actions/method/:name': method,
  'POST /actions/batch_update': noted,
  'POST /actions/custom_action': noted,
  'PUT /actions/custom_action': noted,
  'PATCH /actions/custom_action': noted,
  'GET /actions/custom_action': noted,
  'DELETE /actions/custom_action': noted,
  'PUT /machines/restart': noted,
  'POST /actions/send_mail': noted,
  'POST /actions/sao_link': () => ({ url: 'https://example.com/records' }),
  'GET /actions/report': call => {
    const ids = structured<unknown[]>(call.args.ids, []);
    if (!ids.length) throw new Refusal(400, 'Choose what to print');
    return action_of(call).action.send_to_queue
      ? { queued: true, message: `${ids.length} in the print queue` }
      : sales_report(call, ids);
  },
  'GET /report/view_reports/:view': ({ params }) =>
    view_of(params.view)?.model === 'sale' ? [{ id: 1, name: 'Order confirmation' }] : [],
  'GET /report/get/:id': call => sales_report(call, structured<unknown[]>(call.args.ids, [call.args.ids])),
});
