/*
 * Lists a user's notifications and marks them as read. All handlers go through `own`, so another
 * user's entry is as unknown as a missing one.
 */
import { type Call, not_found, type Values } from '../http.ts';
import { routes } from '../router.ts';
import { translated } from '../views/index.ts';

/**
 * `filter` copies the list, so sorting leaves the world's order alone, but the entries are shared:
 * setting `is_read` on them changes the stored ones. The newest come first, and the higher id wins
 * a tie.
 */
const own = ({ world, session }: Call) =>
  world.notifications
    .filter(entry => entry.user === session.user.id)
    .sort((a, b) => b.created_at - a.created_at || b.id - a.id);

/** Clients find a route by its name in the user's language. */
function in_language({ route, link, ...metadata }: Values, lang: string): Values {
  const { title } = translated({ title: route }, lang);
  return { ...metadata, route: title, ...(link && { link: link.replace(route, title) }) };
}

export const notification_routes = routes({
  'GET /notifications/unread-count': call => ({ count: own(call).filter(entry => !entry.is_read).length }),
  'GET /notifications': call => {
    const { is_read, limit = 20, offset = 0 } = call.args;
    // Unless `is_read` is a boolean, read and unread entries are both kept. The total is counted
    // before paging: of 45 entries, offset 40 returns 5 with a total of 45.
    const all = own(call).filter(entry => typeof is_read !== 'boolean' || entry.is_read === is_read);
    const notifications = all
      .slice(Number(offset), Number(offset) + Number(limit))
      .map(({ user: _user, metadata, ...entry }) => ({
        ...entry,
        metadata: metadata?.route ? in_language(metadata, call.session.lang) : metadata,
      }));
    return { notifications, total: all.length };
  },
  'POST /notifications/read-all': call => {
    for (const entry of own(call)) entry.is_read = true;
  },
  'POST /notifications/:id/read': call => {
    const entry = own(call).find(each => String(each.id) === call.params.id);
    if (!entry) throw not_found();
    entry.is_read = true;
  },
});
