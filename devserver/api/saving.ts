import { wrong_form } from '../db/form.ts';
import type { Row } from '../db/model.ts';
import { type Call, Refusal, structured, type Values } from '../http.ts';
import type { World } from '../world.ts';
import { present, stored } from './rows.ts';

interface Draft {
  model: string;
  row: Row;
  before: Row | undefined;
  /** The id that the client knows it by: its errors go there. */
  sent_id: number;
  /** Names of the values that came with the request. */
  changed: string[];
  children: { field: string; drafts: Draft[] }[];
}

const empty = (value: unknown) => value === null || value === undefined || value === '';

/** What the record would be, without touching anything yet. */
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

function errors(world: World, { model, row, before, sent_id, changed, children }: Draft): Values {
  const definition = world.db.model(model)!;
  const own: Values = {};
  for (const [name, { required, readonly, compute }] of Object.entries(definition.fields))
    if (required && !readonly && !compute && empty(row[name])) own[name] = 'required';
  for (const name of changed) {
    const fault = wrong_form(definition.fields[name]!, row[name], world.db);
    if (fault) own[name] ??= fault;
  }
  Object.assign(own, definition.check?.(row, before, world.db));
  return Object.assign(
    Object.keys(own).length ? { [sent_id]: own } : {},
    ...children.flatMap(({ drafts }) => drafts.map(child => errors(world, child))),
  );
}

function write(
  world: World,
  { model, row, before, children }: Draft,
  company: number,
  back: Values = {},
): Row {
  const { db } = world;
  const definition = db.model(model)!;
  Object.assign(row, back);
  if (definition.store) return definition.store(row, db);
  let kept: Row;
  if (before) kept = Object.assign(before, row);
  else {
    const { id: _sent, ...values } = row;
    kept = db.insert(model, { ...values, ...(definition.by_company ? { company } : {}) });
    definition.created?.(kept);
  }
  for (const { field, drafts } of children) {
    const { back: name } = definition.fields[field]!;
    for (const child of drafts) write(world, child, company, { [name!]: kept.id });
  }
  return kept;
}

/** Saves one record with its child rows: all of it or nothing. */
export function save_record({ world, session, args }: Call) {
  const sent = Object.entries(structured<Values>(args.values, {}));
  const [key, values] = sent[0] ?? [];
  if (sent.length !== 1 || !values || typeof values !== 'object')
    throw new Refusal(400, 'Send one record at a time');
  const action_view = world.designs.find('actions', args.action_id)?.view;
  // A row of a united list names the form of its real record, not its model.
  const real_view = args.action_id ? undefined : world.designs.view(args.view_id);
  const model = String(real_view?.model || args.model || action_view?.model || '');
  const planned = draft(world, model, { ...values, id: Number(key) }, session.company);

  const definition = world.db.model(model)!;
  if (!planned.before && definition.defaults) {
    const defaults = definition.defaults({ db: world.db, session });
    for (const [name, value] of Object.entries(defaults))
      if (planned.row[name] === undefined) planned.row[name] = value;
  }
  const invalid_fields = errors(world, planned);
  const texts = Object.values(invalid_fields).flatMap(record => Object.entries(record as Values));
  if (texts.length) {
    const names = texts.map(([name, text]) => (text === 'required' ? `${name} is required` : text));
    throw new Refusal(400, { error: names.join('. '), invalid_fields });
  }
  const row = write(world, planned, session.company);
  const view = action_view?.model === model ? action_view : world.designs.view(args.view_id);
  return { [key!]: present(world, view?.model === model ? view : undefined, model, row) };
}
