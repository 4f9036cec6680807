import type { MaybeSearch, SearchState } from '../screens/types';

/** The search that a caller gives. Without one it passes an empty list or false. */
export function given_search(given: MaybeSearch): SearchState | undefined {
  return given && !Array.isArray(given) ? given : undefined;
}
