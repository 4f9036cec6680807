/*
 * Describes the workflow editor and the embedded views that it opens for states and transitions,
 * plus a separate form for settings. The editor refers to the lists and forms by key, and both
 * relations point back through the field `workflow`.
 */
import { remove, save, type ViewSource } from './build.ts';

/**
 * Used by the list and the form of states, so a field added here appears in both. The list puts
 * `workflow` before them, and the form adds one more field after them.
 */
const state_fields = [
  'name',
  'type',
  'is_initial',
  'key',
  'color',
  'extended_attributes',
  'parent_loop',
  'items_expression',
  'integration',
  'integration_key',
  'is_trigger',
  'integration_record',
];
/**
 * The transition form uses exactly this list; the rows put `workflow` first.
 */
const transition_fields = [
  'source',
  'target',
  'extended_attributes',
  'condition',
  'method',
  'user_activated',
  'automatic',
];
/**
 * Rows can be removed but not saved here; saving belongs to the forms. `as const` keeps the
 * literal type of `place`, which would otherwise widen to `string`.
 */
const rows = { place: 'embedded' as const, actions: [remove] };
/**
 * Spread first in each view, so that a view's own properties would win.
 */
const form = { place: 'embedded' as const, type: 'form', actions: [save, remove] };

/** Editors of workflows, which only the browser host has. */
export const workflow_views: ViewSource[] = [
  {
    id: 340,
    key: 'workflow.editor',
    name: 'Workflows',
    type: 'workflow_editor',
    model: 'portal.workflow',
    fields: [
      'name',
      [
        'states',
        { display_view: 'workflow.states', display_form_view: 'workflow.state', relate_field: 'workflow' },
      ],
      [
        'transitions',
        {
          display_view: 'workflow.transitions',
          display_form_view: 'workflow.transition',
          relate_field: 'workflow',
        },
      ],
    ],
    actions: [save],
  },
  {
    ...rows,
    id: 341,
    key: 'workflow.states',
    name: 'States',
    type: 'list',
    model: 'portal.workflow.state',
    fields: ['workflow', ...state_fields],
  },
  {
    ...rows,
    id: 342,
    key: 'workflow.transitions',
    name: 'Transitions',
    type: 'list',
    model: 'portal.workflow.transition',
    fields: ['workflow', ...transition_fields],
  },
  {
    ...form,
    id: 343,
    key: 'workflow.state',
    name: 'State',
    model: 'portal.workflow.state',
    fields: [...state_fields, 'all_previous_formatted_inputs'],
  },
  {
    ...form,
    id: 344,
    key: 'workflow.transition',
    name: 'Transition',
    model: 'portal.workflow.transition',
    fields: transition_fields,
  },
  {
    id: 346,
    key: 'workflow.settings',
    name: 'Settings',
    type: 'form',
    place: 'hidden',
    model: 'portal.workflow.settings',
    fields: ['subject', 'inputs'],
    actions: [save],
  },
];
