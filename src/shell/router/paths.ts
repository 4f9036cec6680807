import { url_decoded } from '../../../core/expr/common/urls';

/** In-app addresses of fixed screens. All others contain the name of a route. */
const paths = new Map([
  ['/agent-sessions', 'AgentSessions'],
  ['/rooms', 'Rooms'],
]);

/** In a query, "+" stands for a blank. In a path it doesn't. */
const decode_entry = (text: string) => url_decoded(text.replace(/\+/g, ' '));

/** Splits "/route?name=value" into the name of the drawer's screen and its parameters. All values are texts. */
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
