/*
 * Holds the fixed data about agents and the model in which their plans are stored. The agents and
 * target roles are plain constants, while the plan model is exported in a list of models. The
 * flags differ from agent to agent, and only the view builder names a run_endpoint of its own.
 */
import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/**
 * Only Operations offers these teams, and its default_team_id must be one of the ids here. Each
 * default_level must also occur in that agent's levels.
 */
const teams = [
  { id: 1, name: 'Quick', source: 'system', default_level: 'low' },
  { id: 2, name: 'Thorough', source: 'system', default_level: 'high' },
];

/** The agents of the demo company. `agents/scenes.ts` holds what they do. */
export const agents = [
  {
    id: 1,
    key: 'operation_agent',
    name: 'Operations',
    description: 'Sales, stock and tasks',
    presentation_message: 'Hello! Ask me about sales, stock or tasks.',
    allow_plan_mode: true,
    builds_views: false,
    allow_background_tasks: true,
    teams,
    default_team_id: 1,
    levels: ['low', 'medium', 'high'],
  },
  {
    id: 2,
    key: 'documenter_agent',
    name: 'Documenter',
    description: 'Writes down what is known',
    presentation_message: 'Tell me what to write about.',
    allow_plan_mode: false,
    builds_views: false,
    allow_background_tasks: false,
    teams: [],
    default_team_id: null,
  },
  {
    id: 3,
    key: 'builder_agent',
    name: 'View builder',
    description: 'Plans and builds screens',
    presentation_message: 'Which screen do you need?',
    run_endpoint: '/ai/builder/run',
    allow_plan_mode: true,
    builds_views: true,
    allow_background_tasks: false,
    teams: [],
    default_team_id: null,
  },
];

export const target_roles = [
  { id: 1, name: 'Sales' },
  { id: 2, name: 'Warehouse' },
];

/**
 * Steps are kept as one text field, not as records of their own. Where a status has a third entry,
 * it is a colour: green for approved and completed, red for cancelled.
 */
const plan: Model = {
  name: 'agent.plan',
  label: 'Plan',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    status: f.choice('Status', [
      ['draft', 'Draft'],
      ['proposed', 'Proposed'],
      ['approved', 'Approved', '#3b7d3b'],
      ['in_progress', 'In progress'],
      ['completed', 'Completed', '#3b7d3b'],
      ['cancelled', 'Cancelled', '#b3261e'],
    ]),
    steps: f.text('Steps'),
  },
  // No plan exists at the start; the model only provides the place for plans made while the server
  // runs.
  seed: () => [],
};

export const agent_models: Model[] = [plan];
