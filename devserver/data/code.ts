/*
 * Describes the models for what developers work on, such as views, transformers, packages and
 * reports, with a few sample rows for each. Most are built by named alone. Agent tools and
 * computed views add a created hook, because each new row must point to code of its own. Both
 * start without sample rows, so their links come from the hook.
 */
import type { Model, ModelField } from '../db/model.ts';
import type { Values } from '../http.ts';
import * as f from './seeding.ts';

/**
 * Builds a model whose records are shown by their name. The name field comes first and is
 * required, so callers pass only the further fields, and an entry called name among those would
 * replace it.
 */
const named = (
  name: string,
  label: string,
  fields: { [name: string]: ModelField },
  rows: Values[],
): Model => ({
  name,
  label,
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }), ...fields },
  seed: () => rows,
});

/** Ids from here on belong to code that is created together with an agent tool or a computed view. */
const linked_code = 1000;
/**
 * Shared by the two models whose rows get their code on creation. It is read-only since the
 * created hooks fill it in, not the user.
 */
const data_function = f.link('Code', 'portal.transformer', { readonly: true });

/** The records that developers work on. Their code lies in packages, one for each record. */
export const code_models: Model[] = [
  named('portal.model', 'Model', { model_name: f.char('Technical name') }, [
    { name: 'Sale', model_name: 'sale' },
    { name: 'Party', model_name: 'party' },
    { name: 'Product', model_name: 'product' },
  ]),
  named('portal.view', 'View', {}, [{ name: 'Sales' }, { name: 'Parties' }]),
  named('portal.transformer', 'Data transformer', {}, [{ name: 'Monthly sales' }]),
  {
    ...named(
      'portal.agent.tool',
      'Agent tool',
      { custom_tool: f.flag('Custom'), tool_code: data_function },
      [],
    ),
    // The link is computed from the row's id, so the id must be set before this hook runs. Tool 3
    // gets code 1003.
    created: row => {
      row.tool_code = linked_code + row.id;
    },
  },
  named('portal.scenario', 'Test scenario', { description: f.text('Description') }, [
    { name: 'A sale from draft to done' },
  ]),
  named('portal.role.template', 'App', {}, [
    { name: 'Foundation' },
    { name: 'Trading' },
    { name: 'Field visits' },
  ]),
  named(
    'portal.package',
    'Package',
    {
      kind: f.choice('Kind', [
        ['python', 'Python'],
        ['css', 'Styles'],
        ['html', 'HTML blocks'],
        ['assets', 'Assets'],
        ['react', 'React'],
      ]),
      import_name: f.char('Import name'),
    },
    [
      { name: 'Dates', kind: 'python', import_name: 'dates' },
      { name: 'House style', kind: 'css', import_name: 'house' },
      { name: 'Letter blocks', kind: 'html', import_name: 'letters' },
    ],
  ),
  named(
    'portal.report',
    'Report',
    {
      output_type: f.choice('Output', [
        ['html', 'HTML'],
        ['xlsx', 'Workbook'],
      ]),
      test_ids: f.char('Records to try it with'),
    },
    [
      { name: 'Party letter', output_type: 'html', test_ids: '[1, 2]' },
      { name: 'Party list', output_type: 'xlsx', test_ids: '1, 2, 3' },
    ],
  ),
  named(
    'portal.custom.view',
    'Custom view',
    {
      key: f.char('Key'),
      record_mode: f.choice('Shows', [
        ['list', 'Several records'],
        ['single', 'One record'],
      ]),
      scaffold_mode: f.char('Made for'),
      preview_view: f.integer('Preview'),
      views: { type: 'multi_link', description: 'Views' },
    },
    [{ name: 'Party cards', key: 'party_cards', record_mode: 'list', scaffold_mode: 'list', views: [] }],
  ),
  {
    ...named(
      'portal.computed.view',
      'Computed view',
      {
        title: f.char('Title', { required: true }),
        type: f.choice('Type', [
          ['list', 'List'],
          ['form', 'Form'],
        ]),
        transformer_apply_modifiers: f.flag('Filter and sort the rows'),
        role_parent: f.integer('Menu entry'),
        source_transformer: data_function,
      },
      [],
    ),
    // Lower ids belong to the views that are described in `views/`.
    last_id: 900,
    // Uses a second range so that views and tools don't share code: view 901 gets 2901, a number
    // that a tool would reach only with id 1901. Whatever looks up code by these ids has to follow
    // the same arithmetic.
    created: row => {
      row.source_transformer = linked_code * 2 + row.id;
    },
  },
];
