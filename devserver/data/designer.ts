/*
 * Presents view designs and the database's own models as records, so that they can be listed like
 * other rows. No model here seeds anything: `union` builds the rows on request, from `db.designs`
 * for views and their parts and from `db.models` for the models and their fields. The models for
 * views also have `store`, which writes an edited row back into the designs; the two `ir.` models
 * have none.
 */
import type { Db } from '../db/db.ts';
import type { Model, ModelField } from '../db/model.ts';
import type { Part } from '../designs.ts';
import type { Values } from '../http.ts';
import * as f from './seeding.ts';

/** A model for one part of views, such as their fields, so that designers edit it like records. */
const part = (
  name: string,
  label: string,
  rec_name: string,
  kind: Part,
  fields: { [name: string]: ModelField },
) => ({
  name,
  label,
  rec_name,
  fields: { view: f.integer('View'), ...fields },
  seed: () => [],
  // Without designs the list is empty. `store` has no such fallback and needs `db.designs` to be
  // set.
  union: (db: Db) => db.designs?.rows(kind) ?? [],
  store: (row: Values, db: Db) => db.designs!.keep(kind, row as never),
});

/**
 * A model's place in this list gives its id, so both `ir.` models must read the same list, or
 * fields would link to the wrong model.
 */
const models_of = (db: Db) => [...db.models.values()];
/** How far apart the ids of two models' fields start. */
const models_apart = 1000;

export const designer_models: Model[] = [
  part('portal.view.field', 'Field', 'description', 'fields', {
    name: f.char('Technical name', { required: true }),
    description: f.char('Label', { required: true }),
    type: f.char('Type'),
    template: f.integer('Template'),
    parent_widget: f.link('Lies in', 'portal.view.field'),
    visible: f.flag('Visible'),
    required: f.flag('Required'),
    readonly: f.flag('Read-only'),
  }),
  part('portal.view.action', 'Action', 'description', 'actions', {
    name: f.char('Technical name', { required: true }),
    description: f.char('Label', { required: true }),
    type: f.char('Type'),
  }),
  part('portal.view.smart_filter', 'Smart filter', 'name', 'smart_filters', {
    name: f.char('Name', { required: true }),
    domain: f.char('Search', { required: true }),
    tab_domain: f.flag('Shown as a tab'),
  }),
  part('portal.board.widget', 'Tile', 'name', 'widgets', {
    name: f.char('Name', { required: true }),
    type: f.char('Type', { required: true }),
    text: f.text('Text'),
    colspan: f.integer('Width'),
  }),
  {
    name: 'portal.view.settings',
    label: 'View',
    rec_name: 'title',
    fields: { title: f.char('Title', { required: true }), filterable: f.flag('Has a filter bar') },
    seed: () => [],
    union: db => (db.designs?.all ?? []).map(({ id, definition }) => ({ ...definition, id })),
    // Assigns just these two keys, so the rest of the definition stays as it is. The row must
    // carry both, since a missing one is written as undefined.
    store: ({ id, title, filterable }, db) => {
      const { definition } = db.designs!.edit(id);
      Object.assign(definition, { title, filterable });
      return { ...definition, id };
    },
  },
  {
    name: 'ir.model',
    label: 'Model',
    rec_name: 'label',
    fields: { model: f.char('Name'), label: f.char('Label') },
    seed: () => [],
    union: db => models_of(db).map(({ name, label }, index) => ({ id: index + 1, model: name, label })),
  },
  {
    name: 'ir.model.field',
    label: 'Field of the database',
    rec_name: 'description',
    fields: { name: f.char('Name'), description: f.char('Label'), model: f.link('Model', 'ir.model') },
    seed: () => [],
    // The fifth field of the third model gets the id 3 * 1000 + 4 = 3004 and links to model 3. Ids
    // stay unique while a model has at most 1000 fields.
    union: db =>
      models_of(db).flatMap(({ fields }, model) =>
        Object.entries(fields).map(([name, { description }], index) => ({
          id: (model + 1) * models_apart + index,
          model: model + 1,
          name,
          description,
        })),
      ),
  },
];
