import type { Json } from '../../expr/types';
import { sameId } from '../answers';
import type { Connection } from '../connection/connection';
import type { Database } from './database';
import { as_row } from './rows';

/** Keys of a view that are lists, after the view's id: numbers by size, texts by letters. */
function by_key(one: { key: Json }, other: { key: Json }): number {
  const [left, right]: Json[] = [[one.key].flat()[1], [other.key].flat()[1]];
  if (typeof left === 'number' && typeof right === 'number') return left - right;
  return String(left ?? '') < String(right ?? '') ? -1 : left === right ? 0 : 1;
}

/** Answers what screens ask about views and fields, from the structure that the server sent to the device. */
export class FieldsHandler {
  constructor(
    readonly db: Database,
    readonly connection: Connection,
  ) {}

  getFieldById(id: Json): Promise<Json> {
    return this.db.getDocument(`fields:${id}`);
  }

  async getExtraViews(view: Json, args: Json): Promise<Json[]> {
    if (args.pivot_values && Object.keys(args.pivot_values).length) return [];
    const [first] = await this.db.pool.dispatch(args.model, 'get_data', { search: args.search });
    return first?.[view.extended_models_fname] ?? [];
  }

  async getFields(args: Json): Promise<Json[]> {
    const { view_id } = args;
    const view = await this.db.structure.get(`views:${view_id}`);
    const extra = view.multi_model_view ? await this.getExtraViews(view, args) : [];
    if (extra.length) {
      const mixed = await this.db.getDocument(`multi_model_fields:${view_id}_${extra.join('_')}`);
      if (mixed.fields) return mixed.fields;
    }
    const rows = (await this.db.views.query('fields/by_view')).filter(({ key }) =>
      sameId([key].flat()[0], view_id),
    );
    return Promise.all(rows.sort(by_key).map(async ({ id }) => as_row(await this.db.getDocument(id))));
  }

  async getFieldByName(name: string, view_id: Json): Promise<Json> {
    const rows = await this.db.views.query('fields/field_by_name');
    const row = rows.find(({ key }) => key[1] === name && sameId(key[0], view_id));
    return row ? this.db.getDocument(row.id) : {};
  }

  async getFieldType(name: string, view_id: Json): Promise<string | false> {
    const rows = await this.db.views.query('fields/field_by_name');
    const row = rows.find(({ key }) => key[1] === name && sameId(key[0], view_id));
    return row?.value ?? false;
  }

  async getFieldOptions(args: Json): Promise<Json[]> {
    const { target_model, domain, read_fields } = await this.getFieldById(args.id);
    if (!target_model) return [];
    const { docs } = await this.db.pool.dispatch(target_model, 'search', {
      domain: domain ? { values: args.search ?? [], expr: domain } : false,
      fnames: [
        'id',
        'rec_name',
        ...String(read_fields || '')
          .split(',')
          .filter(Boolean),
      ],
    });
    return docs;
  }
}
