import { made_once } from '../../expr/common/made-once';
import type { FieldDefinition } from '../../fields/types';
import type { RecordValues } from '../../records/types';
import type { ViewDefinition, ViewId } from '../../screens/types';
import type { Connection } from '../../session/connection/connection';
import { same_id } from '../../session/requests/answers';
import { is_text } from '../../session/requests/reading';
import type { OfflineArgs } from '../../session/services';
import type { Database } from '../database';
import { is_row } from '../documents';
import { without_twins } from '../saves/carry-out/matching';
import { as_row } from './rows';
import type { ViewRow } from './views';

/** The key of a row as a list. The view's id comes first. */
export const parts_of = ({ key }: ViewRow): unknown[] => (Array.isArray(key) ? key : [key]);

/** Orders rows by the second part of their key: numbers by size, texts by letters. */
function by_key(one: ViewRow, other: ViewRow): number {
  const [left, right] = [parts_of(one)[1], parts_of(other)[1]];
  if (typeof left === 'number' && typeof right === 'number') return left - right;
  return String(left ?? '') < String(right ?? '') ? -1 : left === right ? 0 : 1;
}

/** The model of the rows in a list. */
export const model_of = ({ display_view, target_model }: Partial<FieldDefinition>) =>
  String(display_view?.model || target_model || '');

export const is_list = ({ type }: Partial<FieldDefinition>) => String(type).endsWith('one2many');

/** Answers requests about views and fields from the descriptions that the server has sent to the device. */
export class FieldsHandler {
  private readonly known = new WeakMap<readonly ViewRow[], Map<string, readonly FieldDefinition[]>>();

  constructor(
    readonly db: Database,
    readonly connection: Connection,
  ) {}

  getFieldById(id: ViewId | undefined): Promise<Partial<FieldDefinition>> {
    return this.db.getDocument<FieldDefinition>(`fields:${id}`);
  }

  async getExtraViews(view: ViewDefinition, args: OfflineArgs): Promise<unknown[]> {
    if (args.pivot_values && Object.keys(args.pivot_values).length) return [];
    const rows = await this.db.pool.get(args.model).get_data({ search: args.search });
    const extra = Array.isArray(rows) && rows[0]?.[view.extended_models_fname ?? ''];
    return Array.isArray(extra) ? extra : [];
  }

  async getFields(args: OfflineArgs): Promise<unknown[]> {
    const { view_id } = args;
    const view = await this.db.structure.get<ViewDefinition>(`views:${view_id}`);
    const extra = view.multi_model_view ? await this.getExtraViews(view, args) : [];
    if (extra.length) {
      const mixed = await this.db.getDocument<{ fields: FieldDefinition[] }>(
        `multi_model_fields:${view_id}_${extra.join('_')}`,
      );
      if (mixed.fields) return mixed.fields;
    }
    const rows = (await this.db.views.query('fields/by_view')).filter(row =>
      same_id(parts_of(row)[0], view_id),
    );
    return Promise.all(rows.sort(by_key).map(async ({ id }) => as_row(await this.db.getDocument(id))));
  }

  /** The names of a view's fields. */
  async names_of(view_id: ViewId | undefined): Promise<ReadonlySet<string>> {
    const rows = await this.db.views.query('fields/field_by_name');
    const own = rows.filter(row => same_id(parts_of(row)[0], view_id));
    return new Set(own.map(row => String(parts_of(row)[1])));
  }

  private async find_row(name: string, view_id: ViewId | undefined): Promise<ViewRow | undefined> {
    const rows = await this.db.views.query('fields/field_by_name');
    return rows.find(row => parts_of(row)[1] === name && same_id(parts_of(row)[0], view_id));
  }

  /** The fields that the views of a model have. Read once, until the descriptions change. */
  async fields_of(model: string | undefined): Promise<readonly FieldDefinition[]> {
    const rows = await this.db.views.query('fields/field_by_name');
    const routes = this.connection.offline_routes.filter(route => route.model === model);
    const views = routes.map(({ id }) => String(id));
    const known = made_once(this.known, rows, () => new Map());
    const fields = known.get(`${model}:${views}`);
    if (fields) return fields;
    const keys = rows.filter(row => views.includes(String(parts_of(row)[0]))).map(({ id }) => id);
    const found = await this.db.structure.allDocs<FieldDefinition>({ include_docs: true, keys });
    const read = found.rows.flatMap(({ doc }) => doc ?? []);
    known.set(`${model}:${views}`, read);
    return read;
  }

  /** A field of a view, or of another view of its model: forms have fields that their list doesn't have. */
  async getFieldByName(name: string, view_id: ViewId | undefined): Promise<Partial<FieldDefinition>> {
    const row = await this.find_row(name, view_id);
    if (row) return this.db.getDocument<FieldDefinition>(row.id);
    const fields = await this.fields_of(this.db.model_of_route(view_id));
    return fields.find(field => field.name === name) ?? {};
  }

  /** The form in which a save was made. Others may have been joined to it, so the one that has most of its fields. */
  async form_of_save({ model, values = {}, action_id }: OfflineArgs) {
    const [record = {}] = Object.values(values);
    const actions = await this.db.views.query('actions/by_view');
    const view = actions.find(({ id }) => id === `actions:${action_id}`)?.key;
    const forms = this.connection.offline_routes.filter(each => each.model === model && each.type === 'form');
    const counts = forms.map(async ({ id }) => {
      const names = await this.names_of(id);
      return Object.keys(record).filter(name => names.has(name)).length + (same_id(id, view) ? 0.5 : 0);
    });
    const found = await Promise.all(counts);
    return forms[found.indexOf(Math.max(...found))];
  }
  /** Whether users can't type this field in the form of its model, so that only the server fills it in. */
  async is_read_only(name: string, model: string, view_id: ViewId): Promise<boolean> {
    const form = this.connection.offline_routes.find(each => each.model === model && each.type === 'form');
    return !!(await this.getFieldByName(name, form?.id ?? view_id)).readonly;
  }

  async getFieldType(name: string, view_id: ViewId): Promise<string | false> {
    const type = (await this.find_row(name, view_id))?.value;
    return is_text(type) && type;
  }

  async getFieldOptions(args: OfflineArgs): Promise<RecordValues[]> {
    const { target_model, domain, read_fields } = await this.getFieldById(args.id);
    if (!target_model) return [];
    const asked = domain ? { domain: { values: args.search ?? [], expr: domain } } : {};
    const { docs } = await this.db.pool.get(target_model).search(asked);
    const rows = await without_twins(this.db, target_model, docs.filter(is_row));
    const names = ['id', 'rec_name', ...String(read_fields || '').split(',')];
    const picked = (row: RecordValues) => names.filter(name => name in row).map(name => [name, row[name]]);
    return rows.map(row => Object.fromEntries(picked(row)));
  }
  /** The linked records of a field, whose names a form asks for when it only has their ids. */
  async getOptionValues({ id, ids }: OfflineArgs): Promise<RecordValues[] | undefined> {
    const { target_model } = await this.getFieldById(id);
    const rows = await this.db.linked_records(String(target_model), [ids].flat());
    return rows.length ? rows : undefined;
  }
}
