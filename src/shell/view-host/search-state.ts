import type { SearchState } from '../../../core/screens/types';
import { search_of_address } from '../../../core/session/search-state';

/**
 * Addresses carry texts alone; a search that the app itself hands over is made of lists. The menu's own entry shows
 * everything again, whatever an action had narrowed the view to.
 */
export function search_state(params: { [name: string]: unknown } | undefined): SearchState {
  if (!params) return { current_search: [], action_params: [] };
  const entries = Object.entries(params);
  const from_address = entries.length > 0 && entries.every(([, value]) => typeof value === 'string');
  return from_address ? search_of_address(entries as [string, string][]) : params;
}
