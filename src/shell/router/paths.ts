import type { ViewDefinition } from '../../../core';

/** The drawer's own screens, beside those of the menu's routes. */
const fixed_screens = ['Status', 'Notifications', 'AgentSessions', 'Rooms'] as const;

export type FixedScreen = (typeof fixed_screens)[number];

/** In-app addresses that don't name a route. */
const paths = new Map([
  ['/agent-sessions', 'AgentSessions'],
  ['/rooms', 'Rooms'],
]);

/**
 * The drawer screen of each route, by the text of its view id. The navigator takes each name once: a route named
 * like an earlier one, or like a fixed screen, gets its id behind the name.
 */
export function screen_names(routes: readonly ViewDefinition[]): Map<string, string> {
  const taken = new Set<string>(fixed_screens);
  const names = new Map<string, string>();
  for (const { id, name } of routes) {
    if (names.has(String(id))) continue;
    let screen = String(name || id);
    while (taken.has(screen)) screen += ` ${id}`;
    taken.add(screen);
    names.set(String(id), screen);
  }
  return names;
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Only in a query does a plus stand for a blank. */
const decode_entry = (text: string) => decode(text.replace(/\+/g, ' '));

/** Splits "/route?name=value" into the drawer screen and its parameters, all of them texts. */
export function parsePath(path?: string | null): { route: string; params?: Record<string, string> } {
  const [proper = '', query] = String(path ?? '').split('?');
  const route = paths.get(proper) ?? decode(proper.replace(/^\//, ''));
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
