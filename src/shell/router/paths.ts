import { url_decoded } from '../../../core/expr/common/urls';

/** In-app addresses that don't name a route. */
const paths = new Map([
  ['/agent-sessions', 'AgentSessions'],
  ['/rooms', 'Rooms'],
]);

/** Only in a query does a plus stand for a blank. */
const decode_entry = (text: string) => url_decoded(text.replace(/\+/g, ' '));

/** Splits "/route?name=value" into the drawer screen and its parameters, all of them texts. */
export function parsePath(path?: string | null): { route: string; params?: { [name: string]: string } } {
  const [proper = '', query] = String(path ?? '').split('?');
  const route = paths.get(proper) ?? url_decoded(proper.replace(/^\//, ''));
  if (!query) return { route };
  const entries = query
    .split('&')
    .filter(Boolean)
    .map(entry => {
      const at = entry.indexOf('=');
      return at < 0
        ? [decode_entry(entry), '']
        : [decode_entry(entry.slice(0, at)), decode_entry(entry.slice(at + 1))];
    });
  return { route, params: Object.fromEntries(entries) };
}
