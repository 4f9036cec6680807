import type { Session } from '../world.ts';

export function menu_of(_session: Session) {
  return { routes: [] as unknown[], tree: [] as unknown[], tree_breaks: [], custom_home_view: null };
}
