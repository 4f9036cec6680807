import { terms } from '../data/terms.ts';
import type { Values } from '../http.ts';
import { agent_views } from './agents.ts';
import { board_views } from './boards.ts';
import { build, type View } from './build.ts';
import { code_views } from './code.ts';
import { designer_views } from './designer.ts';
import { machine_views } from './machines.ts';
import { party_views } from './parties.ts';
import { sale_views } from './sales.ts';
import { sample_views } from './samples.ts';
import { setup_views } from './setup.ts';
import { today_views } from './today.ts';
import { work_views } from './work.ts';
import { workflow_views } from './workflows.ts';

export const views = build([
  ...today_views,
  ...party_views,
  ...sale_views,
  ...work_views,
  ...board_views,
  ...sample_views,
  ...code_views,
  ...agent_views,
  ...designer_views,
  ...workflow_views,
  ...setup_views,
  ...machine_views,
]);

export const view_of = (id: unknown): View | undefined => views.get(Number(id));

/** Keys of the views that anyone may read without an account, by the last part of their address. */
const shared = new Map([['5b1f3c6e-7a52-4f0e-9d0b-2f6f1f1a9c11', 'product.list']]);

export const shared_view = (uuid: unknown): View | undefined =>
  [...views.values()].find(view => view.key === shared.get(String(uuid)));

export const is_shared = (id: unknown): boolean => [...shared.values()].includes(view_of(id)?.key ?? '');

/** Finds an action and the view that it belongs to. */
export function find_action(id: unknown): { view: View; action: Values } | undefined {
  for (const view of views.values()) {
    const action = view.actions.find(each => each.id === Number(id));
    if (action) return { view, action };
  }
}

const shown_to_people = new Set([
  'title',
  'description',
  'label',
  'text',
  'confirmation_message',
  'success_message',
  'transition_message',
  'node',
  'workflow',
]);

/** A copy of a description with its texts in the user's language. */
export function translated<T>(value: T, lang: string): T {
  if (lang !== 'es') return value;
  const copy = (part: any, key = ''): any => {
    if (typeof part === 'string') return shown_to_people.has(key) ? (terms[part] ?? part) : part;
    if (Array.isArray(part)) return part.map(item => copy(item, key));
    if (!part || typeof part !== 'object') return part;
    const result: any = {};
    for (const [name, child] of Object.entries(part)) result[name] = copy(child, name);
    // Users see the `name` of views, filters, tabs and tiles. Fields and actions have a technical name, which stays as
    // it is.
    const marks = ['title', 'colspan', 'widget_view', 'icon_name', 'value'];
    const named = key === 'smart_filters' || marks.some(mark => mark in part);
    if (named && typeof part.name === 'string') result.name = terms[part.name] ?? part.name;
    return result;
  };
  return copy(value);
}

/** Translates the names of workflow states in a response. Other values of records stay as they are. */
export function with_states(answer: unknown, lang: string | undefined): unknown {
  if (lang !== 'es') return answer;
  return JSON.parse(JSON.stringify(answer), (key, value) =>
    key === 'state_.' && value ? { ...value, rec_name: terms[value.rec_name] ?? value.rec_name } : value,
  );
}
