import { currentOrigin } from '../session/storage';
import type { ServerNotification } from './notification-store';

/** Where a notification leads: to a place in the app, or to an external page. */
export type NotificationTarget = { path: string } | { href: string; external: true };

/** Removes extra slashes at the beginning, because two of them would name another server. */
const in_app = (path: string) => ({ path: `/${path.replace(/^[/\\]+/, '')}` });

export function resolveUrlTarget(address: unknown): NotificationTarget | null {
  if (typeof address !== 'string' || !address) return null;
  const origin = currentOrigin();
  let url: URL;
  try {
    url = new URL(address, origin ?? undefined);
  } catch {
    return null;
  }
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return null;
  if (url.origin === origin && !url.hash) return in_app(url.pathname + url.search);
  return { href: url.href, external: true };
}

const agents = 'agent_session:';
const rooms = 'chat:';

/** The chat room to which a notification belongs. */
export function room_of({ reference, metadata }: Pick<ServerNotification, 'reference' | 'metadata'>) {
  if (typeof reference !== 'string' || !reference.startsWith(rooms)) return undefined;
  return metadata?.chat_session_uuid || reference.split(':').at(-1);
}

/** The token of the workflow step that a notification asks the user to answer, and the address of its record. */
export function step_of({ metadata }: Pick<ServerNotification, 'metadata'>) {
  const [path, query] = String(metadata?.link || metadata?.url || '').split('?');
  const filters = new URLSearchParams(query);
  const token = filters.get('_hi');
  filters.delete('_hi');
  return token ? { token, place: `${path}?${filters}` } : undefined;
}

/** Where a notification leads, or null when it leads nowhere. */
export function resolveNotificationPath(
  notification?: Pick<ServerNotification, 'reference' | 'metadata'> | null,
): NotificationTarget | null {
  if (!notification) return null;
  const reference = typeof notification.reference === 'string' ? notification.reference : '';
  const { link, url, route, record_id } = notification.metadata ?? {};
  if (reference.startsWith(agents)) {
    const uuid = reference.slice(agents.length);
    return uuid ? { path: `/agent-sessions?open=${encodeURIComponent(uuid)}` } : null;
  }
  if (!reference.startsWith(rooms)) return resolveUrlTarget(link || url);
  const uuid = room_of(notification);
  if (!uuid) return null;
  const room = encodeURIComponent(uuid);
  const is_about_record = route && record_id !== null && record_id !== undefined;
  return in_app(is_about_record ? `${route}?id==;${record_id}&_chat=${room}` : `rooms?open=${room}`);
}
