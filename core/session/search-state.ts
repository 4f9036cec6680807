import { extractFilters } from '../expr/common/urls';
import type { Clause } from '../expr/types';
import type { MaybeSearch, SearchState } from '../screens/types';

/** The search that a caller gives. Without one it passes an empty list or false. */
export function given_search(given: MaybeSearch): SearchState | undefined {
  return given && !Array.isArray(given) ? given : undefined;
}

/** Addresses carry texts alone: an id that is a number becomes one again. */
const as_id = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(as_id);
  return typeof value === 'string' && String(Number.parseInt(value, 10)) === value ? Number(value) : value;
};
/** The clause on a record. Texts that a name holds stay texts. */
export const with_ids = (clause: Clause): Clause => {
  const [name, operator, value, ...others] = clause;
  return /like/.test(operator) ? clause : [name, operator, as_id(value), ...others];
};

/** The search that an address asks for. Parameters of actions are the ids of what an action was run on. */
export function search_of_address(entries: Iterable<readonly [string, string]>): SearchState {
  const state = extractFilters(entries);
  return {
    ...state,
    current_search: state.current_search.map(clause =>
      /(^|\.)id$/.test(clause[0]) ? with_ids(clause) : clause,
    ),
    action_params: state.action_params.map(with_ids),
  };
}
