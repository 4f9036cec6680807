/*
 * Describes the records behind the workflow editor: a workflow lists its states and the
 * transitions between them, and a state may point to a kind of action. Each description pairs its
 * fields with a few seeded rows. The constructor of `Db` inserts these rows and numbers them per
 * model from 1, because no description here sets `last_id`. Links between seeded rows are
 * therefore plain numbers that depend on the order within the `seed` lists.
 */
import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/** Workflows that designers draw in the workflow editor. The server doesn't run them. */
export const workflow_models: Model[] = [
  {
    name: 'portal.workflow',
    label: 'Workflow',
    rec_name: 'name',
    fields: {
      name: f.char('Name', { required: true }),
      states: f.children('States', 'portal.workflow.state', 'workflow'),
      transitions: f.children('Transitions', 'portal.workflow.transition', 'workflow'),
    },
    // Gets the id 1, to which the seeded states and the transition refer as `workflow: 1`.
    seed: () => [{ name: 'Remind customers' }],
  },
  {
    name: 'portal.workflow.action',
    label: 'Kind of action',
    rec_name: 'rec_name',
    fields: { name: f.char('Name') },
    // Members such as `icon` and `node_type` have no entry in `fields`. `Db.value` returns what
    // the row holds under such a name, so a misspelt one reads as undefined instead of failing.
    seed: () => [
      {
        name: 'Send a mail',
        rec_name: 'Mail',
        category: 'messages',
        key: 'mail',
        icon: 7,
        node_type: 'action',
        edition_view: { id: 346 },
      },
      {
        name: 'Every morning',
        rec_name: 'Schedule',
        category: 'triggers',
        key: 'schedule',
        icon: 8,
        node_type: 'trigger',
        edition_view: { id: 346 },
      },
    ],
  },
  {
    name: 'portal.workflow.settings',
    label: 'Settings of an action',
    rec_name: 'subject',
    fields: { subject: f.char('Subject', { required: true }), inputs: f.text('Known by then') },
    seed: () => [{ subject: 'A reminder' }],
  },
  {
    name: 'portal.workflow.state',
    label: 'State',
    rec_name: 'name',
    fields: {
      workflow: f.link('Workflow', 'portal.workflow'),
      name: f.char('Name', { required: true }),
      type: f.choice('Type', [
        ['state', 'State'],
        ['decision', 'Decision'],
        ['commit', 'Commit'],
        ['for_each', 'For each'],
        ['action', 'Action'],
      ]),
      is_initial: f.flag('Initial'),
      key: f.char('Key'),
      color: f.char('Colour'),
      extended_attributes: f.text('Attributes'),
      parent_loop: f.link('Inside', 'portal.workflow.state'),
      items_expression: f.text('Items'),
      integration: f.link('Action', 'portal.workflow.action', {
        read_fields: 'rec_name,edition_view.,icon,node_type',
      }),
      integration_key: f.char('Action key'),
      is_trigger: f.flag('Trigger'),
      integration_record: f.char('Settings'),
      all_previous_formatted_inputs: f.text('Known by then', {
        // Goes by ids, not by transitions: state 2, "Paid", gets "Late payments", and state 1 gets
        // an empty text. So does a row without an id, as no number is less than undefined.
        compute: (row, db) =>
          db
            .all('portal.workflow.state')
            .filter(each => each.workflow === row.workflow && each.id < row.id)
            .map(each => each.name)
            .join(', '),
      }),
    },
    // "Late payments" becomes state 1 and "Paid" state 2, the numbers that the seeded transition
    // uses as source and target.
    seed: () => [
      { workflow: 1, name: 'Late payments', type: 'state', is_initial: true },
      { workflow: 1, name: 'Paid', type: 'state' },
    ],
  },
  {
    name: 'portal.workflow.transition',
    label: 'Transition',
    rec_name: 'id',
    fields: {
      workflow: f.link('Workflow', 'portal.workflow'),
      source: f.link('From', 'portal.workflow.state'),
      target: f.link('To', 'portal.workflow.state'),
      extended_attributes: f.text('Attributes'),
      condition: f.text('Condition'),
      method: f.char('Method'),
      user_activated: f.flag('By a user'),
      automatic: f.flag('By itself'),
    },
    seed: () => [{ workflow: 1, source: 1, target: 2, automatic: true }],
  },
];
