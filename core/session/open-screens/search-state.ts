import { extractFilters } from '../../expr/common/urls';
import type { Clause } from '../../expr/types';
import type { MaybeSearch, SearchState } from '../../screens/types';

/** The search that a caller gives. Callers without one pass an empty list or false. */
export function given_search(given: MaybeSearch): SearchState | undefined {
  return given && !Array.isArray(given) ? given : undefined;
}

/** Addresses contain only texts. This turns texts that are whole numbers back into ids. */
const as_id = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(as_id);
  return typeof value === 'string' && String(Number.parseInt(value, 10)) === value ? Number(value) : value;
};
/** Converts the ids in a clause. A search for a part of a text stays as it is. */
export const with_ids = (clause: Clause): Clause => {
  const [name, operator, value, ...others] = clause;
  return /like/.test(operator) ? clause : [name, operator, as_id(value), ...others];
};

/** The search in an address. The parameters of an action are the ids of the records on which it was run. */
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
