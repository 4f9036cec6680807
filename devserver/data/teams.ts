/*
 * Holds the demo setup of roles, their menu entries and a team of agents, along with the lists of
 * language models and agents that the team refers to. References are plain ids: a menu entry names
 * its parent, and a team's settings name entries of team_models and team_agents. Nothing here
 * checks them, so an id must be changed wherever it is used. The seed functions take no input and
 * build new rows at each call.
 */
import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/**
 * A short form of a view, embedded in a menu entry instead of being referred to by id.
 */
const view = (id: number, name: string) => ({ id, name, visible_menu: true });
/**
 * Fills in what a menu entry leaves out. The given values are spread last and win, so only
 * differences need to be written. All entries belong to role 1 unless they say otherwise.
 */
const entry = (id: number, type: string, more: object) => ({
  id,
  type,
  role: 1,
  parent: null,
  name: '',
  view: null,
  visible_menu: '',
  fields: [],
  ...more,
});

/** The language models and the agents that a team's settings choose from. */
export const team_models = [
  { id: 1, name: 'Small', code: 'small-1', active: true },
  { id: 2, name: 'Middle', code: 'middle-1', active: true },
  { id: 3, name: 'Large', code: 'large-1', active: true },
];
/**
 * Members are ids from this same list: the planner, 11, has the builder and the stock helper, 12
 * and 13.
 */
export const team_agents = [
  { id: 11, key: 'planner', name: 'Planner', base: true, members: [12, 13] },
  { id: 12, key: 'builder', name: 'Builder', base: true, members: [] },
  { id: 13, key: 'stock_helper', name: 'Stock helper', base: false, members: [] },
];

/** Models of what designers set up beside views: roles with their menus, and teams of agents. */
export const setup_models: Model[] = [
  {
    name: 'portal.role',
    label: 'Role',
    rec_name: 'name',
    fields: { name: f.char('Name', { required: true }), sequence: f.integer('Order') },
    // The rows give no ids, unlike the menu entries below, which carry their own because others
    // point to them.
    seed: () => [
      { name: 'Sales', sequence: 1 },
      { name: 'Warehouse', sequence: 2, is_fixed: true },
    ],
  },
  {
    name: 'portal.role.line',
    label: 'Menu entry',
    rec_name: 'name',
    fields: { name: f.char('Name') },
    // Entries 2 and 3 sit under the category with id 1, and their sequences 10 and 20 order them
    // there. Entry 4 has no parent, so its sequence 20 places it after the category, which has 10.
    // Entries of type view keep an empty name of their own, as the embedded view has one.
    seed: () => [
      entry(1, 'category', { sequence: 10, name: 'Selling' }),
      entry(2, 'view', { sequence: 10, parent: 1, view: view(1, 'Sales') }),
      entry(3, 'view', { sequence: 20, parent: 1, view: view(2, 'Parties') }),
      entry(4, 'heading', { sequence: 20, name: 'Rest' }),
      // A view that the role may open although its menu doesn't show it.
      entry(5, 'line', { view: view(3, 'Products') }),
    ],
  },
  {
    name: 'agent.team',
    label: 'Team of agents',
    rec_name: 'name',
    fields: { name: f.char('Name', { required: true }) },
    // The numbers for models are ids in team_models: the default is 2 (Middle), the light tier 1
    // (Small), the deep tier 3 (Large). The keys of efforts are such ids, too, so its 2 means
    // Middle. The line pairs agent 11 with the key planner, and both must match the same entry in
    // team_agents.
    seed: () => [
      {
        name: 'Thorough',
        readonly: false,
        default_level: 'medium',
        default_model: 2,
        tiers: { light: 1, deep: 3 },
        efforts: { 2: { low: 'none', high: 'high' } },
        lines: [
          { id: 1, agent: 11, agent_key: 'planner', model: 3, effort: {}, iterations: 20, min_tier: null },
        ],
      },
    ],
  },
  {
    name: 'agent.session',
    label: 'Session of an agent',
    rec_name: 'uuid',
    fields: { uuid: f.char('Id') },
    // No demo sessions: the list starts out empty.
    seed: () => [],
  },
];
