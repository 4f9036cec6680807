import type { ViewDefinition } from '../screens/types';

/** The drawer's own screens, beside those of the menu's routes. */
const fixed_screens = ['Status', 'Notifications', 'AgentSessions', 'Rooms'] as const;

export type FixedScreen = (typeof fixed_screens)[number];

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

/** Where the phone app goes to show the route. */
export function screen_name(routes: readonly ViewDefinition[], route: ViewDefinition): string {
  return screen_names(routes).get(String(route.id)) ?? String(route.name);
}
