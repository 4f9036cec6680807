import { rework_line } from '../data/sales.ts';
import { wrong_form } from '../db/form.ts';
import type { ModelField, Row } from '../db/model.ts';
import { type Call, Refusal, structured, type Values } from '../http.ts';
import type { World } from '../world.ts';
import { present, stored } from './rows.ts';

interface Draft {
  model: string;
  row: Row;
  before: Row | undefined;
  /** The record's id in the request, negative if it is new. Its errors are reported under this id. */
  sent_id: number;
  /** Names of the fields that the request sets. */
  changed: string[];
  children: { field: string; drafts: Draft[] }[];
}

/** New rows by "model,id", with the id that they have in the request. */
type NewRows = Map<string, Row>;

function new_rows({ model, row, sent_id, children }: Draft, found: NewRows = new Map()): NewRows {
  if (sent_id <= 0) found.set(`${model},${sent_id}`, row);
  for (const child of children.flatMap(({ drafts }) => drafts)) new_rows(child, found);
  return found;
}
/** The new row that a link means, when the same request creates the row and the link. */
const linked = (unsaved: NewRows, { type, target }: ModelField, value: unknown) =>
  type === 'many2one' && Number(value) < 0 ? unsaved.get(`${target},${value}`) : undefined;

const empty = (value: unknown) => value === null || value === undefined || value === '';

/** The record as it will be after the save, with its child rows. Nothing is stored yet. */
function draft(world: World, model: string, sent: Values, company: number): Draft {
  const definition = world.db.model(model);
  if (!definition) throw new Refusal(400, `Unknown model: ${model}`);
  const id = Number(sent.id);
  const before = id > 0 ? world.db.get(model, id) : undefined;
  if (id > 0 && (!before || (before.company && before.company !== company)))
    throw new Refusal(400, 'This record has been deleted');
  const values = stored(world, model, sent);
  const row = { ...before, ...values, id };
  const children = Object.entries(definition.fields)
    .filter(([field, { back }]) => back && Array.isArray(sent[field]))
    .map(([field, { target }]) => ({
      field,
      drafts: (sent[field] as unknown[])
        .filter((child): child is Values => !!child && typeof child === 'object')
        .map(child => draft(world, target!, child, company)),
    }));
  return { model, row, before, sent_id: id, changed: Object.keys(values), children };
}

function errors(world: World, planned: Draft, unsaved: NewRows): Values {
  const { model, row, before, sent_id, changed, children } = planned;
  const definition = world.db.model(model)!;
  const own: Values = {};
  for (const [name, { required, readonly, compute }] of Object.entries(definition.fields))
    if (required && !readonly && !compute && empty(row[name])) own[name] = 'required';
  for (const name of changed) {
    const field = definition.fields[name]!;
    const fault = linked(unsaved, field, row[name]) ? undefined : wrong_form(field, row[name], world.db);
    if (fault) own[name] ??= fault;
  }
  Object.assign(own, definition.check?.(row, before, world.db));
  return Object.assign(
    Object.keys(own).length ? { [sent_id]: own } : {},
    ...children.flatMap(({ drafts }) => drafts.map(child => errors(world, child, unsaved))),
  );
}

/** Stores a record with its child rows. Links between new rows come last, because they need the new ids. */
function write_all(world: World, planned: Draft, unsaved: NewRows, company: number): Row {
  const links: { row: Row; name: string; to: Row }[] = [];
  const ids = new Map<Row, number>();
  const write_one = (each: Draft, back: Values): Row => {
    const kept = write(world, each, company, back);
    ids.set(each.row, kept.id);
    for (const [name, field] of Object.entries(world.db.model(each.model)!.fields)) {
      const to = linked(unsaved, field, kept[name]);
      if (to) links.push({ row: kept, name, to });
    }
    for (const { field, drafts } of each.children) {
      const { back: name } = world.db.model(each.model)!.fields[field]!;
      for (const child of drafts) write_one(child, { [name!]: kept.id });
    }
    return kept;
  };
  const kept = write_one(planned, {});
  for (const { row, name, to } of links) row[name] = ids.get(to);
  return kept;
}

function write(world: World, { model, row, before }: Draft, company: number, back: Values): Row {
  const { db } = world;
  const definition = db.model(model)!;
  Object.assign(row, back);
  if (definition.store) return definition.store(row, db);
  if (before) return Object.assign(before, row);
  const { id: _sent, ...values } = row;
  const kept = db.insert(model, { ...values, ...(definition.by_company ? { company } : {}) });
  definition.created?.(kept);
  if (world.reworks_lines && model === 'sale.line') rework_line(kept, db);
  return kept;
}

/** Saves one record with its child rows: all of it or nothing. */
export function save_record({ world, session, args }: Call) {
  const sent = Object.entries(structured<Values>(args.values, {}));
  const [key, values] = sent[0] ?? [];
  if (sent.length !== 1 || !values || typeof values !== 'object')
    throw new Refusal(400, 'Send one record at a time');
  const action_view = world.designs.find('actions', args.action_id)?.view;
  // A row of a list that joins several models arrives with the form of its record, but without a model.
  const real_view = args.action_id ? undefined : world.designs.view(args.view_id);
  const model = String(real_view?.model || args.model || action_view?.model || '');
  const planned = draft(world, model, { ...values, id: Number(key) }, session.company);

  const definition = world.db.model(model)!;
  if (!planned.before && definition.defaults) {
    const defaults = definition.defaults({ db: world.db, session });
    for (const [name, value] of Object.entries(defaults))
      if (planned.row[name] === undefined) planned.row[name] = value;
  }
  const unsaved = new_rows(planned);
  const invalid_fields = errors(world, planned, unsaved);
  const texts = Object.values(invalid_fields).flatMap(record => Object.entries(record as Values));
  if (texts.length) {
    const names = texts.map(([name, text]) => (text === 'required' ? `${name} is required` : text));
    throw new Refusal(400, { error: names.join('. '), invalid_fields });
  }
  const row = write_all(world, planned, unsaved, session.company);
  const view = action_view?.model === model ? action_view : world.designs.view(args.view_id);
  const answer = present(world, view?.model === model ? view : undefined, model, row);
  if (world.reworks_lines) for (const { field } of planned.children) delete answer[field];
  return { [key!]: answer };
}
