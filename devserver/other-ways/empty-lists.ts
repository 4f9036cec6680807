import type { OtherWays } from './index.ts';

/** Replaces every empty list in a response by null, at any depth, but never the response itself. */
export function without_empty_lists(part: any): any {
  if (Array.isArray(part)) return part.map(without_empty_lists);
  if (!part || typeof part !== 'object') return part;
  return Object.fromEntries(
    Object.entries(part).map(([name, value]) => [
      name,
      Array.isArray(value) && !value.length ? null : without_empty_lists(value),
    ]),
  );
}

const paths = [
  'GET /notifications',
  'GET /chat/inbox',
  'GET /chat/rooms',
  'GET /chat/sessions/:uuid/messages',
  'GET /ai/agents',
  'GET /ai/target-roles',
  'GET /ai/sessions',
  'GET /ai/sessions/:uuid',
  'GET /ai/sessions/:uuid/events',
  'GET /ai/sessions/:uuid/touched_records',
  'GET /ai/background-tasks',
];
export const empty_lists: OtherWays = Object.fromEntries(paths.map(path => [path, without_empty_lists]));
