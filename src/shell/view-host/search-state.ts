import type { SearchState } from '../../../core/screens/types';
import { search_of_address } from '../../../core/session/open-screens/search-state';

/**
 * Turns a route's parameters into a search. Parameters from an address are all texts. Those of the app itself already
 * are a search. A menu entry has none, and shows all records again, even if an action has filtered the view before.
 */
export function search_state(params: { [name: string]: unknown } | undefined): SearchState {
  if (!params) return { current_search: [], action_params: [] };
  const entries = Object.entries(params);
  const from_address = entries.length > 0 && entries.every(([, value]) => typeof value === 'string');
  return from_address ? search_of_address(entries as [string, string][]) : params;
}
