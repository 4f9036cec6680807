import type { OtherWays } from './index.ts';

/** Replaces the empty lists within a response, at any depth. Members that become undefined are not sent. */
function replace_empty_lists(part: any, replacement: null | undefined): any {
  if (Array.isArray(part)) return part.map(each => replace_empty_lists(each, replacement));
  if (!part || typeof part !== 'object') return part;
  return Object.fromEntries(
    Object.entries(part).map(([name, value]) => [
      name,
      Array.isArray(value) && !value.length ? replacement : replace_empty_lists(value, replacement),
    ]),
  );
}
export const with_null_lists = (answer: unknown) => replace_empty_lists(answer, null);
const without_empty_lists = (answer: unknown) => replace_empty_lists(answer, undefined);

const objects = [
  'GET /notifications',
  'GET /chat/sessions/:uuid/messages',
  'GET /ai/agents',
  'GET /ai/target-roles',
  'GET /ai/sessions',
  'GET /ai/sessions/:uuid',
  'GET /ai/sessions/:uuid/events',
  'GET /ai/sessions/:uuid/touched_records',
  'GET /ai/background-tasks',
];

/** Lists of things that need not exist. If there are none, some servers send null as the whole response. */
const lists = [
  'GET /chat/inbox',
  'GET /chat/rooms',
  'GET /chat/unread',
  'GET /chat/mention/users',
  'GET /attachment/list/:view/:ids',
  'GET /attachment/notes/:view/:ids',
  'GET /attachment/note_categories/:view',
  'GET /record/comment_labels',
  'GET /report/view_reports/:view',
  'GET /view/actions',
  'GET /view/record_log_timeline',
  'GET /data/:model/search_read',
];

export const empty_lists: OtherWays = {
  ...Object.fromEntries(objects.map(path => [path, without_empty_lists])),
  ...Object.fromEntries(
    lists.map(path => [path, answer => (answer.length ? without_empty_lists(answer) : null)]),
  ),
};
